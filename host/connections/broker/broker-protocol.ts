/*
 * Holds the broker's side of the contract: schemas that check its answers and the decrypted token
 * envelope, and the exact text that is signed for each request. Types are derived from the
 * schemas, so a changed schema changes its type too.
 */
import { hash } from 'node:crypto'
import { z } from 'zod'

export const BROKER_PROTOCOL_VERSION = '1'
export const BROKER_AUDIENCE = 'quorlin-oauth-broker-v1'
export const BROKER_RESULT_TYPE = 'quorlin-broker-result-v1'
const SIGNING_LABEL = 'quorlin-broker-request-1'

export const ed25519PublicJwk = z.looseObject({
  kty: z.literal('OKP'),
  crv: z.literal('Ed25519'),
  x: z.string(),
})
export type Ed25519PublicJwk = z.output<typeof ed25519PublicJwk>

const time = z.iso.datetime({ offset: true })

/**
 * Even an answer of `{}` parses: the missing `error` is filled in as an empty object, whose
 * members then take their own defaults.
 */
export const brokerError = z.object({
  error: z
    .object({
      code: z.string().default('BROKER_REQUEST_FAILED'),
      message: z.string().default('request failed'),
      retryable: z.boolean().default(false),
    })
    .prefault({}),
})

export const brokerEnrollment = z.object({
  installationId: z.string(),
  installationCertificate: z.string(),
  brokerSigningPublicKeyJwk: ed25519PublicJwk,
  expiresAt: time,
})

export const brokerOAuthSession = z.object({
  sessionId: z.string().min(1),
  authorizationUrl: z.string(),
  expiresAt: time,
  waitAfterMs: z.number().optional(),
})

/**
 * A failure without a code gets OAUTH_FAILED, so the client has a code to throw in each case.
 */
export const brokerPollResult = z.discriminatedUnion('status', [
  z.object({ status: z.literal('pending'), retryAfterMs: z.number().optional() }),
  z.object({ status: z.literal('complete'), encryptedResult: z.string() }),
  z.object({ status: z.literal('failed'), errorCode: z.string().default('OAUTH_FAILED') }),
])

export const brokerRefreshResult = z.object({ encryptedResult: z.string() })

/**
 * The session id is optional because a refresh has no session.
 */
export const brokerTokenEnvelope = z.object({
  v: z.literal(1),
  aud: z.string(),
  installationId: z.string(),
  provider: z.string(),
  sessionId: z.string().optional(),
  requestId: z.string().optional(),
  scopes: z.array(z.string()),
  iat: z.int(),
  exp: z.int(),
  tokenBundle: z.looseObject({ provider: z.string(), scopes: z.array(z.string()) }),
})

export type BrokerOAuthSession = z.output<typeof brokerOAuthSession>
export type BrokerTokenBundle = z.output<typeof brokerTokenEnvelope>['tokenBundle']

interface SignedParts {
  path: string
  /** As canonical JSON. */
  body: string
  timestamp: string
  nonce: string
  requestId: string
  /** Null at enrolment. */
  certificate: string | null
}

/**
 * The order of the parts and the line feeds between them are part of the signature, so any change
 * here must be made by the verifier too.
 */
export function signingText({ path, body, timestamp, nonce, requestId, certificate }: SignedParts): string {
  // Without a certificate the last part stays in place but empty, so the text has eight parts
  // either way.
  const certificateDigest = certificate === null ? '' : hash('sha256', certificate)
  return [
    SIGNING_LABEL,
    'POST',
    path,
    hash('sha256', body),
    timestamp,
    nonce,
    requestId,
    certificateDigest,
  ].join('\n')
}
