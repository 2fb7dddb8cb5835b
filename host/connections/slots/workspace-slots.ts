/*
 * Joins an app's declarations, its stored bindings and the device's accounts, and changes the
 * bindings. Reads go through #describe, which adds the review, and #facts, which adds the binding
 * and a matching account; slot-state.ts then derives the state. Bind, review and revoke write
 * first and then report to the audit and to changed(). Since declarations are loaded for each
 * call, a digest from the caller ties an action to the text the person saw.
 */
import type { ConnectionDeclaration } from '../../core/app-config/connection-declarations.ts'
import type { ConnectionRequirement } from '../../core/records/connection-records.ts'
import type { ConnectionBinding, WorkspaceConfigStore } from '../../workspaces/config-store.ts'
import type { ConnectionRecord } from '../accounts/account-rows.ts'
import type { ConnectionRepository } from '../accounts/connection-repository.ts'
import type { ConnectionAudit } from '../call-reports.ts'
import { connectionError, reviewChangedError } from '../connection-error.ts'
import { includesAll } from '../text-sets.ts'
import {
  accountMatchesSlot,
  buildConnectionRequirement,
  customSlotInfo,
  type DeclaredSlot,
  isGrantCurrent,
  parseStoredBinding,
  requiredScopes,
  type SlotFacts,
  type StoredBinding,
} from './slot-state.ts'

export type LoadDeclaration = () => Promise<{ connections: Record<string, ConnectionDeclaration> }>

export interface WorkspaceSlotsOptions {
  loadDeclaration: LoadDeclaration
  configStore: WorkspaceConfigStore
  repository: ConnectionRepository
  audit: ConnectionAudit
  changed(): void
  /** A slot has got an account, or another one: what the app could not do may work now. */
  onBound?(): void
}

export interface Grant {
  slot: string
  connectionId: string
  /** Default: all that the slot declares. */
  operations?: string[]
  /** For a custom slot: the digest of the declaration that the person saw. */
  digest?: string
}

/**
 * What resolveGrantedSlot returns: unlike in SlotFacts, binding and connection are both present.
 */
export interface GrantedSlot extends DeclaredSlot {
  binding: StoredBinding
  connection: ConnectionRecord
}

/** One app's slots and the accounts bound to them. Nothing is cached: the app may edit its declarations at any time. */
export class WorkspaceSlots {
  readonly #options: WorkspaceSlotsOptions

  constructor(options: WorkspaceSlotsOptions) {
    this.#options = options
  }

  async status({ includeLocalIds = false } = {}): Promise<ConnectionRequirement[]> {
    // Bindings are parsed slot by slot, and a malformed one makes the whole call fail.
    return [...(await this.#declarations())].map(([slot, definition]) =>
      buildConnectionRequirement(this.#facts(this.#describe(slot, definition)), includeLocalIds),
    )
  }

  async declared(slot: string): Promise<DeclaredSlot> {
    const definition = (await this.#declarations()).get(slot)
    if (!definition) throw connectionError('UNDECLARED_CONNECTION', `Connection ${slot} is not declared`)
    return this.#describe(slot, definition)
  }

  /** The check that every call of the app or the assistant passes. */
  async resolveGrantedSlot(slot: string): Promise<GrantedSlot> {
    const { binding, connection, ...declared } = this.#facts(await this.declared(slot))
    // Covers both a slot that was never bound and one whose grant was revoked.
    if (binding?.status !== 'granted') {
      throw connectionError('MISSING_BINDING', `Connect ${slot} in Settings → Connections first`, { slot })
    }
    // Null when the account was removed, and also when it exists but no longer fits the
    // declaration, for instance after its origins changed.
    if (!connection) throw connectionError('MISSING_BINDING', 'The connected account is unavailable')
    // Reviewing an edited declaration is not enough: the binding must carry the new digest too, so
    // the person has to grant it again.
    if (!isGrantCurrent(declared.info, binding)) {
      throw connectionError('REVIEW_REQUIRED', 'This connection changed and needs review')
    }
    return { ...declared, binding, connection }
  }

  /** Drops the bindings of slots that are gone or have another provider now. */
  async reconcileBindings(): Promise<{ removed: string[] }> {
    // Here changed is called apart from its object, so an implementation must not rely on "this".
    const { configStore, audit, changed } = this.#options
    const declarations = await this.#declarations()
    const removed: string[] = []
    // The map is a copy, so removing bindings in the store does not disturb the loop.
    for (const [slot, { provider }] of this.#bindings()) {
      const definition = declarations.get(slot)
      // An edit that keeps the provider keeps the binding; whether its grant still holds is left
      // to isGrantCurrent.
      if (definition && definition.provider === provider) continue
      configStore.removeConnectionBinding(slot)
      const reason = definition ? 'provider_changed' : 'requirement_removed'
      audit('connection_binding_removed', { slot, previousProvider: provider, reason, outcome: 'succeeded' })
      removed.push(slot)
    }
    if (removed.length > 0) changed()
    return { removed: removed.sort() }
  }

  /**
   * Checks everything against a fresh declaration before the one write, so a refused grant leaves
   * the earlier binding as it was. Omitting operations grants all that are declared, while an
   * empty list stays empty.
   */
  async bind({ slot, connectionId, operations, digest }: Grant): Promise<ConnectionBinding> {
    const declared = await this.declared(slot)
    const { definition, info } = declared
    const account = this.#options.repository.get(connectionId)
    if (!account) throw connectionError('MISSING_CONNECTION', 'Choose or add an account connection')
    // Compared before the account and the review, so that a page showing an old declaration is
    // told about the change and not about a mismatch that follows from it.
    if (info && digest !== info.digest) throw reviewChangedError(info.custom.service)
    if (!accountMatchesSlot(account, declared)) {
      throw connectionError('PROVIDER_MISMATCH', 'The selected account does not belong to this connection')
    }
    if (info && !info.reviewed) {
      throw connectionError('REVIEW_REQUIRED', 'Review this connection before granting it')
    }
    const scopes = requiredScopes(declared)
    // A key slot requires no scopes, so its accounts, saved without any, pass.
    if (!includesAll(account.scopes, scopes)) {
      const message = 'Reconnect this account to approve the required scopes'
      throw connectionError('SCOPE_REQUIRED', message, { requiredScopes: scopes })
    }
    const granted = operations ?? definition.operations
    // A grant may be narrower than the declaration but never wider: with list and get declared,
    // list alone is accepted and create is refused.
    if (!includesAll(definition.operations, granted)) {
      throw connectionError('OPERATION_NOT_DECLARED', 'The grant includes an undeclared operation')
    }
    const grant = { slot, provider: definition.provider, operations: granted, connectionId }
    // The digest is stored with the grant so that isGrantCurrent can later tell whether the
    // declaration is still the granted one.
    const binding = this.#options.configStore.bindConnection({ ...grant, reviewDigest: info?.digest })
    this.#announce('connection_bind', grant)
    // Comes after the binding is stored, so whoever retries at this signal finds the new account.
    this.#options.onBound?.()
    return binding
  }

  async review(slot: string, digest: string): Promise<{ digest: string; reviewed: true }> {
    const { info } = await this.declared(slot)
    if (!info) throw connectionError('REVIEW_NOT_NEEDED', 'Built-in connections need no review')
    const { service, origins, auth } = info.custom
    if (digest !== info.digest) throw reviewChangedError(service)
    // Saved under the digest and not the slot's name, so the review also holds for another app on
    // the device with an equal declaration. It grants nothing: bind is still needed.
    const review = this.#options.repository.saveReview(digest, info.custom)
    this.#announce('connection_review', { slot, digest, service, origins, auth: auth.type })
    return review
  }

  /** Reads no declaration, so it works however broken the app is. */
  async revoke(slot: string): Promise<{ slot: string; revoked: boolean }> {
    const result = this.#options.configStore.revokeConnection(slot)
    this.#announce('connection_revoke', { slot })
    return result
  }

  // Both are maps because the app chooses the names: an object would also answer to "constructor".
  async #declarations(): Promise<Map<string, ConnectionDeclaration>> {
    return new Map(Object.entries((await this.#options.loadDeclaration()).connections))
  }

  #bindings(): Map<string, ConnectionBinding> {
    return new Map(Object.entries(this.#options.configStore.getConnectionBindings()))
  }

  #describe(slot: string, definition: ConnectionDeclaration): DeclaredSlot {
    const isReviewed = (digest: string) => this.#options.repository.reviewed(digest)
    // For a built-in slot custom is null and becomes the info, which is how the other methods tell
    // the two kinds apart.
    return { slot, definition, info: definition.custom && customSlotInfo(definition.custom, isReviewed) }
  }

  /**
   * An account that does not match is passed on as null, so status and resolveGrantedSlot treat it
   * like a missing one. The binding itself stays in the result, since its status decides which
   * refusal the caller gets.
   */
  #facts(declared: DeclaredSlot): SlotFacts {
    const stored = this.#bindings().get(declared.slot)
    const binding = stored ? parseStoredBinding(stored) : null
    const account = binding && this.#options.repository.get(binding.connectionId)
    return {
      ...declared,
      binding,
      connection: account && accountMatchesSlot(account, declared) ? account : null,
    }
  }

  /**
   * Called after the write has succeeded, so the outcome is fixed; a refused action throws earlier
   * and is not announced here.
   */
  #announce(operation: string, detail: object): void {
    this.#options.audit(operation, { ...detail, outcome: 'succeeded' })
    this.#options.changed()
  }
}
