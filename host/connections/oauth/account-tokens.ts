/*
 * Gives callers a usable access token for a stored account and renews it when it is about to
 * expire. `accessToken` opens the sealed bundle, checks it, and calls `refresh` if it is due; a
 * caller whose token was turned down can call `refresh` itself. Refreshes of one account share a
 * flight. While the provider answers, the person may sign in again or disconnect, so each write
 * first checks that the stored bundle is still the one the refresh began with. A credential that
 * is lost for good sets the account to `needs_reauth`.
 */
import { SingleFlight } from '../../core/async/single-flight.ts'
import { CodedError, errorMessage, hasErrorCode } from '../../core/coded-error.ts'
import { plainObject } from '../../core/loose-values.ts'
import type { ConnectionRecord } from '../accounts/account-rows.ts'
import type { ConnectionRepository, SealedAccount } from '../accounts/connection-repository.ts'
import type { BundleInput } from '../accounts/credential-bundle.ts'
import { type CredentialVault, VaultUnreadableError } from '../accounts/credential-vault.ts'
import { includesAll } from '../text-sets.ts'

/**
 * Renewing a minute early keeps a token from expiring on its way to the provider.
 */
const TOKEN_REFRESH_MARGIN_MS = 60_000

export interface AccessToken {
  accessToken: string
  tokenType: string
  connection: ConnectionRecord
}

export type TokenSource = Pick<AccountTokens, 'accessToken' | 'refresh'>

export interface AccountTokensOptions {
  repository: ConnectionRepository
  vault: CredentialVault
  /** Asks the account's provider for new tokens. */
  renew(account: ConnectionRecord, refreshToken: string, previous: BundleInput): Promise<BundleInput>
}

/**
 * Keeps the cause's message for the journal, while the person gets the advice to reconnect.
 */
function reauthRequired(cause?: unknown): CodedError {
  return new CodedError('REAUTH_REQUIRED', cause ? errorMessage(cause) : 'Connection needs reauthorization', {
    cause,
    userMessage: 'Reconnect this account in Settings → Connections.',
  })
}

/** Whether only a new sign-in can help. After any other failure, a locked keyring too, the account may work again. */
function isCredentialLost(error: unknown): boolean {
  return (
    error instanceof VaultUnreadableError ||
    plainObject(error).oauthCode === 'invalid_grant' ||
    hasErrorCode(error, 'PROVIDER_REAUTH_REQUIRED')
  )
}

/** Hands out the tokens of stored accounts, and keeps them fresh. */
export class AccountTokens {
  readonly #options: AccountTokensOptions
  /** One at a time for each account: a server that rotates refresh tokens ends the grant when one is used twice. */
  readonly #refreshes = new Map<string, SingleFlight<BundleInput>>()

  constructor(options: AccountTokensOptions) {
    this.#options = options
  }

  /**
   * Scopes are checked before the expiry, so a request that lacks permission costs no renewal.
   */
  async accessToken(connectionId: string, requiredScopes: string[] = []): Promise<AccessToken> {
    const { repository } = this.#options
    const account = repository.getInternal(connectionId)
    // Covers an unknown account as well as one already marked, so a marked account is not tried
    // again until its status changes.
    if (account?.status !== 'connected') throw reauthRequired()
    const stored = await this.#open(account)
    // The sealed bundle names its own provider and audience. A bundle that ended up in another
    // account's row is refused here.
    if (stored.provider !== account.provider || stored.audience !== account.audience) {
      throw new Error('Connection token audience/provider mismatch')
    }
    if (!includesAll(account.scopes, requiredScopes)) {
      const error = new CodedError('SCOPE_REQUIRED', 'Connection is missing required scopes', {
        userMessage: 'Reconnect this account to approve the permissions the app needs.',
      })
      throw Object.assign(error, { requiredScopes })
    }
    // A token without an expiry is not renewed here. With 60,000 ms left it is due, with 60,001 ms
    // not yet.
    const isDue = stored.expiresAt !== undefined && stored.expiresAt - Date.now() <= TOKEN_REFRESH_MARGIN_MS
    const { accessToken, tokenType } = isDue ? await this.refresh(connectionId, stored.accessToken) : stored
    // Read again, because a refresh may have changed the scopes and the account may have been
    // disconnected during the waits.
    const connection = repository.get(connectionId)
    if (!connection) throw reauthRequired()
    return { accessToken, tokenType, connection }
  }

  /** `staleToken` is the access token that the caller found wanting. If it was replaced meanwhile, nothing is sent. */
  refresh(connectionId: string, staleToken?: string): Promise<BundleInput> {
    // The flight stays in the map after it ends, so later refreshes of the account use the same
    // one.
    const flight = this.#refreshes.getOrInsertComputed(connectionId, () => new SingleFlight())
    return flight.run(() => this.#refresh(connectionId, staleToken))
  }

  async #refresh(connectionId: string, staleToken?: string): Promise<BundleInput> {
    const { repository, vault, renew } = this.#options
    const account = this.#require(connectionId)
    const previous = await this.#open(account)
    // Two requests fail with token A. The first refresh stores B; the second, starting later,
    // finds B instead of A and returns it without asking the provider.
    if (staleToken !== undefined && previous.accessToken !== staleToken) return previous
    if (!previous.refreshToken) throw this.#markForSignIn(account)
    try {
      const bundle = await renew(account, previous.refreshToken, previous)
      const encryptedBundle = await vault.seal(bundle)
      // The check and the write stand together with no await between them, so no sign-in in this
      // process can slip in and be overwritten.
      if (this.#isUnchanged(account)) {
        repository.rotateBundle(connectionId, { encryptedBundle, scopes: bundle.scopes })
        return bundle
      }
    } catch (error) {
      // A passing failure, such as a lost network, goes to the caller and leaves the status alone.
      if (!isCredentialLost(error)) throw error
      // A refused grant says nothing about a newer sign-in. If the bundle has changed, the code
      // goes on below and uses the new one.
      if (this.#isUnchanged(account)) throw this.#markForSignIn(account, error)
    }
    // The person has signed in again or disconnected meanwhile, and that outranks this refresh.
    return this.#open(this.#require(connectionId))
  }

  #require(connectionId: string): SealedAccount {
    const account = this.#options.repository.getInternal(connectionId)
    if (!account) throw new Error('Connection is unavailable')
    return account
  }

  /**
   * An unreadable bundle marks the account; a locked keyring is passed on unchanged.
   */
  #open(account: SealedAccount): Promise<BundleInput> {
    return this.#options.vault.open(account.encryptedBundle).catch((error) => {
      throw isCredentialLost(error) ? this.#markForSignIn(account, error) : error
    })
  }

  /**
   * Compares the sealed bytes, so no decryption is needed. An account that is gone counts as
   * changed.
   */
  #isUnchanged({ connectionId, encryptedBundle }: SealedAccount): boolean {
    return (
      this.#options.repository.getInternal(connectionId)?.encryptedBundle.equals(encryptedBundle) ?? false
    )
  }

  /**
   * Returns the error for the caller to throw. The status is set only on the bundle that failed,
   * so a sign-in made meanwhile stays connected.
   */
  #markForSignIn(account: SealedAccount, cause?: unknown): CodedError {
    if (this.#isUnchanged(account)) this.#options.repository.setStatus(account.connectionId, 'needs_reauth')
    return reauthRequired(cause)
  }
}
