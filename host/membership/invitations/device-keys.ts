import { deviceIdFromPublicKey } from '../device-identity.ts'

/** A device's id is the digest of its signing key, so Connect can't name another key for a known device. */
export function isOwnKey(deviceId: string, publicKeyPem: string): boolean {
  try {
    return deviceIdFromPublicKey(publicKeyPem) === deviceId
  } catch {
    // Text that is no key belongs to no device.
    return false
  }
}
