import { finiteNumber, isRecord, nonEmptyString } from '../../core/loose-values.ts'
import { registerSecretValue } from '../../core/redaction.ts'
import { sortedTexts } from '../text-sets.ts'

/** Everything secret about one account. It is stored only sealed. */
export interface CredentialBundle {
  version: 1
  provider: string
  audience: string
  /** For an API key: the key, or `<username>:<key>` when it is sent as basic authentication. */
  accessToken: string
  refreshToken?: string
  tokenType: string
  scopes: string[]
  /** Epoch milliseconds. */
  expiresAt?: number
  idToken?: string
  clientId?: string
}

export type BundleInput = Omit<CredentialBundle, 'version'>

const MAX_ACCESS_TOKEN_LENGTH = 65_536
const MAX_CLIENT_ID_LENGTH = 1000
const MAX_BUNDLE_BYTES = 262_144

/** Also registers the bundle's tokens as secrets, so none is in memory without being redacted in logs. */
export function normalizeCredentialBundle(input: unknown): CredentialBundle {
  if (!isRecord(input)) throw new Error('Credential bundle must be an object')
  const accessToken = nonEmptyString(input.accessToken)
  if (accessToken === '' || accessToken.length > MAX_ACCESS_TOKEN_LENGTH) {
    throw new Error('Credential bundle requires a bounded access token')
  }
  if (!Array.isArray(input.scopes)) throw new Error('Credential scopes must be an array')
  const refreshToken = nonEmptyString(input.refreshToken)
  const expiresAt = finiteNumber(input.expiresAt)
  const idToken = nonEmptyString(input.idToken)
  const clientId = nonEmptyString(input.clientId).slice(0, MAX_CLIENT_ID_LENGTH)
  const bundle: CredentialBundle = {
    version: 1,
    provider: nonEmptyString(input.provider),
    audience: nonEmptyString(input.audience),
    accessToken,
    ...(refreshToken && { refreshToken }),
    tokenType: nonEmptyString(input.tokenType, 'Bearer'),
    scopes: sortedTexts(input.scopes),
    ...(expiresAt !== null && { expiresAt }),
    ...(idToken && { idToken }),
    ...(clientId && { clientId }),
  }
  for (const token of [accessToken, refreshToken, idToken]) registerSecretValue(token)
  if (bundle.provider === 'api-key') registerSecretValue(Buffer.from(accessToken).toString('base64'))
  if (Buffer.byteLength(JSON.stringify(bundle)) > MAX_BUNDLE_BYTES) {
    throw new Error('Credential bundle is oversized')
  }
  return bundle
}
