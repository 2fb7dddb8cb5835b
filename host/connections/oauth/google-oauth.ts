/*
 * Signs in to Google, identifies the account, and renews or revokes its tokens. Sign-in and
 * renewal go through the broker, while the account lookup and the revocation call the provider's
 * endpoints directly with the platform's fetch. Token answers are normalized into the same bundle
 * shape that custom services use.
 */
import { plainObject } from '../../core/loose-values.ts'
import type { BundleInput } from '../accounts/credential-bundle.ts'
import type { OAuthBrokerClient } from '../broker/broker-client.ts'
import { builtinProvider } from '../providers/provider-catalog.ts'
import { includesAll } from '../text-sets.ts'
import { oauthEndpointRequest, oauthFormPost } from './oauth-endpoint.ts'
import { firstId, firstText, type SignedInAccount } from './signed-in-account.ts'
import { normalizeTokenResponse } from './token-response.ts'

const provider = builtinProvider('google-drive')

export interface GoogleSignIn {
  scopes: string[]
  signal?: AbortSignal
}

/** Google issues tokens only to a client with a secret. The broker holds that secret, so tokens come through it. */
export class GoogleOAuth {
  readonly #broker: OAuthBrokerClient

  constructor(broker: OAuthBrokerClient) {
    this.#broker = broker
  }

  async signIn({ scopes, signal }: GoogleSignIn): Promise<SignedInAccount> {
    const token = normalizeTokenResponse(await this.#broker.connect('google', { signal }), provider)
    // Checked before the lookup, so a token that lacks a scope never gets stored. A person can
    // decline single scopes on the consent page.
    if (!includesAll(token.scopes, scopes)) throw new Error('Google broker token omitted a requested scope')
    const account = await oauthEndpointRequest(
      fetch,
      provider.userinfoUrl,
      { headers: { authorization: `Bearer ${token.accessToken}` } },
      { provider, label: 'Google account lookup' },
    )
    const user = plainObject(account.user)
    const providerAccountId = firstId(user.permissionId, account.sub)
    // There is no fallback as for custom services: the stored refresh token is looked up by this
    // ID, so it must be the same at each sign-in.
    if (!providerAccountId) throw new Error('Google account lookup omitted its stable account ID')
    const email = firstText(user.emailAddress, account.email)
    return { providerAccountId, label: firstText(user.displayName, account.name, email), email, token }
  }

  async refresh(refreshToken: string, previous: BundleInput): Promise<BundleInput> {
    // Google usually omits the refresh token from a refresh answer; passing the previous bundle
    // keeps it.
    return normalizeTokenResponse(await this.#broker.refresh('google', refreshToken), provider, previous)
  }

  async revoke({ refreshToken, accessToken }: BundleInput): Promise<void> {
    // Revoking the refresh token also ends the access tokens made from it, so it is preferred.
    const fields = { token: refreshToken ?? accessToken }
    await oauthFormPost(fetch, provider.revokeUrl, fields, { provider, label: 'OAuth revocation' })
  }
}
