/*
 * Releases pinned snapshots in the app, one by id or all that the ledger and the removed devices'
 * transfers name. Both ways end in `releaseUnretainedSnapshot`, which first asks whether the
 * snapshot was released before or is still needed. The ledger of `snapshotTransfers` keeps what
 * was released, so a repeated call does nothing.
 */
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { KeyedFlights } from '../../core/async/keyed-flights.ts'
import type { MeshService } from '../mesh-service.ts'

/** Lets the app drop pinned snapshots that nothing needs any more. */
export class SnapshotPins {
  readonly #mesh: MeshService
  readonly #releases = new KeyedFlights<void>()

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  releaseUnretainedSnapshot(snapshotId: string): Promise<void> {
    const { snapshotTransfers, appBridge } = this.#mesh
    return this.#releases.run(snapshotId, async () => {
      if (snapshotTransfers.wasReleased(snapshotId) || this.#retained(snapshotId)) return
      await appBridge.releaseSnapshot(snapshotId)
      // Noted only after the app has released it: if that call throws, the snapshot stays unmarked
      // and a later call tries again.
      snapshotTransfers.markReleased(snapshotId)
    })
  }

  async releaseAll(): Promise<void> {
    const { db, appReady, transfers, snapshotTransfers } = this.#mesh
    if (!appReady()) return
    for (const snapshotId of snapshotTransfers.releasable()) await this.releaseUnretainedSnapshot(snapshotId)
    // A device may be removed before the snapshot of its approval has entered the ledger.
    for (const { id, payload } of transfers.ofRevokedDevices()) {
      const snapshotId = fields(fields(payload.initialState).manifest).id
      if (typeof snapshotId !== 'string' || db.meta(`pin-released:${id}`)) continue
      await this.releaseUnretainedSnapshot(snapshotId)
      db.setMeta(`pin-released:${id}`, '1')
    }
  }

  #retained(snapshotId: string): boolean {
    const { snapshotTransfers, generationJobs } = this.#mesh
    const jobs = generationJobs.incomplete().map(({ detail }) => fields(detail))
    // The baseline of an owner's unfinished generation job is kept even if no transfer retains it.
    const isBaseline = jobs.some(
      ({ role, baseline }) => role === 'owner' && fields(fields(baseline).manifest).id === snapshotId,
    )
    return isBaseline || snapshotTransfers.retains(snapshotId)
  }
}
