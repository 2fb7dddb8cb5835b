/*
 * Takes a snapshot from a peer into the app. `onManifest` checks the manifest, begins the import
 * and sets the peer's repair row to receiving; `onChunk` imports one chunk at a time, and the
 * chunk that completes the count also finalizes the import and tells the sender. The row is the
 * shared state: a rejection changes it first, and chunks that come later stop at it. Both handlers
 * ask `BaselineGate` first, because an open change of generation restricts which snapshot may come
 * in.
 */
import { setTimeout } from 'node:timers/promises'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import {
  type SnapshotChunk,
  validateSnapshotChunk,
  validateSnapshotManifest,
} from '../../../runtime/app-sync/snapshot-validator.mts'
import { KeyedQueue } from '../../core/async/keyed-queue.ts'
import { canonicalSha256 } from '../../core/canonical-json.ts'
import { errorMessage, hasErrorCode } from '../../core/coded-error.ts'
import type { SnapshotFinalizeOutcome, SnapshotImportProgress } from '../app-bridge/sync-bridge-protocol.ts'
import { answered, type Payload } from '../mesh-context.ts'
import { MeshError, meshRejected, withMeshError } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'
import { type RepairState, repairPhase } from './repair-rows.ts'
import { invalidTransfer } from './snapshot-transfers.ts'

/**
 * Marks a snapshot that came too early, with another error than one that is refused for what it
 * is.
 */
const notYet = (message: string) => new MeshError('GENERATION_TRANSITION_ACTIVE', message)

/** Only the owner's data comes in without the person's confirmation. */
export function assertFromOwner({ authority }: Pick<MeshService, 'authority'>, peerId: string): void {
  if (authority.assertMemberActive(peerId).role === 'owner') return
  throw meshRejected('INVALID_SNAPSHOT', 'Only the workspace owner sends first data')
}

/** Imports a peer's snapshot into the app, chunk by chunk. */
export class SnapshotReceiver {
  readonly #mesh: MeshService
  readonly #baselineGate: BaselineGate
  /**
   * Keyed by snapshot id, so that beginning, importing, finalizing and discarding the same import
   * don't overlap.
   */
  readonly #imports = new KeyedQueue()

  constructor(mesh: MeshService) {
    this.#mesh = mesh
    this.#baselineGate = new BaselineGate(mesh)
  }

  /**
   * First data (`initial`) must come from the owner, and a `merge` needs a confirmed repair. Any
   * other mode is refused before the app hears of the snapshot.
   */
  async onManifest(peerId: string, payload: Payload): Promise<void> {
    const { appBridge, repairs } = this.#mesh
    const { mode } = payload
    if (!payload.manifest || (mode !== 'initial' && mode !== 'merge')) {
      throw meshRejected('INVALID_SYNC_CONTROL', 'Sync snapshot manifest control is invalid')
    }
    if (mode === 'initial') assertFromOwner(this.#mesh, peerId)
    const manifest = withMeshError('INVALID_SNAPSHOT', () =>
      validateSnapshotManifest(payload.manifest, this.#scope()),
    )
    if (mode === 'initial') {
      const { replicaActivation } = payload
      const offer = { senderDeviceId: peerId, snapshotId: manifest.id, replicaActivation }
      await this.#mesh.handlers.presentDataOffered?.(offer)
    }
    // Stands after the handler's await, so that it judges the generation jobs as they are by then.
    this.#baselineGate.assertSnapshot(peerId, payload)
    await this.#imports.run(manifest.id, async () => {
      // Checked within the queue, directly before the import begins, since the row may have
      // changed while this waited.
      this.assertConfirmed(peerId, payload)
      const begun = answered(
        await appBridge.beginSnapshotImport(manifest, mode),
        'Snapshot import response is unavailable',
      )
      // The count is what the app reports, which needn't be 0 when it already holds chunks of this
      // import.
      const progress = { snapshotId: manifest.id, received: begun.received, total: begun.chunks, mode }
      // The earlier row is spread first so that its evidence and confirmation survive, which
      // `#finalize` may ask for. Without such a row, the spread adds nothing.
      repairs.replace(peerId, {
        ...repairs.of(peerId, manifest.id),
        state: 'receiving-snapshot',
        manifest,
        progress,
        lastError: null,
      })
    })
  }

  /** Data that is merged into what is here needs the person's confirmation, which a later offer takes back. */
  assertConfirmed(peerId: string, { mode, manifest }: Payload): void {
    if (mode !== 'merge') return
    // The whole manifest is compared by its hash, so a confirmation holds for exactly the content
    // that was offered and not for another manifest under the same id.
    const repair = this.#mesh.repairs.of(peerId, fields(manifest).id)
    // After a rejection the app knows the snapshot no more, and would take any other under its id.
    if (repair?.evidenceId && canonicalSha256(repair.manifest) === canonicalSha256(manifest)) return
    throw invalidTransfer('Sync repair was not confirmed on this device')
  }

  async onChunk(peerId: string, payload: Payload): Promise<void> {
    const snapshotId = String(fields(payload.chunk).snapshotId)
    await this.#imports.run(snapshotId, async () => {
      // Opening a chunk and importing it each hold the main loop long enough.
      await setTimeout()
      // The device may have begun to stop while this chunk waited in the queue or for the timer.
      if (this.#mesh.life.stopping) throw new Error('Mesh is stopping')
      // Asked again for each chunk, since a change of generation may have opened after the
      // manifest was accepted.
      this.#baselineGate.assertSnapshot(peerId, payload)
      const progress = await this.#import(peerId, snapshotId, payload.chunk)
      // With 3 chunks, a count of 2 only updates the row and a count of 3 finishes. The app's
      // count decides, not the position of the chunk.
      if (progress.received === progress.total) await this.#finish(peerId, snapshotId, progress)
      else this.#record(peerId, snapshotId, { state: 'receiving-snapshot', progress })
    })
  }

  /** False when the snapshot was not arriving (any more). */
  async rejectIncomingSnapshot(peerId: string, snapshotId: unknown, code: string): Promise<boolean> {
    // The row is changed before the discard is queued. Chunks already waiting for this snapshot
    // then find it rejected in `#import` and don't reach the app.
    const { appBridge, appReady, repairs, report } = this.#mesh
    if (
      typeof snapshotId !== 'string' ||
      !this.#record(peerId, snapshotId, { state: 'snapshot-rejected', lastError: code })
    )
      return false
    await this.#imports.run(snapshotId, async () => {
      // The rows of all peers are searched, because the import belongs to the snapshot id and
      // another peer's unsettled repair may still use it.
      const needed = repairs
        .all()
        .some((repair) => repair.manifest?.id === snapshotId && repairPhase(repair) !== 'settled')
      // A failed discard is only noted: the rejection stands in the row either way.
      if (appReady() && !needed) await appBridge.discardSnapshotImport(snapshotId).catch(report.noteError)
    })
    return true
  }

  async #import(peerId: string, snapshotId: string, chunk: unknown): Promise<SnapshotImportProgress> {
    const { appBridge, repairs } = this.#mesh
    const repair = repairs.of(peerId, snapshotId)
    // This check keeps a late chunk from going on with an import that has been given up.
    if (repair?.state === 'snapshot-rejected') throw invalidTransfer('Snapshot was rejected')
    if (repair)
      withMeshError('INVALID_SNAPSHOT', () =>
        validateSnapshotChunk(chunk, { ...this.#scope(), manifest: repair.manifest }),
      )
    // Three error codes mean that the transfer itself is no good. Any other error is passed on as
    // it is, so a passing failure doesn't condemn the snapshot.
    const progress = await appBridge.importSnapshotChunk(chunk as SnapshotChunk).catch((error) => {
      // Chunks follow the manifest's acknowledgement, so an unknown import is one that was discarded.
      throw hasErrorCode(error, 'SNAPSHOT_NOT_FOUND', 'INVALID_SNAPSHOT', 'OVERSIZED_RECORD')
        ? invalidTransfer(errorMessage(error))
        : error
    })
    return answered(progress, 'Snapshot import progress is unavailable')
  }

  /**
   * The order matters: the app commits first, then the row says so, and only then do the other
   * parts and the sender hear of it. An outcome other than `committed` ends in an error before any
   * of that.
   */
  async #finish(from: string, snapshotId: string, progress: SnapshotImportProgress): Promise<void> {
    const { appBridge, handlers, faults, outbox, repairs, lostHistory, sameRecords } = this.#mesh
    const outcome = await this.#finalize(from, snapshotId, progress)
    if (outcome.outcome !== 'committed') {
      this.#record(from, snapshotId, { state: 'retryable', progress: outcome })
      // The chunk stays unacknowledged: nothing else would ever finalize the import.
      throw new MeshError('SNAPSHOT_FINALIZE_RETRYABLE', 'Snapshot import could not be finalized yet')
    }
    await faults.afterSnapshotFinalize?.()
    this.#record(from, snapshotId, { state: 'snapshot-applied', progress: outcome })
    const manifest = repairs.of(from, snapshotId)?.manifest
    if (manifest) await lostHistory.noteReturned(from, manifest)
    // The records have changed, so earlier comparisons with peers no longer hold.
    sameRecords.noteMerged()
    // Read after the commit, so that it covers what the snapshot brought. The handler, the sender
    // and the event all get this one.
    const frontier = await appBridge.frontier()
    await handlers.generationSnapshotApplied?.({ senderDeviceId: from, snapshotId, frontier })
    await outbox.sendDurable(
      'sync-control',
      outbox.control('snapshot-complete', { snapshotId, frontier }),
      from,
    )
    // The count is 0 because no single operations came in; listeners tell the import by the
    // snapshot fields.
    this.#mesh.emit('operations', {
      from,
      count: 0,
      queued: false,
      snapshot: true,
      snapshotApplied: true,
      chunked: true,
      snapshotId,
      frontier,
    })
    this.#mesh.inbound.replaySoon()
  }

  async #finalize(
    senderDeviceId: string,
    snapshotId: string,
    progress: SnapshotImportProgress,
  ): Promise<SnapshotFinalizeOutcome> {
    const { appBridge, handlers, incarnations, repairs } = this.#mesh
    const unavailable = 'Snapshot import response is unavailable'
    // After a device has joined again, the app runs under another one until it has the data.
    const replicaIncarnationId = incarnations.localOrigin()
    // The generation handler goes first. If it returns nothing, this is an ordinary import and the
    // app finalizes it directly.
    const outcome =
      (await handlers.generationSnapshotFinalize?.({ senderDeviceId, snapshotId, progress })) ??
      answered(await appBridge.finalizeSnapshotImport(snapshotId, { replicaIncarnationId }), unavailable)
    if (outcome.outcome !== 'confirmation-required') return outcome
    const repair = repairs.of(senderDeviceId, snapshotId)
    // Confirming resets the frontier, so both the preserved evidence and the time of confirmation
    // must be in the row. If either is missing, this throws and the app isn't asked to confirm.
    if (!repair?.evidenceId || !repair.confirmedAt) {
      throw new Error('Snapshot frontier reset requires preserved evidence and confirmation')
    }
    return answered(await appBridge.confirmSnapshotImport(snapshotId), unavailable)
  }

  /** Changes the peer's row only while this snapshot is arriving in it. */
  #record(
    peerId: string,
    snapshotId: string,
    changes: Pick<RepairState, 'state'> & Partial<RepairState>,
  ): boolean {
    // Looked up by peer and snapshot together, so a late step of an overtaken import doesn't touch
    // the row of its successor. The result tells `rejectIncomingSnapshot` whether there was
    // anything to reject.
    const repair = this.#mesh.repairs.of(peerId, snapshotId)
    if (!repair || repairPhase(repair) !== 'arriving') return false
    this.#mesh.repairs.update(repair, changes)
    return true
  }

  /**
   * Built anew for each check, since the generation can change between two chunks.
   */
  #scope() {
    return { workspaceId: this.#mesh.workspaceId, dataGeneration: this.#mesh.currentGeneration() }
  }
}

/**
 * While a change of generation is open, the only snapshot that may come in is the baseline that the owner signed; once
 * that is gone, the one that the owner has sent in its place.
 */
class BaselineGate {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /**
   * Returns when the snapshot may come in and throws otherwise: `notYet` where only the moment is
   * wrong, a rejection where the snapshot is. Without an open job there is nothing to guard.
   */
  assertSnapshot(senderId: string, payload: Payload): void {
    const { generationJobs, repairs, currentGeneration } = this.#mesh
    // An owner that only waits for members may need a snapshot itself.
    const [job, ...others] = generationJobs.incomplete().filter(({ detail }) => !detail.publicationCommitted)
    if (!job) return
    const { role, ownerDeviceId, certificate, presentSnapshotId } = fields(job.detail)
    // With further open jobs an owner doesn't stop here, but `awaited` is false then and the
    // snapshot is rejected below.
    if (role === 'owner' && others.length === 0)
      throw notYet('Snapshot admission waits for the active owner generation transition')
    const { baselineId, baselineDigest } = fields(certificate)
    const isChunk = payload.kind === 'snapshot-chunk'
    // A chunk must name the baseline both in the message and in the chunk itself. A manifest must
    // match the signed digest too, so the right id with other content fails.
    const isBaseline = isChunk
      ? payload.snapshotId === baselineId && fields(payload.chunk).snapshotId === baselineId
      : payload.mode === 'initial' &&
        fields(payload.manifest).id === baselineId &&
        canonicalSha256(payload.manifest) === baselineDigest
    // True only for a recipient with a single open job, for the current generation, and a snapshot
    // from that job's owner.
    const awaited =
      others.length === 0 &&
      role === 'recipient' &&
      job.generation === currentGeneration() &&
      senderId === ownerDeviceId
    const replacement = isChunk ? payload.snapshotId : fields(payload.manifest).id
    // The replacement has an id of its own and can't match the signed baseline, so it has to pass
    // before that check.
    if (awaited && job.state === 'waiting-for-peers' && replacement === presentSnapshotId) return
    if (!awaited || !isBaseline) {
      throw meshRejected(
        'INVALID_GENERATION_SNAPSHOT',
        'Snapshot does not match the pending signed owner generation baseline',
      )
    }
    // It is the right baseline, but this device hasn't reached the state in which it takes it.
    if (job.state !== 'waiting-for-peers')
      throw notYet('Snapshot admission waits for the recipient generation transition')
    if (!isChunk) return
    // A chunk carries only the id, so the digest is checked on the manifest that was stored when
    // the import began.
    const staged = repairs.of(senderId, baselineId)
    // Chunks follow the manifest's acknowledgement, so a backup has taken it since.
    if (!staged) throw invalidTransfer('The signed generation snapshot manifest is lost')
    if (canonicalSha256(staged.manifest) !== baselineDigest) {
      throw meshRejected(
        'INVALID_GENERATION_SNAPSHOT',
        'Staged snapshot conflicts with the signed generation baseline',
      )
    }
  }
}
