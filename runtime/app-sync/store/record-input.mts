/*
 * Refuses input that a record couldn't keep, by throwing `INVALID_RECORD` with a message that says
 * what to write instead. Fields pass through name, depth and JSON checks in turn, and a patch adds
 * one more on top. The search for values that JSON would lose returns its finding as a phrase,
 * which the field check puts into its message.
 */
import {
  isBoundedText,
  isPlainObject,
  isSyncFieldName,
  isSyncRecordId,
  type PlainObject,
} from '../protocol/values.mts'
import { nestedTooDeep } from '../protocol.mts'
import { SyncStoreError } from './store-error.mts'

const invalid = (message: string) => new SyncStoreError('INVALID_RECORD', message)

export function checkPlace(collection: string, id: string): void {
  // Names with "$" stay free for the store's own use: snapshots carry the parts of large records
  // in the collection "$".
  if (!isBoundedText(collection, 128) || collection.startsWith('$')) {
    throw invalid('A collection has a name of 1 to 128 characters that doesn’t begin with "$"')
  }
  if (!isSyncRecordId(id)) throw invalid('A record’s id is a text of 1 to 256 characters')
}

/** A number, or a whole record, in the place of an id would only look like a record that isn't there. */
export function checkId(id: unknown): void {
  if (typeof id !== 'string') throw invalid('A record’s id is a text: pass record.id, or String(id)')
}

export function checkFields(fields: unknown): asserts fields is PlainObject {
  if (!isPlainObject(fields)) throw invalid('A record’s fields are a plain object, like { title: "Milk" }')
  for (const name of Object.keys(fields)) {
    if (!isSyncFieldName(name)) {
      throw invalid(
        `"${String(name).slice(0, 80)}" can’t name a field: a name has 1 to 256 characters and doesn’t begin with "$"`,
      )
    }
    // This has to come before `lostInJson`, which follows every member without a limit of its own
    // and would never end in a value that contains itself.
    if (nestedTooDeep(fields[name]))
      throw invalid(`The field "${name}" is nested too deeply, or contains itself`)
    // `undefined` passes here, so that only a patch refuses it as a field's value.
    const problem = lostInJson(fields[name])
    if (problem) throw invalid(`The field "${name}" holds ${problem}`)
  }
}

/** `undefined` is refused: it may mean to empty a field as well as to keep it. */
export function checkPatch(fields: unknown): asserts fields is PlainObject {
  checkFields(fields)
  const name = Object.keys(fields).find((name) => fields[name] === undefined)
  if (name)
    throw invalid(`The field "${name}" is undefined: write null to empty it, or leave it out to keep it`)
}

/** What in a value JSON would drop or turn into something else, and what to write instead. */
export function lostInJson(value: unknown): string | undefined {
  // JSON writes NaN and the infinities as null.
  if (typeof value === 'number' && !Number.isFinite(value)) return `${value}: write a finite number, or null`
  if (['bigint', 'function', 'symbol'].includes(typeof value)) {
    return `a ${typeof value}: write a text, a number, a boolean, null, a list or a plain object`
  }
  if (value === null || typeof value !== 'object') return undefined
  // A valid Date passes, since JSON turns it into its ISO text; an invalid one would become null.
  if (value instanceof Date) {
    return Number.isNaN(value.getTime()) ? 'an invalid Date: write a valid one, or null' : undefined
  }
  if (!Array.isArray(value) && !isPlainObject(value)) return instanceAdvice(value)
  // The first problem found ends the search: for `[1, { a: NaN }]` it is the phrase about NaN.
  for (const member of Object.values(value)) {
    const problem = lostInJson(member)
    if (problem) return problem
  }
  return undefined
}

/**
 * Reached only by objects that are neither lists, plain objects nor Dates. JSON would write a Set,
 * a Map or a promise as `{}`.
 */
function instanceAdvice(value: object): string {
  if (value instanceof Set) return 'a Set: write [...set]'
  if (value instanceof Map) return 'a Map: write Object.fromEntries(map)'
  if (value instanceof Promise) return 'a promise: await it first'
  if (value instanceof Blob || value instanceof ArrayBuffer || ArrayBuffer.isView(value)) {
    return 'bytes: store them with files.save, and keep the reference that it gives'
  }
  return `an instance of ${value.constructor?.name}: write a text or a plain object`
}
