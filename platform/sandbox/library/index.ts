/*
 * Gathers what the library offers under one entry point. Choosing the backend also hands the
 * helper's path to the binding, so both environment variables must be set by then.
 */
import type { SandboxLibrary } from '../sandbox.ts'
import { helperPath, loadBinding } from './helper.ts'

export { setRuntimeLibkrunfwPath } from './helper.ts'
export { Image } from './images.ts'
export { Sandbox } from './sandboxes.ts'
export { Snapshot } from './snapshots.ts'
export { Volume } from './volumes.ts'

/** Guests run on this machine, and nowhere else. */
export const setDefaultBackend: SandboxLibrary['setDefaultBackend'] = (backend) => {
  if (backend !== 'local') throw new Error(`There is no backend "${backend}"`)
  loadBinding().standBy(helperPath())
}
