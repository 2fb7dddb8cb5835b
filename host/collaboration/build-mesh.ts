/*
 * Assembles a MeshService from a sharing session, its shared parts and the mount values of the
 * caller. The Mesh, the Shape receiver and the handlers need one another, so the receiver and the
 * handlers get a function that returns the Mesh and call it only once something arrives. Shape
 * frames are checked for sender and data generation, then go to the receiver, which has the bundle
 * verified and reports an activation back to the Mesh. A membership payload is either a set of
 * shared names or an announcement, and generation messages go on to the recovery jobs.
 */
import { fields } from '../../runtime/app-sync/protocol/values.mts'
import type { MeshCallbacks } from '../membership/connect/connect-mesh-adapter.ts'
import type { MeshAppBridge, MeshServiceHandlers, MessageContext } from '../mesh/mesh-context.ts'
import { MeshError, meshRejected } from '../mesh/mesh-error.ts'
import { MeshService } from '../mesh/mesh-service.ts'
import { createIrohTransport } from '../mesh/transport/iroh-transport.ts'
import {
  applyMembershipAnnouncement,
  distributeMembershipRosterUpgrade,
  parseSharedNames,
  queueMembershipFor,
  type SharedNames,
} from './joining/membership-messages.ts'
import type { ShapePublication } from './shapes/shape-publication.ts'
import { ShapeReceiver } from './shapes/shape-receiver.ts'
import type { SharedRecoveryJobs } from './shared-recovery/shared-recovery-jobs.ts'
import type { SharingSession } from './sharing-session.ts'

export interface MeshParts {
  shapes: ShapePublication
  generations: SharedRecoveryJobs
  /**
   * Without it `buildMesh` takes `createIrohTransport`. It is called while the Mesh is being
   * built, so when it throws, `buildMesh` throws too and there is no Mesh.
   */
  createTransport?: typeof createIrohTransport
  initialEnrollmentPending(): boolean
  adoptSharedNames(names: SharedNames): void
}

export interface MeshMount extends Pick<MeshCallbacks, 'onMembershipTransition' | 'onAccessRemoved'> {
  appBridge: MeshAppBridge
  /** Where the last Mesh reached its peers. */
  endpoints: ReadonlyMap<string, unknown>
  activateShape: ShapePublication['activateSharedShape']
  appIsAway(): boolean
}

/** A Mesh under the session's present authority. */
export function buildMesh(session: SharingSession, parts: MeshParts, mount: MeshMount): MeshService {
  const { paths, record, identity, authority } = session
  const { shapes, createTransport = createIrohTransport } = parts
  // `mesh` is declared only in the next statement. Calling this function before that statement has
  // finished would throw a ReferenceError, so the receiver may use it in its callbacks but not
  // while it is constructed.
  const receiver = buildReceiver(session, shapes, mount, () => mesh)
  const mesh: MeshService = new MeshService({
    dbPath: paths.meshDbPath,
    identity,
    authority: authority,
    transport: createTransport({
      secretPath: paths.syncTransportSecretPath,
      relayMode: 'default',
      // A transport message that carries no level counts as a warning, whereas the Mesh's own
      // messages below are reported as mere information.
      log: ({ level = 'warning', message }) => session.report('mesh', message, level),
    }),
    appBridge: mount.appBridge,
    appIsAway: mount.appIsAway,
    // No warnings: the agent reads those as the app's own, and the Mesh tries again by itself.
    log: (message) => session.report('mesh', message, 'info'),
    endpoints: mount.endpoints,
    // It walks the source, which an app that nobody shares is spared.
    sourceShapeId: () => (session.peerIds.length > 0 ? shapes.sourceShapeId() : null),
    prepareShapeScope: () => shapes.prepareShapeScope(),
    connect: session.connect?.meshAdapter(record, authority, {
      ...mount,
      // These two stand after the spread, so they win over properties of the same name in `mount`.
      currentGeneration: () => mesh.currentGeneration(),
      // They have missed who has joined meanwhile.
      onBlocksLifted: () =>
        session.inBackground('mesh-membership', () => distributeMembershipRosterUpgrade(session)),
    }),
    handlers: buildHandlers(session, parts, receiver, () => mesh),
  })
  return mesh
}

function buildReceiver(
  { paths, record, life }: SharingSession,
  shapes: ShapePublication,
  { activateShape }: MeshMount,
  getMesh: () => MeshService,
): ShapeReceiver {
  return new ShapeReceiver({
    root: paths.receivedShapesDir,
    workspaceId: record.workspaceId,
    dataGeneration: () => getMesh().currentGeneration(),
    verifyIncomingBundle: ({ bundleDir }) => shapes.verifySharedShape(bundleDir),
    onReady: activateShape,
    // A Shape counts as active only if the Mesh attests the same manifest digest and the app is
    // live: the right version on a stopped app gives false. The attestation is read after the wait
    // for the source digest, not before it, so it can't be older than that.
    async isActive({ manifestDigest }) {
      await shapes.sourceDigest()
      const running = getMesh().shapes.localAttestation()
      return running?.manifestDigest === manifestDigest && life.state.name === 'live'
    },
    // The Mesh takes the Shape as its local one before the others hear of it. If that step throws,
    // nothing is announced.
    async onActivated(shape) {
      getMesh().shapes.activateLocal(shape)
      await getMesh().announcements.announceShapeActivation(shape)
    },
  })
}

function buildHandlers(
  session: SharingSession,
  { shapes, generations, initialEnrollmentPending, adoptSharedNames }: MeshParts,
  receiver: ShapeReceiver,
  getMesh: () => MeshService,
): MeshServiceHandlers {
  const isFromOwner = ({ envelope }: MessageContext) =>
    envelope.senderDeviceId === session.ownerCertificate?.deviceId
  const resumeJobs = () =>
    session.inBackground('mesh-generation', () => generations.resumeSharedGenerationJobs())
  return {
    initialEnrollmentPending,
    // The sender is checked first, so a frame from another member is refused before its generation
    // is looked at.
    shape(frame, context) {
      if (!isFromOwner(context))
        throw meshRejected('INVALID_SHAPE_TRANSFER', 'Only the workspace owner sends Shapes')
      // A restore's frames can overtake its certificate, and the receiver would drop them.
      if (Number(fields(frame.manifest ?? frame).dataGeneration) > getMesh().currentGeneration()) {
        // With the Mesh at generation 3, a frame for 4 ends here, while one for 3 or 2 goes on to
        // the receiver.
        throw new MeshError('AWAITING_DATA_GENERATION', 'Awaiting signed data generation before this Shape')
      }
      return receiver.receive(frame)
    },
    async membership(payload, context) {
      // A payload with shared names is finished here: no admission is accepted from it and no
      // announcement applied.
      const names = parseSharedNames(payload, { fromOwner: isFromOwner(context) })
      if (names) return adoptSharedNames(names)
      const mesh = getMesh()
      // Earlier ones can come late, or out of the mailbox.
      if (
        !session.isOwner &&
        Number(fields(payload.generationAdmission).generation) >= mesh.currentGeneration()
      )
        mesh.generations.acceptGenerationAdmission(payload.generationAdmission)
      // Read before the announcement is applied, so that it tells what the owner's authority held
      // until then.
      const isForgotten =
        session.isOwner && !session.authority.members.has(String(fields(payload.certificate).deviceId))
      // A backup from before the first approval has taken the shared version too, without which no data travels.
      if (session.isOwner && mesh.shapes.activeShapeId() === null)
        await shapes.publishLocally().catch((error) => session.report('mesh-shape', error))
      const { deviceId } = applyMembershipAnnouncement(mesh, payload)
      // A backup has taken from this owner that it knew the device, and perhaps before the others had heard of it.
      if (isForgotten) session.inBackground('mesh-membership', () => queueMembershipFor(session, deviceId))
    },
    deliveryPolicy: (policy) => getMesh().authority.adoptDeliveryPolicy(policy),
    'data-generation': (payload) => generations.member.acceptDataGeneration(payload),
    presentDataOffered: (details) => generations.member.acceptPresentData(details),
    generationSnapshotFinalize: (details) => generations.member.finalizeIncomingGeneration(details),
    generationSnapshotApplied: (details) => generations.member.completeIncomingGeneration(details),
    generationAcknowledged: resumeJobs,
    generationMaintenance: resumeJobs,
  }
}
