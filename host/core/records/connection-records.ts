import type { CustomConnectionDeclaration } from '../app-config/connection-declarations.ts'

export type AccountStatus = 'connected' | 'needs_reauth' | 'revoked'

/** An outside account of this device, without its credential. */
export interface ConnectionAccount {
  connectionId: string
  provider: string
  providerAccountId: string
  /** What the credential is good for. */
  audience: string
  label: string | null
  email: string | null
  scopes: string[]
  status: AccountStatus
  createdAt: string
  updatedAt: string
}

export type SlotState = 'connected' | 'needs_review' | 'needs_reauth' | 'needs_grant' | 'not_connected'

/** The account behind a slot. Only the page learns its id. */
export type BoundAccount = Pick<ConnectionAccount, 'label' | 'email' | 'scopes' | 'status'> & {
  connectionId?: string
}

/** One slot that the app declares, and how far it is from being usable. */
export interface ConnectionRequirement {
  slot: string
  provider: string
  label: string
  operations: string[]
  reason: string
  /** This member and the next four belong to custom slots. */
  reviewDigest?: string
  reviewed?: boolean
  accountProvider?: string
  audience?: string
  custom?: CustomConnectionDeclaration
  state: SlotState
  connection: BoundAccount | null
}

/** A slot that a turn of the assistant added or changed, and that now needs the person. */
export interface ConnectionActivationRequirement {
  slot: string
  provider: string
  operations: string[]
  reviewDigest: string | null
  label: string
  reason: string
  state: Exclude<SlotState, 'connected'>
}

export interface ConnectionsStatus {
  requirements: ConnectionRequirement[]
  accounts: ConnectionAccount[]
  vault: { available: boolean }
}

export type ConnectionOAuthEvent =
  { state: 'opening-browser'; provider: string } | { state: 'connected'; connection: ConnectionAccount }
