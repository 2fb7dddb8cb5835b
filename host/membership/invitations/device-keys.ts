import { deviceIdFromPublicKey, parsePublicKey } from '../device-identity.ts'

/** A device's id is the digest of its signing key, so Connect can't name another key for a known device. */
export function isOwnKey(deviceId: string, publicKeyPem: string): boolean {
  const key = parsePublicKey(publicKeyPem, 'ed25519')
  return key !== null && deviceIdFromPublicKey(key) === deviceId
}
