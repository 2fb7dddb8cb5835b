/*
 * Turns a pasted API key into a stored account and points a custom slot at it. The slot's digest,
 * kind and review are checked before the key is parsed, sealed by the vault, saved through the
 * repository and bound by WorkspaceSlots. The order matters: no account is stored until the checks
 * have passed and the sealing has succeeded.
 */
import { hash } from 'node:crypto'
import type { ApiKeyAuth } from '../../core/app-config/connection-declarations.ts'
import { registerSecretValue } from '../../core/redaction.ts'
import type { ConnectionBinding } from '../../workspaces/config-store.ts'
import type { ConnectionRepository } from '../accounts/connection-repository.ts'
import type { CredentialVault } from '../accounts/credential-vault.ts'
import { connectionError, reviewChangedError } from '../connection-error.ts'
import type { WorkspaceSlots } from './workspace-slots.ts'

const MIN_KEY_LENGTH = 4
const MAX_KEY_LENGTH = 8192
/** The label is stored unsealed, and four characters of a shorter key would be most of it. */
const MIN_HINTED_KEY_LENGTH = 8

export interface ApiKeyEntry {
  slot: string
  digest: string
  key: string
  username?: string
}

interface Needs {
  slots: WorkspaceSlots
  repository: ConnectionRepository
  vault: CredentialVault
}

/** Seals the key as an account of this device, and binds the slot to it. */
export async function saveApiKey(
  { slots, repository, vault }: Needs,
  { slot, digest, ...entry }: ApiKeyEntry,
): Promise<ConnectionBinding> {
  const { info } = await slots.declared(slot)
  if (info && digest !== info.digest) throw reviewChangedError(info.custom.service)
  if (info?.custom.auth.type !== 'api_key') {
    throw connectionError('INVALID_REQUEST', 'This connection does not use an API key')
  }
  if (!info.reviewed) throw connectionError('REVIEW_REQUIRED', 'Review this connection before adding a key')

  const { auth, service } = info.custom
  const key = parseKey(entry.key)
  // Registered before sealing, storing and binding, so redaction already knows the key if one of
  // those steps fails.
  registerSecretValue(key)
  const user = auth.placement === 'basic' ? basicUser(auth, entry.username) : null
  const secret = user ? `${user.name}:${key}` : key
  const owner = { provider: 'api-key', audience: info.audience }
  // The account id is derived from the secret, so saving the same key twice yields one account.
  // The arguments are evaluated first: if sealing fails, upsert is never called.
  const { connectionId } = repository.upsert({
    ...owner,
    providerAccountId: hash('sha256', secret).slice(0, 32),
    label: `${service} key ••••${key.length >= MIN_HINTED_KEY_LENGTH ? key.slice(-4) : ''}`,
    email: user?.email,
    encryptedBundle: await vault.seal({ ...owner, accessToken: secret, tokenType: 'Key', scopes: [] }),
  })
  // Binding loads the declaration again and compares the digest once more, since the app may have
  // been edited while the key was being sealed.
  return slots.bind({ slot, connectionId, digest })
}

function parseKey(given: string): string {
  const key = given.trim()
  if (key === '' || key.length > MAX_KEY_LENGTH || /[\s\0]/.test(key)) {
    throw connectionError('INVALID_KEY', 'Paste the key as a single value without spaces')
  }
  if (key.length < MIN_KEY_LENGTH) throw connectionError('INVALID_KEY', 'Paste the whole key')
  return key
}

function basicUser({ username, usernameLabel }: Extract<ApiKeyAuth, { placement: 'basic' }>, given = '') {
  // A username fixed by the declaration wins over the typed one. Colons are refused because the
  // stored secret is name:key.
  const name = username ?? given.trim()
  if (!/^[^:\s\p{Cc}]{1,320}$/u.test(name)) {
    throw connectionError('INVALID_KEY', `Enter your ${usernameLabel ?? 'username'} without spaces or colons`)
  }
  return { name, email: usernameLabel && name.includes('@') ? name : null }
}
