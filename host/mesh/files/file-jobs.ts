/*
 * Keeps a queue of file downloads in a SQLite table, with one row per content hash. Rows arrive
 * through `add`, `next` hands out the earliest one, and a caller then either removes it or records
 * its failure with a new time. The table holds no mark for a download in progress, so callers pass
 * the hashes they are working on to `next` and `totals`. The last error of a row is also its
 * state: two fixed texts decide how it is counted and whether it can be woken.
 */
import type { DatabaseSync } from 'node:sqlite'
import type { FileSyncCounts } from '../../core/records/sharing-records.ts'
import { lastErrorText, MeshStore } from '../database/mesh-store.ts'

/**
 * Both texts are compared with `last_error` by equality in SQL, so a row saved under another
 * wording would be neither woken nor counted as waiting or without room.
 */
export const FILE_WAITING_FOR_HOLDER = 'Waiting for a device that has this file'
export const FILE_WITHOUT_ROOM = 'The app’s disk has no room for this file'

export interface FileJob {
  hash: string
  bytes: number
  attempts: number
}

/** The table of files that the app's records refer to and this device doesn't hold. */
export class FileJobs {
  readonly #db: MeshStore

  constructor(db: DatabaseSync) {
    this.#db = new MeshStore(db)
  }

  hashes(): string[] {
    return this.#db.select('mesh_file_jobs', { hash: 'text' }).map(({ hash }) => hash)
  }

  /** New jobs are due at once; a known one keeps its attempts and its time. */
  add(files: readonly { hash: string; bytes: number }[], now: number): void {
    if (files.length === 0) return
    // The last condition spares a write when the size is unchanged.
    const sql = `INSERT INTO mesh_file_jobs (hash, bytes, updated_at) VALUES (?, ?, ?)
      ON CONFLICT (hash) DO UPDATE SET bytes = excluded.bytes WHERE bytes != excluded.bytes`
    this.#db.transaction(() => {
      for (const { hash, bytes } of files) this.#db.run(sql, hash, bytes, new Date(now).toISOString())
    })
  }

  remove(hashes: readonly string[]): void {
    if (hashes.length === 0) return
    this.#db.run(
      'DELETE FROM mesh_file_jobs WHERE hash IN (SELECT value FROM json_each(?))',
      JSON.stringify(hashes),
    )
  }

  /**
   * Zero sorts ahead of any real time. The attempts stay, so the next download still begins with
   * another holder.
   */
  wakeThoseWaitingForHolder(): void {
    this.#db.run(
      'UPDATE mesh_file_jobs SET next_attempt_at = 0 WHERE last_error = ?',
      FILE_WAITING_FOR_HOLDER,
    )
  }

  /** The job with the earliest time, whether or not it is due. */
  next(except: readonly string[]): (FileJob & { dueAt: number }) | undefined {
    return this.#db.get(
      `SELECT hash, bytes, attempts, next_attempt_at AS dueAt FROM mesh_file_jobs
        WHERE hash NOT IN (SELECT value FROM json_each(?)) ORDER BY next_attempt_at, updated_at LIMIT 1`,
      { hash: 'text', bytes: 'integer', attempts: 'integer', dueAt: 'integer' },
      JSON.stringify(except),
    )
  }

  /**
   * The count comes from the job as it was handed out, not from the row. If the row was removed
   * meanwhile, nothing is updated and the job doesn't come back.
   */
  recordFailure({ hash, attempts }: FileJob, failure: { reason: string; now: number; dueAt: number }): void {
    this.#db.run(
      'UPDATE mesh_file_jobs SET attempts = ?, next_attempt_at = ?, last_error = ?, updated_at = ? WHERE hash = ?',
      ...[
        attempts + 1,
        failure.dueAt,
        lastErrorText(failure.reason),
        new Date(failure.now).toISOString(),
        hash,
      ],
    )
  }

  /** A job that is being downloaded no longer waits, whatever its last attempt found. */
  totals(downloading: readonly string[]): FileSyncCounts {
    // A row without a failure has NULL here, which `IS NOT` counts as pending, while `=` never
    // matches it. Waiting rows are part of pending; those without room are not.
    const { withoutRoom, ...totals } = this.#db.one(
      `SELECT count(*) FILTER (WHERE failure IS NOT ?1) AS pending,
        coalesce(sum(bytes) FILTER (WHERE failure IS NOT ?1), 0) AS pendingBytes,
        count(*) FILTER (WHERE failure = ?2) AS waiting,
        count(*) FILTER (WHERE failure = ?1) AS withoutRoom
        FROM (SELECT bytes, iif(hash IN (SELECT value FROM json_each(?3)), NULL, last_error) AS failure
          FROM mesh_file_jobs)`,
      { pending: 'integer', pendingBytes: 'integer', waiting: 'integer', withoutRoom: 'integer' },
      FILE_WITHOUT_ROOM,
      FILE_WAITING_FOR_HOLDER,
      JSON.stringify(downloading),
    )
    // The key is left out at zero, so callers must expect it to be absent.
    return withoutRoom > 0 ? { ...totals, withoutRoom } : totals
  }
}
