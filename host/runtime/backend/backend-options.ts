/*
 * Checks the options that a sandbox backend is built with and turns them into the settings it runs
 * on. `resolveBackendOptions` is the way in: it starts nothing, stops at the first value that
 * fails, and fills in defaults, absolute paths, limits and the guest layout. The settings type is
 * taken from what it returns, so a field added there reaches the backend without a second
 * declaration.
 */
import { randomUUID } from 'node:crypto'
import { lstatSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { SandboxLibrary } from '../../../platform/sandbox/sandbox.ts'
import { UUID_PATTERN } from '../../workspaces/paths.ts'
import { requireThat } from '../contract/execution-contract.ts'
import { type FolderGrant, normalizeFolderGrants } from '../folders/folder-grants.ts'
import { createGuestLayout, type VolumeKind, type VolumeSizes } from '../policy/guest-layout.ts'
import type { SandboxAssets } from '../sandbox/sandbox-assets.ts'
import type { RuntimeAudit } from '../sandbox/sandbox-resources.ts'
import type { SourceWork } from '../source/source-work.ts'

const APP_SYNC_FILES = ['store.mjs', 'bridge.mjs', 'protocol.mjs', 'package.json']

/**
 * The keys serve twice: as names of options, and as the list that `limitsOf` walks through. A new
 * entry thus becomes an option that must be a positive integer.
 */
const DEFAULT_LIMITS = {
  guestPort: 3000,
  cpus: 1,
  memoryMiB: 1024,
  maxProcesses: 256,
  commandTimeoutMs: 120_000,
  maxCommandOutputBytes: 524_288,
  maxLogBytes: 524_288,
  maxLogEntries: 2000,
  quotaCheckIntervalMs: 2000,
  maxPortRetries: 4,
  stopTimeoutMs: 5000,
  operationTimeoutMs: 30_000,
  bootTimeoutMs: 60_000,
}

export type BackendLimits = Readonly<typeof DEFAULT_LIMITS>

export interface MicrosandboxBackendOptions extends Partial<BackendLimits> {
  assets: SandboxAssets
  msbHome: string
  controlledRoot: string
  imageReference: string
  imageManifestDigest: string
  sourceWork: SourceWork
  instanceId?: string
  /** Gets the ports that earlier attempts of the same boot have tried. */
  allocatePort?: (tried: readonly number[]) => Promise<number>
  importSdk?: () => Promise<SandboxLibrary>
  /** Loads the guest image again when the library has lost it, or files of it. */
  repairImage?: () => Promise<unknown>
  /** Aborted when the app closes. */
  closing?: AbortSignal
  removeOnDispose?: boolean
  removeVolumesOnDispose?: boolean
  volumeLimits?: Partial<VolumeSizes>
  /**
   * Applies to the dependency volume and the cache volume alike.
   */
  volumeKind?: VolumeKind
  folderGrants?: readonly FolderGrant[]
  appSyncRuntimePath?: string
  /** A folder with archives of installed packages. */
  packageArchivesPath?: string
  /** Boots from this changed system in place of the image. */
  systemSnapshotPath?: string
  audit?: RuntimeAudit
}

/**
 * `lstat` does not follow links, so a symbolic link to a folder gives false, and so does a path
 * where nothing is.
 */
function isFolder(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false
}

/**
 * Only an absent value takes its default. A 0 is kept and then refused: `cpus: 0` ends with "cpus
 * must be a positive integer".
 */
function limitsOf(options: Partial<BackendLimits>): BackendLimits {
  const limits = { ...DEFAULT_LIMITS }
  for (const name of Object.keys(limits) as (keyof BackendLimits)[]) {
    const value = options[name] ?? limits[name]
    requireThat(Number.isInteger(value) && value > 0, `${name} must be a positive integer`)
    limits[name] = value
  }
  // The loop sets no upper bound, but a TCP port has 16 bits.
  requireThat(limits.guestPort <= 65_535, 'guestPort must be at most 65535')
  return Object.freeze(limits)
}

/**
 * Each file must be a regular one in its own right: a link in its place is reported as missing,
 * even if its target exists.
 */
function appSyncRuntime(path: string): string {
  const folder = resolve(path)
  requireThat(isFolder(folder), 'Platform app-sync runtime must be a regular directory')
  for (const file of APP_SYNC_FILES) {
    const found = lstatSync(join(folder, file), { throwIfNoEntry: false })
    requireThat(found?.isFile(), `Platform app-sync runtime is missing ${file}`)
  }
  return folder
}

/** Judges what a backend is built with, and derives what follows from it. */
export function resolveBackendOptions(options: MicrosandboxBackendOptions) {
  const { assets, controlledRoot, imageReference, imageManifestDigest, volumeKind } = options
  requireThat(assets, 'MicrosandboxExecutionBackend requires packaged runtime assets')
  requireThat(
    options.msbHome && controlledRoot,
    'MicrosandboxExecutionBackend requires controlled MSB_HOME paths',
  )
  requireThat(imageReference, 'Microsandbox imageReference is required')
  requireThat(
    /^sha256:[0-9a-f]{64}$/.test(imageManifestDigest),
    'Microsandbox imageManifestDigest must be a SHA-256 digest',
  )
  // Lowered before the check and before the layout is made, so that one id in two spellings leads
  // to the same layout.
  const instanceId = (options.instanceId ?? randomUUID()).toLowerCase()
  requireThat(UUID_PATTERN.test(instanceId), 'Microsandbox instanceId must be an opaque UUID')
  const msbHome = resolve(options.msbHome)
  const { appSyncRuntimePath } = options
  // The spread comes first so that the checked values below replace the raw ones. Options that are
  // not named here, such as `closing` and `sourceWork`, pass through as given. Single limits pass
  // through raw as well, so read them from `limits`, which has the defaults.
  return {
    ...options,
    msbHome,
    instanceId,
    limits: limitsOf(options),
    layout: createGuestLayout(instanceId, {
      volumesMib: options.volumeLimits,
      dependencyKind: volumeKind,
      cacheKind: volumeKind,
    }),
    folderGrants: normalizeFolderGrants(options.folderGrants ?? []),
    appSyncRuntimePath: appSyncRuntimePath ? appSyncRuntime(appSyncRuntimePath) : null,
    packageArchivesPath: options.packageArchivesPath ?? null,
    audit: options.audit ?? (() => {}),
  }
}

export type BackendSettings = ReturnType<typeof resolveBackendOptions>
