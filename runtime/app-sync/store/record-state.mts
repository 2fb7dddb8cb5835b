import { hash } from 'node:crypto'
import { stableStringify } from '../protocol/canonical.mts'
import type { PlainObject } from '../protocol/values.mts'
import { type FieldClock, mostJsonBytes } from '../protocol.mts'
import { SNAPSHOT_LIMITS, type SnapshotRecord, validateSnapshotRecord } from '../snapshot-validator.mts'
import { MAX_RECORD_BYTES } from '../store-limits.mts'

/**
 * A record as the devices merge it: for every field the value with the highest clock. What is older never
 * leaves a trace, so the order and the number of times in which writes arrive make no difference.
 */
export type RecordState = {
  /** Null until a write has said whether the record exists: a change may arrive before the creation. */
  present: boolean | null
  document: PlainObject
  /** By field, and `$exists`; the clock named "" is that of all which have none of their own. */
  clocks: Record<string, FieldClock>
}

export const EXISTENCE = '$exists'

export function emptyState(): RecordState {
  return { present: null, document: {}, clocks: {} }
}

function clockOf({ clocks }: RecordState, name: string): FieldClock {
  return (Object.hasOwn(clocks, name) ? clocks[name] : clocks['']) as FieldClock
}

/** A plain assignment to the name `__proto__` would set the prototype and lose the member. */
export function setMember<Value>(target: Record<string, Value>, name: string, value: Value): void {
  if (name !== '__proto__') target[name] = value
  else Object.defineProperty(target, name, { value, enumerable: true, configurable: true, writable: true })
}

function compareClocks(left: FieldClock, right: FieldClock): number {
  if (left.lamport !== right.lamport) return left.lamport - right.lamport
  if (left.deviceId === right.deviceId) return 0
  return left.deviceId < right.deviceId ? -1 : 1
}

/** Writes a field unless a later write is there already. Equal clocks leave it to the values' own order. */
function mergeField(state: RecordState, name: string, value: unknown, clock: FieldClock): boolean {
  const { document } = state
  if (Object.hasOwn(document, name)) {
    const order = compareClocks(clock, clockOf(state, name))
    if (order < 0) return false
    if (order === 0 && stableStringify(value) <= stableStringify(document[name])) return false
  }
  setMember(document, name, value)
  setMember(state.clocks, name, clock)
  return true
}

function mergeExistence(state: RecordState, present: boolean, clock: FieldClock): boolean {
  if (state.present !== null) {
    const order = compareClocks(clock, clockOf(state, EXISTENCE))
    if (order < 0 || (order === 0 && (state.present || !present))) return false
  }
  state.present = present
  state.clocks[EXISTENCE] = clock
  return true
}

/** One operation's write of some fields, of the record's existence, or of both. */
export function writtenAt(clock: FieldClock, document: PlainObject, present: boolean | null): RecordState {
  return { present, document, clocks: { '': clock } }
}

/** A snapshot's record as writes, each with its own clock. */
export function stateFromSnapshot({ document, clocks, tombstone }: SnapshotRecord): RecordState {
  const { $exists, $tombstone, ...fieldClocks } = clocks
  const existence = $tombstone ?? $exists
  return existence
    ? { present: !tombstone, document, clocks: { ...fieldClocks, [EXISTENCE]: existence } }
    : { present: null, document, clocks: fieldClocks }
}

/** Adds all writes that another state stands for. */
export function mergeState(state: RecordState, writes: RecordState): boolean {
  let changed = false
  for (const name of Object.keys(writes.document)) {
    if (mergeField(state, name, writes.document[name], clockOf(writes, name))) changed = true
  }
  if (writes.present !== null && mergeExistence(state, writes.present, clockOf(writes, EXISTENCE)))
    changed = true
  return changed
}

/** What a device has written itself and doesn't hold, each write as the operation that it was. */
export function writesLostBy(
  deviceId: string,
  held: RecordState | undefined,
  writes: RecordState,
): { clock: FieldClock; document: PlainObject; present: boolean | null }[] {
  const lost = new Map<number, { clock: FieldClock; document: PlainObject; present: boolean | null }>()
  const lostWrite = (name: string, isHeld: boolean) => {
    const clock = clockOf(writes, name)
    if (clock.deviceId !== deviceId) return null
    if (held && isHeld && compareClocks(clockOf(held, name), clock) >= 0) return null
    const write = lost.get(clock.lamport) ?? { clock, document: {}, present: null }
    lost.set(clock.lamport, write)
    return write
  }
  for (const name of Object.keys(writes.document)) {
    const write = lostWrite(name, held !== undefined && Object.hasOwn(held.document, name))
    if (write) setMember(write.document, name, writes.document[name])
  }
  const existence = writes.present === null ? null : lostWrite(EXISTENCE, held?.present !== null)
  if (existence) existence.present = writes.present
  return [...lost.values()]
}

/** What several states of one record stand for together; none of them is changed. */
export function joinedStates(states: readonly RecordState[]): RecordState {
  const [first, ...others] = states
  if (first && others.length === 0) return first
  const joined = emptyState()
  for (const state of states) mergeState(joined, state)
  return joined
}

/** The highest clock in a snapshot's record. */
export function latestLamport({ clocks }: SnapshotRecord): number {
  let latest = 0
  for (const name of Object.keys(clocks)) latest = Math.max(latest, (clocks[name] as FieldClock).lamport)
  return latest
}

function recordText({ clocks, collection, document, id, tombstone }: SnapshotRecord): string {
  return `{"clocks":${stableStringify(clocks)},"collection":${JSON.stringify(collection)},"document":${stableStringify(document)},"id":${JSON.stringify(id)},"tombstone":${tombstone}}`
}

function bareRecord(collection: string, id: string, state: RecordState): SnapshotRecord {
  const clocks: Record<string, FieldClock> = {}
  if (state.present !== null) clocks[state.present ? EXISTENCE : '$tombstone'] = clockOf(state, EXISTENCE)
  return { collection, id, document: {}, clocks, tombstone: state.present === false }
}

function setField(record: SnapshotRecord, name: string, value: unknown, clock: FieldClock): void {
  setMember(record.document, name, value)
  setMember(record.clocks, name, clock)
}

function wholeRecord(collection: string, id: string, state: RecordState): SnapshotRecord {
  const record = bareRecord(collection, id, state)
  for (const name of Object.keys(state.document)) {
    setField(record, name, state.document[name], clockOf(state, name))
  }
  return record
}

/** The collection of what doesn't fit into one text of its record; no app and no other device writes into it. */
export const PARTS = '$'

function emptyPart(collection: string, id: string, index: number): SnapshotRecord {
  const owner = hash('sha256', `${collection}\0${id}`, 'base64url').slice(0, 22)
  return { collection: PARTS, id: `${owner}${index}`, document: {}, clocks: {}, tombstone: false }
}

// With a device name of 256 characters. The field's own name is counted with the document.
const MOST_CLOCK_BYTES = 850

/** True when no characters and no device names could bring a record of this text to the limit. */
export function surelyFits(documentLength: number, fieldCount: number): boolean {
  return 6 * documentLength + MOST_CLOCK_BYTES * (fieldCount + 2) < MAX_RECORD_BYTES
}

/** Refuses fields that no snapshot could carry, not even each in a part of its own. */
export function assertFieldsFit(writes: RecordState): void {
  const { document } = writes
  const names = Object.keys(document)
  if (2 * mostJsonBytes(document) + MOST_CLOCK_BYTES * (names.length + 2) < MAX_RECORD_BYTES) return
  for (const name of names) {
    const part = emptyPart('', '', 999)
    setField(part, name, document[name], clockOf(writes, name))
    validateSnapshotRecord(part)
  }
}

/** Bytes of the document alone, and of all that the record limit is about; 0 far below the limit. */
export type RecordSize = { fields: number; documentBytes: number; bytes: number }

export function sizeOf(collection: string, id: string, state: RecordState, text: string): RecordSize {
  const fields = Object.keys(state.document).length
  if (surelyFits(text.length, fields)) return { fields, documentBytes: 0, bytes: 0 }
  const bytes = Buffer.byteLength(recordText(wholeRecord(collection, id, state)))
  return { fields, documentBytes: Buffer.byteLength(text), bytes }
}

/**
 * Refuses a local write that leaves the record above a limit. One that two devices filled together may be
 * above it already: then it may change, and shrink step by step.
 */
export function assertWithinLimit(
  collection: string,
  id: string,
  state: RecordState,
  text: string,
  before: RecordSize,
): void {
  const after = sizeOf(collection, id, state, text)
  // Above the limit only the document counts: the clocks of changed fields may well grow.
  const shrinks = before.bytes > MAX_RECORD_BYTES && after.documentBytes <= before.documentBytes
  const hasTooMany = after.fields > Math.max(before.fields, SNAPSHOT_LIMITS.documentFields)
  if (hasTooMany || (after.bytes > MAX_RECORD_BYTES && !shrinks)) {
    validateSnapshotRecord(wholeRecord(collection, id, state))
  }
}

/**
 * The canonical texts with which a snapshot carries a record. Two devices may each fill a record up to the
 * limit at the same time, and neither's words may get lost: the merged record is larger than one text may
 * be, and what doesn't fit follows it in parts. All devices split alike, since all hold the same record.
 */
export function snapshotTexts(collection: string, id: string, state: RecordState): string[] {
  const names = Object.keys(state.document)
  if (names.length <= SNAPSHOT_LIMITS.documentFields) {
    const text = recordText(wholeRecord(collection, id, state))
    if (text.length <= MAX_RECORD_BYTES && Buffer.byteLength(text) <= MAX_RECORD_BYTES) return [text]
  }
  const texts: string[] = []
  let record = bareRecord(collection, id, state)
  let fieldCount = 0
  let bytes = Buffer.byteLength(recordText(record))
  for (const name of names.sort()) {
    const value = state.document[name]
    const clock = clockOf(state, name)
    const key = JSON.stringify(name)
    const added = Buffer.byteLength(`${key}:${stableStringify(value)},${key}:${stableStringify(clock)},`)
    const full = bytes + added > MAX_RECORD_BYTES || fieldCount === SNAPSHOT_LIMITS.documentFields
    // A field that fills a whole part stays in it: the sum counts a comma too many.
    if (full && (fieldCount > 0 || texts.length === 0)) {
      texts.push(recordText(record))
      record = emptyPart(collection, id, texts.length)
      fieldCount = 0
      bytes = Buffer.byteLength(recordText(record))
    }
    setField(record, name, value, clock)
    fieldCount += 1
    bytes += added
  }
  texts.push(recordText(record))
  return texts
}

/** True for a part of the record before it in a snapshot. */
export function isPartOf(record: SnapshotRecord, owner: { collection: string; id: string }): boolean {
  if (record.collection !== PARTS) return false
  return record.id.startsWith(emptyPart(owner.collection, owner.id, 0).id.slice(0, 22))
}
