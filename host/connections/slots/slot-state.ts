/*
 * Works out the state of one slot from facts that the caller has gathered: its declaration, the
 * review, the stored binding and the bound account. customSlotInfo derives the digest and
 * audience, accountMatchesSlot decides which accounts may serve the slot, and
 * buildConnectionRequirement puts the state and the account into one record. It reads no store
 * itself; the review lookup comes in as a function.
 */
import { z } from 'zod'
import {
  apiKeyAudience,
  type ConnectionDeclaration,
  type CustomConnectionDeclaration,
  customDeclarationDigest,
  oauthAudience,
} from '../../core/app-config/connection-declarations.ts'
import type { ConnectionRequirement, SlotState } from '../../core/records/connection-records.ts'
import { type ConnectionRecord, connectionAccount } from '../accounts/account-rows.ts'
import { builtinProvider, providerScopesFor } from '../providers/provider-catalog.ts'
import { includesAll } from '../text-sets.ts'

export interface CustomSlotInfo {
  custom: CustomConnectionDeclaration
  digest: string
  reviewed: boolean
  /** The provider and audience of the accounts that can serve the slot. */
  accountProvider: 'api-key' | 'custom-oauth'
  audience: string
  scopes: string[]
}

export interface DeclaredSlot {
  slot: string
  definition: ConnectionDeclaration
  /** Null for a built-in slot. */
  info: CustomSlotInfo | null
}

const storedBinding = z.object({
  connectionId: z.string(),
  provider: z.string(),
  status: z.string(),
  operations: z.array(z.string()),
  reviewDigest: z.string().optional(),
})

export type StoredBinding = z.output<typeof storedBinding>

/** All that a slot's state follows from. */
export interface SlotFacts extends DeclaredSlot {
  binding: StoredBinding | null
  /** The bound account, if it still exists and matches the slot. */
  connection: ConnectionRecord | null
}

/**
 * Throws on a malformed binding rather than returning null, so damaged settings are not mistaken
 * for a slot that was never connected.
 */
export function parseStoredBinding(value: unknown): StoredBinding {
  const binding = storedBinding.safeParse(value)
  if (!binding.success) throw new Error('Stored connection binding is invalid')
  return binding.data
}

export function customSlotInfo(
  custom: CustomConnectionDeclaration,
  isReviewed: (digest: string) => boolean,
): CustomSlotInfo {
  // The review is looked up by digest, so an edit that alters the digest makes the slot unreviewed
  // until that digest is reviewed too.
  const digest = customDeclarationDigest(custom)
  const declared = { custom, digest, reviewed: isReviewed(digest) }
  const { auth, origins } = custom
  return auth.type === 'oauth'
    ? { ...declared, accountProvider: 'custom-oauth', audience: oauthAudience(auth), scopes: auth.scopes }
    : { ...declared, accountProvider: 'api-key', audience: apiKeyAudience(origins), scopes: [] }
}

export function requiredScopes({ definition, info }: DeclaredSlot): string[] {
  // A key slot has an empty list here, which ?? keeps; the provider catalog is asked for built-in
  // slots alone.
  return info?.scopes ?? providerScopesFor(definition.provider, definition.operations)
}

/**
 * The audience must match for a custom slot, so a key saved for one set of origins cannot serve a
 * declaration that names others.
 */
export function accountMatchesSlot(account: ConnectionRecord, { definition, info }: DeclaredSlot): boolean {
  if (!info) return account.provider === definition.provider
  return account.provider === info.accountProvider && account.audience === info.audience
}

/** Whether the person reviewed and granted the declaration as it reads now. A built-in slot has none to review. */
export function isGrantCurrent(info: CustomSlotInfo | null, binding: StoredBinding): boolean {
  return !info || (info.reviewed && binding.reviewDigest === info.digest)
}

/**
 * The first unmet need wins, in the order the person has to act: review, connect, sign in again,
 * grant. An unreviewed slot therefore says needs_review even when an account is bound to it.
 */
function requirementState(facts: SlotFacts): SlotState {
  const { definition, info, binding, connection } = facts
  if (info && !info.reviewed) return 'needs_review'
  if (!binding || !connection) return 'not_connected'
  if (connection.status === 'needs_reauth' || !includesAll(connection.scopes, requiredScopes(facts))) {
    return 'needs_reauth'
  }
  // With list and get declared but list alone granted, the account may be fine and the slot still
  // needs a grant. A revoked binding or one made for an older digest ends here as well.
  const isReady =
    connection.status === 'connected' &&
    binding.status === 'granted' &&
    includesAll(binding.operations, definition.operations) &&
    isGrantCurrent(info, binding)
  return isReady ? 'connected' : 'needs_grant'
}

export function buildConnectionRequirement(
  facts: SlotFacts,
  includeLocalIds: boolean,
): ConnectionRequirement {
  // The connectionId is left out unless the caller asks for local ids.
  const { slot, definition, info, connection } = facts
  const { provider, operations, reason } = definition
  const account = connection && connectionAccount(connection)
  return {
    slot,
    provider,
    label: info?.custom.service ?? builtinProvider(provider).label,
    operations,
    reason,
    ...(info && {
      reviewDigest: info.digest,
      reviewed: info.reviewed,
      accountProvider: info.accountProvider,
      audience: info.audience,
      custom: info.custom,
    }),
    state: requirementState(facts),
    connection: account && {
      ...(includeLocalIds && { connectionId: account.connectionId }),
      label: account.label,
      email: account.email,
      scopes: account.scopes,
      status: account.status,
    },
  }
}
