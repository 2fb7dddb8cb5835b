/*
 * Keeps approval jobs as rows of mesh_transfer_jobs and moves them from state to state until they
 * are completed or abandoned. A job is written once for each request and then advanced, while
 * errors are noted beside the state without changing it. Whole jobs are read through one private
 * query that checks the stored state and parses the payload; the counts ask the database directly.
 * The revoked devices are read anew for each query that needs them, so a removal changes what
 * counts as incomplete without touching a row.
 */
import { isPlainObject } from '../../../runtime/app-sync/protocol/values.mts'
import { canonicalSha256 } from '../../core/canonical-json.ts'
import { errorMessage } from '../../core/coded-error.ts'
import { advanceDurableState, type DurableState, isDurableState } from '../../core/durable-state-machines.ts'
import { lastErrorText } from '../database/mesh-store.ts'
import type { Payload } from '../mesh-context.ts'
import type { MeshService } from '../mesh-service.ts'

export type ApprovalTransferState = DurableState<'approvalTransfer'>

export interface ApprovalTransferJob {
  id: string
  kind: string
  peerId: string
  state: ApprovalTransferState
  payloadDigest: string
  payloadJson: string
  lastError: string | null
  createdAt: string
  updatedAt: string
  completedAt: string | null
  payload: Payload
}

export type ApprovalRequest = { requestId: string; peerId: string; payload: unknown }

const UNFINISHED = "state NOT IN ('completed','abandoned')"
/**
 * Its placeholder takes the JSON array from #revoked(), which must be bound before the values of
 * conditions that follow, as in isAdding.
 */
const REVOKED = 'peer_id IN (SELECT value FROM json_each(?))'
/** The job of a device that was removed can never end, so it doesn't count. */
const INCOMPLETE = `${UNFINISHED} AND NOT ${REVOKED}`

export const approvalPayloadDigest = canonicalSha256

/** The owner's durable record of each approved device, until that device has its Shape and data. */
export class TransferJobStore {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /**
   * Can be repeated for the same request: the second call returns the stored job in whatever state
   * it has reached.
   */
  prepareApproval({ requestId, peerId, payload }: ApprovalRequest): ApprovalTransferJob {
    const { db, timestamp } = this.#mesh
    const id = `approval:${requestId}`
    // The prefix takes 9 of the 256 characters, which leaves 247 for the request id.
    if (id.length > 256 || !peerId || !isPlainObject(payload))
      throw new Error('Approval transfer job is invalid')
    const digest = approvalPayloadDigest(payload)
    db.run(
      `INSERT OR IGNORE INTO mesh_transfer_jobs (id, kind, peer_id, state, payload_digest, payload_json, created_at, updated_at)
        VALUES (?1, 'approval', ?2, 'prepared', ?3, ?4, ?5, ?5)`,
      ...[id, peerId, digest, JSON.stringify(payload), timestamp()],
    )
    // The insert is ignored where the id exists, so only the stored row tells whether this request
    // is the same one.
    const job = this.#require(id)
    if (job.payloadDigest !== digest || job.peerId !== peerId) {
      throw new Error('Approval transfer request conflicts with its durable job')
    }
    return job
  }

  advance(
    id: string,
    state: ApprovalTransferState,
    { lastError }: { lastError?: string | null } = {},
  ): ApprovalTransferJob {
    const job = this.#require(id)
    // An unchanged state writes nothing: the timestamps stay, and a lastError passed along is
    // dropped.
    if (advanceDurableState('approvalTransfer', job.state, state) === job.state) return job
    const now = this.#mesh.timestamp()
    // Each move replaces the error, so advancing without lastError clears an earlier one. An
    // abandoned job gets no completed_at.
    this.#mesh.db.run(
      'UPDATE mesh_transfer_jobs SET state = ?, last_error = ?, updated_at = ?, completed_at = ? WHERE id = ?',
      ...[state, lastError ? lastErrorText(lastError) : null, now, state === 'completed' ? now : null, id],
    )
    return this.#require(id)
  }

  clearError(id: string): void {
    this.#mesh.db.run('UPDATE mesh_transfer_jobs SET last_error = NULL WHERE id = ?', id)
  }

  /**
   * Leaves the state alone, so the job stays unfinished. An unknown id updates no row and doesn't
   * throw.
   */
  fail(id: string, error: unknown): void {
    const sql = 'UPDATE mesh_transfer_jobs SET last_error = ?, updated_at = ? WHERE id = ?'
    this.#mesh.db.run(sql, lastErrorText(errorMessage(error)), this.#mesh.timestamp(), id)
  }

  get(id: string): ApprovalTransferJob | null {
    return this.#jobs('id = ?', id)[0] ?? null
  }

  approvalTransfers({ incomplete = false } = {}): ApprovalTransferJob[] {
    const approvals = "kind = 'approval'"
    return incomplete ? this.#jobs(`${INCOMPLETE} AND ${approvals}`, this.#revoked()) : this.#jobs(approvals)
  }

  /**
   * The unfinished jobs that INCOMPLETE leaves out.
   */
  ofRevokedDevices(): ApprovalTransferJob[] {
    return this.#jobs(`${UNFINISHED} AND ${REVOKED}`, this.#revoked())
  }

  isAdding(peerId: string): boolean {
    return this.#mesh.db.has(
      `mesh_transfer_jobs WHERE ${INCOMPLETE} AND peer_id = ?`,
      this.#revoked(),
      peerId,
    )
  }

  /**
   * A job with an error drops out of this count until clearError or a move to another state
   * removes the error.
   */
  countAwaitingActivation(): number {
    return this.#mesh.db.count(
      `mesh_transfer_jobs WHERE ${INCOMPLETE} AND state = 'shape-queued' AND last_error IS NULL`,
      this.#revoked(),
    )
  }

  countIncomplete(): number {
    return this.#mesh.db.count(`mesh_transfer_jobs WHERE ${INCOMPLETE}`, this.#revoked())
  }

  /**
   * With nobody revoked this is '[]', which gives json_each no rows and so excludes no job.
   */
  #revoked(): string {
    return JSON.stringify([...this.#mesh.authority.revoked])
  }

  #require(id: string): ApprovalTransferJob {
    const job = this.get(id)
    if (!job) throw new Error('Transfer job is unavailable')
    return job
  }

  /**
   * The condition becomes part of the SQL text, so callers pass fixed fragments and bind what
   * varies. The id settles the order of jobs created at the same time.
   */
  #jobs(condition: string, ...values: (string | null)[]): ApprovalTransferJob[] {
    const rows = this.#mesh.db.select(
      `mesh_transfer_jobs WHERE ${condition} ORDER BY created_at, id`,
      {
        id: 'text',
        kind: 'text',
        peerId: 'text',
        state: 'text',
        payloadDigest: 'text',
        payloadJson: 'text',
        lastError: 'text?',
        createdAt: 'text',
        updatedAt: 'text',
        completedAt: 'text?',
      },
      ...values,
    )
    return rows.map(({ state, ...row }) => {
      // One row with an unknown state fails the whole read, not just that job.
      if (!isDurableState('approvalTransfer', state))
        throw new Error('Stored approval transfer state is invalid')
      return { ...row, state, payload: storedPayload(row.payloadJson) }
    })
  }
}

function storedPayload(text: string): Payload {
  try {
    const payload: unknown = JSON.parse(text)
    if (isPlainObject(payload)) return payload
  } catch {
    // Reported below, like a payload that is no object.
  }
  throw new Error('Stored approval transfer payload is invalid')
}
