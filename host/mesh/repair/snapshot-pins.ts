import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { KeyedFlights } from '../../core/async/keyed-flights.ts'
import type { SharedGenerationCoordinator } from '../generations/generation-coordinator.ts'
import type { MeshContext } from '../mesh-context.ts'
import type { SnapshotTransfers } from './snapshot-transfers.ts'
import type { TransferJobStore } from './transfer-jobs.ts'

type Dependencies = MeshContext & {
  transfers: TransferJobStore
  snapshotTransfers: SnapshotTransfers
  generationJobs: SharedGenerationCoordinator
}

/** Lets the app drop pinned snapshots that nothing needs any more. */
export class SnapshotPins {
  readonly #deps: Dependencies
  readonly #releases = new KeyedFlights<void>()

  constructor(deps: Dependencies) {
    this.#deps = deps
  }

  releaseUnretainedSnapshot(snapshotId: string): Promise<void> {
    const { snapshotTransfers, appBridge } = this.#deps
    return this.#releases.run(snapshotId, async () => {
      if (snapshotTransfers.wasReleased(snapshotId) || this.#retained(snapshotId)) return
      await appBridge.releaseSnapshot(snapshotId)
      snapshotTransfers.markReleased(snapshotId)
    })
  }

  async releaseAll(): Promise<void> {
    const { db, appReady, transfers, snapshotTransfers } = this.#deps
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
    const { snapshotTransfers, generationJobs } = this.#deps
    const jobs = generationJobs.incomplete().map(({ detail }) => fields(detail))
    const isBaseline = jobs.some(
      ({ role, baseline }) => role === 'owner' && fields(fields(baseline).manifest).id === snapshotId,
    )
    return isBaseline || snapshotTransfers.retains(snapshotId)
  }
}
