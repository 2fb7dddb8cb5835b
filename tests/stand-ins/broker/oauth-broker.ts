/*
 * Stands in for the OAuth broker, so that tests can run sign-in and token refresh locally. An
 * installation enrols with its public key and gets a certificate, which its later requests must
 * carry; it then opens a session, polls it with `wait` while a test calls `decide`, and closes it
 * with `ack`. Tokens go out only inside an envelope encrypted to the key that the client sent.
 * Sessions and nonces are kept in memory, in the object itself.
 */
import { createPublicKey, generateKeyPairSync, hash, randomUUID, verify } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { text } from 'node:stream/consumers'
import { CompactEncrypt, calculateJwkThumbprint, type JWK, jwtVerify, SignJWT } from 'jose'
import { OAUTH_BROKER_ORIGIN } from '../../../host/core/maker-addresses.ts'
import type { ClosedWorld } from '../../support/closed-world.ts'
import { type Consent, DRIVE_SCOPE, type GoogleTokens } from '../google-drive/google-tokens.ts'

const AUDIENCE = 'quorlin-oauth-broker-v1'
const DAY_SECONDS = 86_400

/** Whom a result is encrypted to, and which request it answers. */
interface Recipient {
  installationId: string
  requestId: string
  recipientJwk: JWK
  sessionId?: string
}

interface Session extends Recipient {
  decision: Consent | 'refused' | null
}

const refusal = (status: number, code: string) => Object.assign(new Error(code), { status, code })
const keyOf = (jwk: JWK) => createPublicKey({ key: jwk, format: 'jwk' })

/** The OAuth broker at its built-in address. It checks signature, time, nonce and certificate of every request. */
export class OAuthBroker implements Disposable {
  /** The last step of every request's path, such as "installations" or "wait". */
  readonly requests: string[] = []
  signingKey = generateKeyPairSync('ed25519')
  /**
   * The time check, the certificates and the expiry dates all read this clock, so replacing it
   * moves them together.
   */
  now = Date.now
  /** So many requests are refused their certificate, whatever it says. */
  certificatesToRefuse = 0
  /** Written over every envelope and its header. */
  forgery: { envelope?: object; header?: object } = {}
  readonly #google: GoogleTokens
  readonly #sessions = new Map<string, Session>()
  readonly #nonces = new Set<string>()
  readonly #site: Disposable

  constructor(world: ClosedWorld, google: GoogleTokens) {
    this.#google = google
    const { hostname } = new URL(OAUTH_BROKER_ORIGIN)
    this.#site = world.serve(hostname, (request, response) => void this.#serve(request, response))
  }

  /** Plays the person at Google's consent page. */
  decide(authorizationUrl: string, user: string | null, scopes = [DRIVE_SCOPE]): void {
    // The session id travels as `state` in the authorization URL that `#openSession` made.
    const session = this.#sessions.get(new URL(authorizationUrl).searchParams.get('state') ?? '')!
    session.decision = user === null ? 'refused' : { user, scopes }
  }

  [Symbol.dispose](): void {
    this.#site[Symbol.dispose]()
  }

  get #seconds(): number {
    return Math.floor(this.now() / 1000)
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Else a client would keep this connection for the next stand-in of the same name.
    response.setHeader('connection', 'close')
    try {
      response.end(JSON.stringify(await this.#answer(request, await text(request))))
    } catch (error) {
      // Errors made by `refusal` bring their own status. Others, such as a body that isn't JSON,
      // become a 500 and are marked as retryable.
      const { status = 500, code, message } = error as ReturnType<typeof refusal>
      response.writeHead(status).end(JSON.stringify({ error: { code, message, retryable: status >= 500 } }))
    }
  }

  async #answer(request: IncomingMessage, bodyText: string): Promise<object> {
    const path = request.url ?? ''
    // Noted before any check, so refused requests are listed too.
    this.requests.push(path.split('/').at(-1)!)
    const body = JSON.parse(bodyText)
    // Enrolment has no certificate yet, so the body's own key checks the signature, which proves
    // that the sender holds the private half. Afterwards the key comes out of the certificate, and
    // the id is computed from it, not taken from the client.
    const key = path === '/v1/installations' ? body.publicKeyJwk : await this.#certifiedKey(request)
    this.#checkSignature(request, bodyText, key)
    const installationId = await calculateJwkThumbprint(key)
    const requestId = String(request.headers['x-quorlin-request-id'])
    const recipient = { installationId, requestId, recipientJwk: body.recipientJwk }

    if (path === '/v1/installations') return this.#enroll(installationId, key)
    if (path === '/v1/oauth/sessions' && body.provider === 'google') return this.#openSession(recipient)
    if (path === '/v1/oauth/google/refresh') {
      const consent = this.#google.refresh.get(body.refreshToken)
      if (!consent) throw refusal(401, 'PROVIDER_REAUTH_REQUIRED')
      return { encryptedResult: await this.#result(recipient, consent) }
    }
    const [, sessionId = '', step] = /^\/v1\/oauth\/sessions\/([^/]+)\/(wait|ack)$/.exec(path) ?? []
    const session = this.#sessions.get(sessionId)
    // Another installation's session gets the same answer as an unknown one.
    if (session?.installationId !== installationId) throw refusal(404, 'SESSION_NOT_FOUND')
    // Waiting leaves a finished session in place, so the result can be fetched again until it is
    // acknowledged; a later `wait` gets a 404.
    if (step === 'ack') return { acknowledged: this.#sessions.delete(sessionId) }
    if (session.decision === null) return { status: 'pending', retryAfterMs: 500 }
    if (session.decision === 'refused') return { status: 'failed', errorCode: 'ACCESS_DENIED' }
    // `session` holds the request id and key of the request that opened it, so the result answers
    // that one and not this poll.
    return { status: 'complete', encryptedResult: await this.#result(session, session.decision) }
  }

  async #certifiedKey({ headers }: IncomingMessage): Promise<JWK> {
    const certificate = String(headers['x-quorlin-installation-certificate'])
    const expected = { audience: AUDIENCE, currentDate: new Date(this.now()) }
    const verified = await jwtVerify<{ cnf: { jwk: JWK } }>(
      certificate,
      this.signingKey.publicKey,
      expected,
    ).catch(() => null)
    // The count goes down only for certificates that pass: with 2 set, the next two valid ones are
    // refused and the third is accepted.
    if (!verified || this.certificatesToRefuse-- > 0) throw refusal(401, 'CERTIFICATE_INVALID')
    return verified.payload.cnf.jwk
  }

  #checkSignature({ method, url, headers }: IncomingMessage, body: string, key: JWK): void {
    const header = (name: string) => String(headers[`x-quorlin-${name}`] ?? '')
    const certificate = header('installation-certificate')
    // The order and the line breaks are part of what is signed, so a client has to build the same
    // text. The body counts by its hash, and without a certificate the last line is empty.
    const lines = [
      ...['quorlin-broker-request-1', method, url, hash('sha256', body)],
      ...['timestamp', 'nonce', 'request-id'].map(header),
      certificate && hash('sha256', certificate),
    ]
    const signature = Buffer.from(header('signature'), 'base64url')
    if (header('protocol') !== '1') throw refusal(400, 'PROTOCOL_UNSUPPORTED')
    if (!verify(null, Buffer.from(lines.join('\n')), keyOf(key), signature))
      throw refusal(401, 'SIGNATURE_INVALID')
    // Both sides are in seconds, and the limit is inclusive: 120 off passes, 121 doesn't.
    if (Math.abs(Number(header('timestamp')) - this.#seconds) > 120) throw refusal(401, 'TIMESTAMP_INVALID')
    if (this.#nonces.has(header('nonce'))) throw refusal(401, 'NONCE_REUSED')
    // A nonce is spent only after the signature and time have passed, so a request refused for
    // those doesn't use it up.
    this.#nonces.add(header('nonce'))
  }

  async #enroll(installationId: string, jwk: JWK) {
    const exp = this.#seconds + 30 * DAY_SECONDS
    // `cnf` binds the certificate to the key; `#certifiedKey` reads it back from there.
    const claims = { iss: OAUTH_BROKER_ORIGIN, aud: AUDIENCE, sub: installationId, cnf: { jwk }, exp }
    const { publicKey, privateKey } = this.signingKey
    return {
      installationId,
      installationCertificate: await new SignJWT(claims)
        .setProtectedHeader({ alg: 'EdDSA' })
        .sign(privateKey),
      brokerSigningPublicKeyJwk: publicKey.export({ format: 'jwk' }),
      expiresAt: new Date(exp * 1000).toISOString(),
    }
  }

  #openSession(recipient: Recipient) {
    const sessionId = randomUUID()
    this.#sessions.set(sessionId, { ...recipient, sessionId, decision: null })
    return {
      sessionId,
      authorizationUrl: `https://accounts.google.com/o/oauth2/v2/auth?state=${sessionId}`,
      expiresAt: new Date(this.now() + 600_000).toISOString(),
    }
  }

  #result(
    { installationId, requestId, sessionId, recipientJwk }: Recipient,
    consent: Consent,
  ): Promise<string> {
    const granted = { provider: 'google', scopes: consent.scopes }
    // `iat` and `exp` are in seconds and `expiresAt` in milliseconds: an envelope lasts 300
    // seconds, its token bundle says one hour. The forgery has to be spread last to win. For a
    // refresh `sessionId` is undefined, and JSON leaves it out.
    const envelope = {
      ...{ v: 1, aud: AUDIENCE, installationId, requestId, sessionId, ...granted },
      ...{ iat: this.#seconds, exp: this.#seconds + 300 },
      tokenBundle: { ...granted, ...this.#google.issue(consent), expiresAt: this.now() + 3_600_000 },
      ...this.forgery.envelope,
    }
    return new CompactEncrypt(Buffer.from(JSON.stringify(envelope)))
      .setProtectedHeader({
        alg: 'ECDH-ES',
        enc: 'A256GCM',
        typ: 'quorlin-broker-result-v1',
        ...this.forgery.header,
      })
      .encrypt(keyOf(recipientJwk))
  }
}
