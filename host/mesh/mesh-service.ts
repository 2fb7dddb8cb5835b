import { EventEmitter } from 'node:events'
import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { isOfflineLike } from '../membership/connect/connect-errors.ts'
import type { MeshMessageType } from '../membership/envelopes/mesh-envelope.ts'
import { openMeshDatabase } from './database/mesh-database.ts'
import { MeshStore } from './database/mesh-store.ts'
import { outboxHolds } from './database/queue-indexes.ts'
import type { GenerationTransition, TransitionOptions } from './generations/generation-verifier.ts'
import type { ActivatedNotice, GenerationActivation } from './generations/mesh-generations.ts'
import type { PollOptions } from './inbound/mailbox-poll.ts'
import type { MeshContext, MeshEvents } from './mesh-context.ts'
import { isMatterOfSender } from './mesh-error.ts'
import { MESH_MAINTENANCE_INTERVAL_MS, type MeshServiceOptions, type Payload } from './mesh-options.ts'
import { adoptCurrentShape, buildMeshParts, type MeshParts } from './mesh-parts.ts'
import type { OutgoingMessage, QueuedMessage } from './outbox/mesh-outbox.ts'
import { dropShapeFrames, holdsShapeFrames, outboxRoomForShape } from './outbox/shape-frames.ts'
import type { PeerIntroduction } from './peers/mesh-peers.ts'
import { RefreshPass } from './refresh-pass.ts'
import type { RepairConfirmation } from './repair/repair-requests.ts'
import type { ApprovalRequest } from './repair/transfer-jobs.ts'
import type { ShapeWaitOptions } from './shapes/shape-activation-store.ts'
import { readShapeDelivery, recordShapeDeliveries } from './shapes/shape-deliveries.ts'
import type { ShapeVersion } from './shapes/shape-scope.ts'
import { OFFLINE } from './status/status-reporter.ts'

/** How long a stop waits for answers of Connect, and of the app. */
export const STOP_PATIENCE_MS = 1_000

/**
 * The sync engine of one open shared workspace. It owns the database and the life cycle; every other operation is
 * that of one of its parts, under the name by which the collaboration knows it.
 */
export class MeshService extends EventEmitter<MeshEvents> {
  readonly #parts: MeshParts
  readonly #passes: RefreshPass
  readonly #maintenanceIntervalMs: number
  #maintenanceTimer: NodeJS.Timeout | undefined
  #unsubscribeTransport = () => {}
  #stopped: Promise<void> | null = null

  constructor(options: MeshServiceOptions) {
    super()
    const { dbPath, identity, crypto, transport, appBridge } = options
    if (!dbPath || !identity || !crypto || !transport || !appBridge)
      throw new Error('MeshService dependencies are incomplete')
    mkdirSync(dirname(dbPath), { recursive: true, mode: 0o700 })
    const db = new MeshStore(openMeshDatabase(dbPath))
    try {
      const emit = this.emit.bind(this) as MeshContext['emit']
      this.#parts = buildMeshParts(db, options, {
        emit,
        refresh: () => this.#passes.runAnew(),
        isStatusWatched: () => this.listenerCount('status') > 0,
      })
    } catch (error) {
      db.connection.close()
      throw error
    }
    this.#passes = new RefreshPass(this.#parts)
    this.#maintenanceIntervalMs = options.maintenanceIntervalMs ?? MESH_MAINTENANCE_INTERVAL_MS
    const { files, report, defer } = this.#parts
    this.on('operations', () => files?.reconcileAfterBurst(report.noteError))
    files?.on('file-ready', (file) => {
      this.emit('file-ready', file)
      defer(() => this.#passes.current || report.settle())
    })
  }

  get started() {
    return this.#parts.life.started
  }
  get closed() {
    return this.#parts.life.phase === 'closed'
  }
  get stopping() {
    return this.#parts.life.stopping
  }
  get generationQuiesced() {
    return this.#parts.life.quiesced
  }
  get crypto() {
    return this.#parts.crypto
  }
  get connect() {
    return this.#parts.connect
  }
  get appBridge() {
    return this.#parts.appBridge
  }
  get generationJobs() {
    return this.#parts.generationJobs
  }
  get transfers() {
    return this.#parts.transfers
  }
  get members() {
    return this.#parts.peers.members
  }

  async start(): Promise<void> {
    const { life, transport, inbound, broadcast, links, report } = this.#parts
    if (life.phase !== 'constructed') return
    life.phase = 'started'
    life.startedAtMs = this.#parts.now()
    this.#unsubscribeTransport = transport.onMessage(({ peerId, message }) => {
      inbound.receive({ peerId, message }).catch((error) => isMatterOfSender(error) || report.fail(error))
    })
    if (!life.quiesced) broadcast.listen()
    this.#maintenanceTimer = setInterval(() => {
      this.flushSoon()
      void this.refresh()
    }, this.#maintenanceIntervalMs).unref()
    // The refresh pass repeats it, and reports what fails.
    await links.ensureTransportStarted().catch(() => {})
    await this.#meetApp()
  }

  /** Call when the app has come back: its source, or its data, may be another than before. */
  async meetApp(): Promise<void> {
    if (!this.started) return
    adoptCurrentShape(this.#parts)
    await this.#meetApp()
  }

  async #meetApp(): Promise<void> {
    const { life, inbound, frontiers, shapes, announcements, report, defer } = this.#parts
    const generation = this.currentGeneration()
    const steps = [
      // The refresh pass repeats it, and reports what fails.
      () => this.#parts.appReady() && frontiers.recordLocalFrontier().catch(() => {}),
      () => inbound.replayInbound(),
      () => this.#announceIncarnation(),
      () => this.refresh({ replayInbound: false }),
      () => this.currentGeneration() !== generation && this.#announceIncarnation(),
    ]
    for (const step of steps) if (life.started) await step()
    defer(() => {
      const attestation = shapes.renewAttestation()
      return attestation && announcements.announceShapeActivation(attestation)
    }, report.noteError)
  }

  stop(): Promise<void> {
    this.#stopped ??= this.#stop()
    return this.#stopped
  }

  refresh = (options?: { replayInbound?: boolean }) => this.#passes.run(options)
  /** Follows Connect to a newer key or data generation. */
  checkControl = () => this.#parts.authority.checkControl()
  flush = () => this.#parts.outbox.flush()
  flushSoon = (): void => void this.flush().catch(this.#parts.report.fail)

  status = () => this.#parts.diagnostics.status()
  pendingCount = () => this.#parts.diagnostics.pendingCount()
  diagnosticSummary = () => this.#parts.diagnostics.summary()
  inboundQueue = () => this.#parts.diagnostics.inboundQueue()
  quarantine = () => this.#parts.diagnostics.quarantine()
  peerProtocolStates = () => this.#parts.peers.protocolStates()
  checkpointStates = () => this.#parts.frontiers.checkpointStates()

  addMember = (certificate: unknown, options?: Partial<PeerIntroduction>) =>
    this.#parts.memberChanges.addMember(certificate, options)
  blockPeer = (deviceId: string, reason?: string) => this.#parts.memberChanges.blockPeer(deviceId, reason)
  sendPresence = (presence?: Payload) => this.#parts.presence.sendPresence(presence)
  hasJustLeft = (peerId: string) => this.#parts.peers.hasJustLeft(peerId)

  queueDurable = (type: MeshMessageType, payload: unknown, peerId: string) =>
    this.#parts.outbox.queueDurable(type, payload, peerId)
  queueDurableAll = (messages: readonly OutgoingMessage[]) => this.#parts.outbox.queueDurableAll(messages)
  sendDurable = (type: MeshMessageType, payload: unknown, peerId: string) =>
    this.#parts.outbox.sendDurable(type, payload, peerId)
  broadcastOperations = (record: unknown) => this.#parts.broadcast.broadcastOperations(record)
  receiveEnvelope = (message: unknown, peerId = 'mailbox') => this.#parts.inbound.receive({ peerId, message })
  pollMailbox = (options?: PollOptions) => this.#parts.mailbox.pollMailbox(options)
  catchUpPeer = (peerId: string) => this.#parts.catchUp.catchUpPeer(peerId)
  compactOutbound = () => this.#parts.frontiers.compactOutbound()

  prepareInitialState = () => this.#parts.initialState.prepareInitialState()
  sendPreparedInitialState = (peerId: string, prepared: unknown, shape?: ShapeVersion) =>
    this.#parts.initialState.sendPreparedInitialState(peerId, prepared, shape)
  sendInitialState = (peerId: string) => this.#parts.initialState.sendInitialState(peerId)
  /** Under the present key: a snapshot that was on its way when the key changed counts as not sent. */
  hasSentSnapshot = (peerId: string, snapshotId: string) =>
    ['sending', 'completed'].includes(this.#parts.snapshotTransfers.get(peerId, snapshotId)?.state ?? '')
  holdsMessages = (peerId: string, type: MeshMessageType) => outboxHolds(this.#parts.db, peerId, type)
  releaseUnretainedSnapshot = (snapshotId: string) => this.#parts.pins.releaseUnretainedSnapshot(snapshotId)
  repairStates = () => this.#parts.repairs.all()
  confirmRepair = (peerId: string, confirmation: RepairConfirmation) =>
    this.#parts.repairRequests.confirmRepair(peerId, confirmation)
  clearRepairRequired = (peerId: string) => this.#parts.peers.clearRepairRequired(peerId)
  prepareApprovalTransfer = (request: ApprovalRequest) => this.transfers.prepareApproval(request)
  approvalTransfers = ({ incomplete = false } = {}) =>
    incomplete ? this.transfers.incomplete('approval') : this.transfers.all('approval')

  activeShapeId = () => this.#parts.shapes.activeShapeId()
  currentShapeScope = () => this.#parts.shapes.currentScope()
  activateLocalShape = (activation: unknown) => this.#parts.shapes.activateLocal(activation)
  localShapeAttestation = () => this.#parts.shapes.localAttestation()
  localShapeAnnouncement = (scope: unknown) => this.#parts.announcements.localShapeAnnouncement(scope)
  announceLocalShapeActivation = (peerId: string, scope: unknown) =>
    this.#parts.announcements.announceLocalShapeActivation(peerId, scope)
  announceShapeActivation = (scope: unknown) => this.#parts.announcements.announceShapeActivation(scope)
  awaitingShapeConfirmation = (peerId: string) => this.#parts.announcements.awaitingShapeConfirmation(peerId)
  runsUnknownShape = (peerId: string) => this.#parts.shapes.runsUnknownShape(peerId)
  missesShape = (peerId: string) => this.#parts.announcements.missesShape(peerId)
  expectShapeActivation = (peerId: string, scope: unknown) => this.#parts.shapes.expect(peerId, scope)
  forgetPeerShape = (peerId: string) => this.#parts.shapes.forget(peerId)
  recordShapeActivation = (peerId: string, attestation: unknown) =>
    this.#parts.shapes.record(peerId, attestation)
  recordShapeDelivery = (shapeId: string, deliveries: readonly QueuedMessage[]) =>
    recordShapeDeliveries(this.#parts.db, shapeId, deliveries)
  shapeDelivery = (peerId: string) => readShapeDelivery(this.#parts.db, peerId)?.shapeId ?? null
  holdsShapeFrames = (peerId: string) => holdsShapeFrames(this.#parts.db, peerId)
  dropShapeFrames = (peerId: string) => dropShapeFrames(this.#parts.db, peerId)
  outboxRoomForShape = (peerIds: readonly string[]) => outboxRoomForShape(this.#parts.db, peerIds)
  shapeActivationState = (peerId: string) => this.#parts.shapes.peerState(peerId)
  shapeActiveForPeer = (peerId: string, scope?: ShapeVersion | null) =>
    this.#parts.shapes.activeForPeer(peerId, scope)
  assertShapeActiveForPeer = (peerId: string, scope?: ShapeVersion | null) =>
    this.#parts.shapes.assertActiveForPeer(peerId, scope)
  waitForShapeActivation = (peerId: string, scope: ShapeVersion, options?: ShapeWaitOptions) =>
    this.#parts.shapes.waitForActivation(peerId, scope, options)

  localReplicaIncarnation = () => this.#parts.incarnations.localOrigin()
  peerOrigin = (peerId: string, generation?: number) =>
    this.#parts.incarnations.peerOrigin(peerId, generation)
  registerReplicaIncarnation = (deviceId: string, incarnationId: string, generation?: number) =>
    this.#parts.identities.registerReplicaIncarnation(deviceId, incarnationId, generation)
  replicaActivation = (deviceId: string) => this.#parts.incarnations.activation(deviceId)
  resumeReplicaActivation = (activation: unknown) => this.#parts.incarnations.resumeActivation(activation)
  commitReplicaActivation = (activation: unknown) =>
    this.#parts.identities.commitReplicaActivation(activation)
  announceReplicaIncarnation = (peerId?: string | null) =>
    this.#parts.identities.announceReplicaIncarnation(peerId)

  currentGeneration = () => this.#parts.currentGeneration()
  verifyGenerationTransition = (transition: GenerationTransition, options?: TransitionOptions) =>
    this.#parts.verifier.verifyTransition(transition, options)
  prepareGenerationAdmission = (peerId: string) => this.#parts.verifier.prepareAdmission(peerId)
  acceptGenerationAdmission = (value: unknown) => {
    const admission = this.#parts.verifier.acceptAdmission(value)
    if (admission.generation > this.currentGeneration()) this.#parts.defer(() => this.#passes.runAnew())
    return admission
  }
  distributeGeneration = (transition: GenerationTransition & { digest?: string }) =>
    this.#parts.generations.distribute(transition)
  sendGenerationActivated = (ownerId: string, notice: ActivatedNotice) =>
    this.#parts.generations.sendActivated(ownerId, notice)
  acknowledgeGeneration = (generation: number, deviceId: string) =>
    this.#parts.generations.acknowledge(generation, deviceId)
  generationAcknowledgements = () => this.#parts.generations.acknowledgements()
  retainGenerationBaseline = (transition: GenerationTransition) =>
    this.#parts.generations.retainBaseline(transition)
  releaseGenerationBaseline = (snapshotId: string) => this.#parts.generations.releaseBaseline(snapshotId)
  awaitsBaseline = (peerId: string) => this.#parts.generations.awaitsBaseline(peerId)
  retainedBaselines = () => this.#parts.generations.retainedBaselines()

  quiesceForGeneration() {
    const { life, files, broadcast } = this.#parts
    life.quiesced = true
    files?.pause()
    broadcast.stopListening()
    return { generation: this.currentGeneration(), quiesced: true }
  }

  resumeAfterGeneration() {
    const { life, files, inbound, broadcast, defer } = this.#parts
    life.quiesced = false
    files?.resume()
    inbound.wake()
    if (life.started) broadcast.listen()
    // A pass that is running has skipped what the change held back.
    defer(() => this.#passes.runAnew())
    return { generation: this.currentGeneration(), quiesced: false }
  }

  async completeGenerationActivation() {
    await this.announceReplicaIncarnation()
    return this.resumeAfterGeneration()
  }

  activateGeneration(activation: GenerationActivation) {
    return this.#generationChanged(this.#parts.generations.activate(activation))
  }

  /** File sync and the app's operations come back with `resumeAfterGeneration`. */
  rollbackUnpublishedGeneration(scope: { parentGeneration: number; generation: number }) {
    const result = this.#parts.generations.rollbackUnpublished(scope)
    this.#parts.life.quiesced = false
    return this.#generationChanged(result)
  }

  #generationChanged<Result>(result: Result): Result {
    this.#parts.authority.refreshAuthority()
    this.#parts.replayInboundSoon()
    return result
  }

  async #announceIncarnation(): Promise<void> {
    const { identities, report } = this.#parts
    try {
      if (identities.settled()) await identities.announceReplicaIncarnation()
    } catch (error) {
      if (!isOfflineLike(error)) throw error
      report.status(OFFLINE, error)
    }
  }

  async #stop(): Promise<void> {
    const { db, life, broadcast, files, presence, links, outbox, connect } = this.#parts
    life.phase = 'stopping'
    // What is just being sent may be the last edits, which the other devices would miss until the next start.
    using _patience = setTimeout(() => connect?.dispose(), STOP_PATIENCE_MS)
    clearInterval(this.#maintenanceTimer)
    broadcast.stopListening()
    this.#unsubscribeTransport()
    try {
      await files?.stop()
      await presence.sayGoodbye()
      await links.stop()
    } finally {
      await Promise.allSettled([outbox.settled(), this.#passes.current])
      life.phase = 'closed'
      db.close()
    }
  }
}
