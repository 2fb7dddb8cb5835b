import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

/** Unless it is told the length, Node accepts a shortened tag, which is easier to forge. */
const FULL_TAG = { authTagLength: 16 }

/** Each member is base64url. */
export interface Encrypted {
  iv: string
  tag: string
  ciphertext: string
}

export function encryptAesGcm(key: Uint8Array, plaintext: Uint8Array, additionalData: string): Encrypted {
  const iv = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', key, iv, FULL_TAG).setAAD(Buffer.from(additionalData))
  const ciphertext = Buffer.concat([cipher.update(plaintext), cipher.final()])
  return {
    iv: iv.toString('base64url'),
    tag: cipher.getAuthTag().toString('base64url'),
    ciphertext: ciphertext.toString('base64url'),
  }
}

export function decryptAesGcm(
  key: Uint8Array,
  { iv, tag, ciphertext }: Encrypted,
  additionalData: string,
): Buffer {
  const decipher = createDecipheriv('aes-256-gcm', key, decodeBase64Url(iv), FULL_TAG)
  decipher.setAAD(Buffer.from(additionalData)).setAuthTag(decodeBase64Url(tag))
  return Buffer.concat([decipher.update(decodeBase64Url(ciphertext)), decipher.final()])
}

/** `Buffer.from` alone skips whatever it can't read. */
function decodeBase64Url(text: string): Buffer {
  const bytes = Buffer.from(text, 'base64url')
  if (bytes.toString('base64url') !== text) throw new Error('Text is not base64url')
  return bytes
}
