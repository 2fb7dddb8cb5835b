import { randomUUID } from 'node:crypto'
import {
  closeSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  statSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs'
import { uptime } from 'node:os'
import { dirname, isAbsolute } from 'node:path'
import { CodedError, hasErrorCode } from '../coded-error.ts'
import { plainObject } from '../loose-values.ts'

export interface FileLockOptions {
  timeoutMs?: number
  /** The age at which a lock file without a readable owner is given up. */
  staleAfterMs?: number
  retryMinMs?: number
  retryMaxMs?: number
}

export interface FileLock {
  readonly path: string
  readonly token: string
  release(): void
}

interface FileLockRecord {
  schemaVersion: 1
  pid: number
  token: string
  acquiredAt: string
}

const COMPUTER_STARTED_AT = Date.now() - uptime() * 1000
const PROCESS_STARTED_AT = Date.now() - process.uptime() * 1000
const heldTokens = new Set<string>()
const sleepCell = new Int32Array(new SharedArrayBuffer(4))

/** Takes the lock of a shared file. Waiting blocks the thread: keep what runs under it short. */
export function acquireFileLock(
  path: string,
  { timeoutMs = 5000, staleAfterMs = 30_000, retryMinMs = 8, retryMaxMs = 24 }: FileLockOptions = {},
): FileLock {
  if (!isAbsolute(path)) throw new Error('Locked file path must be absolute')
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  const lockPath = `${path}.lock`
  const token = randomUUID()
  const deadline = Date.now() + timeoutMs
  for (;;) {
    const occupied = createLockFile(lockPath, token)
    if (!occupied) return heldLock(lockPath, token)
    if (removeStaleLock(lockPath, staleAfterMs)) continue
    if (Date.now() >= deadline) {
      throw new CodedError('STATE_LOCK_TIMEOUT', `Timed out waiting for shared-state lock: ${lockPath}`, {
        retryable: true,
        cause: occupied,
      })
    }
    const spread = Math.floor(Math.random() * (retryMaxMs - retryMinMs + 1))
    Atomics.wait(sleepCell, 0, 0, retryMinMs + spread)
  }
}

/** Runs a synchronous function under the lock of a file. */
export function withFileLock<T>(path: string, run: () => T, options?: FileLockOptions): T {
  if (typeof run !== 'function') throw new Error('Locked file operation must be a function')
  const lock = acquireFileLock(path, options)
  try {
    return run()
  } finally {
    lock.release()
  }
}

/** Creates the lock file, or returns the error that says that there is one. */
function createLockFile(lockPath: string, token: string): unknown {
  let file: number
  try {
    file = openSync(lockPath, 'wx', 0o600)
  } catch (error) {
    if (hasErrorCode(error, 'EEXIST')) return error
    throw error
  }
  heldTokens.add(token)
  try {
    const record: FileLockRecord = {
      schemaVersion: 1,
      pid: process.pid,
      token,
      acquiredAt: new Date().toISOString(),
    }
    writeFileSync(file, `${JSON.stringify(record)}\n`)
    fsyncSync(file)
  } catch (error) {
    // A full disk must not leave a lock behind that nobody owns.
    heldTokens.delete(token)
    unlinkSync(lockPath)
    throw error
  } finally {
    closeSync(file)
  }
  return null
}

function heldLock(path: string, token: string): FileLock {
  let released = false
  return Object.freeze({
    path,
    token,
    release() {
      if (released) return
      const record = readRecord(path)
      if (record.token !== token || record.pid !== process.pid) {
        throw new Error(`Refusing to release a shared-state lock no longer owned by this process: ${path}`)
      }
      unlinkSync(path)
      released = true
      heldTokens.delete(token)
    },
  })
}

function readRecord(lockPath: string): Record<string, unknown> {
  try {
    return plainObject(JSON.parse(readFileSync(lockPath, 'utf8')))
  } catch {
    // Vanished, or its holder died before it wrote its name.
    return {}
  }
}

/**
 * Removes a lock whose holder is gone. Two waiters may judge the same lock stale, and the slower one would
 * then remove the lock that the faster one has just taken. So removing has a lock of its own, under which the
 * judgement is made again; a holder of that one who died is cleared away the same way.
 */
function removeStaleLock(lockPath: string, staleAfterMs: number): boolean {
  if (!isStale(lockPath, staleAfterMs)) return false
  const guardPath = `${lockPath}.takeover`
  const guardToken = randomUUID()
  if (createLockFile(guardPath, guardToken)) return removeStaleLock(guardPath, staleAfterMs)
  const guard = heldLock(guardPath, guardToken)
  try {
    if (!isStale(lockPath, staleAfterMs)) return false
    unlinkSync(lockPath)
    return true
  } catch {
    // Windows keeps a file that someone has open; it is waited for like a lock in use.
    return false
  } finally {
    guard.release()
  }
}

function isStale(lockPath: string, staleAfterMs: number): boolean {
  // Read before its age is asked: a lock that replaces this one meanwhile is young, not old and empty.
  const { pid, token, acquiredAt } = readRecord(lockPath)
  const modifiedAt = statSync(lockPath, { throwIfNoEntry: false })?.mtimeMs
  if (modifiedAt === undefined) return false
  if (typeof pid !== 'number' || !Number.isInteger(pid) || pid <= 0) {
    return Date.now() - modifiedAt >= staleAfterMs
  }
  const given = Date.parse(String(acquiredAt))
  const since = Number.isNaN(given) ? modifiedAt : given
  // After a power cut the number may belong to any program.
  if (pid !== process.pid) return since < COMPUTER_STARTED_AT || !processExists(pid)
  // Our own process id on a lock that this thread doesn't hold: a worker of ours has it, or it was left by an
  // earlier process that had the same number.
  return !heldTokens.has(String(token)) && since < PROCESS_STARTED_AT
}

function processExists(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return hasErrorCode(error, 'EPERM')
  }
}
