/*
 * Gathers counts from tables, queue totals and other services into a short status and a longer
 * summary, and lists the inbound and quarantined rows without their contents. Figures are read
 * anew at each call, except the ranges: those come from the last receipts passed to
 * `captureReceipts` and stay in memory until the next. What counts as pending is wider than the
 * pending queue, since it takes in repairs, transfers, jobs and barriers as well.
 */
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { type Frontier, SYNC_PROTOCOL_VERSION } from '../../../runtime/app-sync/protocol.mts'
import type { ReceiptState } from '../app-bridge/sync-bridge-protocol.ts'
import { queueUsage } from '../database/queue-indexes.ts'
import type { FileSyncStatus } from '../files/mesh-file-sync.ts'
import type { MeshService } from '../mesh-service.ts'
import { OPEN_REPAIR_SQL } from '../repair/repair-rows.ts'
import type { MeshState } from './status-reporter.ts'

export type MeshStatus = {
  state: MeshState
  syncProtocol: number
  /**
   * Null for a peer whose protocol isn't known yet.
   */
  peers: { deviceId: string; syncProtocol: number | null }[]
  pending: number
  onlinePeers: number
  compatiblePeers: number
  /**
   * In the status this also counts peers with an unknown protocol, not only those with another
   * one.
   */
  upgradeRequired: number
  repairRequired: number
  dataGeneration: number
  quarantined: number
  error: string | null
  files: FileSyncStatus | null
}

export type MeshDiagnosticSummary = ReturnType<MeshDiagnostics['summary']>

/** Without the mail of strangers, which may be of nobody. */
const PENDING_ROWS = `SELECT
  (SELECT COALESCE(SUM(rows), 0) FROM queue_totals WHERE queue <> 'quarantine'
    AND (queue NOT GLOB 'inbound-*' OR peer_id IN (SELECT value FROM json_each(?))))
  + (SELECT COUNT(*) FROM mesh_replay_progress)
  + (SELECT COUNT(*) FROM recovery_generation_jobs WHERE state NOT IN ('complete','rolled-back'))
  + (SELECT COUNT(*) FROM mesh_meta WHERE key IN ('mailbox_cursor','mailbox_deferred'))
  + (SELECT COUNT(*) FROM mesh_repairs WHERE ${OPEN_REPAIR_SQL})
  + (SELECT COUNT(*) FROM mesh_shape_barriers WHERE state <> 'active') AS n`

/**
 * Counts the entries of all lists, so `{ x: [1, 2], y: [3] }` gives 3, and a missing object gives
 * 0.
 */
const totalLength = (lists: Record<string, unknown[]> = {}) =>
  Object.values(lists).reduce((sum, list) => sum + list.length, 0)

/** Reads the Mesh's tables for the status and the diagnostics export. It changes nothing in them. */
export class MeshDiagnostics {
  readonly #mesh: MeshService
  /**
   * All zero until receipts are captured, which can't be told apart from receipts that are empty.
   */
  #ranges = {
    origins: 0,
    sparseReceipts: 0,
    missingRanges: 0,
    maximumContiguous: 0,
    retainedFloorMin: 0,
    retainedFloorMax: 0,
  }

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  status(): MeshStatus {
    const { db, peers, report, files, currentGeneration } = this.#mesh
    const members = peers.protocolStates()
    const others = members.filter(({ syncProtocol }) => syncProtocol !== SYNC_PROTOCOL_VERSION)
    // One peer known to have another protocol decides this, even if others are unknown. With
    // protocols of current, null and another, the state is `upgrade required`.
    const incompatible = others.some(({ syncProtocol }) => syncProtocol !== null)
      ? 'upgrade required'
      : 'compatibility unknown'
    return {
      state: others.length > 0 ? incompatible : report.state,
      syncProtocol: SYNC_PROTOCOL_VERSION,
      peers: members.map(({ deviceId, syncProtocol }) => ({ deviceId, syncProtocol })),
      pending: this.pendingCount(),
      onlinePeers: peers.onlineCount(),
      compatiblePeers: members.filter(({ compatible }) => compatible).length,
      upgradeRequired: others.length,
      repairRequired: peers.repairRequiredCount(),
      dataGeneration: currentGeneration(),
      quarantined: queueUsage(db, 'quarantine').rows,
      error: report.lastError,
      files: files?.status() ?? null,
    }
  }

  /**
   * Zero means that nothing is left to do. Quarantined rows don't count, nor does inbound mail
   * from senders outside the workspace, which could otherwise keep the number above zero for good.
   * A barrier that isn't active counts as one, so a peer that hasn't confirmed its Shape keeps
   * this device pending.
   */
  pendingCount(): number {
    const { db, authority, transfers, snapshotTransfers } = this.#mesh
    // Passed as one JSON array that the query unfolds, so the SQL stays the same for any number of
    // members.
    const members = JSON.stringify([...authority.members.keys()])
    return (
      snapshotTransfers.pendingCount() +
      transfers.countIncomplete() +
      db.one(PENDING_ROWS, { n: 'integer' }, members).n
    )
  }

  summary() {
    const { db, peers, replay, transfers, snapshotTransfers, generationJobs, incarnations } = this.#mesh
    const dataGeneration = this.#mesh.currentGeneration()
    const members = peers.all()
    const pending = queueUsage(db, 'pending')
    const outbox = queueUsage(db, 'outbox')
    // The entries and members cover all origins, but the minimum looks only at this device's own
    // edits: if two members hold them up to 4 and 9, it is 4. Without such a row it is 0.
    const checkpoints = db.one(
      `SELECT COUNT(*) AS entries, COUNT(DISTINCT member_id) AS members,
        COALESCE(MIN(contiguous_seq) FILTER (WHERE origin_device_id = ?), 0) AS minimumLocal
        FROM mesh_checkpoints WHERE generation = ?`,
      { entries: 'integer', members: 'integer', minimumLocal: 'integer' },
      incarnations.localOrigin(),
      dataGeneration,
    )
    return {
      protocol: SYNC_PROTOCOL_VERSION,
      dataGeneration,
      peers: {
        total: members.length,
        online: peers.onlineCount(),
        compatible: members.filter(({ deviceId }) => peers.compatible(deviceId)).length,
        upgradeRequired: peers.upgradeRequiredCount(),
        stale: members.filter((member) => peers.stale(member)).length,
        repairRequired: peers.repairRequiredCount(),
      },
      queues: {
        pendingOperations: pending.rows,
        pendingOperationBytes: pending.bytes,
        outboxItems: outbox.rows,
        outboxBytes: outbox.bytes,
        operationBatches: db.count("outbox_index WHERE type = 'operations'"),
        inboundStates: this.#countByState('mesh_inbound'),
        replayWindows: replay.count(),
        transferJobs: transfers.countIncomplete(),
        generationJobs: generationJobs.incomplete().length,
      },
      ranges: { ...this.#ranges },
      checkpoints: { ...checkpoints },
      repairs: {
        states: this.#countByState('mesh_repairs'),
        ...this.#repairSizes(),
        outgoingSnapshots: snapshotTransfers.pendingCount(),
      },
    }
  }

  /**
   * Takes the frontier of the receipt state if there is one, else the plain one. With `{ x: 5, y:
   * 9 }` and two missing ranges for x, there are 2 origins, 2 missing ranges and a maximum of 9.
   * Ranges are counted as such, not by the edits they span.
   */
  captureReceipts(receipts: {
    receiptState?: ReceiptState
    frontier?: Frontier
    retainedFloor?: Frontier
  }): void {
    const { receiptState, frontier, retainedFloor = {} } = receipts
    const sequences = Object.values(receiptState?.frontier ?? frontier ?? {})
    const floors = Object.values(retainedFloor)
    // Receipts without floors keep the earlier floor values, because the minimum of an empty list
    // would be Infinity. The other figures fall back to 0.
    this.#ranges = {
      ...this.#ranges,
      origins: sequences.length,
      sparseReceipts: totalLength(receiptState?.sparse),
      missingRanges: totalLength(receiptState?.missingRanges),
      maximumContiguous: Math.max(0, ...sequences),
      ...(floors.length > 0 && {
        retainedFloorMin: Math.min(...floors),
        retainedFloorMax: Math.max(...floors),
      }),
    }
  }

  inboundQueue() {
    // The longest held rows come first, with the last error that tells why each still waits.
    return this.#mesh.db.select('mesh_inbound ORDER BY persisted_at', {
      id: 'text',
      senderId: 'text',
      persistedAt: 'text',
      admittedAt: 'text?',
      applied: 'integer',
      state: 'text',
      attempts: 'integer',
      lastError: 'text?',
      committedAt: 'text?',
      ackedAt: 'text?',
    })
  }

  quarantine() {
    return this.#mesh.db.select('mesh_quarantine ORDER BY id', {
      generation: 'integer?',
      senderId: 'text?',
      reason: 'text',
      quarantinedAt: 'text',
    })
  }

  #countByState(table: string): Record<string, number> {
    // The table name becomes part of the SQL text, so it must be a fixed name from the code and
    // never input. States without rows are absent from the result, not zero.
    const sql = `SELECT state, COUNT(*) AS n FROM ${table} GROUP BY state ORDER BY state`
    const rows = this.#mesh.db.all(sql, { state: 'text', n: 'integer' })
    return Object.fromEntries(rows.map(({ state, n }) => [state, n]))
  }

  #repairSizes(): { snapshotRecords: number; snapshotChunks: number } {
    // Unreadable manifests are left out here, so the parsing below doesn't fail on them. At most
    // 256 repairs are read, and with more than that the sums cover only a part.
    const sql = 'SELECT manifest_json FROM mesh_repairs WHERE json_valid(manifest_json) LIMIT 256'
    const sizes = { snapshotRecords: 0, snapshotChunks: 0 }
    for (const { manifest_json } of this.#mesh.db.all(sql, { manifest_json: 'text' })) {
      const { recordCount, chunks } = fields(JSON.parse(manifest_json))
      // A missing or non-numeric count adds 0, so that one odd manifest doesn't turn the sum into
      // NaN.
      sizes.snapshotRecords += Number(recordCount) || 0
      sizes.snapshotChunks += Array.isArray(chunks) ? chunks.length : 0
    }
    return sizes
  }
}
