/*
 * Hashes the stable JSON text of a value, giving hexadecimal SHA-256.
 */
import { hash } from 'node:crypto'
import { stableJsonValue, stableStringify } from '../../runtime/app-sync/protocol/canonical.mts'

export { stableJsonValue, stableStringify }

export function canonicalSha256(value: unknown): string {
  return hash('sha256', stableStringify(value))
}
