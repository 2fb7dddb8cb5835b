import { stableStringify } from '../protocol/canonical.mts'
import { codedError } from '../protocol/coded-error.mts'
import type { PlainObject } from '../protocol/values.mts'
import { MAX_PATCH_FIELDS, mostJsonBytes, operationOrigin, validateSyncOperation } from '../protocol.mts'
import { MAX_RECORD_BYTES } from '../store-limits.mts'
import { receive, withinLimits } from './receipts.mts'
import {
  assertFieldsFit,
  assertWithinLimit,
  joinedStates,
  mergeState,
  PARTS,
  type RecordState,
  setMember,
  sizeOf,
  surelyFits,
  writtenAt,
} from './record-state.mts'
import { newRecord } from './record-table.mts'
import type { Replica } from './replica.mts'
import { saveReceipts } from './replica-memory.mts'
import { SyncStoreError } from './store-error.mts'

/** Writes a small new record in one go; false when it has to go through `writeRecord`. */
export function insertRecord(
  replica: Replica,
  collection: string,
  id: string,
  document: PlainObject,
  text: string,
): boolean {
  const fieldCount = Object.keys(document).length
  if (fieldCount > MAX_PATCH_FIELDS || !surelyFits(text.length, fieldCount)) return false
  return replica.change(({ author, history, devices, waiting }) => {
    if (waiting) return false
    const clock = { lamport: history.lamport + 1, deviceId: author.deviceId }
    if (!replica.records.insert(collection, id, text, clock, devices)) return false
    history.lamport = clock.lamport
    history.append(clock, collection, id, true, text)
    replica.changes.note(collection, id)
    return true
  })
}

/**
 * Writes fields of a record, its existence or both, over all that this device has seen. `judge` may refuse
 * the record's new JSON text.
 */
export function writeRecord(
  replica: Replica,
  collection: string,
  id: string,
  patch: PlainObject,
  present: boolean | null,
  judge: (text: string, before: string) => void,
): void {
  replica.change((memory) => {
    const { author, history, devices } = memory
    const records = replica.visibleRecords(memory)
    const record = records.load(collection, id, devices) ?? newRecord()
    const { state } = record
    const before = sizeOf(collection, id, state, record.text)
    // Only a record above its limit takes a patch that might be above the limit of one operation.
    const mostBytes = before.bytes > MAX_RECORD_BYTES ? MAX_RECORD_BYTES : undefined
    const steps = operationsOf(patch, present, mostBytes).map((step) => {
      const clock = { lamport: ++history.lamport, deviceId: author.deviceId }
      const writes = writtenAt(clock, step.patch, step.present)
      mergeState(state, writes)
      return { clock, writes }
    })
    const text = stableStringify(state.document)
    // Judged before the first row is written: a transaction may go on after the refusal.
    if (Object.keys(patch).length > 0) {
      judge(text, record.wasPresent ? record.text : '')
      assertWithinLimit(collection, id, state, text, before)
      if (before.bytes > 0) for (const { writes } of steps) assertFieldsFit(writes)
    }
    // A provisional write leaves no operation, from which its clock could be read after a restart.
    if (memory.waiting) replica.remember(memory)
    else {
      for (const { clock, writes } of steps) {
        history.append(clock, collection, id, writes.present, stableStringify(writes.document))
      }
    }
    records.save(collection, id, record, devices, text)
    replica.changes.note(collection, id)
  })
}

type LocalStep = { patch: PlainObject; present: boolean | null }

/** A write of more than one operation takes becomes several; the first one tells of the existence. */
export function operationsOf(
  patch: PlainObject,
  present: boolean | null,
  mostBytes = Number.POSITIVE_INFINITY,
): LocalStep[] {
  let step: LocalStep = { patch: {}, present }
  const steps = [step]
  let fieldCount = 0
  let bytes = 0
  for (const name of Object.keys(patch)) {
    const added = mostJsonBytes(patch[name])
    if (fieldCount === MAX_PATCH_FIELDS || (fieldCount > 0 && bytes + added > mostBytes)) {
      step = { patch: {}, present: null }
      steps.push(step)
      fieldCount = 0
      bytes = 0
    }
    setMember(step.patch, name, patch[name])
    fieldCount += 1
    bytes += added
  }
  return steps
}

/** Merges another device's operations and tells which of them were new. */
export function mergeOperations(
  replica: Replica,
  operations: readonly unknown[],
  authenticatedOrigin: string,
): boolean[] {
  return replica.change((memory) => {
    replica.assertNotWaiting(memory)
    const { author, receipts, devices } = memory
    const touched = new Map<string, { collection: string; id: string; writes: RecordState[] }>()
    const origins = new Set<string>()
    const expected = { ...author, authenticatedOrigin }
    const applied = operations.map((value) => {
      const operation = validateSyncOperation(value, expected)
      const origin = operationOrigin(operation)
      if (origin === author.replicaIncarnationId) {
        throw codedError('SPOOFED_OPERATION_ORIGIN', 'Sync operation origin is spoofed')
      }
      const receipt = receipts.get(origin) ?? { applied: 0, sparse: [] }
      if (!receive(receipt, operation.seq)) return false
      receipts.set(origin, receipt)
      origins.add(origin)
      replica.seeClock(memory, operation.lamport)

      const { collection, recordId: id, patch, exists, lamport, deviceId } = operation
      if (collection === PARTS) throw codedError('INVALID_OPERATION', 'Sync operation collection is invalid')
      const writes = writtenAt({ lamport, deviceId }, patch, typeof exists === 'boolean' ? exists : null)
      assertFieldsFit(writes)
      const key = `${collection}\0${id}`
      const record = touched.get(key)
      if (record) record.writes.push(writes)
      else touched.set(key, { collection, id, writes: [writes] })
      return true
    })
    if (origins.size === 0) return applied
    if (!withinLimits(receipts)) {
      throw new SyncStoreError(
        'SYNC_RECEIPTS_FULL',
        'These operations are too far ahead of those that are still missing',
        503,
      )
    }
    for (const { collection, id, writes } of touched.values()) {
      if (replica.records.merge(collection, id, joinedStates(writes), devices)) {
        replica.changes.note(collection, id)
      }
    }
    saveReceipts(replica.database, memory, origins)
    replica.remember(memory)
    return applied
  })
}
