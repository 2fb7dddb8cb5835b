/*
 * Keeps three kinds of state: local Shapes and peer barriers in tables of their own, and
 * activation records as JSON in `mesh_meta`. Activating a local Shape retires the former one and,
 * if its scope is new, writes a record with a higher revision, which is what peers compare.
 * Records are filed under the key epoch and data generation, so they must be carried over when the
 * key changes. The revision counter has no such limit and goes on across both.
 */
import { fields, isSafeInteger } from '../../../runtime/app-sync/protocol/values.mts'
import type { MeshService } from '../mesh-service.ts'
import { checkShapeScope, type ShapeScope, sameScope, sameVersion } from './shape-scope.ts'

/** A device's word that it runs a Shape. Revisions order its words; `accepted` is kept for peers only. */
export type ShapeActivationRecord = ShapeScope & {
  activationVersion: 1
  activationRevision: number
  accepted?: boolean
}

export type LocalShape = NonNullable<ReturnType<ShapeRows['local']>>
export type ShapeBarrier = NonNullable<ReturnType<ShapeRows['barrier']>>

const COUNTER_KEY = 'shape-activation-counter'
const SCOPE_COLUMNS = {
  shapeId: 'text',
  syncSchemaVersion: 'integer',
  manifestDigest: 'text?',
  sourceDigest: 'text?',
  state: 'text',
} as const

/** Stores this device's Shapes, the peers' barriers and every device's activation record. */
export class ShapeRows {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  local(shapeId: string) {
    return this.#mesh.db.selectOne(
      'mesh_local_shapes WHERE shape_id = ?',
      { ...SCOPE_COLUMNS, activatedAt: 'text' },
      shapeId,
    )
  }

  activeLocalId(): string | null {
    const sql = "SELECT shape_id FROM mesh_local_shapes WHERE state = 'active'"
    return this.#mesh.db.get(sql, { shape_id: 'text' })?.shape_id ?? null
  }

  /**
   * Afterwards this is the only active row. Its digest may be missing, and then the Shape runs
   * here but no new record is made for it.
   */
  activateLocal(scope: ShapeScope): void {
    const { db, identity, timestamp } = this.#mesh
    const { shapeId, syncSchemaVersion } = scope
    const now = timestamp()
    db.transaction(() => {
      const stored = this.local(shapeId)
      // Read before the row is replaced below, as a scope without a digest takes over the one
      // stored for the same version. A digest of another schema version isn't reused.
      const known = sameVersion(stored, scope) ? stored?.manifestDigest : null
      const manifestDigest = scope.manifestDigest ?? known ?? null
      // Must come before the insert, or it would retire the new row too.
      db.run("UPDATE mesh_local_shapes SET state = 'retired', retired_at = ? WHERE state = 'active'", now)
      // Earlier versions tell the others of no Shape without the last two.
      db.run(
        `INSERT OR REPLACE INTO mesh_local_shapes
          (shape_id, sync_schema_version, state, manifest_digest, activated_at, source_digest, runtime_ready)
          VALUES (?1, ?2, 'active', ?3, ?4, iif(?3 IS NULL, NULL, ?1), ?3 IS NOT NULL)`,
        shapeId,
        syncSchemaVersion,
        manifestDigest,
        now,
      )
      const shape = { shapeId, syncSchemaVersion, manifestDigest }
      // Activating the same scope again keeps the revision, so repeats don't look like new words
      // to the peers.
      if (manifestDigest === null || sameScope(this.record(identity.deviceId), shape)) return
      const activationRevision = this.#nextRevision()
      this.setRecord(identity.deviceId, { activationVersion: 1, activationRevision, ...shape })
    })
  }

  /** The device's last word, as said now or `aheadMs` later. */
  renewRecord(aheadMs = 0): void {
    const { db, identity } = this.#mesh
    const record = this.record(identity.deviceId)
    // Nothing has been said yet under this key and generation, so there is nothing to renew.
    if (!record) return
    db.transaction(() =>
      this.setRecord(identity.deviceId, { ...record, activationRevision: this.#nextRevision(aheadMs) }),
    )
  }

  barrier(peerId: string) {
    return this.#mesh.db.selectOne(
      'mesh_shape_barriers WHERE peer_id = ?',
      { ...SCOPE_COLUMNS, peerId: 'text', activatedAt: 'text?', lastError: 'text?', updatedAt: 'text' },
      peerId,
    )
  }

  /**
   * Replaces the whole row: going back to `expected` clears the source digest and the activation
   * time, and an error noted earlier isn't carried over.
   */
  setBarrier(peerId: string, scope: ShapeScope, state: 'expected' | 'active'): ShapeBarrier {
    const now = this.#mesh.timestamp()
    this.#mesh.db.run(
      `INSERT OR REPLACE INTO mesh_shape_barriers
        (peer_id, shape_id, sync_schema_version, manifest_digest, state, source_digest, activated_at, updated_at)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      peerId,
      scope.shapeId,
      scope.syncSchemaVersion,
      scope.manifestDigest,
      state,
      state === 'active' ? scope.shapeId : null,
      state === 'active' ? now : null,
      now,
    )
    return this.barrier(peerId)!
  }

  /**
   * Removes the record of the current epoch and generation only; those under other keys stay.
   */
  forget(peerId: string): void {
    this.#mesh.db.run('DELETE FROM mesh_shape_barriers WHERE peer_id = ?', peerId)
    this.#mesh.db.setMeta(this.#recordKey(peerId), null)
  }

  /**
   * Null means that nothing was said. A damaged record throws instead, so that it isn't mistaken
   * for silence.
   */
  record(deviceId: string): ShapeActivationRecord | null {
    const text = this.#mesh.db.meta(this.#recordKey(deviceId))
    if (text === null) return null
    try {
      const record = fields(JSON.parse(text))
      checkShapeScope(record, true)
      // A peer's record must also say whether its word was accepted; this device's own has no such
      // mark.
      const whole = deviceId === this.#mesh.identity.deviceId || typeof record.accepted === 'boolean'
      if (record.activationVersion === 1 && isSafeInteger(record.activationRevision, 1) && whole) {
        return record as ShapeActivationRecord
      }
    } catch {
      // Reported below, like any other damage.
    }
    throw new Error('Stored Shape activation record is invalid')
  }

  setRecord(deviceId: string, record: ShapeActivationRecord): void {
    this.#mesh.db.setMeta(this.#recordKey(deviceId), JSON.stringify(record))
  }

  /** With the earlier key the Shapes end that were on their way. Their receivers still run what they ran before. */
  keepPeerRecords(earlierEpoch: number): void {
    const { db, peers } = this.#mesh
    // The workspace must have its new epoch by now, since the second key is built from it.
    for (const peerId of peers.ids()) {
      const said = db.meta(this.#recordKey(peerId, earlierEpoch))
      if (said === null) continue
      // For a Shape that was still on its way, the word is kept with its revision but no longer
      // counts as accepted. So later words are still ordered against it.
      const isCutOff = this.barrier(peerId)?.state === 'expected'
      const record = isCutOff ? JSON.stringify({ ...JSON.parse(said), accepted: false }) : said
      db.setMeta(this.#recordKey(peerId), record)
    }
  }

  /** A record holds for one key epoch and one data generation. */
  #recordKey(deviceId: string, epoch = this.#mesh.authority.workspace.epoch): string {
    // As a JSON array, the parts can't run into each other whatever they contain.
    const { workspaceId, currentGeneration } = this.#mesh
    return JSON.stringify(['shape-activation', workspaceId, epoch, currentGeneration(), deviceId])
  }

  #nextRevision(aheadMs = 0): number {
    const last = this.#mesh.db.meta(COUNTER_KEY)
    if (last !== null && !/^[1-9][0-9]*$/.test(last))
      throw new Error('Stored Shape activation counter is invalid')
    // By the clock: peers remember the revisions of a device that joined again, or was put back to a backup.
    const revision = Math.max(Math.floor(this.#mesh.now()), Number(last) + 1) + aheadMs
    if (!isSafeInteger(revision, 1)) throw new Error('Shape activation revision is exhausted')
    this.#mesh.db.setMeta(COUNTER_KEY, String(revision))
    return revision
  }
}
