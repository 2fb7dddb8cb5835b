import { codedError } from './protocol/coded-error.mts'
import {
  isBoundedText,
  isPlainObject,
  isProtocolTimestamp,
  isSafeInteger,
  isSyncFieldName,
  isSyncRecordId,
  type PlainObject,
} from './protocol/values.mts'
import { SYNC_WIRE_LIMITS } from './protocol/wire.mts'

export const SYNC_PROTOCOL_VERSION = 4
export const MAX_OPERATION_BYTES = SYNC_WIRE_LIMITS.logicalPayloadBytes
export const MAX_PATCH_FIELDS = 128
export const MAX_VALUE_DEPTH = 100

export const INVALID_OPERATION_CODES = Object.freeze([
  'INVALID_OPERATION',
  'INVALID_OPERATION_CLOCK',
  'INVALID_OPERATION_IDENTITY',
  'INVALID_OPERATION_SCOPE',
  'OVERSIZED_OPERATION',
  'INCOMPATIBLE_SYNC_PROTOCOL',
  'STALE_DATA_GENERATION',
  'SPOOFED_OPERATION_ORIGIN',
] as const)

export type InvalidOperationCode = (typeof INVALID_OPERATION_CODES)[number]

export type FieldClock = { lamport: number; deviceId: string }

/** One patch of some fields of one record, issued by one replica of the app. */
export type SyncOperation = {
  version: typeof SYNC_PROTOCOL_VERSION
  workspaceId: string
  dataGeneration: number
  deviceId: string
  replicaIncarnationId?: string | null
  seq: number
  id: string
  lamport: number
  collection: string
  recordId: string
  patch: PlainObject
  /** One clock for each field of the patch, and `$exists` when the operation sets the record's existence. */
  clocks: Record<string, FieldClock>
  exists?: boolean
  tombstone?: boolean
  createdAt?: string | null
}

/** Origin to the highest sequence up to which each of its operations has been applied. */
export type Frontier = Record<string, number>

export type OperationExpectations = {
  workspaceId: string
  dataGeneration: number
  /** The device that the transport or the envelope proved to be the sender. */
  authenticatedOrigin: string
}

function refuse(code: InvalidOperationCode, message: string): never {
  throw codedError(code, message)
}

/** The replica that counts this operation in its sequence: an empty incarnation leaves it to the device. */
export function operationOrigin(operation: Pick<SyncOperation, 'deviceId' | 'replicaIncarnationId'>): string {
  const incarnation = operation.replicaIncarnationId
  return incarnation === undefined || incarnation === null || incarnation === ''
    ? operation.deviceId
    : incarnation
}

export function canonicalOperationId(dataGeneration: number, origin: string, seq: number): string {
  if (
    !isSafeInteger(dataGeneration, 1) ||
    !isSafeInteger(seq, 1) ||
    !isBoundedText(origin, 256) ||
    origin.includes(':')
  ) {
    refuse('INVALID_OPERATION_IDENTITY', 'Sync operation identity is invalid')
  }
  return `${dataGeneration}:${origin}:${seq}`
}

/** True when an object or a list lies `depth` or more levels below the value. */
export function nestedTooDeep(value: unknown, depth = MAX_VALUE_DEPTH): boolean {
  if (value === null || typeof value !== 'object') return false
  if (depth <= 0) return true
  for (const member of Array.isArray(value) ? value : Object.values(value)) {
    if (nestedTooDeep(member, depth - 1)) return true
  }
  return false
}

/**
 * At least as many bytes as the value's JSON text has; Infinity for what is no plain JSON or may be nested too
 * deeply. Most operations are far below every limit, and this costs a quarter of writing their text.
 */
export function mostJsonBytes(value: unknown, depth = MAX_VALUE_DEPTH): number {
  if (typeof value === 'string') return 6 * value.length + 3
  if (value === null || typeof value === 'number' || typeof value === 'boolean') return 26
  if (typeof value !== 'object' || depth <= 0) return Number.POSITIVE_INFINITY
  let bytes = 3
  if (Array.isArray(value)) {
    for (const element of value) bytes += mostJsonBytes(element, depth - 1)
    return bytes
  }
  if (!isPlainObject(value)) return Number.POSITIVE_INFINITY
  for (const name in value) bytes += 6 * name.length + 3 + mostJsonBytes(value[name], depth - 1)
  return bytes
}

/** The operation itself when it holds every rule, judged in a fixed order so that all sides name one reason. */
export function validateSyncOperation(value: unknown, expected: OperationExpectations): SyncOperation {
  if (!isPlainObject(value)) refuse('INVALID_OPERATION', 'Sync operation object is invalid')
  // The operation and its patch are two levels above each value.
  const depth = MAX_VALUE_DEPTH + 2
  if (mostJsonBytes(value, depth) > MAX_OPERATION_BYTES) {
    if (nestedTooDeep(value, depth)) refuse('INVALID_OPERATION', 'Sync operation value is nested too deeply')
    if (jsonBytes(value) > MAX_OPERATION_BYTES) {
      refuse('OVERSIZED_OPERATION', 'Sync operation is oversized')
    }
  }
  const operation = value as SyncOperation
  if (operation.version !== SYNC_PROTOCOL_VERSION) {
    refuse('INCOMPATIBLE_SYNC_PROTOCOL', 'Sync operation protocol is incompatible')
  }
  if (operation.workspaceId !== expected.workspaceId) {
    refuse('INVALID_OPERATION_SCOPE', 'Sync operation workspace is invalid')
  }
  if (operation.dataGeneration !== expected.dataGeneration) {
    refuse('STALE_DATA_GENERATION', 'Sync operation belongs to a stale data generation')
  }
  checkOriginText(operation.deviceId, 'Sync operation device is invalid')
  if (operation.deviceId !== expected.authenticatedOrigin) {
    refuse('SPOOFED_OPERATION_ORIGIN', 'Sync operation origin is spoofed')
  }
  const origin = operationOrigin(operation)
  checkOriginText(origin, 'Sync operation replica incarnation is invalid')
  if (
    !isSafeInteger(operation.seq, 1) ||
    operation.id !== canonicalOperationId(expected.dataGeneration, origin, operation.seq)
  ) {
    refuse('INVALID_OPERATION_IDENTITY', 'Sync operation ID is not canonical')
  }
  if (!isSafeInteger(operation.lamport, 1)) {
    refuse('INVALID_OPERATION_CLOCK', 'Sync operation Lamport clock is invalid')
  }
  if (!isBoundedText(operation.collection, 128)) {
    refuse('INVALID_OPERATION', 'Sync operation collection is invalid')
  }
  if (!isSyncRecordId(operation.recordId)) {
    refuse('INVALID_OPERATION', 'Sync operation record ID is invalid')
  }
  checkPatchAndClocks(operation)
  if (operation.tombstone === true && operation.exists !== false) {
    refuse('INVALID_OPERATION', 'Sync operation tombstone is inconsistent')
  }
  if ((operation.createdAt ?? null) !== null && !isProtocolTimestamp(operation.createdAt)) {
    refuse('INVALID_OPERATION', 'Sync operation timestamp is invalid')
  }
  return operation
}

function jsonBytes(value: PlainObject): number {
  let text: string
  try {
    text = JSON.stringify(value)
  } catch {
    refuse('INVALID_OPERATION', 'Sync operation object is invalid')
  }
  return Buffer.byteLength(text)
}

function checkOriginText(value: unknown, message: string): void {
  if (!isBoundedText(value, 256)) refuse('INVALID_OPERATION', message)
  if (value.includes(':')) refuse('INVALID_OPERATION_IDENTITY', message)
}

function checkPatchAndClocks(operation: SyncOperation): void {
  const { patch, clocks } = operation
  if (!isPlainObject(patch) || !isPlainObject(clocks)) {
    refuse('INVALID_OPERATION', 'Sync operation object is invalid')
  }
  const names = Object.keys(patch)
  if (names.length > MAX_PATCH_FIELDS) {
    refuse('OVERSIZED_OPERATION', 'Sync operation patch has too many fields')
  }
  for (const name of names) {
    if (!isSyncFieldName(name)) refuse('INVALID_OPERATION', 'Sync operation field is invalid')
    if (!Object.hasOwn(clocks, name)) {
      refuse('INVALID_OPERATION_CLOCK', 'Sync operation field clock is missing')
    }
    checkClock(clocks[name], operation)
  }
  const setsExistence = typeof operation.exists === 'boolean'
  for (const name of Object.keys(clocks)) {
    if (name === '$exists') {
      if (!setsExistence) refuse('INVALID_OPERATION_CLOCK', 'Unexpected existence clock')
      checkClock(clocks.$exists, operation)
    } else if (!Object.hasOwn(patch, name)) {
      refuse('INVALID_OPERATION_CLOCK', 'Unexpected operation field clock')
    }
  }
  if (setsExistence && !Object.hasOwn(clocks, '$exists')) {
    refuse('INVALID_OPERATION_CLOCK', 'Sync operation existence clock is missing')
  }
}

/** One operation writes all its fields at one clock: its own. */
function checkClock(clock: unknown, operation: SyncOperation): void {
  if (!isPlainObject(clock)) refuse('INVALID_OPERATION', 'Sync operation object is invalid')
  if (
    clock.lamport !== operation.lamport ||
    clock.deviceId !== operation.deviceId ||
    Object.keys(clock).length !== 2
  ) {
    refuse('INVALID_OPERATION_CLOCK', 'Sync operation clock is not canonical')
  }
}
