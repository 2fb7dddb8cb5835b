/*
 * Turns a token answer, from an OAuth server or the broker, into the one bundle shape that the
 * rest stores. The schema checks types only, with every member optional; the function then picks
 * between the two spellings, fills gaps and demands an access token.
 */
import { z } from 'zod'
import { CodedError } from '../../core/coded-error.ts'
import { finiteNumber } from '../../core/loose-values.ts'
import { registerSecretValue } from '../../core/redaction.ts'
import { listOf, parseOrThrow } from '../../core/schema-checks.ts'
import type { BundleInput } from '../accounts/credential-bundle.ts'
import type { ProviderDescriptor } from './oauth-endpoint.ts'

const DEFAULT_LIFETIME_SECONDS = 3600

const text = z.string()

/** OAuth servers use the names with underscores, the broker the others. */
const tokenResponse = z
  .object({
    accessToken: text,
    access_token: text,
    refreshToken: text.nullable(),
    refresh_token: text.nullable(),
    idToken: text.nullable(),
    id_token: text.nullable(),
    tokenType: text,
    token_type: text,
    scopes: listOf(text),
    scope: z.union([listOf(text), text.transform((scopes) => scopes.split(/\s+/).filter(Boolean))]),
    expiresAt: z.number(),
    expires_in: z.union([z.number(), text]),
  })
  .partial()

/** What a refresh's answer leaves out is taken from `previous`, the bundle that is being refreshed. */
export function normalizeTokenResponse(
  value: unknown,
  provider: ProviderDescriptor,
  previous?: BundleInput,
): BundleInput {
  const answer = parseOrThrow(tokenResponse, value, 'OAUTH_RESPONSE_INVALID', 'Token response')
  const accessToken = answer.accessToken || answer.access_token
  if (!accessToken)
    throw new CodedError('OAUTH_RESPONSE_INVALID', 'OAuth token response omitted access_token')
  // The || passes over null and empty strings too, so a blank refresh token cannot displace the
  // one already held.
  const refreshToken = answer.refreshToken || answer.refresh_token || previous?.refreshToken
  const idToken = answer.idToken || answer.id_token || undefined
  // Registered before the bundle leaves this function, so that redaction knows the tokens before a
  // caller handles them.
  for (const token of [accessToken, refreshToken, idToken]) registerSecretValue(token)
  // A scope string such as "files profile" has already been split into two entries by the schema.
  const scopes = answer.scopes ?? answer.scope ?? []
  // A missing or zero lifetime becomes 3600 seconds, so the token expires 3,600,000 ms from now. A
  // negative one becomes 0, which means already expired.
  const lifetime = Math.max(0, finiteNumber(answer.expires_in) || DEFAULT_LIFETIME_SECONDS)
  return {
    provider: provider.id,
    audience: provider.audience,
    accessToken,
    refreshToken,
    idToken,
    tokenType: answer.tokenType || answer.token_type || 'Bearer',
    scopes: scopes.length > 0 ? scopes : (previous?.scopes ?? []),
    expiresAt: answer.expiresAt || Date.now() + lifetime * 1000,
  }
}
