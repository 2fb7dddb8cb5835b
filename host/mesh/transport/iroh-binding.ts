import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import type * as Iroh from '@number0/iroh'
import { errorMessage } from '../../core/coded-error.ts'
import { plainObject } from '../../core/loose-values.ts'
import { loadNativeAddon } from '../../core/native-addon.ts'

export const IROH_PACKAGE = '@number0/iroh'
/** The native library's name beside the installed application's bundle. */
export const IROH_LIBRARY_NAME = 'iroh.node'

const CLASSES = [
  'SecretKey',
  'Endpoint',
  'EndpointTicket',
  'EndpointId',
  'EndpointAddr',
  'RelayMode',
] as const
const PLATFORM_SUFFIXES: Partial<Record<NodeJS.Platform, string>> = { win32: '-msvc', darwin: '' }

export type IrohBinding = Pick<typeof Iroh, (typeof CLASSES)[number]>

/** The library that npm installed for this platform; none where Iroh has no build. */
export function installedIrohLibrary(): string[] {
  const { platform, arch } = process
  try {
    return [
      createRequire(import.meta.url).resolve(
        `${IROH_PACKAGE}-${platform}-${arch}${PLATFORM_SUFFIXES[platform] ?? '-gnu'}`,
      ),
    ]
  } catch {
    return []
  }
}

export function irohBindingCandidates(): string[] {
  return [join(import.meta.dirname, IROH_LIBRARY_NAME), ...installedIrohLibrary()].filter((path) =>
    existsSync(path),
  )
}

export function irohBlocker(loadError: unknown = 'Iroh package entry is missing'): string {
  return `The Iroh native binding is not installed or cannot be loaded for this platform and runtime; reinstall Quorlin, or run "npm ci" in its sources (${errorMessage(loadError)})`
}

function isIrohBinding(value: unknown): value is IrohBinding {
  return CLASSES.every((name) => typeof plainObject(value)[name] === 'function')
}

/** Loads the native library, which only a shared app needs. It doesn't load in a worker thread. */
export async function loadIrohBinding(): Promise<IrohBinding> {
  // The first load spawns a process, and the caller has just built a Mesh in this turn.
  await setTimeout()
  let failure: unknown
  for (const path of irohBindingCandidates()) {
    try {
      const binding = await loadNativeAddon(path)
      if (isIrohBinding(binding)) return binding
      failure = 'Loaded Iroh binding is missing SecretKey.generate'
    } catch (error) {
      failure = error
    }
  }
  throw new Error(irohBlocker(failure))
}
