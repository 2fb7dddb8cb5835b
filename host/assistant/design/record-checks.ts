/** Checks of values whose shape others decide; each fails with the sentence that its caller gives. */

export function requireRecord(value: unknown, refusal: string): Record<string, unknown> {
  if (typeof value === 'object' && value !== null && !Array.isArray(value))
    return value as Record<string, unknown>
  throw new Error(refusal)
}

export function requireText(value: unknown, refusal: string): string {
  if (typeof value === 'string') return value
  throw new Error(refusal)
}
