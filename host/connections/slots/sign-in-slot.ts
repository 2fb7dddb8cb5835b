import { CodedError } from '../../core/coded-error.ts'
import type { ConnectionAccount, ConnectionRequirement } from '../../core/records/connection-records.ts'
import type { OAuthCoordinator } from '../oauth/oauth-coordinator.ts'
import { providerScopesFor } from '../providers/provider-catalog.ts'
import type { WorkspaceSlots } from './workspace-slots.ts'

export interface SlotSignIn {
  slot: string
  /** For a custom slot: the digest of the declaration that the person saw. */
  digest?: string
  /** Aborts when the app is closed. */
  signal?: AbortSignal
  /** Aborts when the page that began it is gone. */
  pageGone?: AbortSignal
}

/** Signs in through the browser, and binds the slot to the account as it was declared when the sign-in began. */
export async function signInSlot(
  { slots, oauth }: { slots: WorkspaceSlots; oauth: OAuthCoordinator },
  { slot, digest, signal, pageGone }: SlotSignIn,
): Promise<ConnectionAccount> {
  const requirement = (await slots.status()).find((declared) => declared.slot === slot)
  if (!requirement) throw new Error('Connection slot is not declared')
  const { custom, reviewDigest, operations } = requirement
  if (custom && digest !== reviewDigest) {
    throw new CodedError('REVIEW_CHANGED', `${custom.service} changed since review`)
  }
  const account = await signIn(oauth, requirement, { signal, pageGone })
  await slots.bind({ slot, connectionId: account.connectionId, operations, digest: reviewDigest })
  return account
}

function signIn(
  oauth: OAuthCoordinator,
  requirement: ConnectionRequirement,
  { signal, pageGone }: Pick<SlotSignIn, 'signal' | 'pageGone'>,
) {
  const { provider, operations, custom, reviewed } = requirement
  if (provider === 'google-drive') {
    return oauth.connectGoogleDrive({ scopes: providerScopesFor(provider, operations), signal }, pageGone)
  }
  if (custom?.auth.type !== 'oauth') throw new Error('This connection does not use a browser sign-in')
  if (!reviewed) throw new CodedError('REVIEW_REQUIRED', 'custom connection not reviewed')
  return oauth.connectCustom({ service: custom.service, auth: custom.auth, signal }, pageGone)
}
