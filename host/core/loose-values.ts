/** Readers for values of unknown shape. None of them throws. */

export function asText(value: unknown): string {
  try {
    return String(value)
  } catch {
    // An object without a prototype has no text of its own.
    return Object.prototype.toString.call(value)
  }
}

/** Any object but a list. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

export function plainObject(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {}
}

/** For text or bytes that need not be JSON: the value, or `undefined` when it is none. */
export function tryParseJson(text: unknown): unknown {
  try {
    return JSON.parse(String(text))
  } catch {
    return undefined
  }
}

export function nonEmptyString(value: unknown, fallback = ''): string {
  return typeof value === 'string' && value !== '' ? value : fallback
}

export function finiteNumber<F = null>(value: unknown, fallback: F = null as F): number | F {
  const number = typeof value === 'string' && value.trim() !== '' ? Number(value) : value
  return typeof number === 'number' && Number.isFinite(number) ? number : fallback
}

export function safeInteger<F = null>(value: unknown, fallback: F = null as F): number | F {
  const number = finiteNumber(value)
  return number !== null && Number.isSafeInteger(number) ? number : fallback
}

/** The trimmed text when it is one plain line of at most `max` characters, else null. */
export function boundedPlainText(value: unknown, max: number): string | null {
  const text = value ? asText(value).trim() : ''
  return text === '' || text.length > max || /[\u0000-\u001f\u007f]/.test(text) ? null : text
}
