import type { DatabaseSync } from 'node:sqlite'
import { meshTransaction } from '../database/mesh-database.ts'
import { meshRow, meshRows } from '../database/mesh-rows.ts'

export const FILE_WAITING_FOR_HOLDER = 'Waiting for a device that has this file'

export interface FileJob {
  hash: string
  bytes: number
  attempts: number
}

/** The table of files that the app's records refer to and this device doesn't hold. */
export class FileJobs {
  readonly #db: DatabaseSync

  constructor(db: DatabaseSync) {
    this.#db = db
  }

  hashes(): string[] {
    const rows = this.#db.prepare('SELECT hash FROM mesh_file_jobs').all()
    return meshRows(rows, { hash: 'text' }).map(({ hash }) => hash)
  }

  /** New jobs are due at once; a known one keeps its attempts and its time. */
  add(files: readonly { hash: string; bytes: number }[], now: number): void {
    if (files.length === 0) return
    const insert = this.#db.prepare(
      `INSERT INTO mesh_file_jobs (hash, bytes, updated_at) VALUES (?, ?, ?)
       ON CONFLICT (hash) DO UPDATE SET bytes = excluded.bytes WHERE bytes != excluded.bytes`,
    )
    meshTransaction(this.#db, () => {
      for (const { hash, bytes } of files) insert.run(hash, bytes, new Date(now).toISOString())
    })
  }

  remove(hashes: readonly string[]): void {
    if (hashes.length === 0) return
    this.#db
      .prepare('DELETE FROM mesh_file_jobs WHERE hash IN (SELECT value FROM json_each(?))')
      .run(JSON.stringify(hashes))
  }

  wakeThoseWaitingForHolder(): void {
    this.#db
      .prepare('UPDATE mesh_file_jobs SET next_attempt_at = 0 WHERE last_error = ?')
      .run(FILE_WAITING_FOR_HOLDER)
  }

  /** The job with the earliest time, whether or not it is due. */
  next(except: readonly string[]): (FileJob & { dueAt: number }) | undefined {
    const rows = this.#db
      .prepare(
        `SELECT hash, bytes, attempts, next_attempt_at AS dueAt FROM mesh_file_jobs
         WHERE hash NOT IN (SELECT value FROM json_each(?)) ORDER BY next_attempt_at, updated_at LIMIT 1`,
      )
      .all(JSON.stringify(except))
    return meshRows(rows, { hash: 'text', bytes: 'integer', attempts: 'integer', dueAt: 'integer' })[0]
  }

  recordFailure({ hash, attempts }: FileJob, failure: { reason: string; now: number; dueAt: number }): void {
    this.#db
      .prepare(
        'UPDATE mesh_file_jobs SET attempts = ?, next_attempt_at = ?, last_error = ?, updated_at = ? WHERE hash = ?',
      )
      .run(
        attempts + 1,
        failure.dueAt,
        failure.reason.slice(0, 500),
        new Date(failure.now).toISOString(),
        hash,
      )
  }

  totals(): { pending: number; pendingBytes: number; waiting: number } {
    const row = this.#db
      .prepare(
        `SELECT count(*) AS pending, coalesce(sum(bytes), 0) AS pendingBytes,
                count(*) FILTER (WHERE last_error = ?) AS waiting FROM mesh_file_jobs`,
      )
      .get(FILE_WAITING_FOR_HOLDER)
    return meshRow(row, { pending: 'integer', pendingBytes: 'integer', waiting: 'integer' })
  }
}
