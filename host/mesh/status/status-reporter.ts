import { errorMessage } from '../../core/coded-error.ts'
import { isOfflineLike } from '../../membership/connect/connect-errors.ts'

export const OFFLINE = 'offline—saved locally'

export type MeshState =
  | typeof OFFLINE
  | 'error'
  | 'upgrade required'
  | 'compatibility unknown'
  | 'repair required'
  | 'adding a device'
  | 'syncing'
  | 'waiting for this app’s data from another device'
  | 'another device runs a newer version of this app than this one'
  | 'waiting for another device to come online'
  | 'up to date'

export type Failure = { state: MeshState; error: unknown }

interface Dependencies {
  closed(): boolean
  derivedState(): MeshState
  changed(): void
}

/** The status word and the last error. A failure stays in place of the derived word until it is cleared. */
export class StatusReporter {
  state: MeshState = OFFLINE
  lastError: string | null = null
  failure: Failure | null = null
  readonly #deps: Dependencies

  constructor(deps: Dependencies) {
    this.#deps = deps
  }

  status(state: MeshState, error?: unknown): void {
    if (this.#deps.closed()) return
    this.state = state
    this.lastError = error ? errorMessage(error) : null
    this.#deps.changed()
  }

  readonly fail = (error: unknown): void => {
    this.failure = { state: isOfflineLike(error) ? OFFLINE : 'error', error }
    this.settle()
  }

  settle(error?: unknown): void {
    if (this.#deps.closed()) return
    if (this.failure) this.status(this.failure.state, this.failure.error)
    else this.status(this.#deps.derivedState(), error)
  }

  readonly noteError = (error: unknown): void => {
    this.lastError = errorMessage(error)
  }
}
