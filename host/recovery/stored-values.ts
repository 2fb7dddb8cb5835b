import { hash } from 'node:crypto'
import { isRecord, safeInteger } from '../core/loose-values.ts'
import { SHA256_HEX_PATTERN } from '../core/schema-checks.ts'

/** Readers for the members of Recovery's files. Each fails with the message that it is given. */

export function ensure(condition: unknown, message: string): asserts condition {
  if (!condition) throw new Error(message)
}

export function readObject(value: unknown, message: string): Record<string, unknown> {
  ensure(isRecord(value), message)
  return value
}

/** A safe integer in the range; numeric text counts too. */
export function readInteger(value: unknown, message: string, min = 0, max = Number.MAX_SAFE_INTEGER): number {
  const integer = safeInteger(value)
  ensure(integer !== null && integer >= min && integer <= max, message)
  return integer
}

export function isDigest(value: unknown): value is string {
  return typeof value === 'string' && SHA256_HEX_PATTERN.test(value)
}

export function isTime(value: unknown): value is string {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value))
}

export function sha256(content: string | Uint8Array): string {
  return hash('sha256', content)
}

/** As people sort. */
export const compareText = (left: string, right: string): number => left.localeCompare(right)

export function newestFirst(a: { createdAt: string }, b: { createdAt: string }): number {
  return compareText(b.createdAt, a.createdAt)
}
