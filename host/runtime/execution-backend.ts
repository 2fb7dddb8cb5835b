/*
 * Runs one app's commands, shell scripts and app process inside a microVM guest that boots on
 * demand. Work enters as a handle, which asks back through `sandboxFor` for the guest; that call
 * leads to `ensureSandbox`, which shares one boot among all callers. The boot loads the library,
 * ends old guests, prepares volumes, then starts the guest and sets folder ownership. A stop or
 * forced stop raises `generation`, and a boot that finds its own number outdated gives up and ends
 * its guest. A project must be prepared before work can start, and after `dispose` neither a
 * project nor work is accepted.
 */
import { randomUUID } from 'node:crypto'
import { lstatSync, realpathSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { RunningSandbox, SandboxLibrary } from '../../platform/sandbox/sandbox.ts'
import { errorMessage, hasErrorCode } from '../core/coded-error.ts'
import { withDeadline } from '../core/deadline.ts'
import { redactText } from '../core/redaction.ts'
import { UUID_PATTERN } from '../workspaces/paths.ts'
import {
  type AppOptions,
  type BackendState,
  type BackendStatus,
  type CommandOptions,
  ExecutionBackend,
  ExecutionContractError,
  type ExecutionHandle,
  type ExecutionResult,
  type ExecutionUsage,
  type GuestFilesystem,
  isFinalHandleState,
  type ProjectSpec,
  type PublicProject,
  type PublishedEndpoint,
  type ValidProjectSpec,
  validateAppOptions,
  validateArgv,
  validateCommandOptions,
  validateProjectSpec,
  validatePublishedEndpoint,
} from './execution-contract.ts'
import { type HandleBackend, type HandleWork, MicrosandboxExecutionHandle } from './execution-handle.ts'
import { type FolderGrant, normalizeFolderGrants } from './folder-grants.ts'
import { type GuestPlan, initializeOwnership, startGuest } from './guest-boot.ts'
import { type GuestFilesystemBackend, SecureGuestFilesystem } from './guest-filesystem.ts'
import { createGuestLayout, type GuestLayout, type VolumeKind, type VolumeSizes } from './guest-layout.ts'
import { allocateLoopbackPort } from './loopback-port.ts'
import { MaintenanceHold } from './maintenance-hold.ts'
import { isInside, type SandboxAssets } from './sandbox-assets.ts'
import { ownerLabels, sandboxNameOf, systemSnapshotRootOf } from './sandbox-identity.ts'
import { configureMicrosandbox, importMicrosandboxSdk } from './sandbox-library.ts'
import { KILL_TIMEOUT_MS, type RuntimeAudit, SandboxResources } from './sandbox-resources.ts'
import { SourceMeter } from './source-meter.ts'
import type { SourceWork } from './source-work.ts'

const MIB = 1024 ** 2
/**
 * The limit passed to the redaction of a failure text before the status shows it.
 */
const MAX_FAILURE = 2000
const MAX_SCRIPT_BYTES = MIB
const APP_SYNC_FILES = ['store.mjs', 'bridge.mjs', 'protocol.mjs', 'package.json']
const PORT_IN_USE = /address already in use|eaddrinuse|\bport\b.*in use|\bbind\b.*failed/is

/**
 * Both the defaults and the list of what may be set: the options type and the loop in
 * `requireNumbers` are derived from these keys, so a new entry here becomes a checked option by
 * itself.
 */
const NUMBERS = {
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

/**
 * The numeric settings are all optional and fall back to `NUMBERS`. Paths, image identity, assets
 * and source work have no default.
 */
export interface MicrosandboxBackendOptions extends Partial<typeof NUMBERS> {
  assets: SandboxAssets
  msbHome: string
  controlledRoot: string
  imageReference: string
  imageManifestDigest: string
  sourceWork: SourceWork
  instanceId?: string
  /**
   * Called once for every boot attempt, so a retry after a port conflict asks for another port.
   */
  allocatePort?: () => Promise<number>
  importSdk?: () => Promise<SandboxLibrary>
  /** Loads the guest image again when the library has lost it. */
  repairImage?: () => Promise<unknown>
  /**
   * True when left out: the sandbox goes with the backend, while the volumes go only if
   * `removeVolumesOnDispose` is set.
   */
  removeOnDispose?: boolean
  removeVolumesOnDispose?: boolean
  volumeLimits?: Partial<VolumeSizes>
  volumeKind?: VolumeKind
  folderGrants?: readonly FolderGrant[]
  appSyncRuntimePath?: string
  /**
   * Must be a folder below this instance's own snapshot root. It is read once in the constructor,
   * so booting from another snapshot takes a new backend.
   */
  systemSnapshotPath?: string
  audit?: RuntimeAudit
}

/**
 * The `asserts` return type lets the compiler treat the condition as true after the call, which is
 * how `#project` counts as non-null further on.
 */
function requireThat(condition: unknown, message: string): asserts condition {
  if (!condition) throw new ExecutionContractError(message)
}

/**
 * Only undefined or null takes the default. An explicit 0 is refused and not replaced: `cpus: 0`
 * and `cpus: 1.5` both throw, while a missing `cpus` becomes 1.
 */
function requireNumbers(options: Partial<typeof NUMBERS>): typeof NUMBERS {
  const numbers = { ...NUMBERS }
  for (const name of Object.keys(NUMBERS) as (keyof typeof NUMBERS)[]) {
    const value = options[name] ?? NUMBERS[name]
    requireThat(Number.isInteger(value) && value > 0, `${name} must be a positive integer`)
    numbers[name] = value
  }
  // The loop only sets a lower bound of 1; this adds the highest TCP port number.
  requireThat(numbers.guestPort <= 65_535, 'guestPort must be at most 65535')
  return numbers
}

/**
 * `lstat` doesn't follow a link in the last part of a path, so a linked folder is refused here,
 * and so is a linked file in the loop below.
 */
function requireAppSyncRuntime(path: string): string {
  const folder = resolve(path)
  const isFolder = lstatSync(folder, { throwIfNoEntry: false })?.isDirectory()
  requireThat(isFolder, 'Platform app-sync runtime must be a regular directory')
  for (const file of APP_SYNC_FILES) {
    const isFile = lstatSync(join(folder, file), { throwIfNoEntry: false })?.isFile()
    requireThat(isFile, `Platform app-sync runtime is missing ${file}`)
  }
  return folder
}

/**
 * The root itself is refused, because it holds the snapshots and is not one. A link in place of
 * the folder fails the `lstat` check.
 */
function requireSystemSnapshot(path: string, root: string): string {
  const folder = resolve(path)
  const isOwn = folder !== root && isInside(folder, root)
  const isFolder = lstatSync(folder, { throwIfNoEntry: false })?.isDirectory()
  requireThat(isOwn && isFolder, 'System snapshot is unavailable')
  return folder
}

/**
 * Walks the chain of causes, because the library's error may be wrapped in others. Code and text
 * must match on the same error; the walk ends at the first cause that is not an `Error`.
 */
function isImageMissing(error: unknown): boolean {
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    if (hasErrorCode(cause, 'image') && cause.message.includes('image not cached')) return true
  }
  return false
}

/**
 * A boot under way, with the generation it was started for. When that number differs from the
 * backend's, the boot has been overtaken and its guest must not be used.
 */
interface Boot {
  generation: number
  sandbox: Promise<RunningSandbox>
}

/** One app's guest: booted when something needs it, stopped with the app, and the same data in it each time. */
export class MicrosandboxExecutionBackend
  extends ExecutionBackend
  implements HandleBackend, GuestFilesystemBackend, GuestFilesystem
{
  override readonly kind = 'microsandbox'
  readonly instanceId: string
  readonly sandboxName: string
  readonly imageReference: string
  readonly imageManifestDigest: string
  readonly guestLayout: GuestLayout
  readonly guestFilesystem: SecureGuestFilesystem
  readonly sourceMeter: SourceMeter
  readonly workspaceQuotaBytes: number
  readonly maxProcesses: number
  readonly maxCommandOutputBytes: number
  readonly maxLogBytes: number
  readonly maxLogEntries: number
  readonly operationTimeoutMs: number
  readonly bootTimeoutMs: number
  readonly stopTimeoutMs: number
  backendState: BackendState = 'idle'
  /**
   * Raised by each new boot, each stop and each forced stop. Async boot steps compare their own
   * number with it after waiting, to learn whether they still count.
   */
  generation = 0
  /**
   * Set only when the guest is fully ready, and cleared before a stop begins. It is put back when
   * even the kill fails, so that a later stop can try again.
   */
  sandbox: RunningSandbox | null = null
  publishedEndpoint: PublishedEndpoint | null = null
  /**
   * Read at each boot. A change reaches the guest only through a restart, which
   * `replaceFolderGrants` does.
   */
  folderGrants: readonly FolderGrant[]

  readonly #options: MicrosandboxBackendOptions
  readonly #numbers: typeof NUMBERS
  readonly #appSyncRuntimePath: string | null
  readonly #systemSnapshotPath: string | null
  readonly #audit: RuntimeAudit
  /**
   * Work that has begun and not yet reported its end through `handleFinished`.
   */
  readonly #handles = new Set<ExecutionHandle>()
  /**
   * Remembers app handles after they have finished, so `stopApp` still accepts one whose process
   * has already ended. Being weak, it doesn't keep them in memory.
   */
  readonly #apps = new WeakSet<ExecutionHandle>()
  #app: ExecutionHandle | null = null
  #project: ValidProjectSpec | null = null
  /**
   * Set only after the cached image has passed the digest check.
   */
  #library: SandboxLibrary | null = null
  #resources: SandboxResources | null = null
  /**
   * Becomes true after one successful reconcile, and false again after a failed rollback, so that
   * the next boot repeats it.
   */
  #reconciled = false
  #volumes: GuestPlan['volumes'] | null = null
  /**
   * The last failure as redacted text for the status. A successful boot clears it.
   */
  #failure: string | null = null
  #boot: Boot | null = null
  /**
   * The stop under way, shared by callers that ask for one at the same time.
   */
  #stopping: Promise<void> | null = null
  #disposing = false
  #maintenance: MaintenanceHold | null = null

  /**
   * Checks the settings and folders but starts nothing: the library is loaded and the guest booted
   * only when a project is prepared.
   */
  constructor(options: MicrosandboxBackendOptions) {
    super()
    requireThat(options.assets, 'MicrosandboxExecutionBackend requires packaged runtime assets')
    requireThat(
      options.msbHome && options.controlledRoot,
      'MicrosandboxExecutionBackend requires controlled MSB_HOME paths',
    )
    requireThat(options.imageReference, 'Microsandbox imageReference is required')
    requireThat(
      /^sha256:[0-9a-f]{64}$/.test(options.imageManifestDigest),
      'Microsandbox imageManifestDigest must be a SHA-256 digest',
    )
    // Lowercased before the check and before names are derived from it, so the same UUID in
    // capitals leads to the same sandbox, labels and snapshot root.
    const instanceId = (options.instanceId ?? randomUUID()).toLowerCase()
    requireThat(UUID_PATTERN.test(instanceId), 'Microsandbox instanceId must be an opaque UUID')
    const numbers = requireNumbers(options)
    this.#options = options
    this.#numbers = numbers
    this.#audit = options.audit ?? (() => {})
    this.instanceId = instanceId
    this.sandboxName = sandboxNameOf(instanceId)
    this.imageReference = options.imageReference
    this.imageManifestDigest = options.imageManifestDigest
    this.maxProcesses = numbers.maxProcesses
    this.maxCommandOutputBytes = numbers.maxCommandOutputBytes
    this.maxLogBytes = numbers.maxLogBytes
    this.maxLogEntries = numbers.maxLogEntries
    this.operationTimeoutMs = numbers.operationTimeoutMs
    this.bootTimeoutMs = numbers.bootTimeoutMs
    this.stopTimeoutMs = numbers.stopTimeoutMs
    const { volumeLimits: volumesMib, volumeKind } = options
    this.guestLayout = createGuestLayout(instanceId, {
      volumesMib,
      dependencyKind: volumeKind,
      cacheKind: volumeKind,
    })
    // The layout counts in MiB and the meter in bytes: a quota of 512 MiB becomes 536,870,912.
    this.workspaceQuotaBytes = this.guestLayout.workspace.quotaMib * MIB
    this.folderGrants = normalizeFolderGrants(options.folderGrants ?? [])
    const { appSyncRuntimePath, systemSnapshotPath } = options
    this.#appSyncRuntimePath = appSyncRuntimePath ? requireAppSyncRuntime(appSyncRuntimePath) : null
    const snapshotRoot = systemSnapshotRootOf(resolve(options.msbHome), instanceId)
    this.#systemSnapshotPath = systemSnapshotPath
      ? requireSystemSnapshot(systemSnapshotPath, snapshotRoot)
      : null
    this.sourceMeter = new SourceMeter({
      sourceWork: options.sourceWork,
      quotaBytes: this.workspaceQuotaBytes,
      intervalMs: numbers.quotaCheckIntervalMs,
    })
    this.guestFilesystem = new SecureGuestFilesystem(this)
  }

  /**
   * Leaves out the host path of the workspace, which callers have no need to see.
   */
  get publicProject(): PublicProject | null {
    if (!this.#project) return null
    const { projectId, guestWorkspacePath, guestStatePath } = this.#project
    return { projectId, guestWorkspacePath, guestStatePath }
  }

  /**
   * True while a maintenance hold is in force and doesn't admit work; `#begin` then refuses new
   * handles.
   */
  get reconfiguring(): boolean {
    const hold = this.#maintenance
    return hold?.held === true && !hold.admitting
  }

  // ---- the contract

  override async prepareProject(given: ProjectSpec): Promise<PublicProject> {
    // Preparing the same project and folder again keeps a running guest. A different id or folder
    // stops the old guest first, because the source folder is fixed at boot.
    this.#requireAlive()
    const spec = validateProjectSpec(given)
    // Links are resolved first, so that two spellings of one folder compare as equal below and
    // don't cause a restart.
    const workspaceHostPath = realpathSync(spec.workspaceHostPath)
    requireThat(statSync(workspaceHostPath).isDirectory(), 'Microsandbox workspace must be a directory')
    await this.#options.sourceWork.run('refuseHardLinks', workspaceHostPath)
    const previous = this.#project
    if (
      previous &&
      (previous.projectId !== spec.projectId || previous.workspaceHostPath !== workspaceHostPath)
    ) {
      await this.stopProject()
    }
    // Must be set before `ensureSandbox`, which refuses to boot without a project. It stays set
    // when the boot fails, so later work can try the boot again.
    this.#project = Object.freeze({ ...spec, workspaceHostPath })
    this.sourceMeter.follow(workspaceHostPath)
    await this.ensureSandbox()
    return this.publicProject!
  }

  /**
   * Returns the handle at once; booting and running go on behind it.
   */
  override startCommand(argv: readonly string[], options?: CommandOptions): MicrosandboxExecutionHandle {
    const valid = validateCommandOptions(options)
    // With `||`, a timeout of 0 also takes the default of 120,000 ms, so no command gets an
    // unlimited time this way.
    const timeoutMs = valid.timeoutMs || this.#numbers.commandTimeoutMs
    return this.#begin({ kind: 'command', argv: validateArgv(argv), options: { ...valid, timeoutMs } })
  }

  override startShell(script: string, options: CommandOptions = {}): MicrosandboxExecutionHandle {
    requireThat(
      typeof script === 'string' && script.trim() !== '' && !script.includes('\0'),
      'Guest shell script must be a non-empty string without NUL bytes',
    )
    // Counts UTF-8 bytes, not characters: a script of 600,000 "é" is 1,200,000 bytes and is
    // refused, though its length is below 1,048,576.
    requireThat(Buffer.byteLength(script) <= MAX_SCRIPT_BYTES, 'Guest shell script exceeds the 1 MiB limit')
    return this.startCommand(['/bin/bash', '-lc', script], { ...options, source: options.source ?? 'shell' })
  }

  override spawnApp(argv: readonly string[], options: AppOptions): MicrosandboxExecutionHandle {
    const work: HandleWork = {
      kind: 'app',
      argv: validateArgv(argv, 'App command'),
      options: validateAppOptions(options),
    }
    const { guestPort } = this.#numbers
    // The port is published when the guest boots, so an app on any other guest port could not be
    // reached from the host.
    requireThat(
      work.options.guestPort === guestPort,
      `App guest port must match prepared Microsandbox port ${guestPort}`,
    )
    // One app at a time. The place becomes free when the handle reports its end through
    // `handleFinished`.
    requireThat(!this.#app, 'Microsandbox backend already has a running app handle')
    const handle = this.#begin(work)
    this.#app = handle
    this.#apps.add(handle)
    return handle
  }

  override async stopApp(handle: ExecutionHandle): Promise<ExecutionResult> {
    requireThat(this.#apps.has(handle), 'stopApp requires an app handle owned by this Microsandbox backend')
    // The handle is stopped first, so that its own result is known before the whole guest goes
    // down.
    const result = await handle.stop()
    await this.stopProject()
    return result
  }

  override async status(): Promise<BackendStatus> {
    const workspaceBytes = await this.sourceMeter.count()
    return this.#describe({ ...(await this.#readMetrics()), workspaceBytes })
  }

  /**
   * Calls that come during a stop wait for that same stop. After `dispose` nothing is stopped and
   * only the status is returned.
   */
  override async stopProject(): Promise<BackendStatus> {
    if (this.backendState !== 'disposed') {
      this.#stopping ??= this.#stopEverything().finally(() => {
        this.#stopping = null
      })
      await this.#stopping
    }
    return this.#describe({ workspaceBytes: this.sourceMeter.bytes })
  }

  override async dispose(): Promise<BackendStatus> {
    if (this.backendState !== 'disposed') {
      // Makes the stop end in `disposing` and not in `stopped`, so no new boot or work can slip in
      // while resources are being removed.
      this.#disposing = true
      // If the guest can't be stopped, the error leaves from here, before anything is removed and
      // before the state becomes `disposed`.
      await this.stopProject()
      await this.#removeWhatEnds()
      this.#project = null
      this.sourceMeter.follow(null)
      this.backendState = 'disposed'
    }
    return this.#describe({ workspaceBytes: 0 })
  }

  // ---- files

  readonly readGuestFile: GuestFilesystem['readGuestFile'] = (...args) =>
    this.guestFilesystem.readGuestFile(...args)
  /**
   * As arrow fields, these forwards keep their `this` when they are handed on as plain functions.
   */
  readonly writeGuestFile: GuestFilesystem['writeGuestFile'] = (...args) =>
    this.guestFilesystem.writeGuestFile(...args)
  readonly makeGuestDirectory: GuestFilesystem['makeGuestDirectory'] = (...args) =>
    this.guestFilesystem.makeGuestDirectory(...args)
  readonly listGuestDirectory: GuestFilesystem['listGuestDirectory'] = (...args) =>
    this.guestFilesystem.listGuestDirectory(...args)
  readonly statGuestPath: GuestFilesystem['statGuestPath'] = (...args) =>
    this.guestFilesystem.statGuestPath(...args)
  readonly guestPathExists: GuestFilesystem['guestPathExists'] = (...args) =>
    this.guestFilesystem.guestPathExists(...args)
  readonly assertGuestPathAccess: GuestFilesystem['assertGuestPathAccess'] = (...args) =>
    this.guestFilesystem.assertGuestPathAccess(...args)

  // ---- folder grants

  async replaceFolderGrants(given: readonly FolderGrant[]): Promise<Omit<FolderGrant, 'hostPath'>[]> {
    this.#requireAlive()
    const next = normalizeFolderGrants(given)
    // A loop and not a single check: several callers may wake at the same release, and the first
    // to go on takes a new hold that the others must wait for.
    while (this.#maintenance?.held) await this.#maintenance.released
    const hold = new MaintenanceHold('folder access change')
    this.#maintenance = hold
    const previous = this.folderGrants
    try {
      // Grants are given to the guest at boot, so the old guest must be gone before the new list
      // can hold.
      await this.stopProject()
      this.folderGrants = next
      if (this.#project) await this.ensureSandbox()
    } catch (error) {
      // What was taken away stays away, and what was to be added is not there.
      const kept = new Set(next.map(({ id }) => id))
      // Keeps only the ids found in both lists: with a and b before and b and c asked for, only b
      // remains.
      this.folderGrants = previous.filter(({ id }) => kept.has(id))
      if (this.#project) {
        // A failed rollback is recorded in the state and the audit, but the caller still gets the
        // first error.
        await this.ensureSandbox().catch((cause) => this.#rollbackFailed(hold.operation, cause))
      }
      throw error
    } finally {
      // Runs on success and failure alike; without it, later grant changes would wait forever.
      hold.release()
    }
    return this.folderGrants.map(({ id, guestPath, mode }) => ({ id, guestPath, mode }))
  }

  #rollbackFailed(operation: string, error: unknown): void {
    this.#fail(new Error(`Secure runtime ${operation} rollback failed: ${errorMessage(error)}`))
    // After this failure the earlier findings no longer count: the next boot reconciles and
    // prepares the volumes anew.
    this.#reconciled = false
    this.#volumes = null
    this.#audit('maintenance_rollback_failed', {
      instanceId: this.instanceId,
      operation,
      failure: this.#failure,
      stack: error instanceof Error ? error.stack?.slice(0, 4000) : undefined,
      outcome: 'failed',
    })
  }

  // ---- the guest

  /** The running guest, booted when there is none. */
  async ensureSandbox(): Promise<RunningSandbox> {
    const { backendState, sandbox } = this
    requireThat(
      !['stopping', 'disposing', 'disposed'].includes(backendState),
      `Microsandbox backend cannot prepare while ${backendState}`,
    )
    // Both are needed: after a failed stop the guest may still be set while the state is `failed`,
    // and then a new boot must end it first.
    if (sandbox && backendState === 'ready') return sandbox
    const project = this.#project
    requireThat(project, 'Microsandbox project is not prepared')
    const running = this.#boot
    if (running && running.generation !== this.generation) {
      // It was overtaken by a stop and ends without a guest.
      await running.sandbox.catch(() => {})
      // Starts over, because state, project and boot may all have changed during the wait.
      return this.ensureSandbox()
    }
    // Callers that come during a boot share its promise, so two guests are never started side by
    // side for one generation.
    if (running) return running.sandbox
    const generation = ++this.generation
    this.backendState = 'preparing'
    const boot: Boot = {
      generation,
      sandbox: this.#bootGuest(project, generation).finally(() => {
        // Runs only after `#boot` has been assigned, as a `finally` callback is never called
        // synchronously. The comparison keeps an old boot from clearing a newer one.
        if (this.#boot === boot) this.#boot = null
      }),
    }
    this.#boot = boot
    return boot.sandbox
  }

  /**
   * Repeats the whole boot for two causes only: an image lost from the cache, repaired at most
   * once, and a port conflict. Any other error ends it.
   */
  async #bootGuest(project: ValidProjectSpec, generation: number): Promise<RunningSandbox> {
    let repaired = false
    let attemptsLeft = this.#numbers.maxPortRetries
    for (;;) {
      try {
        const library = await this.#prepareLibrary()
        const sandbox = await this.#startGuest(library, project, generation)
        this.#failure = null
        return sandbox
      } catch (error) {
        const { repairImage } = this.#options
        // Comes before any retry: a boot that was overtaken must neither repair, nor try again,
        // nor mark the backend as failed.
        if (generation !== this.generation) throw superseded(error)
        if (!repaired && repairImage && isImageMissing(error)) {
          repaired = true
          try {
            await repairImage()
          } catch (repairError) {
            throw this.#bootFailed(generation, repairError)
          }
          this.#audit('image_cache_repaired', {
            instanceId: this.instanceId,
            imageManifestDigest: this.imageManifestDigest,
          })
          // The repair doesn't use up a port attempt.
          continue
        }
        // With the default of 4 there are four attempts in all: three conflicts leave 3, 2 and 1
        // and go round again, and the fourth leaves 0 and throws.
        attemptsLeft--
        if (attemptsLeft < 1 || !PORT_IN_USE.test(errorMessage(error))) {
          throw this.#bootFailed(generation, error)
        }
      }
    }
  }

  #bootFailed(generation: number, error: unknown): unknown {
    // A stop that came meanwhile has the last word about the state.
    if (generation === this.generation) this.#fail(error)
    return error
  }

  /** The loaded library, with the home as this app needs it. */
  async #prepareLibrary(): Promise<SandboxLibrary> {
    const { assets, msbHome, controlledRoot, importSdk = importMicrosandboxSdk } = this.#options
    const { imageReference, imageManifestDigest } = this
    if (!this.#library) {
      configureMicrosandbox({ assets, msbHome, controlledRoot })
      const library = await importSdk()
      // The reference is only a name, so the digest decides whether the cached image is the
      // expected one. On a mismatch the library is not kept, and the next boot checks again.
      const { manifestDigest } = await library.Image.inspect(imageReference)
      requireThat(
        manifestDigest === imageManifestDigest,
        `Cached guest image digest mismatch: expected ${imageManifestDigest}, found ${manifestDigest || 'missing'}`,
      )
      this.#library = library
    }
    // Ends a guest that an earlier failed stop left in place, before another is started under the
    // same name.
    await this.#stopSandbox('a new boot')
    await this.reconcileOwnedResources()
    // Prepared once and reused by later boots and retries. On an error the field stays null, so
    // the next attempt prepares them again.
    this.#volumes ??= await this.#ownedResources(this.#library).prepareVolumes(this.guestLayout.volumes)
    return this.#library
  }

  #ownedResources(library: SandboxLibrary): SandboxResources {
    this.#resources ??= new SandboxResources({
      library,
      msbHome: resolve(this.#options.msbHome),
      instanceId: this.instanceId,
      stopTimeoutMs: this.stopTimeoutMs,
      operationTimeoutMs: this.operationTimeoutMs,
      audit: this.#audit,
    })
    return this.#resources
  }

  /** Ends what an earlier process left running for this app; once, and before anything new starts. */
  async reconcileOwnedResources() {
    // Also returns zeros when the work was done before, so `reconciled: false` doesn't mean that
    // something failed.
    if (this.#reconciled || !this.#library) {
      return { reconciled: false, sandboxesStopped: 0, volumesPreserved: 0, snapshotsPreserved: 0 }
    }
    const found = await this.#ownedResources(this.#library).reconcile()
    // Set only after success, so a reconcile that throws is repeated at the next boot.
    this.#reconciled = true
    return found
  }

  async #startGuest(
    library: SandboxLibrary,
    project: ValidProjectSpec,
    generation: number,
  ): Promise<RunningSandbox> {
    const { allocatePort = allocateLoopbackPort } = this.#options
    const { guestPort, cpus, memoryMiB } = this.#numbers
    // Published on the loopback address only, so other machines can't reach the app through this
    // port.
    const port = { hostAddress: '127.0.0.1', hostPort: await allocatePort(), guestPort }
    if (this.#systemSnapshotPath !== null) await this.#ownedResources(library).removeSandbox()
    // Not awaited here: the promise is kept so that a guest which comes up after the deadline can
    // still be stopped.
    const starting = startGuest(library, {
      instanceId: this.instanceId,
      imageReference: this.imageReference,
      layout: this.guestLayout,
      volumes: this.#volumes ?? this.guestLayout.volumes,
      sourcePath: project.workspaceHostPath,
      appSyncRuntimePath: this.#appSyncRuntimePath,
      folderGrants: this.folderGrants,
      systemSnapshotPath: this.#systemSnapshotPath,
      cpus,
      memoryMiB,
      port,
      stopTimeoutMs: this.stopTimeoutMs,
    })
    let sandbox: RunningSandbox
    try {
      sandbox = await withDeadline(starting, this.bootTimeoutMs, 'Microsandbox boot', 'BOOT_TIMEOUT')
    } catch (error) {
      // It may still come up, when nobody waits for it any more.
      starting.then(
        (late) => this.#stopQuietly(late),
        () => {},
      )
      throw error
    }
    try {
      // Checked before and after the ownership step, because a stop can arrive during either wait.
      // A guest whose generation has passed is stopped below and never published.
      this.#requireCurrent(generation)
      await withDeadline(
        initializeOwnership(sandbox, this.guestLayout, this.operationTimeoutMs),
        this.operationTimeoutMs,
        'Guest volume initialization',
      )
      this.#requireCurrent(generation)
    } catch (error) {
      await this.#stopQuietly(sandbox)
      throw error
    }
    // No wait lies between the last check and the `ready` state, so a stop can't come in between.
    this.sandbox = sandbox
    this.publishedEndpoint = validatePublishedEndpoint({ port: port.hostPort, guestPort })
    this.backendState = 'ready'
    return sandbox
  }

  #requireCurrent(generation: number): void {
    if (generation !== this.generation) throw superseded()
  }

  async #stopQuietly(sandbox: RunningSandbox): Promise<void> {
    try {
      await sandbox.stopWithTimeout(this.stopTimeoutMs)
      await sandbox.detach()
    } catch {
      // The next boot finds it by its name and ends it.
    }
  }

  async #stopSandbox(reason: string): Promise<void> {
    const { sandbox, publishedEndpoint } = this
    if (!sandbox) return
    // Cleared before the wait, so that nobody is handed a guest that is going down.
    this.sandbox = null
    this.publishedEndpoint = null
    try {
      await sandbox.stopWithTimeout(this.stopTimeoutMs)
    } catch (stopError) {
      // The kill is tried only when the orderly stop fails. If it fails too, guest and endpoint
      // are put back and both errors are thrown together.
      try {
        await sandbox.killWithTimeout(KILL_TIMEOUT_MS)
      } catch (killError) {
        this.sandbox = sandbox
        this.publishedEndpoint = publishedEndpoint
        const error = new AggregateError([stopError, killError], 'Microsandbox could not be stopped')
        this.#fail(error)
        throw error
      }
      // The kill worked, so the stop goes on, but the status still tells why force was needed.
      this.#failure = describeFailure(stopError)
      this.#audit('forced_cleanup', {
        instanceId: this.instanceId,
        sandboxName: this.sandboxName,
        reason,
      })
    }
    await sandbox.detach().catch(() => {
      // Nothing is left to hold.
    })
  }

  async #stopEverything(): Promise<void> {
    // Raised first, so that a boot under way sees at its next check that it has been overtaken.
    this.generation++
    this.backendState = 'stopping'
    // A copy, since handles take themselves out of the set as they finish.
    const active = [...this.#handles]
    await Promise.all(
      active.map((handle) => handle.cancel({ reason: handle.kind === 'app' ? 'stopped' : 'canceled' })),
    )
    // File work is drained while the guest still runs.
    await this.guestFilesystem.drain('filesystem drain')
    // A boot that was overtaken ends its guest itself; until then the source may still be in use.
    await this.#boot?.sandbox.catch(() => {})
    await this.#stopSandbox('project stop')
    this.backendState = this.#disposing ? 'disposing' : 'stopped'
  }

  /** Ends the whole guest at once, for work in it that can't be ended otherwise. */
  async forceStop(given: string): Promise<void> {
    // Taken before the fields are cleared, so that the guest can still be killed and, if that
    // fails, put back.
    const { sandbox, publishedEndpoint, instanceId, sandboxName } = this
    const reason = redactText(given, { maxLength: 1000 })
    this.#audit('forced_cleanup', { instanceId, sandboxName, reason })
    this.generation++
    this.sandbox = null
    this.publishedEndpoint = null
    // During a stop the state is left alone, because `#stopEverything` sets the final one itself.
    if (this.backendState !== 'stopping') this.backendState = 'stopped'
    this.#failure ??= reason
    // Without a guest there may still be a boot under way; the raised generation makes it end its
    // own guest.
    if (!sandbox) return
    try {
      await withDeadline(
        sandbox.killWithTimeout(KILL_TIMEOUT_MS),
        this.operationTimeoutMs,
        'Microsandbox forced stop',
      )
    } catch (error) {
      const message = errorMessage(error).slice(0, 500)
      // The failure is reported through audit and state and not thrown, so callers must look at
      // `backendState` to learn of it.
      this.#audit('forced_cleanup_failed', { instanceId, sandboxName, reason, error: message })
      this.sandbox = sandbox
      this.publishedEndpoint = publishedEndpoint
      this.backendState = 'failed'
      return
    }
    await sandbox.detach().catch(() => {
      // Nothing is left to hold.
    })
  }

  async #removeWhatEnds(): Promise<void> {
    const { removeOnDispose = true, removeVolumesOnDispose = false } = this.#options
    // If the library was never loaded, this backend has started nothing, and nothing is removed.
    if (!this.#library) return
    const resources = this.#ownedResources(this.#library)
    try {
      if (removeOnDispose) await resources.removeSandbox('Microsandbox dispose stop')
      if (removeVolumesOnDispose) await resources.removeVolumes()
    } catch (error) {
      // Not thrown, so `dispose` still completes; an earlier failure text is kept in preference to
      // this one.
      this.#failure ??= describeFailure(error)
    }
  }

  // ---- work in the guest

  #begin(work: HandleWork): MicrosandboxExecutionHandle {
    requireThat(this.#project, 'Microsandbox project is not prepared')
    // The states `idle`, `stopped` and `failed` are allowed, as the handle boots the guest through
    // `sandboxFor` when it needs one.
    const isClosed = this.reconfiguring || ['stopping', 'disposing', 'disposed'].includes(this.backendState)
    requireThat(!isClosed, `Microsandbox backend cannot start work while ${this.backendState}`)
    const handle = new MicrosandboxExecutionHandle(this, work)
    // Added before `run`, because `sandboxFor` refuses a handle that is not in the set.
    this.#handles.add(handle)
    void handle.run()
    return handle
  }

  async sandboxFor(handle: ExecutionHandle): Promise<RunningSandbox> {
    this.#requireAlive()
    const sandbox = await this.ensureSandbox()
    // Checked after the boot, which can take long: a handle canceled meanwhile must not start its
    // work in the new guest.
    requireThat(this.#handles.has(handle), 'Microsandbox execution handle is no longer active')
    return sandbox
  }

  handleFinished(handle: ExecutionHandle): void {
    this.#handles.delete(handle)
    // Compared first, so that the end of an ordinary command doesn't free the place of the running
    // app.
    if (this.#app === handle) this.#app = null
  }

  // ---- what it tells

  #requireAlive(): void {
    requireThat(this.backendState !== 'disposed', 'Microsandbox execution backend is disposed')
  }

  #fail(error: unknown): void {
    this.backendState = 'failed'
    this.#failure = describeFailure(error)
  }

  async #readMetrics(): Promise<Partial<ExecutionUsage>> {
    if (!this.sandbox || this.backendState !== 'ready') return {}
    try {
      const metrics = await withDeadline(
        this.sandbox.metrics(),
        this.operationTimeoutMs,
        'Microsandbox metrics',
      )
      // Turns missing or non-numeric values into 0. For the memory limit a 0 is then replaced by
      // the configured size, by default 1024 MiB or 1,073,741,824 bytes.
      const number = (value: unknown) => Number(value) || 0
      return {
        cpuPercent: number(metrics.cpuPercent),
        memoryBytes: number(metrics.memoryBytes),
        memoryLimitBytes: number(metrics.memoryLimitBytes) || this.#numbers.memoryMiB * MIB,
        diskReadBytes: number(metrics.diskReadBytes),
        diskWriteBytes: number(metrics.diskWriteBytes),
        networkRxBytes: number(metrics.networkRxBytes),
        networkTxBytes: number(metrics.networkTxBytes),
        uptimeMs: number(metrics.uptimeMs),
      }
    } catch {
      // A guest that is just ending has none; the rest of the status is true all the same.
      return {}
    }
  }

  /**
   * Builds the status from the fields as they are now, without waiting. The endpoint is copied, so
   * a caller can't change the backend's own.
   */
  #describe(usage: ExecutionUsage): BackendStatus {
    const { guestLayout, publishedEndpoint } = this
    const numbers = this.#numbers
    // A disk volume has a fixed size and the other kind a quota; both are shown in MiB under the
    // volume's key.
    const sizes = guestLayout.volumes.map((volume) => [
      volume.key,
      volume.kind === 'disk' ? volume.sizeMib : volume.quotaMib,
    ])
    return {
      state: this.backendState,
      kind: this.kind,
      project: this.publicProject,
      sandbox: this.sandbox && {
        name: this.sandboxName,
        labels: ownerLabels(this.instanceId),
        endpoint: publishedEndpoint && { ...publishedEndpoint },
      },
      active: [...this.#handles]
        .filter(({ state }) => !isFinalHandleState(state))
        .map((handle) => handle.getStatus()),
      resources: {
        limits: {
          cpus: numbers.cpus,
          memoryMiB: numbers.memoryMiB,
          processes: numbers.maxProcesses,
          commandTimeoutMs: numbers.commandTimeoutMs,
          commandOutputBytes: numbers.maxCommandOutputBytes,
          logBytes: numbers.maxLogBytes,
          logEntries: numbers.maxLogEntries,
          workspaceBytes: this.workspaceQuotaBytes,
          volumesMib: Object.fromEntries(sizes),
          tmpMib: guestLayout.tmp.sizeMib,
        },
        usage,
      },
      error: this.#failure,
    }
  }
}

function superseded(cause?: unknown): ExecutionContractError {
  return new ExecutionContractError('Microsandbox startup was superseded', { cause })
}

/**
 * An empty message gets a fixed text, so a failure never shows as an empty error in the status.
 */
function describeFailure(error: unknown): string {
  return redactText(errorMessage(error) || 'Microsandbox startup failed', { maxLength: MAX_FAILURE })
}
