/*
 * Runs sign-ins, stores their result, and passes token requests on to the object that looks after
 * stored accounts. Both kinds of sign-in go through one runner, which claims the single flow slot,
 * seals the token bundle, writes the account and reports the connection. Renewal comes back in
 * through a callback that picks the Google or the custom client by the account's provider. The
 * flow slot is the only state that changes here; all else lives in the repository and the vault.
 */
import { CodedError } from '../../core/coded-error.ts'
import type { ConnectionAccount, ConnectionOAuthEvent } from '../../core/records/connection-records.ts'
import { type ConnectionRecord, connectionAccount } from '../accounts/account-rows.ts'
import type { ConnectionRepository } from '../accounts/connection-repository.ts'
import type { BundleInput } from '../accounts/credential-bundle.ts'
import { type CredentialVault, VaultUnreadableError } from '../accounts/credential-vault.ts'
import type { OAuthBrokerClient } from '../broker/broker-client.ts'
import type { ResolveHostname } from '../proxy/pinned-fetch.ts'
import { type AccessToken, AccountTokens } from './account-tokens.ts'
import { OAUTH_CALLBACK_TIMEOUT_MS } from './callback-server.ts'
import { CustomOAuth, type CustomSignIn } from './custom-oauth.ts'
import { GoogleOAuth, type GoogleSignIn } from './google-oauth.ts'
import { pinnedClient } from './oauth-endpoint.ts'
import type { SignedInAccount } from './signed-in-account.ts'

export interface OAuthCoordinatorOptions {
  repository: ConnectionRepository
  vault: CredentialVault
  brokerClient: OAuthBrokerClient
  openExternal(url: string): Promise<void>
  resolveHostname?: ResolveHostname
  onEvent(event: ConnectionOAuthEvent): void
}

export type Disconnection = { disconnected: false } | { disconnected: true; connectionId: string }

/**
 * The object's identity marks who holds the slot, so each sign-in needs a new one.
 */
interface Flow {
  /** When it gives up waiting for the person. A brokered sign-in waits no longer than a custom one. */
  endsAt: number
  cancellation: AbortController
  /** Aborts when the page that began it is gone. Then it can still be finished in the browser, until another begins. */
  pageGone?: AbortSignal
}

/** The life of every token, from the sign-in to the disconnection. One sign-in runs at a time on the device. */
export class OAuthCoordinator {
  readonly #repository: ConnectionRepository
  readonly #vault: CredentialVault
  readonly #onEvent: OAuthCoordinatorOptions['onEvent']
  readonly #google: GoogleOAuth
  readonly #custom: CustomOAuth
  readonly #tokens: AccountTokens
  /**
   * Null means that a sign-in may start.
   */
  #flow: Flow | null = null

  constructor({
    repository,
    vault,
    brokerClient,
    openExternal,
    resolveHostname,
    onEvent,
  }: OAuthCoordinatorOptions) {
    this.#repository = repository
    this.#vault = vault
    this.#onEvent = onEvent
    this.#google = new GoogleOAuth(brokerClient)
    // Custom endpoints come from an app's declaration, so they are reached through the pinned
    // client and not the platform's fetch.
    this.#custom = new CustomOAuth({ fetch: pinnedClient(resolveHostname), openExternal })
    // Bound because it is handed over as a bare function, yet reads private fields of this
    // instance.
    this.#tokens = new AccountTokens({ repository, vault, renew: this.#renew.bind(this) })
  }

  connectGoogleDrive(request: GoogleSignIn, pageGone?: AbortSignal): Promise<ConnectionAccount> {
    return this.#runFlow(pageGone, async () => {
      this.#onEvent({ state: 'opening-browser', provider: 'google-drive' })
      const account = await this.#google.signIn(request)
      // Google sends a refresh token only with an account's first consent.
      account.token.refreshToken ??= await this.#storedRefreshToken(account)
      return account
    })
  }

  connectCustom({ service, auth, signal }: CustomSignIn, pageGone?: AbortSignal): Promise<ConnectionAccount> {
    return this.#runFlow(pageGone, async (cancelled) => {
      // Either the caller's own signal or a cancel of the flow ends the wait.
      const ended = signal ? AbortSignal.any([signal, cancelled]) : cancelled
      const account = await this.#custom.signIn({ service, auth, signal: ended })
      // Saved before the runner writes the account, because a later refresh finds the token
      // endpoint through this audience. The other order could leave an account that cannot renew.
      this.#repository.saveOAuthSetup(account.token.audience, auth)
      return account
    })
  }

  /** Ends a custom sign-in's wait. A brokered one runs on, but no longer keeps the next from starting. */
  cancel(): { cancelled: true } {
    // The slot is freed at once, without waiting for the aborted sign-in to unwind.
    this.#flow?.cancellation.abort()
    this.#flow = null
    return { cancelled: true }
  }

  accessToken(connectionId: string, requiredScopes?: string[]): Promise<AccessToken> {
    return this.#tokens.accessToken(connectionId, requiredScopes)
  }

  refresh(connectionId: string, staleToken?: string): Promise<BundleInput> {
    return this.#tokens.refresh(connectionId, staleToken)
  }

  async disconnect(connectionId: string): Promise<Disconnection> {
    const account = this.#repository.getInternal(connectionId)
    if (!account) return { disconnected: false }
    if (account.provider === 'google-drive') {
      try {
        // Has to precede the removal below, since the tokens to revoke are in the stored bundle.
        // Custom accounts are only removed locally.
        await this.#google.revoke(await this.#vault.open(account.encryptedBundle))
      } catch {
        // Neither a locked keyring nor a missing network may keep an account on the device.
      }
    }
    this.#repository.disconnect(connectionId)
    return { disconnected: true, connectionId }
  }

  async #runFlow(
    pageGone: AbortSignal | undefined,
    signIn: (cancelled: AbortSignal) => Promise<SignedInAccount>,
  ): Promise<ConnectionAccount> {
    // Must run before the next check, which would otherwise refuse a new sign-in on behalf of a
    // page that no longer exists.
    if (this.#flow?.pageGone?.aborted) this.cancel()
    if (this.#flow) throw flowActive(this.#flow)
    const endsAt = Date.now() + OAUTH_CALLBACK_TIMEOUT_MS
    const flow: Flow = { endsAt, cancellation: new AbortController(), pageGone }
    // No await lies between the check and this claim, so two calls cannot both get the slot.
    this.#flow = flow
    try {
      // The token is split off so that it reaches the repository only in sealed form. Provider,
      // audience and scopes are copied beside it and can be read without opening the vault.
      const { token, ...names } = await signIn(flow.cancellation.signal)
      const { provider, audience, scopes } = token
      // If sealing fails, nothing has been written and an existing account stays as it was.
      const encryptedBundle = await this.#vault.seal(token)
      const record = this.#repository.upsert({ ...names, provider, audience, scopes, encryptedBundle })
      const connection = connectionAccount(record)
      this.#onEvent({ state: 'connected', connection })
      return connection
    } finally {
      // After a cancel the slot may belong to the next flow already.
      if (this.#flow === flow) this.#flow = null
    }
  }

  /**
   * Called only when Google sent no refresh token. It must run before the upsert, which writes the
   * new bundle.
   */
  async #storedRefreshToken({ providerAccountId, token }: SignedInAccount): Promise<string | undefined> {
    // All three values identify an account; the same person under another audience is a different
    // one.
    const known = this.#repository.find({
      provider: token.provider,
      audience: token.audience,
      providerAccountId,
    })
    const stored = known && this.#repository.getInternal(known.connectionId)
    try {
      return stored ? (await this.#vault.open(stored.encryptedBundle)).refreshToken : undefined
    } catch (error) {
      // Signing in again is the very cure for an unreadable bundle.
      if (error instanceof VaultUnreadableError) return undefined
      // Other vault errors stop the sign-in. Going on would replace a bundle that may still hold a
      // good refresh token with one that has none.
      throw error
    }
  }

  #renew({ provider, audience }: ConnectionRecord, refreshToken: string, previous: BundleInput) {
    if (provider === 'google-drive') return this.#google.refresh(refreshToken, previous)
    if (provider !== 'custom-oauth') throw new Error('Connection provider cannot refresh')
    // Finds what connectCustom saved under the same audience.
    const setup = this.#repository.oauthSetup(audience)
    if (!setup) throw new Error('This sign-in setup is unavailable; connect the account again')
    return this.#custom.refresh(setup, previous)
  }
}

function flowActive({ endsAt }: Flow): CodedError {
  // Rounds up and never goes below one: 150 seconds left gives 3 minutes, 20 seconds gives "a
  // minute". A flow that has outlived its end also gives "a minute".
  const minutes = Math.max(1, Math.ceil((endsAt - Date.now()) / 60_000))
  const rest = minutes === 1 ? 'a minute' : `${minutes} minutes`
  return new CodedError('CONNECTION_FLOW_ACTIVE', 'Another connection flow is already active', {
    userMessage: `A sign-in is still waiting in your browser, for ${rest} at most. Finish it there, or try again after that.`,
  })
}
