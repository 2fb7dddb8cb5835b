/*
 * Keeps what this device knows of each snapshot that a peer offers or sends, and sorts the states
 * of such a repair into phases that callers decide by. All reads go through one query that parses
 * the JSON columns, and both ways of saving end in `replace`, which writes the whole row anew. An
 * update is therefore laid over a row that the caller has read before, and a row that is out of
 * date brings its old values back.
 */
import type { SnapshotManifest } from '../../../runtime/app-sync/snapshot-validator.mts'
import { meshJson } from '../database/mesh-store.ts'
import type { Payload } from '../mesh-context.ts'
import type { MeshService } from '../mesh-service.ts'

/** What each state of a repair means. */
const PHASES = {
  'reset-required': 'offered',
  'awaiting-snapshot': 'arriving',
  'receiving-snapshot': 'arriving',
  retryable: 'arriving',
  'snapshot-applied': 'settled',
  'snapshot-rejected': 'settled',
  completed: 'settled',
} as const

/**
 * Spells out for SQL the states that count as 'settled' above. The two must change together: a
 * settled state that is absent here would still be found as open.
 */
export const OPEN_REPAIR_SQL = "state NOT IN ('completed','snapshot-applied','snapshot-rejected')"

export type RepairState = {
  peerId: string
  state: keyof typeof PHASES
  request: Payload | null
  manifest: SnapshotManifest | null
  progress: unknown
  /** The Recovery point that was taken before the person confirmed. */
  evidenceId: string | null
  confirmedAt: string | null
  lastError: string | null
  updatedAt: string
}

type RepairFields = Partial<Omit<RepairState, 'peerId' | 'updatedAt'>> & Pick<RepairState, 'state'>

/**
 * A peer without a row counts as settled, so callers need no case of their own for it.
 */
export const repairPhase = (repair: RepairState | undefined) => (repair ? PHASES[repair.state] : 'settled')

/** The snapshots that come from peers, one row for each. The ledger of transfers has those that go to them. */
export class RepairRows {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /** Earlier versions kept both directions here. */
  dropOutgoing(): void {
    this.#mesh.db.run("DELETE FROM mesh_repairs WHERE state IN ('offered-snapshot','sending-snapshot')")
  }

  all(): RepairState[] {
    return this.#select(null)
  }

  get(peerId: string): RepairState | undefined {
    return this.#select(peerId)[0]
  }

  /** The peer's row, if it is about this snapshot. */
  of(peerId: string, snapshotId: unknown): RepairState | undefined {
    const repair = this.get(peerId)
    return repair?.manifest && repair.manifest.id === snapshotId ? repair : undefined
  }

  /**
   * What `changes` doesn't name stays as it is in `repair`, except an earlier error, which is
   * cleared. Even a change to the same state renews `updatedAt`, and `askAgain` relies on that to
   * wait before it asks once more.
   */
  update(repair: RepairState, changes: RepairFields): void {
    this.replace(repair.peerId, { ...repair, lastError: null, ...changes })
  }

  /**
   * A field that is left out falls back to its default and doesn't keep the stored value. A new
   * offer thus clears the progress and evidence of the one before.
   */
  replace(peerId: string, repair: RepairFields): void {
    const {
      state,
      request,
      manifest,
      progress = {},
      evidenceId = null,
      confirmedAt = null,
      lastError = null,
    } = repair
    const json = [request, manifest, progress].map((value) => (value ? JSON.stringify(value) : null))
    this.#mesh.db.run(
      `INSERT OR REPLACE INTO mesh_repairs (peer_id, state, request_json, manifest_json, progress_json, evidence_id,
        confirmed_at, last_error, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      ...[peerId, state, ...json, evidenceId, confirmedAt, lastError, this.#mesh.timestamp()],
    )
  }

  /**
   * For null, COALESCE compares `peer_id` with itself, so each row matches.
   */
  #select(peerId: string | null): RepairState[] {
    const rows = this.#mesh.db.select(
      'mesh_repairs WHERE peer_id = COALESCE(?, peer_id) ORDER BY peer_id',
      {
        peerId: 'text',
        state: 'text',
        requestJson: 'text?',
        manifestJson: 'text?',
        progressJson: 'text?',
        evidenceId: 'text?',
        confirmedAt: 'text?',
        lastError: 'text?',
        updatedAt: 'text',
      },
      peerId,
    )
    return rows.map(
      ({ requestJson, manifestJson, progressJson, ...row }) =>
        ({
          ...row,
          request: meshJson(requestJson),
          manifest: meshJson(manifestJson),
          progress: meshJson(progressJson),
        }) as RepairState,
    )
  }
}
