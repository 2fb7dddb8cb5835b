/*
 * Moves test devices from one data generation to the next. The owner prepares a signed certificate
 * with a baseline, then publishes both and sends the baseline to the recipients. A recipient's
 * handlers accept the certificate, later finalize the snapshot and report to the issuer, whose own
 * handler then closes the owner's job. Between these steps the transition lives in the detail of
 * the job in `mesh.generationJobs`, which is where the later handlers find it.
 */
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import {
  issueDataGeneration,
  type ReplicaActivation,
} from '../../../runtime/app-sync/protocol/data-generation.mts'
import type { GenerationBaseline } from '../../../runtime/app-sync/protocol/generation-baseline.mts'
import { SerialQueue } from '../../core/async/serial-queue.ts'
import { canonicalSha256 } from '../../core/canonical-json.ts'
import type { MeshServiceHandlers, MeshServiceOptions, Payload } from '../mesh-context.ts'
import type { MeshDevice } from './mesh-device.ts'

// What shared Recovery does around the Mesh, without Recovery points and Shapes.

const SHAPE = { shapeId: 'a'.repeat(64), syncSchemaVersion: 1 }
/**
 * openJob walks through these in one go, so a new job already stands at the last of them and only
 * 'complete' remains.
 */
const STEPS = ['local-activated', 'baseline-pinned', 'published', 'waiting-for-peers'] as const

const newIncarnation = () => randomBytes(32).toString('hex')

export type Transition = Awaited<ReturnType<typeof prepareGeneration>>

/** Moves the owner's app into the next generation with the records that it has, and signs for that. */
export async function prepareGeneration({ mesh, bridge, membership }: MeshDevice) {
  // This number becomes the parent generation: from 1, the app is switched to 2 and the
  // certificate is issued over 1.
  const currentGeneration = mesh.quiesceForGeneration().generation
  const replicaIncarnationId = newIncarnation()
  // The owner keeps its records because the baseline is made from them. A recipient switches
  // without this flag and gets its data from the snapshot.
  await bridge.activateGeneration(currentGeneration + 1, { replicaIncarnationId, preserveRecords: true })
  // Has to follow the switch, so that the manifest describes the app in its new generation.
  const { manifest } = await mesh.initialState.prepareInitialState()
  const baseline: GenerationBaseline = {
    id: manifest.id,
    digest: canonicalSha256(manifest),
    ...SHAPE,
    manifest,
  }
  // The owner's new incarnation starts at 0 in the frontier, unless the manifest already has an
  // entry for it, which wins because it is spread later.
  const certificate = issueDataGeneration({
    ...{ ...SHAPE, currentGeneration, baselineId: baseline.id, baselineDigest: baseline.digest },
    workspaceId: manifest.workspaceId,
    membershipKeyEpoch: mesh.authority.workspace.epoch,
    ownerReplicaIncarnationId: replicaIncarnationId,
    frontier: { [replicaIncarnationId]: 0, ...manifest.frontier },
    ownerIdentity: membership.identity,
    ownerCertificate: membership.authority().certificate,
  })
  return { certificate, baseline }
}

export async function publishGeneration(owner: MeshDevice, transition: Transition): Promise<void> {
  const { mesh } = owner
  // Comes first because finishAsOwner does nothing without an incomplete job.
  openJob(owner, transition, { role: 'owner' })
  mesh.generations.activate(transition)
  await mesh.connect?.commitDataGeneration(transition.certificate, transition.baseline)
  await mesh.generations.retainBaseline(transition)
  const { recipients } = await mesh.generations.distribute(transition)
  for (const peerId of recipients)
    await mesh.initialState.sendPreparedInitialState(peerId, transition.baseline.manifest)
  // Returns without effect while acknowledgements are lacking; the generationAcknowledged handler
  // then tries again with each one.
  await finishAsOwner(owner)
}

export function generationRoles(device: MeshDevice): Partial<MeshServiceOptions> {
  // The three queued handlers share one queue, so a snapshot isn't finalized while the certificate
  // before it is still being accepted.
  const turns = new SerialQueue()
  const handlers: MeshServiceHandlers = {
    initialEnrollmentPending: () => device.joining,
    membership: ({ generationAdmission }) =>
      device.joining &&
      generationAdmission &&
      device.mesh.generations.acceptGenerationAdmission(generationAdmission),
    'data-generation': (payload) => turns.run(() => accept(device, payload)),
    generationSnapshotFinalize: ({ snapshotId }) => turns.run(() => finalizeBaseline(device, snapshotId)),
    generationAcknowledged: () => turns.run(() => finishAsOwner(device)),
  }
  return { handlers }
}

function openJob({ mesh }: MeshDevice, transition: Transition, detail: Payload): void {
  const { transitionId, workspaceId, parentGeneration, issuerDeviceId } = transition.certificate
  const request = { transitionId, workspaceId, parentGeneration, sourceRecoveryId: 'a-recovery-point' }
  mesh.generationJobs.prepare({
    ...request,
    detail: { ...transition, ownerDeviceId: issuerDeviceId, ...detail },
  })
  for (const state of STEPS) mesh.generationJobs.advance(transitionId, state)
}

async function finishAsOwner({ mesh }: MeshDevice): Promise<void> {
  const [job] = mesh.generationJobs.incomplete()
  // The count must exceed the number of peers: with two peers, two acknowledgements still return
  // here and the third goes on.
  if (!job || mesh.generations.acknowledgements().length <= mesh.peers.count) return
  // No await lies between the check and this step. publishGeneration calls in from outside the
  // queue, and a call that overlaps with another must find the job already complete.
  mesh.generationJobs.advance(job.id, 'complete')
  await mesh.completeGenerationActivation()
  await mesh.generations.releaseBaseline((job.detail as Transition).baseline.id)
}

async function accept(device: MeshDevice, payload: Payload): Promise<void> {
  const { mesh, bridge, joining: initialEnrollment } = device
  const certificate = mesh.verifier.verifyTransition(payload, { allowCurrent: true })
  // A certificate that arrives again is verified but changes nothing: at generation 2, one for
  // generation 2 ends here.
  if (certificate.generation === mesh.currentGeneration()) return
  const transition = { certificate, baseline: payload.baseline as GenerationBaseline }
  const replicaIncarnationId = newIncarnation()
  if (!initialEnrollment) mesh.quiesceForGeneration()
  await bridge.activateGeneration(certificate.generation, { replicaIncarnationId })
  mesh.generations.activate({ ...transition, replicaIncarnationId })
  // finalizeBaseline reads the transition from this job. A joining device opens none here and was
  // not quiesced above either.
  if (!initialEnrollment) openJob(device, transition, { role: 'recipient' })
}

async function finalizeBaseline({ mesh, bridge, id: deviceId }: MeshDevice, snapshotId: string) {
  const [job] = mesh.generationJobs.incomplete()
  if (!job) return null
  const transition = job.detail as Transition
  const { workspaceId, generation, membershipKeyEpoch, transitionId, baselineDigest, issuerDeviceId } =
    transition.certificate
  // The previous incarnation must be read before commitReplicaActivation below puts the new one on
  // record.
  const replicaActivation: ReplicaActivation = {
    ...{ workspaceId, deviceId, membershipKeyEpoch, transitionId, snapshotId },
    version: 1,
    dataGeneration: generation,
    manifestDigest: baselineDigest,
    previousReplicaIncarnationId: mesh.incarnations.localOrigin(),
    replicaIncarnationId: newIncarnation(),
  }
  // The app commits before the Mesh records the activation and tells the issuer. Any other outcome
  // fails the assertion and leaves the job incomplete.
  const outcome = await bridge.finalizeSnapshotImport(snapshotId, { replicaActivation })
  assert.equal(outcome.outcome, 'committed')
  mesh.identities.commitReplicaActivation(replicaActivation)
  await mesh.generations.sendActivated(issuerDeviceId, transition)
  mesh.generationJobs.advance(job.id, 'complete')
  await mesh.completeGenerationActivation()
  return outcome
}
