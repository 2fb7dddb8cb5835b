/** The value rules with which every synchronised record is judged, on the host and in the app alike. */

export const IDENTIFIER = /^[A-Za-z0-9._:-]{1,256}$/
export const SHA256 = /^[a-f0-9]{64}$/

const CONTROL_CHARACTER = /[\u0000-\u001f]/
const DATE_TIME = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}(:\d{2}(\.\d+)?)?(Z|[+-]\d{2}:\d{2})$/

export type PlainObject = Record<string, unknown>

/** True for what a JSON object parses to; false for lists, buffers, dates, maps and other instances. */
export function isPlainObject(value: unknown): value is PlainObject {
  if (value === null || typeof value !== 'object') return false
  const prototype = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

/** The value for reading members of untrusted input: anything without members reads as empty. */
export function fields(value: unknown): PlainObject {
  return value !== null && typeof value === 'object' && !Array.isArray(value) ? (value as PlainObject) : {}
}

export function matches(value: unknown, pattern: RegExp): value is string {
  return typeof value === 'string' && pattern.test(value)
}

export function isSafeInteger(value: unknown, minimum = Number.MIN_SAFE_INTEGER): value is number {
  return Number.isSafeInteger(value) && (value as number) >= minimum
}

/** Text of 1 to `limit` UTF-16 code units without a control character. */
export function isBoundedText(value: unknown, limit: number): value is string {
  return (
    typeof value === 'string' && value.length > 0 && value.length <= limit && !CONTROL_CHARACTER.test(value)
  )
}

/** The rule for ids that are joined with ":" and must split back. */
export function isScopedText(value: unknown): value is string {
  return isBoundedText(value, 256) && !value.includes(':')
}

export function isSyncRecordId(value: unknown): boolean {
  return isBoundedText(value, 256)
}

/** Names that begin with "$" are kept for the clocks of a record's existence. */
export function isSyncFieldName(value: unknown): boolean {
  return isBoundedText(value, 256) && !value.startsWith('$')
}

/**
 * The time that a text denotes, in milliseconds since 1970, or NaN. Only full ISO date-times with a zone
 * count: the engine's own parser also takes "May 5" or local times, which devices would read differently.
 */
export function timestampMs(value: unknown): number {
  return matches(value, DATE_TIME) ? Date.parse(value) : Number.NaN
}

export function isProtocolTimestamp(value: unknown): value is string {
  return Number.isFinite(timestampMs(value))
}

/** The message text of any thrown value. Never fails. */
export function errorMessage(error: unknown): string {
  if (typeof error === 'string') return error
  try {
    const { message } = fields(error)
    return typeof message === 'string' ? message : String(error)
  } catch {
    return 'Unknown error'
  }
}
