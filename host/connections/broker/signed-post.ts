/*
 * Sends one signed POST to the broker and turns the answer into checked data or a coded error.
 * `signedPost` fixes the body, time, nonce and request ID, has the identity sign them, and runs
 * the exchange under a deadline. `readAnswer` is part of that exchange, so a slow body counts
 * against the same time limit as the connection. The request ID is returned with the data, so that
 * a caller can match a later result to this request.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import type { z } from 'zod'
import { runWithDeadline } from '../../core/async/deadline.ts'
import { stableStringify } from '../../core/canonical-json.ts'
import { CodedError } from '../../core/coded-error.ts'
import { tryParseJson } from '../../core/loose-values.ts'
import { readBoundedBody } from '../../core/net/bounded-body.ts'
import { parseOrThrow } from '../../core/schema-checks.ts'
import { BROKER_PROTOCOL_VERSION, brokerError, signingText } from './broker-protocol.ts'
import type { BrokerInstallationIdentity } from './installation-identity.ts'

const BROKER_REQUEST_TIMEOUT_MS = 35_000
/**
 * One mebibyte.
 */
const BROKER_MAX_RESPONSE_BYTES = 1_048_576
const BROKER_RETRY_MESSAGE = 'The sign-in service did not respond. Try again in a few minutes.'
const INVALID = 'BROKER_RESPONSE_INVALID'

export interface BrokerSender {
  origin: string
  identity: BrokerInstallationIdentity
  now(): number
}

export interface BrokerCall<S extends z.ZodType> {
  path: string
  body: object
  answer: S
  signal?: AbortSignal
}

export const brokerCancelled = () => new CodedError('OAUTH_CANCELLED', 'Brokered OAuth cancelled')

const timedOut = () =>
  new CodedError('BROKER_TIMEOUT', 'OAuth broker request timed out', {
    retryable: true,
    userMessage: BROKER_RETRY_MESSAGE,
  })

/** One request to the broker, signed with the installation's key. Only an enrolment has no certificate. */
export async function signedPost<S extends z.ZodType>(
  { origin, identity, now }: BrokerSender,
  certificate: string | null,
  { path, answer, signal, ...call }: BrokerCall<S>,
): Promise<{ data: z.output<S>; requestId: string }> {
  // An absolute URL in `path` would replace the origin, which the next line refuses. `origin` must
  // be a bare origin: with a trailing slash it would match nothing.
  const url = new URL(path, origin)
  if (url.origin !== origin) throw new Error('OAuth broker URL escaped its origin')
  // Serialised once, because the signature covers this exact text and the same string must be
  // sent.
  const body = stableStringify(call.body)
  // Whole seconds, rounded down: 1999 ms becomes "1".
  const timestamp = String(Math.floor(now() / 1000))
  const nonce = randomBytes(24).toString('base64url')
  const requestId = randomUUID()
  const signed = signingText({ path: url.pathname, body, timestamp, nonce, requestId, certificate })
  // The time, nonce and request ID must be the very values that went into the signed text. A null
  // certificate spreads to nothing, so its header is left out.
  const headers = {
    'content-type': 'application/json',
    accept: 'application/json',
    'x-quorlin-protocol': BROKER_PROTOCOL_VERSION,
    'x-quorlin-timestamp': timestamp,
    'x-quorlin-nonce': nonce,
    'x-quorlin-request-id': requestId,
    'x-quorlin-signature': await identity.sign(signed),
    ...(certificate && { 'x-quorlin-installation-certificate': certificate }),
  }
  // A redirect fails the request, so the signed headers and body are not carried on to another
  // address.
  const exchange = async (signal: AbortSignal) =>
    readAnswer(await fetch(url, { method: 'POST', headers, body, signal, redirect: 'error' }), answer)
  try {
    const data = await runWithDeadline(exchange, { ms: BROKER_REQUEST_TIMEOUT_MS, error: timedOut, signal })
    return { data, requestId }
  } catch (error) {
    // After the caller's abort, whatever error came out is reported as a cancellation. A timeout
    // or a broker failure keeps its own code.
    throw signal?.aborted ? brokerCancelled() : error
  }
}

/**
 * The size limit holds for failures as well as successes, and both kinds of body must match a
 * schema before their content is used.
 */
async function readAnswer<S extends z.ZodType>(response: Response, schema: S): Promise<z.output<S>> {
  const oversized = () => new CodedError(INVALID, 'OAuth broker response is oversized')
  const bytes = await readBoundedBody(response.body, BROKER_MAX_RESPONSE_BYTES, oversized)
  // An empty body counts as an empty object, so the schema decides whether an answer without
  // content is acceptable.
  const value = bytes.length === 0 ? {} : tryParseJson(bytes)
  if (value === undefined) throw new CodedError(INVALID, 'OAuth broker returned malformed JSON')
  if (response.ok) return parseOrThrow(schema, value, INVALID, 'OAuth broker response')
  const { code, message, retryable } = parseOrThrow(brokerError, value, INVALID, 'OAuth broker failure').error
  // The broker's text goes into the error message, cut to 300 characters. The person gets the
  // fixed retry message, and only when a retry can help.
  throw new CodedError(code, `OAuth broker failed (${response.status}): ${message.slice(0, 300)}`, {
    retryable,
    userMessage: retryable ? BROKER_RETRY_MESSAGE : null,
  })
}
