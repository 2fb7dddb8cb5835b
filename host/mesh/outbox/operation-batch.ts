import { SYNC_WIRE_LIMITS } from '../../../runtime/app-sync/protocol/wire.mts'
import {
  type OperationExpectations,
  operationOrigin,
  type SyncOperation,
  validateSyncOperation,
} from '../../../runtime/app-sync/protocol.mts'
import { meshRejected } from '../mesh-error.ts'

export const OUTBOX_BATCH_MAX_OPERATIONS = SYNC_WIRE_LIMITS.batchOperations
export const OUTBOX_BATCH_MAX_BYTES = SYNC_WIRE_LIMITS.logicalPayloadBytes

export function validateOperationBatch(
  operations: unknown,
  expected: OperationExpectations & { expectedReplicaIncarnation?: string | null; maximum?: number },
): SyncOperation[] {
  const { expectedReplicaIncarnation, maximum = OUTBOX_BATCH_MAX_OPERATIONS } = expected
  if (!Array.isArray(operations) || operations.length > maximum) {
    throw meshRejected('INVALID_OPERATION_BATCH', 'Sync operation batch is invalid')
  }
  for (const value of operations) {
    const operation = validateSyncOperation(value, expected)
    if (expectedReplicaIncarnation && operationOrigin(operation) !== expectedReplicaIncarnation) {
      throw meshRejected('INVALID_REPLICA_INCARNATION', 'Sync operation replica incarnation is retired')
    }
  }
  return operations
}
