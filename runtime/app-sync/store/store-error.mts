/** What went wrong, in words that say what to do; `status` is the HTTP status that fits it. */
export class SyncStoreError extends Error {
  override readonly name = 'SyncStoreError'
  readonly code: string
  readonly status: number

  constructor(code: string, message: string, status = 400, cause?: unknown) {
    super(message, cause === undefined ? undefined : { cause })
    this.code = code
    this.status = status
  }
}

const SQLITE_BUSY = 5
const SQLITE_LOCKED = 6
const SQLITE_FULL = 13

/** Tells a full disk and a busy store apart from all else that SQLite or the file system may say. */
export function storageError(error: unknown): unknown {
  const { code, errcode } = error as { code?: string; errcode?: number }
  const result = (errcode ?? 0) & 0xff
  if (result === SQLITE_FULL || code === 'ENOSPC' || code === 'EDQUOT') {
    return new SyncStoreError(
      'DISK_FULL',
      "The app's disk is full, so this change was not saved. Everything saved before is still there: delete files that are no longer needed, then try again.",
      507,
      error,
    )
  }
  if (result === SQLITE_BUSY || result === SQLITE_LOCKED) {
    return new SyncStoreError(
      'STORE_BUSY',
      'Another program is writing to the app’s store, so this change was not saved. Try again.',
      503,
      error,
    )
  }
  return error
}
