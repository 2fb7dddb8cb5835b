/*
 * Wires the working parts of one Mesh node together and hands them back as a single flat object. A
 * shared context of database, keys, clock and status reporting is made first, then passed up
 * through records, sending, repair and receiving, with each layer spreading the former into its
 * own result. Where an early part must call one that is built afterwards, it gets a callback that
 * looks the target up at call time. Such callbacks mostly run as deferred tasks, which are dropped
 * unless the node is started. Once the parts exist, the stored rows are adjusted to the current
 * members and Shape in one transaction.
 */
import { fields } from '../../runtime/app-sync/protocol/values.mts'
import { CoalescedRun } from '../core/async/coalesced-run.ts'
import { CatchUp } from './catch-up/catch-up.ts'
import { OrphanedEdits } from './catch-up/orphaned-edits.ts'
import { PeerFrontiers } from './catch-up/peer-frontiers.ts'
import { RangeRequests } from './catch-up/range-requests.ts'
import { RefusedPages } from './catch-up/refused-pages.ts'
import { ReplayCoordinator } from './catch-up/replay-coordinator.ts'
import type { MeshStore } from './database/mesh-store.ts'
import { createQueueIndexes } from './database/queue-indexes.ts'
import { Quarantine, setAsideObsoleteEpoch } from './database/set-aside.ts'
import { hasAppFileOperations } from './files/file-peers.ts'
import { MeshFileSync } from './files/mesh-file-sync.ts'
import { BaselineGate } from './generations/baseline-gate.ts'
import { SharedGenerationCoordinator } from './generations/generation-coordinator.ts'
import { currentGeneration } from './generations/generation-rows.ts'
import { GenerationVerifier } from './generations/generation-verifier.ts'
import { MeshGenerations } from './generations/mesh-generations.ts'
import { ReplicaIdentities } from './generations/replica-identities.ts'
import { ReplicaIncarnationStore } from './generations/replica-incarnations.ts'
import { AckHandler } from './inbound/ack-handler.ts'
import { InboundIntake } from './inbound/inbound-intake.ts'
import { InboundRows } from './inbound/inbound-rows.ts'
import { MailboxPoll } from './inbound/mailbox-poll.ts'
import { MeshInbound } from './inbound/mesh-inbound.ts'
import { OperationsHandler } from './inbound/operations-handler.ts'
import { type MeshContext, MeshLife } from './mesh-context.ts'
import { MESH_TRANSPORT_TIMEOUT_MS, type MeshServiceOptions, type Payload } from './mesh-options.ts'
import { Broadcast } from './outbox/broadcast.ts'
import { InFlight } from './outbox/in-flight.ts'
import { MeshOutbox } from './outbox/mesh-outbox.ts'
import { makeOutboxDue } from './outbox/outbox-rows.ts'
import { PendingOperations } from './outbox/pending-operations.ts'
import { MemberChanges } from './peers/member-changes.ts'
import { MeshPeers } from './peers/mesh-peers.ts'
import { meshMessage, PeerLinks } from './peers/peer-links.ts'
import { Presence } from './peers/presence.ts'
import { RemoteAuthority } from './peers/remote-authority.ts'
import { FirstData } from './repair/first-data.ts'
import { InitialState } from './repair/initial-state.ts'
import { LostHistory } from './repair/lost-history.ts'
import { RepairRequests } from './repair/repair-requests.ts'
import { RepairRows } from './repair/repair-rows.ts'
import { SnapshotOffers } from './repair/snapshot-offers.ts'
import { SnapshotPins } from './repair/snapshot-pins.ts'
import { SnapshotReceiver } from './repair/snapshot-receiver.ts'
import { SnapshotSender } from './repair/snapshot-sender.ts'
import { SnapshotTransfers } from './repair/snapshot-transfers.ts'
import { SyncControl } from './repair/sync-control.ts'
import { TransferJobStore } from './repair/transfer-jobs.ts'
import { ShapeActivationStore } from './shapes/shape-activation-store.ts'
import { ShapeAnnouncements } from './shapes/shape-announcements.ts'
import { MeshDiagnostics } from './status/mesh-diagnostics.ts'
import { StatusReporter } from './status/status-reporter.ts'

/**
 * The last layer's result holds the earlier layers too, since each builder spreads what it was
 * given. A part added to any returned object therefore appears here by itself.
 */
export type MeshParts = ReturnType<typeof buildReceiving>

/**
 * Limit on the sync-control rows queued for one peer before a welcome adds no further
 * introduction. With 99 waiting, one more is still made; with 100, it is skipped.
 */
const MAX_WAITING_NOTICES = 100

/**
 * What the owner of the parts supplies: its event emitter, whether anybody listens for status, and
 * its refresh pass.
 */
interface Service {
  emit: MeshContext['emit']
  isStatusWatched(): boolean
  refresh(): Promise<void>
}

/** How an earlier part reaches one that is built after it. None is called before all are built. */
interface Later {
  diagnostics(): MeshDiagnostics
  inbound(): MeshInbound
  mailbox(): MailboxPoll
  /** Sends a peer what was held back from it. */
  resume(peerId: string): void
  /**
   * Makes the peer's queued messages due at once, introduces this device anew, and then does all
   * that `resume` does.
   */
  welcome(peerId: string): void
  /** Takes from a greeting what the peer's own messages about it may have failed to tell. */
  learn(peerId: string, self: Payload): void
  /** Gives a peer in an earlier data generation the owner's word on all since. */
  vouch(peerId: string): void
  /** Begins the peer's catch-up anew. */
  catchUpAgain(peerId: string): void
  replayInboundSoon(): void
  /** Runs a pass that begins after this call. */
  refresh(): Promise<void>
}

/**
 * Ten minutes, or 600,000 ms, for options that name no time of their own.
 */
const KEEP_HISTORY_MS = 10 * 60_000

/** Builds the parts of one MeshService in four layers. Each part is handed all that came before it. */
export function buildMeshParts(db: MeshStore, options: MeshServiceOptions, service: Service): MeshParts {
  // The arrow function reads `parts` only when it runs. That constant is assigned further down,
  // and touching it earlier throws a ReferenceError, so nothing here may be called while the
  // layers are being built.
  const replays = new CoalescedRun(() => parts.inbound.replayInbound())
  const later: Later = {
    diagnostics: () => parts.diagnostics,
    inbound: () => parts.inbound,
    mailbox: () => parts.mailbox,
    resume: (peerId) =>
      context.defer(async () => {
        // Refused pages are released before the flush and catch-up start, so that both already run
        // with them open for another try.
        parts.refusedPages.retryNow(peerId)
        await Promise.all([parts.outbox.flush(), parts.catchUp.catchUpPeer(peerId)])
        // Reached only when the flush and the catch-up have both succeeded. If either rejects,
        // this step is skipped and the error goes to `report.fail`, the default of `defer`.
        await parts.firstData.supply(peerId)
      }),
    welcome: (peerId) =>
      context.defer(() => {
        parts.inFlight.forget(peerId)
        makeOutboxDue(db, peerId, context.now())
        // A backup may have taken from the peer what this device told it in the present generation. A peer that greets
        // anew all the time, and takes nothing, must not fill the queue of all with it.
        if (
          db.count("outbox_index WHERE peer_id = ? AND type = 'sync-control'", peerId) < MAX_WAITING_NOTICES
        )
          parts.memberChanges.introduceSelf(peerId).catch(context.report.noteError)
        // This only queues another deferred task, so it doesn't hold up the file pass below. The
        // introduction above isn't awaited either: its failure is noted and doesn't keep the peer
        // from being resumed.
        later.resume(peerId)
        return parts.files?.reconcile().catch(context.report.noteError)
      }),
    // Unlike its neighbours this runs at once, inside the caller's own call. The whole body is in
    // a try, so a greeting that can't be used is noted and doesn't throw into the code that
    // received it.
    learn: (peerId, { origin, shape }) => {
      const { incarnations, identities, shapes } = parts
      try {
        // A greeting only fills a gap: an origin already on record for the peer is not replaced
        // from here.
        if (typeof origin === 'string' && incarnations.peerOrigin(peerId) === null)
          identities.registerReplicaIncarnation(peerId, origin)
        // What is known of the peer may be from before a backup of this device.
        const isKnown = shapes.peerState(peerId)?.shapeId === fields(shape).shapeId
        // Skipped only if the stored Shape has the same id and is active for the peer. With "a"
        // stored and active, a greeting of "a" changes nothing, while "b" is recorded; "a" is also
        // recorded again if it was stored but not active.
        if (shape && !(isKnown && shapes.activeForPeer(peerId))) shapes.record(peerId, shape)
      } catch (error) {
        context.report.noteError(error)
      }
    },
    vouch: (peerId) => context.defer(() => parts.generations.vouchTo(peerId), context.report.noteError),
    // The old replay is cleared immediately, and the new catch-up follows as a deferred task, so
    // the catch-up can't start from the state that is being given up.
    catchUpAgain: (peerId) => {
      parts.replay.clear(peerId)
      later.resume(peerId)
    },
    // The wake takes effect at once, even before the node is started. The replay itself is
    // deferred, and is dropped if the node isn't started when its turn comes.
    replayInboundSoon: () => {
      parts.inbound.wake()
      context.defer(() => replays.run())
    },
    refresh: service.refresh,
  }
  const context = createContext(db, options, service, later)
  createQueueIndexes(db)
  // Comes before the first part is built, so that constructors which read the queues meet them
  // with obsolete rows already set aside.
  setAsideObsoleteEpoch(context)
  const sending = buildSending(buildRecords(context, options, later), options, later)
  const parts: MeshParts = buildReceiving(buildRepair(sending, later), options, later)
  // Must follow the assignment of `parts`: activating a Shape can call back through `later`, which
  // reads that constant.
  restore(parts, options)
  return parts
}

function createContext(
  db: MeshStore,
  options: MeshServiceOptions,
  { emit, isStatusWatched }: Service,
  later: Later,
): MeshContext {
  const { identity, crypto, appBridge, connect = null, handlers = {}, faults = {} } = options
  const { now = () => new Date(), random = Math.random } = options
  const life = new MeshLife()
  const report = new StatusReporter({
    closed: () => life.phase === 'closed',
    derivedState: () => later.diagnostics().derivedState(),
    // The status is put together only if somebody watches it; otherwise the emit and its arguments
    // are never evaluated.
    changed: () => isStatusWatched() && emit('status', later.diagnostics().status()),
  })
  const quarantine = new Quarantine()
  const context: MeshContext = {
    ...{ db, identity, crypto, appBridge, connect, handlers, faults, life, report, random, emit },
    workspaceId: crypto.workspace.workspaceId,
    // The clock is read anew on each call, so a time that must agree between two rows has to be
    // taken once and passed on.
    now: () => now().getTime(),
    timestamp: () => now().toISOString(),
    // Only an explicit false counts as not ready. A bridge that leaves `ready` undefined is taken
    // to be there.
    appReady: () => appBridge.ready !== false && !options.appRestarting?.(),
    currentGeneration: () => currentGeneration(db),
    quarantine: (entry) => quarantine.record(context, entry),
    // Runs the task in a microtask, after the caller's synchronous code has ended. Whether the
    // node is started is checked then, not when the task is handed in, and a task that finds it
    // otherwise is dropped, not kept. A synchronous throw and a rejection both reach `onFailure`.
    defer: (task, onFailure = report.fail) => {
      Promise.resolve()
        .then(() => life.started && task())
        .catch(onFailure)
    },
  }
  return context
}

/**
 * Spreading the context gives each part a shallow copy. Objects such as `life` and `report` stay
 * shared, so a change of phase is seen everywhere, but a property reassigned on one copy would not
 * reach the others.
 */
function buildRecords(context: MeshContext, options: MeshServiceOptions, later: Later) {
  const { db, identity, now } = context
  const peers = new MeshPeers({ ...context, onCompatible: later.resume, onRepairRequired: later.resume })
  const incarnations = new ReplicaIncarnationStore({
    ...context,
    localDeviceId: identity.deviceId,
    // Looked up through `crypto` at each call, so that a device revoked after the start is
    // recognized too.
    isRevoked: (deviceId) => context.crypto.revoked.has(deviceId),
  })
  const frontiers = new PeerFrontiers({
    ...context,
    peers,
    incarnations,
    keepHistoryMs: options.keepHistoryMs ?? KEEP_HISTORY_MS,
    onWentBack: later.catchUpAgain,
  })
  return {
    ...{ ...context, peers, incarnations, frontiers },
    rows: new InboundRows(context),
    repairs: new RepairRows(context),
    transfers: new TransferJobStore(context),
    lostHistory: new LostHistory({ ...context, peers }),
    snapshotTransfers: new SnapshotTransfers(context),
    generationJobs: new SharedGenerationCoordinator({ db: db.connection, now: () => new Date(now()) }),
    refusedPages: new RefusedPages({ ...context, frontiers, incarnations }),
    shapes: new ShapeActivationStore({
      ...context,
      shapeScope: options.shapeScope ?? (() => null),
      prepareScope: options.prepareShapeScope ?? (async () => {}),
      isMember: (deviceId) => peers.members.has(deviceId),
      onLocalActivated: later.replayInboundSoon,
      onPeerActivated: (peerId) => {
        peers.noteClosed(peerId, false)
        // The peer is marked as not closed before this, and the resumed work is deferred, so it
        // finds the mark already changed.
        later.resume(peerId)
      },
    }),
  }
}

function buildSending(records: ReturnType<typeof buildRecords>, options: MeshServiceOptions, later: Later) {
  const {
    transport,
    retryBaseMs = 50,
    batchDelayMs = 25,
    maxConcurrentSends = 8,
    maxQueuedDispositionsPerPeer = 5_000,
  } = options
  // Zero, a missing value and anything that isn't a number fall back to 10,000 ms. A negative or
  // fractional value is raised to at least 1: both -5 and 0.5 give 1.
  const transportTimeoutMs = Math.max(1, Number(options.transportTimeoutMs) || MESH_TRANSPORT_TIMEOUT_MS)
  // The mailbox belongs to the last layer, so it is looked up when the poll is wanted.
  // `admissionOnly` keeps this poll to admissions.
  const collectAdmission = () => later.mailbox().pollMailbox({ admissionOnly: true })
  const authority = new RemoteAuthority({ ...records, collectAdmission })
  const links = new PeerLinks({
    ...records,
    authority,
    transport,
    transportTimeoutMs,
    onArrived: later.welcome,
  })
  const pending = new PendingOperations(records)
  const replay = new ReplayCoordinator({ ...records, pending })
  const inFlight = new InFlight(records)
  // One bundle for the outbox and for the parts built after it, so that they all work on the same
  // links, replay and in-flight records.
  const routes = { ...records, transport, authority, links, pending, replay, inFlight }
  const outbox = new MeshOutbox({ ...routes, retryBaseMs, maxConcurrentSends, maxQueuedDispositionsPerPeer })
  return {
    ...{ ...routes, outbox },
    presence: new Presence({
      ...routes,
      onArrived: later.welcome,
      onOpened: later.resume,
      onIntroduced: later.learn,
      onBehind: later.vouch,
    }),
    broadcast: new Broadcast({ ...routes, outbox, batchDelayMs }),
    announcements: new ShapeAnnouncements({ ...routes, outbox }),
  }
}

function buildRepair(sending: ReturnType<typeof buildSending>, { replayInboundSoon }: Later) {
  // A single instance serves the generations, the sender, the offers and the first data. With one
  // each, a pin held by one of them would be unknown to the rest.
  const pins = new SnapshotPins(sending)
  const verifier = new GenerationVerifier(sending)
  const generations = new MeshGenerations({ ...sending, verifier, pins })
  const snapshotSender = new SnapshotSender({ ...sending, pins })
  // Handed to the offers alone and left out of the result, so later layers can't reach it.
  const orphans = new OrphanedEdits(sending)
  const offers = new SnapshotOffers({ ...sending, pins, generations, snapshotSender, orphans })
  const initialState = new InitialState({ ...sending, snapshotSender })
  return {
    ...{ ...sending, pins, verifier, generations, snapshotSender, offers },
    identities: new ReplicaIdentities({ ...sending, generations, replayInboundSoon }),
    snapshotReceiver: new SnapshotReceiver({
      ...sending,
      baselineGate: new BaselineGate(sending),
      replayInboundSoon,
    }),
    repairRequests: new RepairRequests(sending),
    initialState,
    firstData: new FirstData({ ...sending, pins, generations, initialState }),
    catchUp: new CatchUp({ ...sending, offers }),
    ranges: new RangeRequests({ ...sending, offers }),
  }
}

function buildReceiving(earlier: ReturnType<typeof buildRepair>, options: MeshServiceOptions, later: Later) {
  // The defaults are 10,000 rows and 67,108,864 bytes (64 MiB).
  const { maxPendingInboundRows = 10_000, maxPendingInboundBytes = 64 * 1_048_576 } = options
  const files = buildFileSync(earlier)
  const diagnostics = new MeshDiagnostics({ ...earlier, fileStatus: () => files?.status() ?? null })
  const intake = new InboundIntake({
    ...{ ...earlier, maxPendingInboundRows, maxPendingInboundBytes },
    // The intake has to exist before the inbound part that holds it, so the way back goes through
    // `later`. The repeat enters as if it had come by mailbox from the device that the envelope
    // names as its sender.
    receiveRepeat: (envelope) =>
      later
        .inbound()
        .receive({ peerId: envelope.senderDeviceId, message: meshMessage(envelope), route: 'mailbox' }),
  })
  const inbound = new MeshInbound({
    ...{ ...earlier, intake },
    acks: new AckHandler(earlier),
    operations: new OperationsHandler({ ...earlier, diagnostics }),
    syncControl: new SyncControl(earlier),
  })
  const acceptAdmission = (admission: unknown) => earlier.verifier.acceptAdmission(admission)
  return {
    ...{ ...earlier, files, diagnostics, inbound, replayInboundSoon: later.replayInboundSoon },
    mailbox: new MailboxPoll({ ...earlier, intake, inbound, acceptAdmission }),
    memberChanges: new MemberChanges({
      ...earlier,
      files,
      // Only wakes the inbound part; unlike `replayInboundSoon`, it queues no replay.
      wakeInbound: () => inbound.wake(),
      refresh: later.refresh,
    }),
  }
}

function buildFileSync(parts: ReturnType<typeof buildSending>): MeshFileSync | null {
  const { db, identity, crypto, workspaceId, transport, appBridge, authority, peers, now } = parts
  // Files travel only if both the transport and the app's bridge support them. Otherwise the
  // result is null, which is why users of `files` must allow for its absence.
  if (!transport.files || !hasAppFileOperations(appBridge)) return null
  return new MeshFileSync({
    db: db.connection,
    identity,
    transport: transport.files,
    bridge: appBridge,
    now,
    authority: {
      workspaceId,
      // Read on each call, so file sync follows a change of epoch without being rebuilt.
      keyEpoch: () => crypto.workspace.epoch,
      generation: parts.currentGeneration,
      assertRemote: (deviceId) => authority.assertRemoteAuthority(deviceId),
      memberPublicKeyPem: (deviceId) => crypto.assertMemberActive(deviceId).publicKeyPem,
      localEndpointId: () => {
        // The transport may describe an endpoint that has no id; null then stands for that.
        const endpoint = transport.getLocalEndpointInfo()
        return 'endpointId' in endpoint ? endpoint.endpointId : null
      },
      holders: () => peers.online(),
    },
  })
}

/** Brings what an earlier run has stored in line with the members and the Shape of this one. */
function restore(parts: MeshParts, { members = [] }: MeshServiceOptions): void {
  const { db, identity, crypto, rows, peers, incarnations, snapshotTransfers } = parts
  // All in one transaction, so that a failure midway leaves the stored rows as the earlier run had
  // them.
  db.transaction(() => {
    rows.releaseClaims()
    snapshotTransfers.retireObsolete()
    for (const deviceId of crypto.revoked) {
      snapshotTransfers.retirePeer(deviceId)
      db.run('DELETE FROM mesh_shape_barriers WHERE peer_id = ?', deviceId)
    }
    // This device may be in the member list itself, and must not become its own peer.
    for (const member of members.filter(({ deviceId }) => deviceId !== identity.deviceId)) {
      peers.ensure(member, member.certificate?.issuedAt)
      peers.recordCapability(member.deviceId, member.syncProtocol, member.capabilitySource ?? 'configured')
      // Only the first generation gets bootstrap incarnations; in a later one, nothing is made up
      // here for a member without one.
      if (parts.currentGeneration() === 1) incarnations.ensureBootstrap(member.deviceId)
    }
    // Comes after the members are ensured, since it walks the known peers and would pass over one
    // that isn't there yet.
    adoptCurrentShape(parts)
  })
}

/** Brings the queues in line with the Shape that the app's source is now. */
export function adoptCurrentShape({ db, peers, shapes }: MeshParts): void {
  const scope = shapes.currentScope()
  // Without a scope nothing is activated, but the pass below still runs. If peer A is active for
  // the scope and peer B isn't, only B's pending operations are deleted.
  if (scope) shapes.activateLocal(scope)
  // Catch-up brings them their edits once they run this Shape.
  for (const peerId of peers.ids().filter((peerId) => !shapes.activeForPeer(peerId, scope)))
    db.run('DELETE FROM mesh_pending_operations WHERE peer_id = ?', peerId)
}
