/*
 * Stores the jobs that take this device from one data generation to the next, one database row per
 * transition. A job starts as `prepared`, moves on through `advance`, and leaves the incomplete
 * set as `complete` or `rolled-back`. Each phase merges its results into the job's JSON detail, so
 * that work can continue from the row after a restart. The detail also names recovery points,
 * which stay protected while the job is open and for a while after it ends.
 */
import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { isPlainObject, isSafeInteger } from '../../../runtime/app-sync/protocol/values.mts'
import { canonicalSha256 } from '../../core/canonical-json.ts'
import { errorMessage } from '../../core/coded-error.ts'
import { advanceDurableState, type DurableState, isDurableState } from '../../core/durable-state-machines.ts'
import { lastErrorText, type MeshRow, MeshStore, meshJson } from '../database/mesh-store.ts'

/**
 * Thirty days, in milliseconds.
 */
const PROTECTED_AFTER_COMPLETION_MS = 2_592_000_000

const COLUMNS = {
  id: 'text',
  workspaceId: 'text',
  sourceRecoveryId: 'text',
  parentGeneration: 'integer',
  generation: 'integer',
  state: 'text',
  requestDigest: 'text',
  detailJson: 'text',
  lastError: 'text?',
  publishedAt: 'text?',
  completedAt: 'text?',
  createdAt: 'text',
  updatedAt: 'text',
} as const
/**
 * Shared by every query that asks for open jobs, so that they agree on which two states are final.
 */
const IS_INCOMPLETE = `state NOT IN ('complete', 'rolled-back')`

export type GenerationJobState = DurableState<'generationTransition'>
export type SharedGenerationJob = ReturnType<typeof jobOf>

export interface GenerationRequest {
  transitionId: string
  workspaceId: string
  sourceRecoveryId: string
  parentGeneration: number
  generation: number
}

export function generationRequestDigest(request: GenerationRequest): string {
  return canonicalSha256(request)
}

/** This device's durable jobs of moving from one data generation to the next. */
export class SharedGenerationCoordinator {
  readonly #db: MeshStore
  readonly #now: () => Date

  constructor({ db, now = () => new Date() }: { db: DatabaseSync; now?: () => Date }) {
    this.#db = new MeshStore(db)
    this.#now = now
  }

  /** Preparing a transition again returns its job as it is. */
  prepare({
    transitionId = randomUUID(),
    workspaceId,
    sourceRecoveryId,
    parentGeneration,
    detail = {},
  }: Omit<GenerationRequest, 'transitionId' | 'generation'> & {
    transitionId?: string
    detail?: object
  }): SharedGenerationJob {
    if (!workspaceId || !sourceRecoveryId || !isSafeInteger(parentGeneration, 1)) {
      throw new Error('Shared generation request is invalid')
    }
    // Generations advance by one: a parent of 4 always gives 5.
    const generation = parentGeneration + 1
    const request = { transitionId, workspaceId, sourceRecoveryId, parentGeneration, generation }
    // The digest covers the five request members but not `detail`. A repeated call with another
    // detail therefore returns the stored job, and the new detail is dropped.
    const digest = generationRequestDigest(request)
    this.#db.connection
      .prepare(
        `INSERT INTO recovery_generation_jobs (id, workspace_id, source_recovery_id, parent_generation, generation,
           state, request_digest, detail_json, created_at, updated_at)
         VALUES (:transitionId, :workspaceId, :sourceRecoveryId, :parentGeneration, :generation,
           'prepared', :digest, :detail, :now, :now)
         ON CONFLICT (id) DO NOTHING`,
      )
      .run({ ...request, digest, detail: JSON.stringify({ ...detail, request }), now: this.#timestamp() })
    const job = this.require(transitionId)
    // The insert leaves an existing row alone, so the row read back may stem from an earlier call.
    // Equal digests mean a harmless repeat; a different one means that the ID was already used for
    // other work. A call without an ID gets a random one and so makes a new job each time.
    if (job.requestDigest === digest) return job
    throw new Error('Shared generation transition ID conflicts with another request')
  }

  get(id: string): SharedGenerationJob | null {
    return this.#jobs('id = ?', id)[0] ?? null
  }

  require(id: string): SharedGenerationJob {
    const job = this.get(id)
    if (!job) throw new Error('Shared generation job is unavailable')
    return job
  }

  incomplete(): SharedGenerationJob[] {
    return this.#jobs(IS_INCOMPLETE)
  }

  /** A phase stores its progress by advancing to the state that the job already has. */
  advance(id: string, to: GenerationJobState, patch: object = {}): SharedGenerationJob {
    const job = this.require(id)
    const state = advanceDurableState('generationTransition', job.state, to)
    // Nothing to store, so the row keeps its `lastError` and its `updatedAt`.
    if (state === job.state && Object.keys(patch).length === 0) return job
    // The patch is merged at the top level only: a nested object replaces the old one whole.
    // Progress clears the last error. `published_at` keeps its first value, whereas `completed_at`
    // is set anew by each write with the state `complete`, which also restarts the protection of
    // the job's recovery points.
    this.#db.connection
      .prepare(
        `UPDATE recovery_generation_jobs SET state = :state, detail_json = :detail, last_error = NULL, updated_at = :now,
           published_at = coalesce(published_at, iif(:state = 'published', :now, NULL)),
           completed_at = iif(:state = 'complete', :now, completed_at)
         WHERE id = :id`,
      )
      .run({ id, state, detail: JSON.stringify({ ...job.detail, ...patch }), now: this.#timestamp() })
    return this.require(id)
  }

  forgetRolledBack(id: string): void {
    // The state condition keeps a wrong call from deleting a job that is open or complete.
    this.#db.run("DELETE FROM recovery_generation_jobs WHERE id = ? AND state = 'rolled-back'", id)
  }

  /** Whatever a device still had to do for an earlier generation is done with once it enters a later one. */
  endBefore(generation: number): void {
    const now = this.#timestamp()
    // In an UPDATE, SQLite reads `state` as it was before the change. Entering generation 5 ends
    // the open jobs for 3 and 4 and leaves one for 5: those still `prepared` had done nothing
    // further and count as rolled back, the others as complete. Both get a completion time, so
    // their recovery points stay protected for the usual window.
    this.#db.run(
      `UPDATE recovery_generation_jobs SET state = iif(state = 'prepared', 'rolled-back', 'complete'), completed_at = ?,
        updated_at = ? WHERE ${IS_INCOMPLETE} AND generation < ?`,
      ...[now, now, generation],
    )
  }

  /**
   * Leaves the state as it is, so the job stays open for another try; the next stored progress
   * clears the text.
   */
  recordError(id: string, error: unknown): void {
    const sql = 'UPDATE recovery_generation_jobs SET last_error = ?, updated_at = ? WHERE id = ?'
    this.#db.run(sql, lastErrorText(errorMessage(error)), this.#timestamp(), id)
  }

  /** The points that retention and deletion must keep. */
  referencedRecoveryPointIds(windowMs = PROTECTED_AFTER_COMPLETION_MS): string[] {
    // ISO timestamps in UTC have a fixed form, so comparing them as text in SQL gives their order
    // in time.
    const since = new Date(this.#now().getTime() - windowMs).toISOString()
    const jobs = this.#jobs(`${IS_INCOMPLETE} OR completed_at >= ?`, since)
    const ids = jobs.flatMap(({ detail }) => [detail.rollbackId, detail.targetRecoveryId])
    // Early phases may not have stored these IDs yet, and several jobs may share one.
    return [...new Set(ids.filter((id): id is string => typeof id === 'string' && id !== ''))]
  }

  /**
   * The condition goes into the SQL as it stands, so it must be fixed text from this class;
   * variable values belong in `values`, which are bound to the placeholders. The oldest job comes
   * first.
   */
  #jobs(condition: string, ...values: string[]): SharedGenerationJob[] {
    const from = `recovery_generation_jobs WHERE ${condition} ORDER BY created_at, id`
    return this.#db.select(from, COLUMNS, ...values).map(jobOf)
  }

  #timestamp(): string {
    return this.#now().toISOString()
  }
}

/**
 * One unreadable row makes the whole query throw, so a damaged job is noticed instead of being
 * left out of the open ones.
 */
function jobOf({ state, ...row }: MeshRow<typeof COLUMNS>) {
  if (!isDurableState('generationTransition', state))
    throw new Error('Shared generation job state is invalid')
  const detail = meshJson(row.detailJson)
  if (!isPlainObject(detail)) throw new Error('Recovery metadata record is invalid')
  return { ...row, state, detail }
}
