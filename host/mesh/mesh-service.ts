import { withDeadline } from '../core/async/deadline.ts'
import { isOfflineLike } from '../membership/connect/connect-errors.ts'
import { OFFLINE_STATE } from '../membership/connect/service-status.ts'
import { CatchUp } from './catch-up/catch-up.ts'
import { PeerFrontiers } from './catch-up/peer-frontiers.ts'
import { RangeRequests } from './catch-up/range-requests.ts'
import { RefusedPages, ReplayCoordinator } from './catch-up/replay-coordinator.ts'
import { createQueueIndexes } from './database/queue-indexes.ts'
import { holdsTrafficWith, setAsideObsoleteEpoch, setAsidePeer } from './database/set-aside.ts'
import { fileSyncOf, type MeshFileSync } from './files/mesh-file-sync.ts'
import { SharedGenerationCoordinator } from './generations/generation-coordinator.ts'
import { GenerationVerifier } from './generations/generation-verifier.ts'
import { MeshGenerations } from './generations/mesh-generations.ts'
import { ReplicaIdentities } from './generations/replica-identities.ts'
import { ReplicaIncarnationStore } from './generations/replica-incarnations.ts'
import { InboundRows } from './inbound/inbound-rows.ts'
import { MailboxPoll } from './inbound/mailbox-poll.ts'
import { MeshInbound } from './inbound/mesh-inbound.ts'
import { MeshContext, type MeshServiceOptions } from './mesh-context.ts'
import { isMatterOfSender } from './mesh-error.ts'
import { Broadcast } from './outbox/broadcast.ts'
import { MeshOutbox } from './outbox/mesh-outbox.ts'
import { PendingOperations } from './outbox/pending-operations.ts'
import { MeshPeers } from './peers/mesh-peers.ts'
import { TransportLife } from './peers/peer-link.ts'
import { Presence } from './peers/presence.ts'
import { RemoteAuthority } from './peers/remote-authority.ts'
import { RefreshPass } from './refresh-pass.ts'
import { TransferJobStore } from './repair/approval-transfers.ts'
import { InitialState } from './repair/initial-state.ts'
import { LostHistory } from './repair/lost-history.ts'
import { RepairRequests } from './repair/repair-requests.ts'
import { RepairRows } from './repair/repair-rows.ts'
import { SameRecords } from './repair/same-records.ts'
import { SnapshotOffers } from './repair/snapshot-offers.ts'
import { SnapshotReceiver } from './repair/snapshot-receiver.ts'
import { SnapshotSender } from './repair/snapshot-sender.ts'
import { SnapshotTransfers } from './repair/snapshot-transfers.ts'
import { ShapeActivationStore } from './shapes/shape-activation-store.ts'
import { ShapeAnnouncements } from './shapes/shape-announcements.ts'
import { ShapeDeliveries } from './shapes/shape-deliveries.ts'
import { MeshDiagnostics } from './status/mesh-diagnostics.ts'
import { StatusReporter } from './status/status-reporter.ts'

/** How long a stop waits for answers of Connect, and of the app. */
export const STOP_PATIENCE_MS = 1_000
const LAST_EDITS_PATIENCE_MS = 200

/**
 * The sync engine of one open shared workspace. Its parts are its fields, and each part is given the whole of it: what
 * a device does with a message, a peer or a new version of the app is the work of several.
 */
export class MeshService extends MeshContext {
  readonly report = new StatusReporter(this)
  readonly diagnostics = new MeshDiagnostics(this)

  /** The other members, and the ways to them. */
  readonly peers = new MeshPeers(this)
  readonly remoteAuthority = new RemoteAuthority(this)
  readonly transportLife = new TransportLife(this)
  readonly presence = new Presence(this)

  /** What goes out. */
  readonly broadcast = new Broadcast(this)
  readonly pending = new PendingOperations(this)
  readonly outbox = new MeshOutbox(this)

  /** What comes in. */
  readonly inboundRows = new InboundRows(this)
  readonly mailbox = new MailboxPoll(this)
  readonly inbound = new MeshInbound(this)

  /** How far each peer is, and the history that it lacks. */
  readonly frontiers = new PeerFrontiers(this)
  readonly catchUp = new CatchUp(this)
  readonly replay = new ReplayCoordinator(this)
  readonly refusedPages = new RefusedPages(this)
  readonly ranges = new RangeRequests(this)

  /** Snapshots, where history is gone or there is none yet. */
  readonly snapshotTransfers = new SnapshotTransfers(this)
  readonly offers = new SnapshotOffers(this)
  readonly snapshotSender = new SnapshotSender(this)
  readonly snapshotReceiver = new SnapshotReceiver(this)
  readonly repairs = new RepairRows(this)
  readonly repairRequests = new RepairRequests(this)
  readonly lostHistory = new LostHistory(this)
  readonly sameRecords = new SameRecords(this)
  readonly transfers = new TransferJobStore(this)
  readonly initialState = new InitialState(this)

  /** Which version of the app each device runs. */
  readonly shapes = new ShapeActivationStore(this)
  readonly announcements = new ShapeAnnouncements(this)
  readonly shapeDeliveries = new ShapeDeliveries(this)

  /** Data generations, and under which incarnation each device writes in them. */
  readonly generationJobs = new SharedGenerationCoordinator({
    db: this.db.connection,
    now: () => new Date(this.now()),
  })
  readonly verifier = new GenerationVerifier(this)
  readonly generations = new MeshGenerations(this)
  readonly incarnations = new ReplicaIncarnationStore({
    db: this.db,
    localDeviceId: this.identity.deviceId,
    timestamp: this.timestamp,
    isRevoked: (deviceId) => this.authority.revoked.has(deviceId),
  })
  readonly identities = new ReplicaIdentities(this)

  /** Null where the app or the transport carries no files. */
  readonly files: MeshFileSync | null = fileSyncOf(this)

  readonly #passes = new RefreshPass(this)
  #maintenanceTimer: NodeJS.Timeout | undefined
  #unsubscribeTransport = () => {}
  #stopped: Promise<void> | null = null

  constructor(options: MeshServiceOptions) {
    super(options)
    try {
      createQueueIndexes(this.db)
      setAsideObsoleteEpoch(this)
      this.db.transaction(() => this.#restore(options))
    } catch (error) {
      this.db.connection.close()
      throw error
    }
    this.on('operations', () => this.files?.reconcileAfterBurst(this.report.noteError))
    this.files?.on('file-ready', (file) => {
      this.emit('file-ready', file)
      this.defer(() => this.#passes.current || this.report.settle())
    })
  }

  /** Runs a task after the current call, if the service runs then. Its failure becomes the status by default. */
  readonly defer = (task: () => unknown, onFailure: (error: unknown) => void = this.report.fail): void => {
    Promise.resolve()
      .then(() => this.life.started && task())
      .catch(onFailure)
  }

  async start(): Promise<void> {
    const { life, transport, inbound, broadcast, transportLife, report } = this
    if (life.phase !== 'constructed') return
    life.phase = 'started'
    life.startedAtMs = this.now()
    // Without Connect there would be no Mesh. Whether the others can be reached is known after the first pass.
    report.status('syncing')
    this.#unsubscribeTransport = transport.onMessage(({ peerId, message }) => {
      inbound.receiveEnvelope(message, peerId).catch((error) => isMatterOfSender(error) || report.fail(error))
    })
    if (!life.quiesced) broadcast.listen()
    this.#maintenanceTimer = setInterval(() => {
      this.outbox.flushSoon()
      void this.refresh()
    }, this.settings.maintenanceIntervalMs).unref()
    // The refresh pass repeats it, and reports what fails.
    await transportLife.ensureTransportStarted().catch(() => {})
    await this.#meetApp()
  }

  /** Call when the app has come back: its source, or its data, may be another than before. */
  async meetApp(): Promise<void> {
    if (!this.life.started) return
    this.shapes.adoptSource()
    await this.#meetApp()
  }

  /** Does all that the Mesh does by the clock. */
  refresh(options?: { replayInbound?: boolean }): Promise<void> {
    return this.#passes.run(options)
  }

  /** After a failure that the next pass may find gone. */
  refreshSoon(): void {
    this.#passes.retry.failed()
  }

  /** For news that a pass under way may have missed. */
  refreshAnew(): Promise<void> {
    return this.#passes.runAnew()
  }

  quiesceForGeneration() {
    this.life.quiesced = true
    this.files?.pause()
    this.broadcast.stopListening()
    return { generation: this.currentGeneration(), quiesced: true }
  }

  resumeAfterGeneration() {
    const { life, files, inbound, broadcast } = this
    life.quiesced = false
    files?.resume()
    inbound.wake()
    if (life.started) broadcast.listen()
    // A pass that is running has skipped what the change held back.
    this.defer(() => this.refreshAnew())
    return { generation: this.currentGeneration(), quiesced: false }
  }

  async completeGenerationActivation() {
    await this.identities.announceReplicaIncarnation()
    return this.resumeAfterGeneration()
  }

  stop(): Promise<void> {
    this.#stopped ??= this.#stop()
    return this.#stopped
  }

  /** Brings what an earlier run has stored in line with the members and the Shape of this one. */
  #restore({ endpoints }: MeshServiceOptions): void {
    const { db, authority, peers, incarnations, snapshotTransfers } = this
    this.inboundRows.releaseClaims()
    this.repairs.dropOutgoing()
    snapshotTransfers.retireObsolete()
    for (const deviceId of authority.revoked) {
      // The authority stores a block before the queues are cleared, and a kill may come between.
      if (holdsTrafficWith(db, deviceId)) setAsidePeer(this, deviceId, 'connect-revoked')
      snapshotTransfers.retirePeer(deviceId)
      db.run('DELETE FROM mesh_shape_barriers WHERE peer_id = ?', deviceId)
    }
    for (const peer of peers.all()) {
      peer.transport = endpoints?.get(peer.deviceId)
      if (this.currentGeneration() === 1) incarnations.ensureBootstrap(peer.deviceId)
    }
    this.shapes.adoptSource()
  }

  async #meetApp(): Promise<void> {
    const { life, inbound, frontiers, shapes, announcements, report } = this
    const generation = this.currentGeneration()
    const steps = [
      // The refresh pass repeats it, and reports what fails.
      () => this.appReady() && frontiers.recordLocalFrontier().catch(() => {}),
      () => inbound.replayInbound(),
      () => this.#announceIncarnation(),
      () => this.refresh({ replayInbound: false }),
      () => this.currentGeneration() !== generation && this.#announceIncarnation(),
    ]
    for (const step of steps) if (life.started) await step()
    this.defer(() => {
      const attestation = shapes.renewAttestation()
      return attestation && announcements.announceShapeActivation(attestation)
    }, report.noteError)
  }

  async #announceIncarnation(): Promise<void> {
    const { identities, report } = this
    try {
      if (identities.settled()) await identities.announceReplicaIncarnation()
    } catch (error) {
      if (!isOfflineLike(error)) throw error
      report.status(OFFLINE_STATE, error)
    }
  }

  async #stop(): Promise<void> {
    const { db, life, broadcast, files, presence, transportLife, outbox, connect, report } = this
    life.phase = 'stopping'
    // What is just being sent may be the last edits, which the other devices would miss until the next start.
    using _patience = setTimeout(() => connect?.dispose(), STOP_PATIENCE_MS)
    clearInterval(this.#maintenanceTimer)
    broadcast.stopListening()
    this.#unsubscribeTransport()
    // An app that hangs isn't waited for.
    await withDeadline(broadcast.hearOut(), LAST_EDITS_PATIENCE_MS, 'The last edits').catch(() => {})
    const copies = outbox.leaveCopies().catch(report.noteError)
    try {
      await files?.stop()
      await presence.sayGoodbye()
      await transportLife.stop()
    } finally {
      await Promise.allSettled([copies, outbox.settled(), this.#passes.current])
      life.phase = 'closed'
      db.close()
    }
  }
}
