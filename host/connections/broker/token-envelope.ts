/*
 * Decrypts a token result from the broker and hands out its bundle only if it answers the one
 * expected request. The steps run from the outside in: decryption, the protected header, JSON, the
 * schema, and last the binding to installation, provider, session, request and time. Each refusal
 * carries the same code, and the message tells which step failed.
 */
import type { KeyObject } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { compactDecrypt } from 'jose'
import { CodedError } from '../../core/coded-error.ts'
import { tryParseJson } from '../../core/loose-values.ts'
import { parseOrThrow } from '../../core/schema-checks.ts'
import {
  BROKER_AUDIENCE,
  BROKER_RESULT_TYPE,
  type BrokerTokenBundle,
  brokerTokenEnvelope,
} from './broker-protocol.ts'

/**
 * Forgives a broker clock that runs ahead, for `iat` only. At second 1000 an `iat` of 1120 passes
 * and 1121 fails, while an `exp` of 1000 has already expired.
 */
const CLOCK_ALLOWANCE_SECONDS = 120
const INVALID = 'BROKER_ENVELOPE_INVALID'

/** The one request that an envelope must answer. */
export interface ExpectedEnvelope {
  installationId: string
  provider: string
  requestId: string
  /** A refresh has none. */
  sessionId?: string
  /** Epoch milliseconds. */
  now: number
}

export async function openBrokerTokenEnvelope(
  encryptedResult: string,
  privateKey: KeyObject,
  expected: ExpectedEnvelope,
): Promise<BrokerTokenBundle> {
  const { plaintext, protectedHeader } = await compactDecrypt(encryptedResult, privateKey).catch((cause) => {
    throw new CodedError(INVALID, 'OAuth broker result could not be decrypted', { cause })
  })
  // Decryption alone would also accept other algorithms that suit the key, so the exact pair and
  // the type are required here.
  const { alg, enc, typ } = protectedHeader
  if (alg !== 'ECDH-ES' || enc !== 'A256GCM' || typ !== BROKER_RESULT_TYPE) {
    throw new CodedError(INVALID, 'OAuth broker envelope algorithms are invalid')
  }
  const value = tryParseJson(Buffer.from(plaintext))
  if (value === undefined) throw new CodedError(INVALID, 'OAuth broker envelope is malformed')
  const envelope = parseOrThrow(brokerTokenEnvelope, value, INVALID, 'OAuth broker envelope')

  const now = Math.floor(expected.now / 1000)
  // Provider and scopes stand both on the envelope and in the bundle, and the two must agree.
  // Scopes are compared in order. The session is checked only when the caller expects one.
  const isBound =
    envelope.aud === BROKER_AUDIENCE &&
    envelope.installationId === expected.installationId &&
    envelope.provider === expected.provider &&
    (expected.sessionId === undefined || envelope.sessionId === expected.sessionId) &&
    envelope.requestId === expected.requestId &&
    envelope.iat <= now + CLOCK_ALLOWANCE_SECONDS &&
    envelope.exp > now &&
    envelope.tokenBundle.provider === expected.provider &&
    isDeepStrictEqual(envelope.scopes, envelope.tokenBundle.scopes)
  if (!isBound) throw new CodedError(INVALID, 'OAuth broker envelope binding is invalid')
  return envelope.tokenBundle
}
