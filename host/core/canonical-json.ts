import { createHash } from 'node:crypto'
import { stableJsonValue, stableStringify } from '../../runtime/app-sync/protocol/canonical.mts'

export { stableJsonValue, stableStringify }

export function canonicalSha256(value: unknown): string {
  return createHash('sha256').update(stableStringify(value), 'utf8').digest('hex')
}
