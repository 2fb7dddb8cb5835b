import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import type { Keyring } from '../accounts/keyring.ts'

/** Really encrypts, so that a search of the files for a secret means something. */
export class TestKeyring implements Keyring {
  locked = false
  #key = randomBytes(32)

  /** Nothing that was sealed so far can be opened again. */
  loseKey(): void {
    this.#key = randomBytes(32)
  }

  async available(): Promise<boolean> {
    return !this.locked
  }

  async encryptString(text: string): Promise<Buffer> {
    const nonce = randomBytes(12)
    const cipher = createCipheriv('aes-256-gcm', this.#key, nonce)
    return Buffer.concat([nonce, cipher.update(text), cipher.final(), cipher.getAuthTag()])
  }

  async decryptString(sealed: Uint8Array): Promise<string> {
    const decipher = createDecipheriv('aes-256-gcm', this.#key, sealed.subarray(0, 12))
    decipher.setAuthTag(sealed.subarray(-16))
    return Buffer.concat([decipher.update(sealed.subarray(12, -16)), decipher.final()]).toString()
  }
}
