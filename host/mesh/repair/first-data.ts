import { backOffMs, isBackedOff } from '../../core/async/back-off.ts'
import { KeyedFlights } from '../../core/async/keyed-flights.ts'
import type { MeshService } from '../mesh-service.ts'
import { sameVersion } from '../shapes/shape-scope.ts'
import type { SnapshotTransferRecord } from './snapshot-transfers.ts'

const SEND_AGAIN = { baseMs: 30_000, maxMs: 3_600_000 }

/**
 * Gives a member its first data for as long as it says that it has none. What was once sent doesn't matter: a new
 * Shape, a new key or an old backup can have come in between.
 */
export class FirstData {
  readonly #mesh: MeshService
  /** A snapshot that the peer refuses can be 64 MB. */
  readonly #sent = new Map<string, { times: number; until: number }>()
  readonly #sending = new KeyedFlights<void>()

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  async supply(peerId: string): Promise<void> {
    if (this.#isDue(peerId)) await this.#sending.run(peerId, () => this.#send(peerId))
  }

  #isDue(peerId: string): boolean {
    const { authority, identity, life, frontiers, shapes, transfers, generations, appReady } = this.#mesh
    return (
      frontiers.awaitsData(peerId) &&
      // Members take first data from nobody else.
      authority.assertMemberActive(identity.deviceId).role === 'owner' &&
      life.started &&
      !life.quiesced &&
      appReady() &&
      shapes.activeForPeer(peerId) &&
      // These bring it what was pinned for them.
      !transfers.isAdding(peerId) &&
      !generations.awaitsBaseline(peerId)
    )
  }

  async #send(peerId: string): Promise<void> {
    const { shapes, snapshotTransfers, initialState, pins, now } = this.#mesh
    const scope = shapes.assertActiveForPeer(peerId)
    const underWay = snapshotTransfers.open(peerId).filter(({ state }) => state === 'sending')
    const fits = ({ shapeJson }: SnapshotTransferRecord) =>
      scope ? sameVersion(JSON.parse(shapeJson ?? 'null'), scope) : true
    if (underWay.some(fits)) return
    // The peer refuses what was made under another Shape.
    for (const transfer of underWay) snapshotTransfers.reject(transfer)
    const { times = 0, until = 0 } = this.#sent.get(peerId) ?? {}
    if (isBackedOff(until, now(), SEND_AGAIN)) return
    this.#sent.set(peerId, { times: times + 1, until: now() + backOffMs(times, SEND_AGAIN) })
    const prepared = await initialState.prepareInitialState()
    await initialState.sendPreparedInitialState(peerId, prepared).catch(async (error) => {
      await pins.releaseUnretainedSnapshot(prepared.manifest.id).catch(() => {
        // The app may be gone, too; the first failure is what counts.
      })
      throw error
    })
  }
}
