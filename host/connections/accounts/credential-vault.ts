import { type BundleInput, type CredentialBundle, normalizeCredentialBundle } from './credential-bundle.ts'
import { isKeyringAvailable, type Keyring, KeyringUnavailableError } from './keyring.ts'

export const MAX_SEALED_BYTES = 1_048_576

/** The bundle was sealed on another computer, by another user, or with a key that the keyring has lost. */
export class VaultUnreadableError extends Error {
  override readonly name = 'VaultUnreadableError'
  readonly code = 'VAULT_UNREADABLE'
}

/** Seals credentials with the system's keyring. Without one it refuses; there is no weaker fallback. */
export class CredentialVault {
  readonly #keyring: Keyring

  constructor({ keyring }: { keyring: Keyring }) {
    this.#keyring = keyring
  }

  available(): Promise<boolean> {
    return isKeyringAvailable(this.#keyring)
  }

  async status(): Promise<{ available: boolean }> {
    return { available: await this.available() }
  }

  async seal(bundle: BundleInput): Promise<Buffer> {
    if (!(await this.available())) throw new KeyringUnavailableError()
    const sealed = await this.#keyring.encryptString(JSON.stringify(normalizeCredentialBundle(bundle)))
    if (sealed.length === 0) throw new Error('Credential encryption failed')
    return sealed
  }

  async open(sealed: Uint8Array): Promise<CredentialBundle> {
    if (!(await this.available())) throw new KeyringUnavailableError()
    if (sealed.length === 0 || sealed.length > MAX_SEALED_BYTES) {
      throw new VaultUnreadableError('Encrypted credential bundle is invalid')
    }
    let value: unknown
    try {
      value = JSON.parse(await this.#keyring.decryptString(sealed))
    } catch {
      // No cause: a JSON error quotes the text that it could not parse.
      throw new VaultUnreadableError(
        'Credential bundle could not be decrypted by this operating-system account',
      )
    }
    return normalizeCredentialBundle(value)
  }
}
