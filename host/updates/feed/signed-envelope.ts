/*
 * Fetches the update feed's envelope and turns it into a release record once its signature holds.
 * `fetchUpdateEnvelope` limits the time and size of the answer. `verifyUpdateEnvelope` picks the
 * key named by the envelope from the config, verifies the payload with it, and passes the decoded
 * record to `validateReleaseRecord`.
 */
import { verify } from 'node:crypto'
import { runWithDeadline } from '../../core/async/deadline.ts'
import { CodedError } from '../../core/coded-error.ts'
import { readBoundedBody } from '../../core/net/bounded-body.ts'
import { type RunningVersions, type UpdateReleaseRecord, validateReleaseRecord } from './release-record.ts'
import { check, requireUpdateRecord } from './update-checks.ts'
import type { EnabledUpdates } from './update-config.ts'
import { requestUpdateFile } from './update-http.ts'

/** Signed before the payload, so that a signature made for any other purpose is worth nothing here. */
export const UPDATE_SIGNATURE_DOMAIN = Buffer.from('quorlin-update-release-v1\0')

const MAX_ENVELOPE_BYTES = 1024 * 1024
const TOO_LARGE = 'Update envelope is too large'
const CHECK_LIMIT_MS = 30_000

export interface SignedUpdateEnvelope {
  keyId: string
  payload: string
  signature: string
}

export function fetchUpdateEnvelope(url: string, config: EnabledUpdates): Promise<Buffer> {
  async function read(signal: AbortSignal): Promise<Buffer> {
    const response = await requestUpdateFile(url, config, signal)
    if (response.statusCode === 200)
      return readBoundedBody(response, MAX_ENVELOPE_BYTES, () => new Error(TOO_LARGE))
    response.destroy()
    throw new CodedError('UPDATE_FEED_UNAVAILABLE', 'Update feed unavailable')
  }
  // The deadline covers the request and the reading of the body, so a slow trickle of data can't
  // prolong the check.
  return runWithDeadline(read, { ms: CHECK_LIMIT_MS, error: () => new Error('Update check timed out') })
}

export function verifyUpdateEnvelope(
  bytes: Buffer,
  config: EnabledUpdates,
  running: RunningVersions,
): UpdateReleaseRecord {
  // Repeated here because this function takes bytes from any caller, and before they are parsed.
  check(bytes.length <= MAX_ENVELOPE_BYTES, TOO_LARGE)
  const { keyId, payload, signature } = requireUpdateRecord(JSON.parse(bytes.toString()))
  // `hasOwn` keeps a `keyId` such as "constructor" from finding an inherited property.
  const key = typeof keyId === 'string' && Object.hasOwn(config.keys, keyId) && config.keys[keyId]
  check(key && typeof payload === 'string' && typeof signature === 'string', 'Unknown update signing key')
  const record = Buffer.from(payload, 'base64')
  const signatureBytes = Buffer.from(signature, 'base64')
  // `Buffer.from` skips characters that aren't base64, so encoding the result again and comparing
  // admits only one spelling of a payload.
  const isWellFormed = record.toString('base64') === payload && signatureBytes.length === 64
  check(
    isWellFormed && verify(null, Buffer.concat([UPDATE_SIGNATURE_DOMAIN, record]), key, signatureBytes),
    'Invalid update signature',
  )
  // The record is parsed from the very bytes that were verified, and not before.
  return validateReleaseRecord(JSON.parse(record.toString()), config, running)
}
