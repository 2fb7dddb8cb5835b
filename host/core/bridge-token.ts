import { randomBytes } from 'node:crypto'
import { registerSecretValue } from './redaction.ts'

/** A bearer token for one bridge into the app; it is redacted in every text from the moment it exists. */
export function createBridgeToken(): string {
  const token = randomBytes(32).toString('base64url')
  registerSecretValue(token)
  return token
}
