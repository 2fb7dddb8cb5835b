import { KeyedFlights } from '../core/async/keyed-flights.ts'
import { userError } from '../core/coded-error.ts'
import type { RepairRequests } from '../mesh/repair/repair-requests.ts'
import type { RepairState } from '../mesh/repair/repair-rows.ts'
import type { RecoveryService } from '../recovery/recovery-service.ts'
import type { SharingSession } from './sharing-session.ts'

export interface ConfirmedRepairsOptions {
  getRecovery(): Pick<RecoveryService, 'capture'> | null
  meshReachable(): Promise<void>
  syncBootstrapPending(): boolean
}

type Confirmation = Awaited<ReturnType<RepairRequests['confirmRepair']>>

/**
 * Lets a peer's snapshot replace history that is missing here, once a Recovery point holds the data as it is.
 *
 * The person's word is stored first, as the repair's `confirmedAt`. Saving the point takes long and restarts the app, and
 * meanwhile the page can be loaded anew or Quorlin closed. A failure takes the word back; the closing doesn't.
 */
export class ConfirmedRepairs {
  readonly #session: SharingSession
  readonly #options: ConfirmedRepairsOptions
  readonly #runs = new KeyedFlights<Confirmation>()

  constructor(session: SharingSession, options: ConfirmedRepairsOptions) {
    this.#session = session
    this.#options = options
  }

  confirm(peerId: string): Promise<Confirmation> {
    return this.#runs.run(peerId, () => this.#confirm(peerId))
  }

  /** Goes on with what the closing of the app has cut off. */
  resume(): void {
    const confirmed = this.#session.mesh?.repairs.all().filter(isBeingPreserved) ?? []
    for (const { peerId } of confirmed) this.#session.inBackground('mesh', () => this.confirm(peerId))
  }

  async #confirm(peerId: string): Promise<Confirmation> {
    const session = this.#session
    await this.#options.meshReachable()
    await session.life.settled()
    // A Recovery point would restart the app, and the first data on its way would never get in.
    if (this.#options.syncBootstrapPending())
      throw userError('OPERATION_IN_PROGRESS', 'This device is still getting the app’s first data')
    const recovery = this.#options.getRecovery()
    if (!recovery)
      throw userError('SHARED_RECOVERY_UNAVAILABLE', 'Sync repair requires Recovery/state backup support')
    this.#note(this.#offered(peerId), session.activeMesh.timestamp())
    try {
      const { id } = await recovery.capture({
        kind: 'pre-destructive',
        reason: `before-sync-frontier-reset:${peerId}`,
      })
      const confirmation = await this.#begin(peerId, id)
      session.sendEvent('recovery-changed', { reason: 'sync-repair-evidence', id })
      return confirmation
    } catch (error) {
      const repair = session.mesh?.repairs.get(peerId)
      if (repair && isBeingPreserved(repair) && !session.life.closing.aborted) this.#note(repair, null)
      throw error
    }
  }

  async #begin(peerId: string, evidenceId: string): Promise<Confirmation> {
    const { life } = this.#session
    // The Recovery point has restarted the app.
    await life.settled()
    await this.#options.meshReachable()
    // Another device may have brought the same meanwhile.
    this.#offered(peerId)
    const { state } = life
    try {
      const { repairRequests } = this.#session.activeMesh
      return await repairRequests.confirmRepair(peerId, { confirmed: true, evidenceId })
    } catch (error) {
      await life.settled()
      if (life.url === null || life.state === state) throw error
      // The app has restarted once more, as for another Recovery point.
      return this.#begin(peerId, evidenceId)
    }
  }

  /** The repair that waits for the person's word, in an app that can take it. */
  #offered(peerId: string): RepairState {
    const { mesh, life } = this.#session
    if (!mesh)
      throw userError('APP_NOT_RUNNING', 'Sync repair is unavailable until the workspace Mesh starts')
    const repair = mesh.repairs.get(peerId)
    if (repair?.state !== 'reset-required')
      throw userError('REPAIR_NOT_NEEDED', 'Sync repair is no longer required')
    if (life.url === null) throw userError('APP_NOT_RUNNING', 'Start the app before repairing its data')
    return repair
  }

  #note(repair: RepairState, confirmedAt: string | null): void {
    this.#session.activeMesh.repairs.update(repair, { state: repair.state, confirmedAt })
  }
}

/** Whether the person has agreed, and the Recovery point isn't there yet. */
const isBeingPreserved = ({ state, confirmedAt }: RepairState) =>
  state === 'reset-required' && confirmedAt !== null
