/*
 * Gives one app a guest and runs everything of that app in it. Commands, shell scripts and the app
 * server become handles, for which `sandboxFor` supplies the guest, booting it if need be.
 * `prepareProject` has to come first, because it sets the source folder that boots and the size
 * meter work with. A stop closes the machine to new work, cancels the handles, drains the file
 * operations and then stops the guest. Maintenance and folder changes reserve the guest through
 * `#maintenance`, which new work checks before it begins.
 */
import { realpathSync, statSync } from 'node:fs'
import type { RunningSandbox } from '../../../platform/sandbox/sandbox.ts'
import { withDeadline } from '../../core/async/deadline.ts'
import { SingleFlight } from '../../core/async/single-flight.ts'
import { errorMessage, errorStack } from '../../core/coded-error.ts'
import { redactText } from '../../core/redaction.ts'
import {
  type AppOptions,
  type BackendState,
  type BackendStatus,
  type CommandOptions,
  ExecutionBackend,
  type ExecutionHandle,
  type ExecutionResult,
  type ExecutionUsage,
  type ProjectSpec,
  type PublicProject,
  type PublishedEndpoint,
  requireThat,
  type ValidProjectSpec,
  validateAppOptions,
  validateArgv,
  validateCommandOptions,
  validateProjectSpec,
} from '../contract/execution-contract.ts'
import { MaintenanceHold } from '../disks/maintenance-hold.ts'
import { GuestLease, type MaintainedGuest, type MaintenanceLease } from '../disks/maintenance-lease.ts'
import { hashStateContent, locateStateDisk } from '../disks/state-disk.ts'
import { SystemSnapshots } from '../disks/system-snapshots.ts'
import {
  type FolderGrant,
  findLostFolders,
  normalizeFolderGrants,
  type OnFolderLost,
} from '../folders/folder-grants.ts'
import type { GuestLayout } from '../policy/guest-layout.ts'
import { ownerLabels, sandboxNameOf } from '../sandbox/sandbox-identity.ts'
import { SourceMeter } from '../source/source-meter.ts'
import {
  type BackendLimits,
  type BackendSettings,
  type MicrosandboxBackendOptions,
  resolveBackendOptions,
} from './backend-options.ts'
import { type HandleBackend, type HandleWork, MicrosandboxExecutionHandle } from './execution-handle.ts'
import { type GuestFilesystemBackend, SecureGuestFilesystem } from './guest-filesystem.ts'
import { GuestMachine } from './guest-machine.ts'

const MIB = 1024 ** 2
const MAX_SCRIPT_BYTES = MIB

/** Runs one app's commands, its server and its file operations in a guest that boots when it is needed. */
export class MicrosandboxExecutionBackend
  extends ExecutionBackend
  implements HandleBackend, GuestFilesystemBackend
{
  override readonly kind = 'microsandbox'
  readonly imageReference: string
  readonly imageManifestDigest: string
  readonly guestLayout: GuestLayout
  readonly limits: BackendLimits
  override readonly files: SecureGuestFilesystem
  readonly sourceMeter: SourceMeter
  readonly systemSnapshots: SystemSnapshots
  /**
   * Replaced as a whole, never changed in place: by `replaceFolderGrants`, and by a boot that
   * finds folders lost.
   */
  folderGrants: readonly FolderGrant[]
  #onFolderLost: OnFolderLost = () => {}
  readonly #settings: BackendSettings
  readonly #machine: GuestMachine
  /** What hasn't ended yet. */
  readonly #handles = new Set<MicrosandboxExecutionHandle>()
  /**
   * Keeps knowing an app handle after it has ended, when `#app` is already empty, so `stopApp`
   * accepts it then too.
   */
  readonly #apps = new WeakSet<ExecutionHandle>()
  #app: ExecutionHandle | null = null
  /**
   * Null until a project is prepared, and again after disposal; without it neither a boot nor a
   * handle can begin.
   */
  #project: ValidProjectSpec | null = null
  readonly #stopping = new SingleFlight<void>()
  /**
   * Read at the end of a stop, where it decides whether the machine is also disposed.
   */
  #isDisposing = false
  #maintenance: MaintenanceHold | null = null

  constructor(options: MicrosandboxBackendOptions) {
    super()
    const settings = resolveBackendOptions(options)
    this.#settings = settings
    this.#machine = new GuestMachine(settings)
    // The library is handed over as a function, so building a backend does not load it.
    this.systemSnapshots = new SystemSnapshots({ ...settings, library: () => this.#machine.loadLibrary() })
    this.imageReference = settings.imageReference
    this.imageManifestDigest = settings.imageManifestDigest
    this.guestLayout = settings.layout
    this.limits = settings.limits
    this.folderGrants = settings.folderGrants
    this.sourceMeter = new SourceMeter({
      sourceWork: settings.sourceWork,
      quotaBytes: settings.layout.workspace.quotaMib * MIB,
      intervalMs: settings.limits.quotaCheckIntervalMs,
    })
    // Comes last because it receives the backend itself, whose limits, layout and meter are set by
    // now.
    this.files = new SecureGuestFilesystem(this)
  }

  get backendState(): BackendState {
    return this.#machine.state
  }

  get generation(): number {
    return this.#machine.generation
  }

  get sandbox(): RunningSandbox | null {
    return this.#machine.sandbox
  }

  get publishedEndpoint(): PublishedEndpoint | null {
    return this.#machine.endpoint
  }

  /**
   * Leaves out the path on the host, which the status would otherwise pass on.
   */
  get publicProject(): PublicProject | null {
    if (!this.#project) return null
    const { projectId, guestWorkspacePath, guestStatePath } = this.#project
    return { projectId, guestWorkspacePath, guestStatePath }
  }

  /** From now on a guest boots only for work. */
  get #isClosing(): boolean {
    return this.#settings.closing?.aborted === true
  }

  /** Whether somebody has the guest to itself, so that nothing else may begin there. */
  get reconfiguring(): boolean {
    const hold = this.#maintenance
    // A hold that admits work does not count here, although the maintenance still lasts.
    return hold?.held === true && !hold.admitting
  }

  override async prepareProject(given: ProjectSpec): Promise<PublicProject> {
    this.#requireAlive()
    const spec = validateProjectSpec(given)
    // Resolves links first, so that two names of one folder count as the same source below.
    const workspaceHostPath = realpathSync(spec.workspaceHostPath)
    requireThat(statSync(workspaceHostPath).isDirectory(), 'Microsandbox workspace must be a directory')
    // Comes before any change: if the folder is refused, the earlier project and its guest stay as
    // they are.
    await this.#settings.sourceWork.run('refuseHardLinks', workspaceHostPath)
    const { projectId, workspaceHostPath: previousPath } = this.#project ?? {}
    const isOther = projectId !== spec.projectId || previousPath !== workspaceHostPath
    // The same project in the same folder keeps its guest. Any other must stop it first, since
    // that guest was booted for the old source.
    if (this.#project && isOther) await this.stopProject()
    this.#project = Object.freeze({ ...spec, workspaceHostPath })
    this.sourceMeter.follow(workspaceHostPath)
    await this.ensureSandbox()
    return this.publicProject!
  }

  async ensureSandbox(): Promise<RunningSandbox> {
    requireThat(this.#project, 'Microsandbox project is not prepared')
    return this.#machine.ensure({
      sourcePath: this.#project.workspaceHostPath,
      // Calling this has effects: it reports lost folders and shortens `folderGrants`. So the
      // machine gets the function and not a finished list.
      presentFolders: () => this.#presentFolders(),
      systemSnapshotPath: this.systemSnapshots.activePath,
    })
  }

  /** What the person has deleted, moved or unplugged since granting it is lost: the app runs with the others. */
  async #presentFolders(): Promise<readonly FolderGrant[]> {
    const lost = await findLostFolders(this.folderGrants)
    for (const [{ id }, reason] of lost) this.#onFolderLost(id, reason)
    // `lost` is keyed by the grant objects themselves, so this compares identity and not ids.
    this.folderGrants = this.folderGrants.filter((grant) => !lost.has(grant))
    return this.folderGrants
  }

  /** Ends what an earlier process left running for this app. */
  reconcileOwnedResources(): ReturnType<GuestMachine['reconcile']> {
    return this.#machine.reconcile()
  }

  override startCommand(argv: readonly string[], options?: CommandOptions): MicrosandboxExecutionHandle {
    const valid = validateCommandOptions(options)
    // With `||`, a timeout of 0 would also take the default limit and not mean "no limit".
    const timeoutMs = valid.timeoutMs || this.limits.commandTimeoutMs
    return this.#begin({ kind: 'command', argv: validateArgv(argv), options: { ...valid, timeoutMs } })
  }

  override startShell(script: string, options: CommandOptions = {}): MicrosandboxExecutionHandle {
    requireThat(
      typeof script === 'string' && script.trim() !== '' && !script.includes('\0'),
      'Guest shell script must be a non-empty string without NUL bytes',
    )
    // Counts bytes and not characters: an "ä" takes two.
    requireThat(Buffer.byteLength(script) <= MAX_SCRIPT_BYTES, 'Guest shell script exceeds the 1 MiB limit')
    return this.startCommand(['/bin/bash', '-lc', script], { ...options, source: options.source ?? 'shell' })
  }

  override spawnApp(argv: readonly string[], options: AppOptions): MicrosandboxExecutionHandle {
    const command = validateArgv(argv, 'App command')
    const valid = validateAppOptions(options)
    const { guestPort } = this.limits
    requireThat(
      valid.guestPort === guestPort,
      `App guest port must match prepared Microsandbox port ${guestPort}`,
    )
    // Nothing is awaited between this check and the assignment below, so two calls cannot both get
    // through.
    requireThat(!this.#app, 'Microsandbox backend already has a running app handle')
    const handle = this.#begin({ kind: 'app', argv: command, options: valid })
    this.#app = handle
    this.#apps.add(handle)
    return handle
  }

  #begin(work: HandleWork): MicrosandboxExecutionHandle {
    requireThat(this.#project, 'Microsandbox project is not prepared')
    requireThat(
      !this.reconfiguring && !this.#machine.isClosed,
      `Microsandbox backend cannot start work while ${this.backendState}`,
    )
    const handle = new MicrosandboxExecutionHandle(this, work)
    // The handle must be in the set before it runs, because `sandboxFor` refuses one that is not.
    // `run` is not awaited: the caller gets the handle at once and learns the outcome from its
    // `result`.
    this.#handles.add(handle)
    void handle.run()
    return handle
  }

  async sandboxFor(handle: MicrosandboxExecutionHandle): Promise<RunningSandbox> {
    this.#requireAlive()
    const sandbox = await this.ensureSandbox()
    // Checked after the wait, since the handle may have been canceled or finished while the guest
    // was booting.
    requireThat(this.#handles.has(handle), 'Microsandbox execution handle is no longer active')
    return sandbox
  }

  handleFinished(handle: MicrosandboxExecutionHandle): void {
    this.#handles.delete(handle)
    // A command that ends must not clear the app's place, hence the comparison.
    if (this.#app === handle) this.#app = null
  }

  forceStop(reason: string): Promise<void> {
    return this.#machine.forceStop(reason)
  }

  /**
   * Ends more than the app: the whole guest stops with it, and commands that still run are
   * canceled. The result is that of the app's own stop.
   */
  override async stopApp(handle: ExecutionHandle): Promise<ExecutionResult> {
    requireThat(this.#apps.has(handle), 'stopApp requires an app handle owned by this Microsandbox backend')
    const result = await handle.stop()
    await this.stopProject()
    return result
  }

  /**
   * Calls that come during a stop share it. On a disposed backend it only describes the state.
   */
  override async stopProject(): Promise<BackendStatus> {
    if (this.backendState !== 'disposed') {
      await this.#stopping.run(() => this.#stopEverything())
    }
    return this.#describe({ workspaceBytes: this.sourceMeter.bytes })
  }

  async #stopEverything(): Promise<void> {
    // Closed first, so that `#begin` refuses new work and the handles canceled next are all there
    // are.
    this.#machine.close()
    await this.#cancelHandles()
    await this.files.drain('filesystem drain').catch(() => {
      // What hangs there ends with the guest; left running, neither would ever end.
    })
    await this.#machine.stop()
    if (this.#isDisposing) await this.#machine.dispose()
  }

  async #cancelHandles(): Promise<void> {
    // Works on a copy, as handles leave the set when they finish. An app ends as `stopped`, a
    // command as `canceled`.
    const ending = [...this.#handles].map((handle) =>
      handle.cancel({ reason: handle.kind === 'app' ? 'stopped' : 'canceled' }),
    )
    await Promise.all(ending)
  }

  override async dispose(): Promise<BackendStatus> {
    if (this.backendState !== 'disposed') {
      // A stop that has begun would leave the guest ready for the next boot.
      await Promise.allSettled([this.#stopping.current])
      // Set only after an earlier stop has settled, so that `stopProject` begins a new one that
      // sees the flag to its end.
      this.#isDisposing = true
      await this.stopProject()
      this.#project = null
      this.sourceMeter.follow(null)
    }
    return this.#describe({ workspaceBytes: 0 })
  }

  #requireAlive(): void {
    requireThat(this.backendState !== 'disposed', 'Microsandbox execution backend is disposed')
  }

  /** Ends all that runs in the guest and gives it to `work` alone. It never waits for another maintenance. */
  async withMaintenance<T>(
    operation: string,
    work: (lease: MaintenanceLease) => T | Promise<T>,
    { resume = true }: { resume?: boolean } = {},
  ): Promise<T> {
    // A maintenance stops the guest on its way: its name says more than the state that it passes through.
    requireThat(!this.#maintenance?.held, `Secure runtime is busy with ${this.#maintenance?.operation}`)
    requireThat(
      !this.#machine.isClosed,
      `Secure runtime is ${this.backendState} and cannot begin ${operation}`,
    )
    const hold = new MaintenanceHold(operation)
    // No wait lies between the check above and this line, so two maintenances cannot both take the
    // guest.
    this.#maintenance = hold
    const lease = new GuestLease(hold, this.#maintainedGuest(operation), { resume })
    let result: T
    try {
      // The hold is already in place, so no ordinary work can slip in behind the handles that end
      // here.
      await this.#cancelHandles()
      await this.files.drain(`${operation} filesystem drain`)
      await this.ensureSandbox()
      result = await work(lease)
    } catch (error) {
      // The first error is the one the caller needs, so a release that fails as well only goes to
      // the audit.
      await lease.release().catch((cause) => this.#resumeFailed(operation, cause))
      throw error
    }
    // Stands outside the `try`: if it fails, the caller hears of it even though the work
    // succeeded, and the lease is not released twice.
    await lease.release()
    return result
  }

  /**
   * Hands out functions for whatever can change during a maintenance, so that the lease asks for
   * the present state and not for the one at the start.
   */
  #maintainedGuest(operation: string): MaintainedGuest {
    const { msbHome, layout } = this.#settings
    return {
      snapshots: this.systemSnapshots,
      operationTimeoutMs: this.limits.operationTimeoutMs,
      isAttached: () => this.sandbox !== null,
      // After a failure, or once the app closes, the guest is not to be kept.
      isKept: () => this.backendState !== 'failed' && !this.#isClosing,
      ensure: () => this.ensureSandbox(),
      stop: () => this.stopProject(),
      locateStateDisk: async () => locateStateDisk(await this.#machine.loadLibrary(), msbHome, layout),
      rollbackFailed: (error) => this.#rollbackFailed(operation, error),
    }
  }

  /** Changes whenever anything in `/state` does. */
  async readStateContentDigest(): Promise<string> {
    // Refuses at once when busy, while `replaceFolderGrants` waits for its turn. If no guest runs,
    // reading the digest boots one.
    requireThat(
      !this.#maintenance?.held && !this.#machine.isClosed,
      'Secure runtime is busy and cannot inspect managed state',
    )
    return hashStateContent(await this.ensureSandbox())
  }

  /** `onLost` hears of each folder that a later boot no longer finds, and leaves out for good. */
  async replaceFolderGrants(
    given: readonly FolderGrant[],
    onLost: OnFolderLost,
  ): Promise<Omit<FolderGrant, 'hostPath'>[]> {
    this.#requireAlive()
    const next = normalizeFolderGrants(given)
    // A loop, because another waiting call may take the guest first once the hold is released.
    while (this.#maintenance?.held) await this.#maintenance.released
    const hold = new MaintenanceHold('folder access change')
    this.#maintenance = hold
    const previous = this.folderGrants
    try {
      await this.stopProject()
      // One lost folder is enough to refuse the whole change, whereas a boot just leaves such
      // folders out.
      const [lost] = (await findLostFolders(next)).keys()
      requireThat(!lost, `Folder grant source is unavailable or no longer canonical: ${lost?.id}`)
      this.folderGrants = next
      this.#onFolderLost = onLost
      // Without a project, or while the app closes, the new grants are only noted for a later
      // boot.
      if (this.#project && !this.#isClosing) await this.ensureSandbox()
    } catch (error) {
      // What was taken away stays away, and what was to be added is not there.
      const kept = new Set(next.map(({ id }) => id))
      // If `a` and `b` were granted and `b` and `c` are asked for, a failure leaves just `b`, in
      // the form it had before.
      this.folderGrants = previous.filter(({ id }) => kept.has(id))
      if (this.#project && !this.#isClosing) {
        // If this boot fails too, the machine is marked as failed, but the caller still gets the
        // first error.
        await this.ensureSandbox().catch((cause) => this.#rollbackFailed(hold.operation, cause))
      }
      throw error
    } finally {
      // Runs after success and failure alike; otherwise those who wait for `released` would wait
      // forever.
      hold.release()
    }
    return this.folderGrants.map(({ id, guestPath, mode }) => ({ id, guestPath, mode }))
  }

  #resumeFailed(operation: string, cause: unknown): void {
    const { audit, instanceId } = this.#settings
    // The text goes into the audit, so it is redacted and cut to 2000 characters.
    const error = redactText(errorMessage(cause), { maxLength: 2000 })
    audit('maintenance_resume_failed', { instanceId, operation, error, outcome: 'failed' })
  }

  #rollbackFailed(operation: string, error: unknown): void {
    const { audit, instanceId } = this.#settings
    // Comes before the audit entry, which reads `failure` back from the machine.
    this.#machine.fail(new Error(`Secure runtime ${operation} rollback failed: ${errorMessage(error)}`))
    this.#machine.distrust()
    audit('maintenance_rollback_failed', {
      instanceId,
      operation,
      failure: this.#machine.failure,
      stack: errorStack(error),
      outcome: 'failed',
    })
  }

  override async status(): Promise<BackendStatus> {
    const workspaceBytes = await this.sourceMeter.recent()
    // The meter's figure comes last, so it wins over a field of the same name in the metrics.
    return this.#describe({ ...(await this.#readMetrics()), workspaceBytes })
  }

  async #readMetrics(): Promise<Partial<ExecutionUsage>> {
    if (!this.sandbox || this.backendState !== 'ready') return {}
    const { operationTimeoutMs, memoryMiB } = this.limits
    try {
      // The deadline keeps a guest that no longer answers from holding up the status.
      const metrics = await withDeadline(this.sandbox.metrics(), operationTimeoutMs, 'Microsandbox metrics')
      // A limit reported as 0 gives way to the configured one: 1024 MiB become 1,073,741,824
      // bytes.
      return { ...metrics, memoryLimitBytes: metrics.memoryLimitBytes || memoryMiB * MIB }
    } catch {
      // A guest that is just ending has none; the rest of the status is true all the same.
      return {}
    }
  }

  #describe(usage: ExecutionUsage): BackendStatus {
    const { limits, guestLayout, publishedEndpoint } = this
    const { instanceId } = this.#settings
    // A disk volume is bounded by its own size, any other kind by a quota; both are in MiB.
    const sizes = guestLayout.volumes.map((volume) => [
      volume.key,
      volume.kind === 'disk' ? volume.sizeMib : volume.quotaMib,
    ])
    return {
      state: this.backendState,
      kind: this.kind,
      project: this.publicProject,
      sandbox: this.sandbox && {
        name: sandboxNameOf(instanceId),
        labels: ownerLabels(instanceId),
        endpoint: publishedEndpoint && { ...publishedEndpoint },
      },
      active: [...this.#handles].map((handle) => handle.getStatus()),
      resources: {
        limits: {
          cpus: limits.cpus,
          memoryMiB: limits.memoryMiB,
          processes: limits.maxProcesses,
          commandTimeoutMs: limits.commandTimeoutMs,
          commandOutputBytes: limits.maxCommandOutputBytes,
          logBytes: limits.maxLogBytes,
          logEntries: limits.maxLogEntries,
          workspaceBytes: guestLayout.workspace.quotaMib * MIB,
          volumesMib: Object.fromEntries(sizes),
          tmpMib: guestLayout.tmp.sizeMib,
        },
        usage,
      },
      error: this.#machine.failure,
    }
  }
}
