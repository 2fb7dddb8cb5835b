/**
 * Canonical JSON: one text for each value, byte for byte alike on every device.
 * Digests and signatures cover this text, so a change here breaks every stored signature.
 */

function isAbsent(value: unknown): boolean {
  return value === undefined || typeof value === 'function' || typeof value === 'symbol'
}

/** The canonical copy of a value: members in order, absent members dropped, dates as ISO text. */
export function stableJsonValue(value: unknown): unknown {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null
  if (value === null || typeof value !== 'object') return value
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? null : value.toISOString()
  if (Array.isArray(value)) {
    return Array.from(value, (element) => (isAbsent(element) ? null : stableJsonValue(element)))
  }
  const copy: Record<string, unknown> = {}
  // The engine itself keeps array-index names first, in ascending number; the sort orders all others.
  for (const name of Object.keys(value).sort()) {
    const member = (value as Record<string, unknown>)[name]
    if (isAbsent(member)) continue
    const canonical = stableJsonValue(member)
    // An assignment to this one name would set the prototype and lose the member.
    if (name === '__proto__') {
      Object.defineProperty(copy, name, {
        value: canonical,
        enumerable: true,
        configurable: true,
        writable: true,
      })
    } else {
      copy[name] = canonical
    }
  }
  return copy
}

/** True for plain values whose members all stand in canonical order already, so that JSON.stringify is enough. */
function inCanonicalOrder(value: unknown): boolean {
  if (typeof value === 'function') return false
  if (value === null || typeof value !== 'object') return true
  if (Array.isArray(value)) return value.every(inCanonicalOrder)
  const prototype = Object.getPrototypeOf(value)
  if (prototype !== Object.prototype && prototype !== null) return false
  let previous = ''
  for (const name of Object.keys(value)) {
    if (name < previous || !inCanonicalOrder((value as Record<string, unknown>)[name])) return false
    previous = name
  }
  return true
}

/** The canonical text of a value: compact JSON of its canonical copy. */
export function stableStringify(value: unknown): string {
  // Stored and received records mostly are in order, and the check costs half of the copy.
  return JSON.stringify(inCanonicalOrder(value) ? value : stableJsonValue(value)) ?? 'null'
}
