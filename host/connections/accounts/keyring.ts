/*
 * Narrows the operating-system keyring to an availability check and two string operations, and
 * gives its absence a coded error; a rejected check counts as a no, so callers need no catch for
 * it.
 */
import type { OsKeyring } from '../../app/os-keyring.ts'

export type Keyring = Pick<OsKeyring, 'available' | 'encryptString' | 'decryptString'>

export class KeyringUnavailableError extends Error {
  override readonly name = 'KeyringUnavailableError'
  readonly code = 'KEYRING_UNAVAILABLE'

  constructor(
    message = 'Secure credential storage is unavailable. Unlock or configure your operating-system keyring and restart Quorlin.',
  ) {
    super(message)
  }
}

/** A keyring that fails to answer is as good as none. */
export function isKeyringAvailable(keyring: Keyring): Promise<boolean> {
  return keyring.available().catch(() => false)
}
