/*
 * Serializes the backup operations and publishes a frozen status object at each change. An
 * operation goes from starting through the phases it reports to idle or failed, and its result or
 * error reaches the caller unchanged. One abort controller serves the whole queue: once closed, it
 * signals the running operation, makes its next phase change throw and turns away waiting and new
 * work.
 */
import { SerialQueue } from '../../core/async/serial-queue.ts'
import { abortError, errorMessage } from '../../core/coded-error.ts'
import { ensure } from '../stored-values.ts'

type OperationName = 'backup' | 'quota' | 'reconcile' | 'cleanup' | 'export' | 'import' | 'restore' | 'verify'
type WorkPhase =
  'checking' | 'capturing' | 'resuming' | 'finalizing' | 'verifying' | 'restoring' | 'exporting' | 'importing'

export interface StateBackupMaintenanceStatus {
  active: boolean
  operation: OperationName | null
  phase: 'idle' | 'starting' | 'failed' | WorkPhase
  startedAt: string | null
  updatedAt: string
  error: string | null
}

export interface BackupOperation {
  readonly signal: AbortSignal
  /** Reports the phase, or fails when the service is being disposed. */
  enter(phase: WorkPhase): void
}

export const MAX_ERROR_LENGTH = 500
const DISPOSED = 'State backup service is disposed'

/** Runs the backup service's operations one at a time and tells which one is at work. */
export class BackupQueue {
  readonly #queue = new SerialQueue()
  readonly #closing = new AbortController()
  readonly #now: () => Date
  readonly #onStatus?: (status: StateBackupMaintenanceStatus) => void
  #status: StateBackupMaintenanceStatus

  constructor(now: () => Date, onStatus?: (status: StateBackupMaintenanceStatus) => void) {
    this.#now = now
    this.#onStatus = onStatus
    const updatedAt = now().toISOString()
    this.#status = { active: false, operation: null, phase: 'idle', startedAt: null, updatedAt, error: null }
  }

  get status(): StateBackupMaintenanceStatus {
    return this.#status
  }

  get closed(): boolean {
    return this.#closing.signal.aborted
  }

  async run<T>(name: OperationName, work: (operation: BackupOperation) => Promise<T>): Promise<T> {
    ensure(!this.closed, DISPOSED)
    return this.#queue.run(async () => {
      // Checked again because the queue may have been closed while this operation waited for its
      // turn.
      ensure(!this.closed, DISPOSED)
      const startedAt = this.#now().toISOString()
      this.#update({ active: true, operation: name, phase: 'starting', startedAt, error: null })
      try {
        const result = await work({ signal: this.#closing.signal, enter: (phase) => this.#enter(phase) })
        this.#update({ active: false, operation: null, phase: 'idle' })
        return result
      } catch (failure) {
        // The cut applies to the status text alone; the caller gets the whole error below.
        const error = errorMessage(failure).slice(0, MAX_ERROR_LENGTH)
        // `startedAt` is not in this change, so it keeps the start of the failed operation. The
        // failed phase and the error stay visible until the next operation starts.
        this.#update({ active: false, operation: null, phase: 'failed', error })
        throw failure
      }
    })
  }

  /** Cancels the running operation, refuses the others, and resolves when none is left. */
  close(): Promise<void> {
    this.#closing.abort()
    return this.#queue.settled()
  }

  #enter(phase: WorkPhase): void {
    // Makes each phase change a point of cancellation, even for work that does not watch the
    // signal.
    if (this.closed) throw abortError('State backup operation was canceled')
    this.#update({ phase })
  }

  #update(change: Partial<StateBackupMaintenanceStatus>): void {
    // A new frozen object replaces the old one, so a status handed out earlier does not change in
    // its holder's hands.
    this.#status = Object.freeze({ ...this.#status, ...change, updatedAt: this.#now().toISOString() })
    try {
      this.#onStatus?.(this.#status)
    } catch {
      // A listener's fault must not end a backup.
    }
  }
}
