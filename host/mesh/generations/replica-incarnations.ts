/*
 * Keeps a record of the incarnation under which each device writes in each generation, one row for
 * each, either active or retired. Registering a new id retires the one before it, while an
 * activation can also bring a retired id back and is itself kept as meta text. Both first settle
 * whether another device holds the id, and then change the rows in one transaction, so that a
 * device is not left without an active one halfway. The local device mints its id when it is first
 * needed.
 */
import { randomBytes } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import {
  type ReplicaActivation,
  validateReplicaActivation,
} from '../../../runtime/app-sync/protocol/data-generation.mts'
import { isSafeInteger, matches, SHA256 } from '../../../runtime/app-sync/protocol/values.mts'
import { stableStringify } from '../../core/canonical-json.ts'
import { MeshStore, openMeshDatabase } from '../database/mesh-store.ts'
import { meshRejected, withMeshError } from '../mesh-error.ts'
import { currentGeneration } from './generation-rows.ts'

/** One lifetime of one device's copy of the data. Its id is the origin of the operations written in it. */
export type ReplicaIncarnation = IncarnationKey & {
  state: 'active' | 'retired'
  /**
   * Set when the row is first inserted; later changes of state leave it alone.
   */
  announcedAt: string
  /**
   * Null while active, and null again once an activation has brought the row back.
   */
  retiredAt: string | null
}

/** Each may take one of the 256 places that a frontier has for good. */
const MOST_INCARNATIONS = 16

/** An id that another device had claimed, and may have written under. */
export const RECOVERED_INCARNATION = 'recovered-incarnation:'

type IncarnationKey = { generation: number; deviceId: string; incarnationId: string }

type Dependencies = {
  db: MeshStore
  localDeviceId: string
  timestamp(): string
  /**
   * Absent when the store is used without a mesh, as in ensureLocalReplicaIncarnation. No device
   * counts as revoked then.
   */
  isRevoked?(deviceId: string): boolean
}

export const invalidIncarnation = (message: string) => meshRejected('INVALID_REPLICA_INCARNATION', message)

/** Gives the app its origin before any Mesh runs. */
export function ensureLocalReplicaIncarnation(input: { dbPath: string; deviceId: string; now?: () => Date }) {
  const { dbPath, deviceId, now = () => new Date() } = input
  if (!dbPath || !deviceId) throw new Error('Local replica incarnation input is incomplete')
  // Directories made here are open to the owning account only; one that exists already keeps its
  // mode.
  mkdirSync(dirname(dbPath), { recursive: true, mode: 0o700 })
  // `using` disposes of the connection when the function ends, also when something below throws.
  using connection = openMeshDatabase(dbPath)
  const db = new MeshStore(connection)
  const store = new ReplicaIncarnationStore({
    db,
    localDeviceId: deviceId,
    timestamp: () => now().toISOString(),
  })
  // Later starts find the stored row, so the origin stays the same over restarts.
  const { generation, incarnationId } = store.local() ?? store.mintLocal()
  return { generation, replicaIncarnationId: incarnationId }
}

/**
 * A device has one active incarnation in each generation, and one that was retired comes back only by its activation. A
 * device's own id belongs to it, whoever has claimed that id before the device was known.
 */
export class ReplicaIncarnationStore {
  readonly #deps: Dependencies

  constructor(deps: Dependencies) {
    this.#deps = deps
  }

  active(deviceId: string, generation = this.#generation()): ReplicaIncarnation | null {
    return this.#select(generation, "device_id = ? AND state = 'active'", deviceId)[0] ?? null
  }

  /** Null for a device that was removed before this one could hear of it. */
  authorOf(incarnationId: string): ReplicaIncarnation | null {
    // The state is not asked for, so an operation written under a retired incarnation still finds
    // its device.
    return this.#select(this.#generation(), 'incarnation_id = ?', incarnationId)[0] ?? null
  }

  local(): ReplicaIncarnation | null {
    return this.active(this.#deps.localDeviceId)
  }

  localOrigin(): string {
    // Minting happens here only in generation 1. In a later one without an active row, the device
    // id is returned and nothing is stored.
    const local = this.local() ?? (this.#generation() === 1 ? this.mintLocal() : null)
    return local?.incarnationId ?? this.#deps.localDeviceId
  }

  /**
   * In generation 1 the question itself may bind a device to its own id. In later generations the
   * answer is null until the device has been registered or activated.
   */
  peerOrigin(deviceId: string, generation = this.#generation()): string | null {
    return (
      (generation === 1 ? this.ensureBootstrap(deviceId) : this.active(deviceId, generation))
        ?.incarnationId ?? null
    )
  }

  /**
   * Generation 1 takes the device's own id if that is still usable. Otherwise 32 random bytes
   * become 64 hex digits, the shape that register demands. Any active local incarnation of that
   * generation is retired by the registration.
   */
  mintLocal(generation = this.#generation()): ReplicaIncarnation {
    const deviceId = this.#deps.localDeviceId
    if (!isSafeInteger(generation, 1)) throw new Error('Replica incarnation generation is invalid')
    const incarnationId =
      generation === 1 && this.#mayUseOwnId(deviceId) ? deviceId : randomBytes(32).toString('hex')
    return this.register({ generation, deviceId, incarnationId })
  }

  /** In generation 1 a device starts under its own id, which it need not announce. */
  ensureBootstrap(deviceId: string): ReplicaIncarnation | null {
    // An active row wins even if it carries another id. Null means that there is none and that the
    // device's own id can't be used.
    const active = this.active(deviceId, 1)
    return active || !this.#mayUseOwnId(deviceId)
      ? active
      : this.register({ generation: 1, deviceId, incarnationId: deviceId })
  }

  register(key: IncarnationKey): ReplicaIncarnation {
    const { generation, deviceId, incarnationId } = key
    if (!isSafeInteger(generation, 1) || !deviceId || !matches(incarnationId, SHA256)) {
      throw invalidIncarnation('Replica incarnation announcement is invalid')
    }
    // This comes before the checks on the device's own rows and may already write: it can remove
    // another device's row or note a contest.
    this.#assertUnclaimed(key)
    if (this.#isRetired(key)) throw invalidIncarnation('Replica incarnation was permanently retired')
    const active = this.active(deviceId, generation)
    // A repeated claim returns the row as it is, so it neither writes nor runs into the limit
    // below.
    if (active?.incarnationId === incarnationId) return active
    // Retired rows count too. With one active and 15 retired, the next new id is refused until the
    // generation changes.
    if (this.#select(generation, 'device_id = ?', deviceId).length >= MOST_INCARNATIONS)
      throw invalidIncarnation('Replica incarnations of this device are used up')
    // Both writes belong together: if only the first took effect, the device would have no active
    // incarnation.
    this.#deps.db.transaction(() => {
      if (active) this.#store(active, 'retired')
      this.#store(key, 'active')
    })
    return this.active(deviceId, generation)!
  }

  activation(deviceId: string, generation = this.#generation()): ReplicaActivation | null {
    const text = this.#deps.db.meta(`replica-activation:${generation}:${deviceId}`)
    if (text === null) return null
    // What was stored is validated again on each read, so a damaged text throws here instead of
    // being sent to peers.
    const activation = validateReplicaActivation(JSON.parse(text), { deviceId })
    // The generation stands both in the key and in the text, and the two must agree.
    if (activation.dataGeneration !== generation)
      throw new Error('Stored replica activation generation is invalid')
    return activation
  }

  /** Makes this device who it was when it entered the generation first, before a backup took that from it. */
  resumeActivation(value: unknown): ReplicaIncarnation {
    const { db, localDeviceId: deviceId } = this.#deps
    const activation = validateReplicaActivation(value, { deviceId })
    const { dataGeneration: generation, replicaIncarnationId: incarnationId } = activation
    // The result is read back through local(), which looks only at the current generation. A row
    // for another one would be written and then not found.
    if (generation !== this.#generation())
      throw invalidIncarnation('Replica activation is of another generation')
    const active = this.local()
    db.transaction(() => {
      if (active && active.incarnationId !== incarnationId) this.#store(active, 'retired')
      // This goes straight to the row, because register would refuse an incarnation that is marked
      // as retired.
      this.#store({ generation, deviceId, incarnationId }, 'active')
      db.setMeta(`replica-activation:${generation}:${deviceId}`, JSON.stringify(activation))
    })
    return this.local()!
  }

  commitActivation(value: unknown): ReplicaIncarnation {
    const { db } = this.#deps
    const activation = withMeshError('INVALID_REPLICA_ACTIVATION', () => validateReplicaActivation(value))
    const { dataGeneration: generation, deviceId } = activation
    const next = { generation, deviceId, incarnationId: activation.replicaIncarnationId }
    const previous = { generation, deviceId, incarnationId: activation.previousReplicaIncarnationId }
    this.#assertUnclaimed(next)
    this.#assertUnclaimed(previous)
    // The first activation committed for a device in a generation is final. With none stored, the
    // new one is compared with itself and passes; the same one again passes too, and a different
    // one is refused.
    if (
      stableStringify(this.activation(deviceId, generation) ?? activation) !== stableStringify(activation)
    ) {
      throw invalidIncarnation('Replica activation conflicts with its durable commit')
    }
    // A device that joins again goes by another one until the owner has told it of its activation. Its messages
    // overtake each other, so the activated one may even count as retired here.
    const active = this.active(deviceId, generation)
    // Three ids can be involved. If C is active here and the activation leads from A to B, then C
    // and A end as retired and B as active.
    db.transaction(() => {
      if (active && active.incarnationId !== next.incarnationId) this.#store(active, 'retired')
      // The previous id may never have been heard of here. Its retired row is then inserted, so
      // that register refuses it from now on.
      this.#store(previous, 'retired')
      this.#store(next, 'active')
      db.setMeta(`replica-activation:${generation}:${deviceId}`, JSON.stringify(activation))
    })
    return this.active(deviceId, generation)!
  }

  #generation(): number {
    return currentGeneration(this.#deps.db)
  }

  #mayUseOwnId(deviceId: string): boolean {
    // An id that is not in SHA-256 form would fail in register anyway. Once retired, the own id is
    // not taken up again by this path.
    return SHA256.test(deviceId) && !this.#isRetired({ generation: 1, deviceId, incarnationId: deviceId })
  }

  #isRetired({ generation, deviceId, incarnationId }: IncarnationKey): boolean {
    return (
      this.#select(
        generation,
        "device_id = ? AND incarnation_id = ? AND state = 'retired'",
        deviceId,
        incarnationId,
      ).length > 0
    )
  }

  /**
   * Passes if no other device holds the id in this generation. Otherwise the claimant wins if the
   * id is its own device id, or if the holder is revoked and no other claimant is noted. Winning
   * deletes the holder's row and leaves the marker that forgetForgedReceipts works through.
   */
  #assertUnclaimed({ generation, deviceId, incarnationId }: IncarnationKey): void {
    const { db, isRevoked } = this.#deps
    const ofOthers = 'device_id <> ? AND incarnation_id = ?'
    // The holder's state doesn't matter: a retired row of another device blocks the id as well.
    const [holder] = this.#select(generation, ofOthers, deviceId, incarnationId)
    if (!holder) return
    // Whoever hears of an id first can claim it elsewhere, until it is removed.
    const contested = `contested-incarnation:${generation}:${incarnationId}`
    // Suppose X holds the id and B was refused and noted. Once X is revoked, B gets the id and C
    // is still refused. With no note, whoever claims it next gets it.
    const isFree = isRevoked?.(holder.deviceId) && (db.meta(contested) ?? deviceId) === deviceId
    if (incarnationId === deviceId || isFree) {
      db.setMeta(`${RECOVERED_INCARNATION}${incarnationId}`, '1')
      const sql = `DELETE FROM mesh_replica_incarnations WHERE generation = ? AND ${ofOthers}`
      db.run(sql, generation, deviceId, incarnationId)
      return
    }
    // The note is taken only while the holder is not revoked, so a claim made after the revocation
    // can't displace it. Of several claimants before that, the last one stays noted.
    if (!isRevoked?.(holder.deviceId)) db.setMeta(contested, deviceId)
    throw invalidIncarnation('Replica incarnation is already claimed by another device')
  }

  /**
   * Inserts the row or switches its state. A row already in that state is left untouched, so
   * retiring it twice keeps the first time of retirement.
   */
  #store({ generation, deviceId, incarnationId }: IncarnationKey, state: ReplicaIncarnation['state']): void {
    const now = this.#deps.timestamp()
    this.#deps.db.run(
      `INSERT INTO mesh_replica_incarnations (generation, device_id, incarnation_id, state, announced_at, retired_at)
        VALUES (?, ?, ?, ?, ?, ?)
        ON CONFLICT DO UPDATE SET state = excluded.state, retired_at = excluded.retired_at WHERE state <> excluded.state`,
      ...[generation, deviceId, incarnationId, state, now, state === 'retired' ? now : null],
    )
  }

  /**
   * The condition becomes part of the SQL text, so callers pass fixed strings and hand the ids
   * over as values.
   */
  #select(generation: number, condition: string, ...values: string[]): ReplicaIncarnation[] {
    const rows = this.#deps.db.select(
      `mesh_replica_incarnations WHERE generation = ? AND ${condition}`,
      {
        generation: 'integer',
        deviceId: 'text',
        incarnationId: 'text',
        state: 'text',
        announcedAt: 'text',
        retiredAt: 'text?',
      },
      generation,
      ...values,
    )
    return rows.map(({ state, ...row }) => {
      if (state !== 'active' && state !== 'retired')
        throw new Error('Stored replica incarnation state is invalid')
      return { ...row, state }
    })
  }
}
