/*
 * Runs an OpenID Connect provider under a public name of the closed world and plays the person who
 * signs in to it. Requests go to an override, to `/api/whoami` or to the provider, in that order
 * of preference. Successful grants fill `grants` and `tokens`, and `revokeTokens` works from the
 * latter, so it reaches only tokens issued before the call. `visit` is the client side: it walks
 * the provider's redirects and forms with real requests.
 */
import { generateKeyPairSync } from 'node:crypto'
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http'
import Provider from 'oidc-provider'
import type { ClosedWorld } from '../../support/closed-world.ts'

/** A real OAuth server (registration, PKCE, rotating refresh tokens), and one API behind it: `/api/whoami`. */
export class SignInServer implements Disposable {
  readonly url: string
  /** The `grant_type` of every token request that succeeded. */
  readonly grants: string[] = []
  /** Every token that it has issued. */
  readonly tokens: string[] = []
  /** Answers that replace the server's own, by path. */
  readonly overrides = new Map<string, RequestListener>()
  /**
   * Read anew for each access token, so a change affects the tokens issued after it.
   */
  accessTokenSeconds = 3600
  readonly #provider: Provider
  readonly #site: Disposable

  constructor(world: ClosedWorld, name: string) {
    this.url = `https://${name}`
    const key = generateKeyPairSync('rsa', { modulusLength: 2048 }).privateKey.export({ format: 'jwk' })
    this.#provider = new Provider(this.url, {
      jwks: { keys: [key] },
      cookies: { keys: [crypto.randomUUID()] },
      features: { registration: { enabled: true } },
      claims: { email: ['email'] },
      // Any login is an account: `rose` signs in as the subject `rose`, with an email address made
      // from it.
      findAccount: (_context, sub) => ({
        accountId: sub,
        claims: () => ({ sub, email: `${sub}@example.org` }),
      }),
      // Without this the library wants the `offline_access` scope, which `declaration` does not
      // ask for.
      issueRefreshToken: () => true,
      ttl: {
        AccessToken: () => this.accessTokenSeconds,
        Grant: 3600,
        IdToken: 3600,
        Interaction: 3600,
        RefreshToken: 3600,
        Session: 3600,
      },
    })
    this.#provider.on('grant.success', ({ oidc, body }) => {
      const { access_token, refresh_token } = body as { access_token: string; refresh_token: string }
      this.grants.push(String(oidc.params?.grant_type))
      this.tokens.push(access_token, refresh_token)
    })
    const serveProvider = this.#provider.callback()
    this.#site = world.serve(name, (request, response) => {
      const api = request.url === '/api/whoami' ? this.#whoami.bind(this) : undefined
      // The key must equal the whole request target, query string included. An override stays in
      // force until it is removed from the map.
      const listener = this.overrides.get(request.url ?? '') ?? api ?? serveProvider
      listener(request, response)
    })
  }

  /** The slot of a `quorlin.json` that signs in here. */
  get declaration() {
    const { url } = this
    const endpoints = {
      authorizationUrl: `${url}/auth`,
      tokenUrl: `${url}/token`,
      userinfoUrl: `${url}/me`,
      registrationUrl: `${url}/reg`,
    }
    const auth = { type: 'oauth', ...endpoints, scopes: ['openid', 'email'] }
    return { service: 'Garden Club', reason: 'Shows who you are', origins: [url], auth }
  }

  async revokeTokens(kind: 'AccessToken' | 'RefreshToken'): Promise<void> {
    // The list mixes both kinds. Each adapter looks under its own kind, so tokens of the other one
    // match nothing.
    for (const token of this.tokens) await this.#provider[kind].adapter.destroy(token)
  }

  /** Plays a person at the server's pages, without a browser. Returns the callback address that they are sent to. */
  async visit(address: string, person: { login: string } | 'refuses'): Promise<string> {
    const cookies = new Map<string, string>()
    async function load(url: string, form?: Record<string, string>): Promise<Response> {
      const headers = { cookie: [...cookies.values()].join('; ') }
      const post = form && { method: 'POST', body: new URLSearchParams(form) }
      // Redirects are followed by hand: `fetch` would lose the cookies set along the way and
      // request the callback address itself.
      const response = await fetch(url, { headers, redirect: 'manual', ...post })
      for (const cookie of response.headers.getSetCookie())
        cookies.set(cookie.split('=')[0]!, cookie.split(';')[0]!)
      return response
    }
    let url = address
    // The callback address has to lie outside this server, since leaving it is what ends the loop.
    while (url.startsWith(this.url)) {
      let response = await load(url)
      if (!response.headers.has('location')) {
        const page = await response.text()
        const prompt = /name="prompt" value="(\w+)"/.exec(page)?.[1]
        if (!prompt) throw new Error(`The server has refused the sign-in: ${page}`)
        response =
          person === 'refuses'
            ? await load(`${url}/abort`)
            : await load(url, { prompt, password: 'any', ...person })
      }
      url = new URL(response.headers.get('location')!, url).href
    }
    return url
  }

  [Symbol.dispose](): void {
    this.#site[Symbol.dispose]()
  }

  async #whoami(
    { headers: { authorization = '' } }: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    // An unknown or expired token finds nothing and gives a 401, whose body then has no `account`,
    // as JSON leaves out undefined members.
    const token = await this.#provider.AccessToken.find(authorization.replace(/^Bearer /, ''))
    response.writeHead(token ? 200 : 401).end(JSON.stringify({ account: token?.accountId, authorization }))
  }
}
