import { SerialQueue } from '../core/async/serial-queue.ts'
import type { WorkspaceAccessState } from '../core/records/app-records.ts'
import type { MeshAppBridge, OperationsEvent } from '../mesh/mesh-context.ts'
import { createAppBridge, followRuntime } from './app-bridge.ts'
import { buildMesh, type MeshParts } from './build-mesh.ts'
import type { ConfirmedRepairs } from './confirmed-repairs.ts'
import type { JoinApprovals } from './joining/join-approvals.ts'
import { distributeMembershipRosterUpgrade } from './joining/membership-messages.ts'
import type { SharingSession } from './sharing-session.ts'

export interface MeshLifecycleOptions extends MeshParts {
  approvals: JoinApprovals
  repairs: ConfirmedRepairs
  syncBootstrapPending(): boolean
  onAccessRemoved(access: WorkspaceAccessState): void
}

/** What a joining device's Mesh runs over, and whom it tells, until the first data is in. */
export interface BootstrapMount {
  bridge: MeshAppBridge
  onShapeActivated(shapeId: string): Promise<void>
  /** The Mesh tries again by itself. */
  onShapeFailed(error: unknown): void
  onInitialStateApplied(event: OperationsEvent): void
}

/**
 * Keeps at most one Mesh, under the present key. It outlives restarts of the app, whose bridge then leads to the new
 * address; a new key gets a new Mesh. Stops and builds take turns on a queue; the slow start of a Mesh runs outside it.
 */
export class MeshLifecycle {
  readonly #session: SharingSession
  readonly #options: MeshLifecycleOptions
  readonly #transitions = new SerialQueue()
  /** The connection that waits for its turn; later callers share it. */
  #nextConnection: Promise<void> | null = null
  #lastConnection: Promise<unknown> | null = null
  #connectionFailed = false
  #bootstrap: BootstrapMount | null = null
  #shapeActivations = 0
  #endpoints = new Map<string, unknown>()

  constructor(session: SharingSession, options: MeshLifecycleOptions) {
    this.#session = session
    this.#options = options
  }

  get missesMesh(): boolean {
    const { mesh, access, peerIds, life } = this.#session
    if (!access.remoteSyncAllowed) return false
    if (this.#connectionFailed) return true
    // A shared app that can't start needs one too: another device may send the version that mends it.
    return !mesh && peerIds.length > 0 && life.state.name === 'crashed'
  }

  connectAppBridge(): Promise<void> {
    if (this.#nextConnection) return this.#nextConnection
    const connection = this.#transitions.run(() => {
      this.#nextConnection = null
      this.#connectionFailed = false
      return this.#connect().catch((error) => {
        this.#connectionFailed = true
        throw error
      })
    })
    this.#lastConnection = connection
    this.#nextConnection = connection.then(() => this.#run())
    return this.#nextConnection
  }

  /** Resolves when the newest connection has failed or its Mesh runs, which may still be in its first pass. */
  async settled(): Promise<void> {
    await Promise.allSettled([this.#lastConnection])
  }

  stopMesh(reason: string): Promise<void> {
    // Whoever asks for a connection from now on needs one after this stop.
    this.#nextConnection = null
    return this.#transitions.run(() => this.#stop(reason))
  }

  /** Runs a change of membership while no Mesh runs, and connects again whatever its outcome. */
  async withoutMesh<T>(reason: string, change: () => Promise<T> | T): Promise<T> {
    try {
      return await this.#transitions.run(async () => {
        await this.#stop(reason)
        return change()
      })
    } finally {
      this.#session.inBackground('mesh-membership', () => this.connectAppBridge())
    }
  }

  /** Replaces a Mesh that runs under an earlier key. */
  followKeyChange(): void {
    const session = this.#session
    session.inBackground('mesh-membership', async () => {
      if (session.authority.newest !== session.authority)
        await this.withoutMesh('Workspace membership authority changed', () => {})
    })
  }

  /** Until `endBootstrap`, every connection runs the Mesh over this bridge, whether or not the app exists. */
  startForBootstrap(mount: BootstrapMount): Promise<void> {
    this.#bootstrap = mount
    return this.connectAppBridge()
  }

  endBootstrap(): void {
    this.#bootstrap = null
  }

  /** Builds a Mesh, unless there is one already or nothing that it could sync. */
  async #connect(): Promise<void> {
    const session = this.#session
    const mayRun = () => !session.paused && session.access.runtimeAllowed
    if (!mayRun()) return
    if (this.#bootstrap && !session.mesh) return this.#build(this.#bootstrap.bridge)
    session.appBridge ??= this.#bootstrap ? null : await createAppBridge(session)
    await followRuntime(session)
    if (session.mesh || !session.appBridge) return
    // Digested in a worker now, or the new Mesh would do it on the main loop.
    if (session.peerIds.length > 0) await this.#options.shapes.sourceDigest()
    if (!mayRun()) return
    if (!this.#options.syncBootstrapPending()) session.appBridge.start()
    return this.#build(session.appBridge)
  }

  /** These restart the app themselves, and tell the Mesh what they have changed. */
  get #isReplacingApp(): boolean {
    const { isRestoring } = this.#session
    // A restore that met an app which was still starting has no run, and goes on with the app.
    const restores = isRestoring && this.#options.generations.runs.size > 0
    return restores || this.#shapeActivations > 0 || this.#bootstrap !== null
  }

  #build(appBridge: MeshAppBridge): void {
    const session = this.#session
    if (!session.access.remoteSyncAllowed) return
    const mesh = buildMesh(session, this.#options, {
      appBridge,
      endpoints: this.#endpoints,
      activateShape: (bundle) => this.#activateShape(bundle),
      appIsAway: () => this.#shapeActivations > 0 || session.life.url === null,
      onMembershipTransition: () => this.followKeyChange(),
      onAccessRemoved: this.#options.onAccessRemoved,
    })
    session.mesh = mesh
    mesh.on('operations', (event) => {
      if (!event.snapshotApplied) return
      this.#bootstrap?.onInitialStateApplied(event)
      // Members may have offered a repair while this device had no data. The pass withdraws that.
      void mesh.refresh()
    })
    mesh.on('shape-barrier', ({ state, peerId }) => {
      if (state !== 'active') return
      session.inBackground('mesh-approval', () =>
        this.#options.approvals.resumeActivatedApproval(mesh, peerId),
      )
    })
    if (session.isRestoring) mesh.quiesceForGeneration()
  }

  /** Starts the Mesh, or tells the one that runs that the app has come back. */
  async #run(): Promise<void> {
    const session = this.#session
    const { approvals, repairs, generations, shapes } = this.#options
    const { mesh } = session
    const isNew = mesh?.life.started === false
    if (!mesh || (!isNew && this.#isReplacingApp)) return
    const isCurrent = () => session.mesh === mesh
    const running = isNew ? mesh.start() : shapes.prepareShapeScope().then(() => mesh.meetApp())
    await running.catch((error) => {
      if (isCurrent()) throw error
    })
    if (!isCurrent()) return
    if (isNew) session.inBackground('mesh-membership', () => distributeMembershipRosterUpgrade(session))
    session.inBackground('mesh-generation', () => generations.resumeSharedGenerationJobs())
    session.inBackground('mesh-approval', () => approvals.resumeApprovalTransfers())
    session.inBackground('mesh', () => repairs.resume())
  }

  async #activateShape(bundle: { bundleDir: string }) {
    this.#shapeActivations++
    try {
      const activation = await this.#options.shapes.activateSharedShape(bundle)
      await followRuntime(this.#session)
      await this.#bootstrap?.onShapeActivated(activation.activated)
      return activation
    } catch (error) {
      this.#session.report('mesh-shape', error)
      this.#bootstrap?.onShapeFailed(error)
      throw error
    } finally {
      this.#shapeActivations--
      // The version may have been what the app needed to start, and with that to enter a restore.
      const { generations } = this.#options
      this.#session.inBackground('mesh-generation', () => generations.resumeSharedGenerationJobs())
    }
  }

  async #stop(reason: string): Promise<void> {
    const session = this.#session
    const { mesh } = session
    if (!mesh) return
    session.meshStopping = true
    try {
      await Promise.all([
        this.#options.generations.runs.drainGenerationRuns(reason),
        this.#options.approvals.drain(reason),
      ])
      session.mesh = null
      const online = mesh.peers.all().filter(({ link }) => link.online)
      this.#endpoints = new Map(online.map(({ deviceId, transport }) => [deviceId, transport]))
      await mesh.stop()
    } finally {
      session.meshStopping = false
    }
  }
}
