import { hash } from 'node:crypto'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { SYNC_WIRE_LIMITS } from '../../../runtime/app-sync/protocol/wire.mts'
import {
  type Frontier,
  type OperationExpectations,
  operationOrigin,
  SYNC_PROTOCOL_VERSION,
  type SyncOperation,
  validateSyncOperation,
} from '../../../runtime/app-sync/protocol.mts'
import { meshRejected } from '../mesh-error.ts'
import type { ShapeVersion } from '../shapes/shape-scope.ts'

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

export interface BatchScope {
  workspaceId: string
  senderDeviceId: string
  peerId: string
  generation: number
  requiredShape: ShapeVersion | null
}

export type PendingOperation = { operationId: string; operationJson: string; frontierJson: string }

/**
 * The same operations for the same peer always get the same id, so a batch that is formed twice is applied once. Their own
 * ids don't do: after a backup, a device gives the numbers of lost ones to others.
 */
function batchId(scope: BatchScope, operations: PendingOperation[]): string {
  const { workspaceId, senderDeviceId, peerId, generation, requiredShape } = scope
  const identity = {
    protocol: SYNC_PROTOCOL_VERSION,
    workspaceId,
    senderDeviceId,
    peerId,
    generation,
    requiredShape,
    operations: operations.map(({ operationJson }) => operationJson),
  }
  return `sync-batch-${hash('sha256', JSON.stringify(identity))}`
}

/** The payload that holds as many of the first operations as fit: none when the first alone is too large. */
export function formBatch(scope: BatchScope, pending: Iterable<PendingOperation>) {
  const head = {
    syncProtocol: SYNC_PROTOCOL_VERSION,
    // Every id has the same length.
    batchId: batchId(scope, []),
    dataGeneration: scope.generation,
    ...(scope.requiredShape && { requiredShape: scope.requiredShape }),
  }
  const frameBytes = (frontier: Frontier) =>
    Buffer.byteLength(JSON.stringify({ ...head, operations: [], frontier }))
  const taken: PendingOperation[] = []
  let frontier: Frontier = {}
  let frame = 0
  let listBytes = -1
  for (const operation of pending) {
    const repeated = operation.frontierJson === taken.at(-1)?.frontierJson
    const merged: Frontier = repeated ? frontier : raisedFrontier(frontier, operation.frontierJson)
    if (!repeated) frame = frameBytes(merged)
    listBytes += 1 + Buffer.byteLength(operation.operationJson)
    if (frame + listBytes > OUTBOX_BATCH_MAX_BYTES) break
    frontier = merged
    taken.push(operation)
  }
  const operationIds = taken.map(({ operationId }) => operationId)
  const operations: SyncOperation[] = taken.map(({ operationJson }) => JSON.parse(operationJson))
  return { operationIds, payload: { ...head, batchId: batchId(scope, taken), operations, frontier } }
}

function raisedFrontier(frontier: Frontier, otherJson: string): Frontier {
  const raised = { ...frontier }
  try {
    for (const [origin, seq] of Object.entries(fields(JSON.parse(otherJson)))) {
      if (typeof seq === 'number') raised[origin] = Math.max(raised[origin] ?? 0, seq)
    }
  } catch {
    // The frontier is only a hint to the peer; the operation goes without it.
  }
  return raised
}
