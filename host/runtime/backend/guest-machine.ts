import { setTimeout as sleep } from 'node:timers/promises'
import type { RunningSandbox, SandboxLibrary } from '../../../platform/sandbox/sandbox.ts'
import { withDeadline } from '../../core/async/deadline.ts'
import { errorMessage, hasErrorCode } from '../../core/coded-error.ts'
import { redactText } from '../../core/redaction.ts'
import {
  type BackendState,
  ExecutionContractError,
  type PublishedEndpoint,
  requireThat,
  validatePublishedEndpoint,
} from '../contract/execution-contract.ts'
import type { FolderGrant } from '../folders/folder-grants.ts'
import type { GuestVolume } from '../policy/guest-layout.ts'
import { sandboxNameOf } from '../sandbox/sandbox-identity.ts'
import { configureMicrosandbox, importMicrosandboxSdk } from '../sandbox/sandbox-library.ts'
import { KILL_TIMEOUT_MS, SandboxResources } from '../sandbox/sandbox-resources.ts'
import type { BackendSettings } from './backend-options.ts'
import { initializeOwnership, startGuest } from './guest-boot.ts'
import { allocateLoopbackPort } from './loopback-port.ts'

const MAX_FAILURE = 2000
const BOOT_LOOK_MS = 100
const PORT_IN_USE = /address already in use|eaddrinuse|\bport\b.*in use|\bbind\b.*failed/is
/** How a start fails when the image has lost files that every guest needs. */
const CANNOT_RUN = /^The guest ended while it started|^Could not initialize|getpwnam/
const CLOSED_STATES: BackendState[] = ['stopping', 'disposing', 'disposed']

/** What a guest sees of this computer besides its own volumes. */
export interface GuestSource {
  sourcePath: string
  /** The granted folders that are there now. */
  presentFolders(): Promise<readonly FolderGrant[]>
  systemSnapshotPath: string | null
}

interface Boot {
  generation: number
  sandbox: Promise<RunningSandbox>
}

function mayLackImage(error: unknown): boolean {
  if (CANNOT_RUN.test(errorMessage(error))) return true
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    if (hasErrorCode(cause, 'image') && cause.message.includes('image not cached')) return true
  }
  return false
}

function superseded(cause?: unknown): ExecutionContractError {
  return new ExecutionContractError('Microsandbox startup was superseded', { cause })
}

/**
 * One app's guest, from boot to stop. The generation grows with each of both: whatever began under an older
 * one has been overtaken.
 */
export class GuestMachine {
  state: BackendState = 'idle'
  generation = 0
  sandbox: RunningSandbox | null = null
  endpoint: PublishedEndpoint | null = null
  failure: string | null = null
  readonly #settings: BackendSettings
  #library: SandboxLibrary | null = null
  #resources: SandboxResources | null = null
  #reconciled = false
  #volumes: GuestVolume[] | null = null
  #boot: Boot | null = null

  constructor(settings: BackendSettings) {
    this.#settings = settings
  }

  /** Neither boots nor starts work any more, for now or for good. */
  get isClosed(): boolean {
    return CLOSED_STATES.includes(this.state)
  }

  fail(error: unknown): void {
    this.state = 'failed'
    this.failure = describeFailure(error)
  }

  /** Looks at everything that the library keeps for this app anew at the next boot. */
  distrust(): void {
    this.#reconciled = false
    this.#volumes = null
  }

  /** The running guest, booted when there is none; all who ask at once share one boot. */
  async ensure(source: GuestSource): Promise<RunningSandbox> {
    requireThat(!this.isClosed, `Microsandbox backend cannot prepare while ${this.state}`)
    const { sandbox } = this
    if (sandbox && this.state === 'ready') {
      if (await this.#isAlive(sandbox)) return sandbox
      if (this.sandbox === sandbox) await this.forceStop('the guest ended by itself')
      return this.ensure(source)
    }
    const running = this.#boot
    if (running?.generation === this.generation) return running.sandbox
    if (running) {
      // A stop has overtaken it, and it ends without a guest.
      await running.sandbox.catch(() => {})
      return this.ensure(source)
    }
    this.state = 'preparing'
    const generation = ++this.generation
    const boot: Boot = {
      generation,
      sandbox: this.#start(source, generation).finally(() => {
        this.#boot = null
      }),
    }
    this.#boot = boot
    return boot.sandbox
  }

  /** A guest can end without being asked to, as when its memory runs out. */
  async #isAlive({ fs }: RunningSandbox): Promise<boolean> {
    try {
      await withDeadline(fs.exists('/'), this.#settings.limits.operationTimeoutMs, 'Microsandbox answer')
      return true
    } catch (error) {
      // One that is only slow has the deadline of each operation.
      return !hasErrorCode(error, 'sandboxNotRunning', 'sandboxNotFound')
    }
  }

  async #start(source: GuestSource, generation: number): Promise<RunningSandbox> {
    const { limits, instanceId, imageManifestDigest, repairImage, audit } = this.#settings
    let repaired = false
    const triedPorts: number[] = []
    let attemptsLeft = limits.maxPortRetries
    for (;;) {
      try {
        return await this.#attempt(source, generation, triedPorts)
      } catch (error) {
        if (generation !== this.generation) throw superseded(error)
        if (!repaired && repairImage && mayLackImage(error)) {
          repaired = true
          triedPorts.pop()
          await repairImage().catch((repairError) => {
            this.fail(repairError)
            throw repairError
          })
          audit('image_cache_repaired', { instanceId, imageManifestDigest })
          continue
        }
        attemptsLeft--
        if (attemptsLeft > 0 && PORT_IN_USE.test(errorMessage(error))) continue
        if (hasErrorCode(error, 'BOOT_TIMEOUT')) this.generation++
        this.fail(error)
        throw error
      }
    }
  }

  async #attempt(source: GuestSource, generation: number, triedPorts: number[]): Promise<RunningSandbox> {
    const { limits, allocatePort = () => allocateLoopbackPort(), layout } = this.#settings
    const library = await this.loadLibrary()
    await this.#endSandbox('a new boot')
    await this.reconcile()
    this.#volumes ??= await this.#owned(library).prepareVolumes(layout.volumes)

    const { guestPort } = limits
    const port = { hostAddress: '127.0.0.1', hostPort: await allocatePort(triedPorts), guestPort }
    triedPorts.push(port.hostPort)
    if (source.systemSnapshotPath !== null) await this.#owned(library).removeSandbox()
    const folderGrants = await source.presentFolders()
    const plan = { ...this.#settings, ...source, ...limits, folderGrants, volumes: this.#volumes, port }
    const sandbox = await this.#waitForStart(startGuest(library, plan))
    try {
      this.#requireCurrent(generation)
      const { operationTimeoutMs } = limits
      await withDeadline(
        initializeOwnership(sandbox, layout, operationTimeoutMs),
        operationTimeoutMs,
        'Guest volume initialization',
      )
      this.#requireCurrent(generation)
    } catch (error) {
      await this.#endQuietly(sandbox)
      throw error
    }
    this.sandbox = sandbox
    this.endpoint = validatePublishedEndpoint({ port: port.hostPort, guestPort })
    this.failure = null
    this.state = 'ready'
    return sandbox
  }

  async loadLibrary(): Promise<SandboxLibrary> {
    const { importSdk = importMicrosandboxSdk, imageReference, imageManifestDigest } = this.#settings
    if (this.#library) return this.#library
    configureMicrosandbox(this.#settings)
    const library = await importSdk()
    const { manifestDigest } = await library.Image.inspect(imageReference)
    requireThat(
      manifestDigest === imageManifestDigest,
      `Cached guest image digest mismatch: expected ${imageManifestDigest}, found ${manifestDigest || 'missing'}`,
    )
    this.#library = library
    return library
  }

  #owned(library: SandboxLibrary): SandboxResources {
    this.#resources ??= new SandboxResources({ ...this.#settings, ...this.#settings.limits, library })
    return this.#resources
  }

  /** Ends what an earlier process left running for this app; once, and before anything new starts. */
  async reconcile() {
    if (this.#reconciled) {
      return { reconciled: false, sandboxesStopped: 0, volumesPreserved: 0, snapshotsPreserved: 0 }
    }
    const found = await this.#owned(await this.loadLibrary()).reconcile()
    this.#reconciled = true
    return found
  }

  async #waitForStart(starting: Promise<RunningSandbox>): Promise<RunningSandbox> {
    try {
      return await withDeadline(
        starting,
        this.#settings.limits.bootTimeoutMs,
        'Microsandbox boot',
        'BOOT_TIMEOUT',
      )
    } catch (error) {
      // It may still come up, when nobody waits for it any more.
      starting.then(
        (late) => this.#endQuietly(late),
        () => {},
      )
      throw error
    }
  }

  #requireCurrent(generation: number): void {
    if (generation !== this.generation) throw superseded()
  }

  async #endQuietly(sandbox: RunningSandbox): Promise<void> {
    try {
      await sandbox.stopWithTimeout(this.#settings.limits.stopTimeoutMs)
      await sandbox.detach()
    } catch {
      // The next boot finds it by its name and ends it.
    }
  }

  /** From now on nothing boots, and what is booting has been overtaken. */
  close(): void {
    this.generation++
    this.state = 'stopping'
  }

  async stop(): Promise<void> {
    await this.#endBoot()
    await this.#endSandbox('project stop')
    this.state = 'stopped'
  }

  /** Ends an overtaken boot, wherever it stands. Until it has ended, the source may still be in use. */
  async #endBoot(): Promise<void> {
    const boot = this.#boot
    const ended = boot?.sandbox.then(
      () => true,
      () => true,
    )
    while (ended && !(await Promise.race([ended, sleep(BOOT_LOOK_MS, false)]))) {
      // Its guest may not exist yet, or end by itself just now.
      if (this.#library)
        await this.#owned(this.#library)
          .endSandbox()
          .catch(() => {})
    }
  }

  async #endSandbox(reason: string): Promise<void> {
    const { sandbox, endpoint } = this
    if (!sandbox) return
    const { instanceId, audit, limits } = this.#settings
    this.#forget()
    try {
      await sandbox.stopWithTimeout(limits.stopTimeoutMs)
    } catch (stopError) {
      try {
        await sandbox.killWithTimeout(KILL_TIMEOUT_MS)
      } catch (killError) {
        const error = new AggregateError([stopError, killError], 'Microsandbox could not be stopped')
        Object.assign(this, { sandbox, endpoint })
        this.fail(error)
        throw error
      }
      this.failure = describeFailure(stopError)
      audit('forced_cleanup', { instanceId, sandboxName: sandboxNameOf(instanceId), reason })
    }
    await detach(sandbox)
  }

  #forget(): void {
    this.sandbox = null
    this.endpoint = null
  }

  /** Ends the whole guest at once, for work in it that can't be ended otherwise. */
  async forceStop(given: string): Promise<void> {
    const { sandbox, endpoint } = this
    const { instanceId, audit, limits } = this.#settings
    const detail = {
      instanceId,
      sandboxName: sandboxNameOf(instanceId),
      reason: redactText(given, { maxLength: 1000 }),
    }
    audit('forced_cleanup', detail)
    this.generation++
    this.#forget()
    if (!this.isClosed) this.state = 'stopped'
    this.failure ??= detail.reason
    if (!sandbox) return
    try {
      const killed = sandbox.killWithTimeout(KILL_TIMEOUT_MS)
      await withDeadline(killed, limits.operationTimeoutMs, 'Microsandbox forced stop')
    } catch (error) {
      audit('forced_cleanup_failed', { ...detail, error: errorMessage(error).slice(0, 500) })
      Object.assign(this, { sandbox, endpoint })
      this.state = 'failed'
      return
    }
    await detach(sandbox)
  }

  /** After the last stop: forgets the guest in the library too. Its volumes stay unless told otherwise. */
  async dispose(): Promise<void> {
    const { removeOnDispose = true, removeVolumesOnDispose = false } = this.#settings
    this.state = 'disposing'
    if (this.#library) {
      const resources = this.#owned(this.#library)
      try {
        if (removeOnDispose) await resources.removeSandbox('Microsandbox dispose stop')
        if (removeVolumesOnDispose) await resources.removeVolumes()
      } catch (error) {
        this.failure ??= describeFailure(error)
      }
    }
    this.state = 'disposed'
  }
}

async function detach(sandbox: RunningSandbox): Promise<void> {
  await sandbox.detach().catch(() => {
    // Nothing is left to hold.
  })
}

function describeFailure(error: unknown): string {
  return redactText(errorMessage(error) || 'Microsandbox startup failed', { maxLength: MAX_FAILURE })
}
