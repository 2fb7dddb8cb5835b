import { verify } from 'node:crypto'
import { stableStringify } from './canonical.mts'

/** A device that signs what it issues with its Ed25519 key. */
export type SigningIdentity = { deviceId: string; sign: (data: string) => Uint8Array }

export type Signed<Body> = Readonly<Body & { signature: string }>

/** The frozen record: its body and the signature over the body's canonical JSON. */
export function signRecord<Body extends object>(identity: SigningIdentity, body: Body): Signed<Body> {
  const signature = Buffer.from(identity.sign(stableStringify(body))).toString('base64url')
  return Object.freeze({ ...body, signature })
}

/** The frozen record when `signature` covers this body; a missing signature reads as empty. */
export function verifiedRecord<Body extends object>(
  body: Body,
  signature: unknown,
  { publicKeyPem, failure }: { publicKeyPem: string; failure: string },
): Signed<Body> {
  const text = typeof signature === 'string' ? signature : ''
  const covered = Buffer.from(stableStringify(body))
  if (!verify(null, covered, publicKeyPem, Buffer.from(text, 'base64url'))) throw new Error(failure)
  return Object.freeze({ ...body, signature: text })
}
