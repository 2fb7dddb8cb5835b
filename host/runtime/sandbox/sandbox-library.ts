import { realpathSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { SandboxLibrary } from '../../../platform/sandbox/sandbox.ts'
import { runProgram } from '../../core/run-program.ts'
import { type SandboxAssets, sandboxAssetError } from './sandbox-assets.ts'
import { prepareMsbHome, shortSandboxAlias } from './sandbox-home.ts'

const BINDING_VARIABLE = 'MSB_BINDING_PATH'
const LIBRARY_EXPORTS = [
  'setRuntimeLibkrunfwPath',
  'setDefaultBackend',
  'Sandbox',
  'Volume',
  'Snapshot',
  'Image',
] satisfies (keyof SandboxLibrary)[]

export interface MicrosandboxConfiguration {
  readonly assets: SandboxAssets
  readonly msbHome: string
  readonly sandboxPath: string | null
  readonly controlledRoot: string
}

/** One library serves the whole process, so there is one configuration, and one home once it is loaded. */
let microsandboxConfiguration: MicrosandboxConfiguration | null = null
let library: SandboxLibrary | null = null

export function configureMicrosandbox({
  assets,
  msbHome,
  controlledRoot,
  env = process.env,
}: {
  assets: SandboxAssets
  msbHome: string
  controlledRoot: string
  env?: NodeJS.ProcessEnv
}): MicrosandboxConfiguration {
  if (!assets?.addonPath || !assets.helperPath || !assets.firmwarePath) {
    throw sandboxAssetError('ASSETS_MISSING', 'Resolved packaged Microsandbox assets are required')
  }
  if (!msbHome || !controlledRoot) {
    throw sandboxAssetError('ASSETS_UNTRUSTED', 'Controlled Microsandbox home paths are required')
  }
  const home = resolve(prepareMsbHome(msbHome, controlledRoot))
  if (library && microsandboxConfiguration?.msbHome !== home) {
    throw sandboxAssetError(
      'ASSETS_UNAVAILABLE',
      'Microsandbox was already imported with a different MSB_HOME',
    )
  }
  const sandboxPath = shortSandboxAlias(home, env)
  env.MSB_HOME = home
  env.MSB_PATH = assets.helperPath
  env[BINDING_VARIABLE] = assets.addonPath
  microsandboxConfiguration = Object.freeze({
    assets,
    msbHome: home,
    sandboxPath,
    controlledRoot: realpathSync(controlledRoot),
  })
  return microsandboxConfiguration
}

/** All that a run of the helper gets to know of this process's environment. */
export function microsandboxProcessEnv({
  assets,
  msbHome,
  baseEnv = process.env,
}: {
  assets: SandboxAssets
  msbHome: string
  baseEnv?: NodeJS.ProcessEnv
}): Record<string, string> {
  const { PATH = '', TMPDIR, TMP, TEMP, SYSTEMROOT = '', WINDIR = '', MSB_CONFIG_PATH } = baseEnv
  return {
    PATH,
    HOME: msbHome,
    USERPROFILE: msbHome,
    TMPDIR: TMPDIR || TMP || TEMP || '',
    TMP: TMP || TMPDIR || '',
    TEMP: TEMP || TMPDIR || '',
    SYSTEMROOT,
    WINDIR,
    MSB_HOME: msbHome,
    MSB_CONFIG_PATH: MSB_CONFIG_PATH || join(msbHome, 'config.json'),
    MSB_PATH: assets.helperPath,
    [BINDING_VARIABLE]: assets.addonPath,
  }
}

const preflights = new Map<string, Promise<void>>()

/** Loads a binding in a process of its own first: what the system does at a first load is done by then. */
export function preflightNativeAddon(path: string, { timeoutMs = 60_000 } = {}): Promise<void> {
  const known = preflights.get(path)
  if (known) return known
  const { NODE_OPTIONS, NODE_PATH, ...env } = process.env
  const program = 'for (const file of process.argv.slice(1)) try { require(file) } catch {} process.exit(0)'
  // The result doesn't matter: the real load follows and reports its own failure.
  const preflight = runProgram(process.execPath, ['-e', program, path], {
    env,
    timeoutMs,
    killAfterMs: 0,
  }).then(() => {})
  preflights.set(path, preflight)
  return preflight
}

type Pause = <T>(step: () => T) => T
let watchdogPause: Pause = (step) => step()

export function setWatchdogPauseHook(pause: Pause): void {
  watchdogPause = pause
}

/** A slow first load must not look like a main process that hangs. */
export function whileWatchdogPaused<T>(step: () => T): T {
  return watchdogPause(step)
}

export async function importMicrosandboxSdk(): Promise<SandboxLibrary> {
  if (library) return library
  if (!microsandboxConfiguration) {
    throw sandboxAssetError(
      'ASSETS_UNAVAILABLE',
      'Configure packaged Microsandbox paths before importing the SDK',
    )
  }
  const { assets } = microsandboxConfiguration
  await preflightNativeAddon(assets.addonPath)
  whileWatchdogPaused(() => createRequire(import.meta.url)(assets.addonPath))
  const loaded: Partial<SandboxLibrary> = await import(pathToFileURL(join(assets.sdkRoot, 'index.js')).href)
  if (!LIBRARY_EXPORTS.every((name) => loaded[name])) {
    throw sandboxAssetError(
      'ASSETS_CORRUPT',
      'Microsandbox SDK does not expose runtime firmware path configuration',
    )
  }
  const sdk = loaded as SandboxLibrary
  sdk.setRuntimeLibkrunfwPath(assets.firmwarePath)
  sdk.setDefaultBackend('local')
  library = sdk
  return sdk
}
