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

/**
 * The frozen record when `signature` covers this body; a missing signature reads as empty. The text is written
 * anew: decoding skips whatever is no base64url, so one signature could stand in many texts, of any length.
 */
export function verifiedRecord<Body extends object>(
  body: Body,
  signature: unknown,
  { publicKeyPem, failure }: { publicKeyPem: string; failure: string },
): Signed<Body> {
  const bytes = Buffer.from(typeof signature === 'string' ? signature : '', 'base64url')
  if (!verify(null, Buffer.from(stableStringify(body)), publicKeyPem, bytes)) throw new Error(failure)
  return Object.freeze({ ...body, signature: bytes.toString('base64url') })
}
