import { isAbsolute } from 'node:path'
import { CodedError, hasErrorCode } from '../../core/coded-error.ts'
import { acquireFileLock } from '../../core/files/file-lock.ts'
import { ensure } from '../stored-values.ts'

const STALE_AFTER_MS = 30_000

/**
 * Lets one app of a data root at a time copy or rebuild a whole disk. Nobody waits for it, and with one app open at a
 * time nobody finds it taken.
 */
export class HostLease {
  readonly #lockPath: string | undefined

  constructor(lockPath?: string) {
    ensure(
      lockPath === undefined || isAbsolute(lockPath),
      'State backup maintenance lock must be an absolute trusted path',
    )
    this.#lockPath = lockPath
  }

  /** Null while another app has it. */
  tryAcquire(): Disposable | null {
    try {
      const lock =
        this.#lockPath === undefined
          ? null
          : acquireFileLock(this.#lockPath, { timeoutMs: 0, staleAfterMs: STALE_AFTER_MS })
      return {
        [Symbol.dispose]() {
          try {
            lock?.release()
          } catch {
            // The work is done; a lock that stays is taken over when this process has ended.
          }
        },
      }
    } catch (error) {
      if (hasErrorCode(error, 'STATE_LOCK_TIMEOUT')) return null
      throw error
    }
  }

  acquire(): Disposable {
    const lease = this.tryAcquire()
    if (lease) return lease
    const message = 'Host backup maintenance is already active in another app'
    throw new CodedError('GLOBAL_MAINTENANCE_BUSY', message, { retryable: true })
  }
}
