import { isRecord } from '../../core/loose-values.ts'

/** Checks of values whose shape others decide; each fails with the sentence that its caller gives. */

export function requireRecord(value: unknown, refusal: string): Record<string, unknown> {
  if (isRecord(value)) return value
  throw new Error(refusal)
}

export function requireText(value: unknown, refusal: string): string {
  if (typeof value === 'string') return value
  throw new Error(refusal)
}
