import { errorMessage } from '../../core/coded-error.ts'
import { CONNECT_CODE, connectErrorCode, isOfflineLike } from '../../membership/connect/connect-errors.ts'
import { OFFLINE_STATE } from '../../membership/connect/service-status.ts'
import { isAppGone } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'

export type MeshState =
  | typeof OFFLINE_STATE
  | 'error'
  | 'upgrade required'
  | 'compatibility unknown'
  | 'repair required'
  | 'adding a device'
  | 'syncing'
  | 'waiting for this app’s data from another device'
  | 'another device runs a newer version of this app than this one'
  | 'press “Share changes” to get this app’s data from another device'
  | 'waiting for another device to come online'
  | 'up to date'

export type Failure = { state: MeshState; error: unknown }

/** Most failures come again with every pass, and count as one until they have stayed away for so long. */
const FORGOTTEN_MS = 3_600_000
/** An app and a member can word theirs anew each time, and must not fill the journal. */
const MOST_LOGGED = 100

/**
 * The status word and the last error. A failure stays in place of the derived word until it is cleared. The journal keeps
 * each, since the next status takes its place here.
 */
export class StatusReporter {
  state: MeshState = OFFLINE_STATE
  lastError: string | null = null
  failure: Failure | null = null
  /** When each text of the last hour came last. */
  readonly #logged = new Map<string, number>()
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  status(state: MeshState, error?: unknown): void {
    if (this.#mesh.life.closed) return
    this.state = state
    this.lastError = error ? errorMessage(error) : null
    if (error) this.log(error)
    const { diagnostics } = this.#mesh
    if (this.#mesh.listenerCount('status') > 0) this.#mesh.emit('status', diagnostics.status())
  }

  readonly fail = (error: unknown): void => {
    if (!isAppGone(error)) this.failure = { state: isOfflineLike(error) ? OFFLINE_STATE : 'error', error }
    this.settle(error)
    if (this.failure?.state === OFFLINE_STATE) this.#mesh.refreshSoon()
  }

  settle(error?: unknown): void {
    if (this.#mesh.life.closed) return
    if (this.failure) this.status(this.failure.state, this.failure.error)
    else this.status(this.#derivedState(), error)
  }

  readonly noteError = (error: unknown): void => {
    this.lastError = errorMessage(error)
    this.log(error)
  }

  /** Tells the journal, unless it has heard this and that goes on. */
  log(failure: unknown): void {
    const text = errorMessage(failure)
    const now = this.#mesh.now()
    for (const [earlier, at] of this.#logged)
      if (Math.abs(now - at) > FORGOTTEN_MS) this.#logged.delete(earlier)
    const isKnown = this.#logged.has(text)
    if (!isKnown && this.#logged.size >= MOST_LOGGED) return
    this.#logged.set(text, now)
    if (isKnown) return
    const code = connectErrorCode(failure)
    this.#mesh.log(CONNECT_CODE.test(code) ? `${text} (${code})` : text)
  }

  /** What there is to say while nothing fails. */
  #derivedState(): MeshState {
    const { appBridge, authority, identity, peers, transfers, frontiers, files, diagnostics } = this.#mesh
    if (peers.upgradeRequiredCount() > 0) return 'upgrade required'
    if (peers.repairRequiredCount() > 0) return 'repair required'
    if (peers.ids().some((peerId) => this.#isAhead(peerId))) {
      // Data comes only under a version that both have, and nobody sends one to the owner.
      return appBridge.appIsWaiting && authority.isOwner(identity.deviceId)
        ? 'press “Share changes” to get this app’s data from another device'
        : 'another device runs a newer version of this app than this one'
    }
    if (transfers.countAwaitingActivation() > 0) return 'adding a device'
    if (appBridge.appIsWaiting) return 'waiting for this app’s data from another device'
    const busy =
      diagnostics.pendingCount() > 0 ||
      frontiers.unacknowledgedLocalEdits() ||
      Boolean(files?.status().pending)
    if (!busy)
      return frontiers.awaitsAbsentAuthor() ? 'waiting for another device to come online' : 'up to date'
    return peers.count === 0 || peers.onlineCount() > 0
      ? 'syncing'
      : 'waiting for another device to come online'
  }

  /** Members get new versions from the owner alone. An owner may meet one that a backup has taken from it. */
  #isAhead(peerId: string): boolean {
    const { authority, identity, shapes } = this.#mesh
    return (
      (authority.isOwner(identity.deviceId) || authority.isOwner(peerId)) && shapes.runsUnknownShape(peerId)
    )
  }
}
