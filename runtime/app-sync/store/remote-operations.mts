/*
 * Takes a batch of operations into the records within one transaction. Each operation is validated
 * and entered in its origin's receipt first, and the writes of new ones are gathered by record, so
 * a record named by several operations is merged once. Records, receipts and clock are saved
 * together: a throw at any operation undoes the whole batch.
 */
import { codedError } from '../protocol/coded-error.mts'
import { operationOrigin, validateSyncOperation } from '../protocol.mts'
import { receive, withinLimits } from './receipts.mts'
import { assertFieldsFit, joinedStates, PARTS, type RecordState, writtenAt } from './record-state.mts'
import type { Replica } from './replica.mts'
import { saveReceipts } from './replica-memory.mts'
import { SyncStoreError } from './store-error.mts'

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
      // With the own clock at 7 and an operation at 12, the next local write gets 13 and so wins
      // over what was seen here.
      replica.seeClock(memory, operation.lamport)

      const { collection, recordId: id, patch, exists, lamport, deviceId } = operation
      if (collection === PARTS) throw codedError('INVALID_OPERATION', 'Sync operation collection is invalid')
      const writes = writtenAt({ lamport, deviceId }, patch, typeof exists === 'boolean' ? exists : null)
      assertFieldsFit(writes)
      // The separator keeps `a` with `bc` apart from `ab` with `c`.
      const key = `${collection}\0${id}`
      const record = touched.get(key)
      if (record) record.writes.push(writes)
      else touched.set(key, { collection, id, writes: [writes] })
      return true
    })
    if (origins.size === 0) return applied
    // Checked after the whole batch, since a later operation in it may fill the gap that an
    // earlier one left.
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
    // The raised clock stands in no history row, so a restart would lose it without this.
    replica.remember(memory)
    return applied
  })
}
