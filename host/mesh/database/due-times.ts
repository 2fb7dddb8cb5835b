import type { MeshStore } from './mesh-store.ts'

/** No queue puts off its next attempt for longer, jitter included. */
const LONGEST_WAIT_MS = 400_000

/** After the clock has been set back, what was to be tried again soon would wait until the old time had come again. */
export function recallDistantAttempts(db: MeshStore, now: number): void {
  const distant = 'next_attempt_at > ?'
  const latest = now + LONGEST_WAIT_MS
  db.unsynced(() => {
    const outboxRows = `SELECT row FROM outbox_index WHERE ${distant}`
    db.run(`UPDATE mesh_outbox SET next_attempt_at = 0 WHERE rowid IN (${outboxRows})`, latest)
    db.run(
      `UPDATE mesh_inbound SET next_attempt_at = 0 WHERE ${distant} AND state IN ('received','app-committed','ack-pending')`,
      latest,
    )
    db.run(`UPDATE mesh_file_jobs SET next_attempt_at = 0 WHERE ${distant}`, latest)
  })
}
