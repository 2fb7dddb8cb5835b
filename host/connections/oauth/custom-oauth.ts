/*
 * Signs a person in to an app-declared OAuth service through the browser and later renews the
 * tokens. A sign-in starts a loopback callback server, settles on a client ID, opens the
 * authorization page, trades the returned code for tokens and then asks the service whose account
 * it is. Nothing is kept between calls but the two injected functions, so the caller must store
 * the returned bundle and hand it back to refresh.
 */
import { hash, randomBytes } from 'node:crypto'
import { type OAuthAuth, oauthAudience } from '../../core/app-config/connection-declarations.ts'
import { requireTrustedHttpsUrl } from '../../core/net/service-origin.ts'
import { registerSecretValue } from '../../core/redaction.ts'
import type { BundleInput } from '../accounts/credential-bundle.ts'
import { startOAuthCallbackServer } from './callback-server.ts'
import {
  type OAuthFetch,
  oauthEndpointRequest,
  oauthFormPost,
  type ProviderDescriptor,
} from './oauth-endpoint.ts'
import { firstId, firstText, type SignedInAccount } from './signed-in-account.ts'
import { normalizeTokenResponse } from './token-response.ts'

export interface CustomOAuthOptions {
  fetch: OAuthFetch
  openExternal(url: string): Promise<void>
}

export interface CustomSignIn {
  service: string
  auth: OAuthAuth
  /**
   * Governs the wait for the browser; the endpoint requests have their own deadline instead.
   */
  signal?: AbortSignal
}

/**
 * 32 bytes give 43 base64url characters, the shortest length that PKCE allows for a verifier.
 */
const randomText = () => randomBytes(32).toString('base64url')

/**
 * Undefined URLs are dropped, and only host names are kept: a URL on port 8443 adds its host
 * without the port. A malformed URL throws here, before any request.
 */
function describeProvider(audience: string, urls: (string | undefined)[]): ProviderDescriptor {
  return {
    id: 'custom-oauth',
    audience,
    trustedHosts: urls.flatMap((url) => (url ? new URL(url).hostname : [])),
  }
}

/** A service that an app has declared, spoken to as a public client: PKCE (RFC 7636) with a loopback redirect (RFC 8252). */
export class CustomOAuth {
  readonly #fetch: OAuthFetch
  readonly #openExternal: CustomOAuthOptions['openExternal']

  constructor({ fetch, openExternal }: CustomOAuthOptions) {
    this.#fetch = fetch
    this.#openExternal = openExternal
  }

  async signIn({ service, auth, signal }: CustomSignIn): Promise<SignedInAccount> {
    const { authorizationUrl, tokenUrl, registrationUrl, userinfoUrl } = auth
    const provider = describeProvider(oauthAudience(auth), [
      authorizationUrl,
      tokenUrl,
      registrationUrl,
      userinfoUrl,
    ])
    const token = await this.#authorize(auth, provider, signal)
    const account = await oauthEndpointRequest(
      this.#fetch,
      userinfoUrl,
      { headers: { authorization: `Bearer ${token.accessToken}` } },
      { provider, label: 'OAuth account lookup' },
    )
    // A service that returns neither sub nor id still needs an account key, so a SHA-256 of its
    // token stands in. The hash keeps the token itself out of the ID.
    return {
      providerAccountId:
        firstId(account.sub, account.id) ?? hash('sha256', token.refreshToken ?? token.accessToken),
      label: firstText(account.name, account.preferred_username, service),
      email: firstText(account.email),
      token,
    }
  }

  async refresh(setup: OAuthAuth, previous: BundleInput): Promise<BundleInput> {
    // The audience comes from the old bundle, so the renewed one stays under the same key. Only
    // the token endpoint is called, so only its host is listed.
    const provider = describeProvider(previous.audience, [setup.tokenUrl])
    const { refreshToken, clientId } = previous
    // A dynamically registered client ID lives in the bundle and wins over the setup's, since a
    // refresh token belongs to the client it was issued to.
    const fields = {
      grant_type: 'refresh_token',
      refresh_token: refreshToken,
      client_id: clientId ?? setup.clientId,
    }
    const answer = await oauthFormPost(this.#fetch, setup.tokenUrl, fields, {
      provider,
      label: 'OAuth token refresh',
    })
    // The normalizer sets no client ID, so it is put back here. Without it, the next refresh of a
    // registered client would lack its ID.
    return { ...normalizeTokenResponse(answer, provider, previous), clientId }
  }

  async #authorize(
    auth: OAuthAuth,
    provider: ProviderDescriptor,
    signal?: AbortSignal,
  ): Promise<BundleInput> {
    // The state travels in the page's URL and comes back to the callback server. The verifier
    // stays here until the code is exchanged.
    const state = randomText()
    const verifier = randomText()
    registerSecretValue(verifier)
    // Must come before registration and the page, which both need the redirect URI with its port.
    const { redirectUri, result, close } = await startOAuthCallbackServer({ state, signal })
    // Closes the server however the method ends, also when a later step throws.
    using _server = { [Symbol.dispose]: close }

    const clientId =
      auth.clientMode === 'dcr' ? await this.#register(auth, provider, redirectUri) : auth.clientId
    if (!clientId) throw new Error('Custom OAuth public client ID is missing')
    const page = requireTrustedHttpsUrl(
      auth.authorizationUrl,
      provider.trustedHosts,
      'OAuth authorization endpoint',
    )
    // The page sees only the SHA-256 of the verifier. The token endpoint later receives the
    // verifier itself and can match the two, so an intercepted code is useless alone.
    page.search = new URLSearchParams({
      client_id: clientId,
      redirect_uri: redirectUri,
      response_type: 'code',
      scope: auth.scopes.join(' '),
      state,
      code_challenge: hash('sha256', verifier, 'base64url'),
      code_challenge_method: 'S256',
    }).toString()
    // An abort may arrive during registration, and then no page should open.
    if (!signal?.aborted) await this.#openExternal(page.href)
    const { code } = await result

    const fields = {
      grant_type: 'authorization_code',
      code,
      redirect_uri: redirectUri,
      client_id: clientId,
      code_verifier: verifier,
    }
    const answer = await oauthFormPost(this.#fetch, auth.tokenUrl, fields, {
      provider,
      label: 'OAuth token exchange',
    })
    const token = normalizeTokenResponse(answer, provider)
    // A server need not name the scopes when it grants all that were asked for.
    return { ...token, clientId, scopes: token.scopes.length > 0 ? token.scopes : auth.scopes }
  }

  /** Every sign-in registers anew (RFC 7591), since its redirect has a new port. */
  async #register({ registrationUrl = '' }: OAuthAuth, provider: ProviderDescriptor, redirectUri: string) {
    const client = await oauthEndpointRequest(
      this.#fetch,
      registrationUrl,
      {
        method: 'POST',
        headers: { 'content-type': 'application/json', accept: 'application/json' },
        body: JSON.stringify({
          client_name: 'Quorlin',
          redirect_uris: [redirectUri],
          grant_types: ['authorization_code', 'refresh_token'],
          response_types: ['code'],
          token_endpoint_auth_method: 'none',
        }),
      },
      { provider, label: 'OAuth dynamic client registration' },
    )
    const clientId = firstId(client.client_id)
    // An answer that names no method counts as "none", the one requested. One that says
    // "client_secret_basic" is refused, because the token requests here send no secret.
    if (!clientId || (client.token_endpoint_auth_method ?? 'none') !== 'none') {
      throw new Error('Provider did not register a public OAuth client')
    }
    return clientId
  }
}
