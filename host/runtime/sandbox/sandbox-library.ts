/*
 * Sets up and loads the microsandbox library once per process. Configuring prepares the home,
 * writes the paths into the environment and keeps a frozen record in module state; importing reads
 * that record, loads the native addon, imports the SDK and caches it. Configuring therefore has to
 * come before importing, and once the library is loaded no other home is accepted. The environment
 * for helper runs is built from arguments alone and doesn't use that state.
 */
import { realpathSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { SandboxLibrary } from '../../../platform/sandbox/sandbox.ts'
import { loadNativeAddon } from '../../core/native-addon.ts'
import { type SandboxAssets, sandboxAssetError } from './sandbox-assets.ts'
import { leaveEarlierHome, prepareMsbHome, shortSandboxAlias } from './sandbox-home.ts'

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
/**
 * Set as the last step of the import, so a failed attempt leaves it null and the next call starts
 * over.
 */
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
  // Configuring again with the same home passes even after the import; another home is refused
  // before the environment variables are rewritten.
  if (library && microsandboxConfiguration?.msbHome !== home) {
    throw sandboxAssetError(
      'ASSETS_UNAVAILABLE',
      'Microsandbox was already imported with a different MSB_HOME',
    )
  }
  leaveEarlierHome(home)
  const sandboxPath = shortSandboxAlias(home, env)
  // With the default env this changes process.env itself, so what is loaded later in this process
  // sees these paths.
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
  // Variables that aren't named here don't reach the helper. The temporary folders fall back on
  // one another: with just TMPDIR=/x set, all three become /x.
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

export async function importMicrosandboxSdk(): Promise<SandboxLibrary> {
  if (library) return library
  if (!microsandboxConfiguration) {
    throw sandboxAssetError(
      'ASSETS_UNAVAILABLE',
      'Configure packaged Microsandbox paths before importing the SDK',
    )
  }
  const { assets } = microsandboxConfiguration
  await loadNativeAddon(assets.addonPath)
  // A file URL is needed because import() would read a Windows drive letter as a URL scheme.
  const loaded: Partial<SandboxLibrary> = await import(pathToFileURL(join(assets.sdkRoot, 'index.js')).href)
  // The import is untyped at run time, so this check is what backs the cast below.
  if (!LIBRARY_EXPORTS.every((name) => loaded[name])) {
    throw sandboxAssetError(
      'ASSETS_CORRUPT',
      'Microsandbox SDK does not expose runtime firmware path configuration',
    )
  }
  const sdk = loaded as SandboxLibrary
  // Firmware path and backend are set before the library is cached, so later callers get it ready
  // for use.
  sdk.setRuntimeLibkrunfwPath(assets.firmwarePath)
  sdk.setDefaultBackend('local')
  library = sdk
  return sdk
}
