/*
 * Obtains OAuth tokens through a broker, by a new sign-in or by a refresh. Both make a fresh key
 * pair, send the public half in a signed request and open the encrypted answer with the private
 * half. A sign-in also opens the authorization page, polls until the result is there or a deadline
 * passes, and acknowledges what it received. Certified requests first make sure of an installation
 * certificate, kept by the identity that they all share.
 */
import { generateKeyPairSync, randomInt } from 'node:crypto'
import { setTimeout as delay } from 'node:timers/promises'
import { z } from 'zod'
import { CodedError, hasErrorCode } from '../../core/coded-error.ts'
import { parseServiceOrigin } from '../../core/net/service-origin.ts'
import {
  type BrokerOAuthSession,
  type BrokerTokenBundle,
  brokerOAuthSession,
  brokerPollResult,
  brokerRefreshResult,
} from './broker-protocol.ts'
import type { BrokerInstallationIdentity, InstallationCertificate } from './installation-identity.ts'
import { type BrokerCall, type BrokerSender, brokerCancelled, signedPost } from './signed-post.ts'
import { type ExpectedEnvelope, openBrokerTokenEnvelope } from './token-envelope.ts'

const SIGN_IN_LIMIT_MS = 300_000
const MAX_WAIT_MS = 25_000
const MIN_POLL_GAP_MS = 1500
const DEFAULT_POLL_GAP_MS = 2000
const POLL_JITTER_MS = 750

export interface BrokerClientOptions {
  baseUrl: string
  identity: BrokerInstallationIdentity
  openExternal(url: string): Promise<void>
  now?: () => number
  sleep?: (ms: number, signal?: AbortSignal) => Promise<void>
}

interface Abortable {
  signal?: AbortSignal
}

/**
 * An aborted wait rejects with the broker's cancellation error instead of Node's own AbortError.
 */
const sleepInRealTime = (ms: number, signal?: AbortSignal): Promise<void> =>
  delay(ms, undefined, { signal }).catch(() => Promise.reject(brokerCancelled()))

/**
 * Both names stand for one broker provider, and the envelope is later opened against the mapped
 * name. Other names throw before a key is made or a request sent.
 */
function brokerProvider(name: string): string {
  if (name === 'google' || name === 'google-drive') return 'google'
  throw new CodedError('UNSUPPORTED_PROVIDER', 'Unsupported broker provider')
}

const sessionPath = ({ sessionId }: BrokerOAuthSession) =>
  `/v1/oauth/sessions/${encodeURIComponent(sessionId)}`

/** Gets tokens from the OAuth broker. Each result is encrypted to a key that is made for that one request. */
export class OAuthBrokerClient {
  readonly #sender: BrokerSender
  readonly #openExternal: BrokerClientOptions['openExternal']
  readonly #sleep: typeof sleepInRealTime

  constructor({
    baseUrl,
    identity,
    openExternal,
    now = Date.now,
    sleep = sleepInRealTime,
  }: BrokerClientOptions) {
    const { origin } = parseServiceOrigin(baseUrl, { loopback: true, label: 'OAuth broker URL' })
    this.#sender = { origin, identity, now }
    this.#openExternal = openExternal
    this.#sleep = sleep
  }

  /**
   * Returns the stored certificate unless the identity asks for renewal or the caller forces one.
   * Enrolment itself is posted with a null certificate, so it can't depend on having one.
   */
  async enroll({ force = false } = {}): Promise<InstallationCertificate> {
    const { identity } = this.#sender
    if (force || (await identity.shouldRenew())) {
      const body = { publicKeyJwk: await identity.publicJwk() }
      const { data } = await signedPost(this.#sender, null, {
        path: '/v1/installations',
        body,
        answer: z.unknown(),
      })
      return identity.saveEnrollment(data)
    }
    const current = await identity.certificate()
    if (!current)
      throw new CodedError('CERTIFICATE_MISSING', 'OAuth broker installation certificate is unavailable')
    return current
  }

  async connect(name: string, { signal }: Abortable = {}): Promise<BrokerTokenBundle> {
    const provider = brokerProvider(name)
    const { recipientJwk, open } = this.#newRecipient()
    const { data: session, requestId } = await this.#certifiedCall({
      path: '/v1/oauth/sessions',
      body: { provider, recipientJwk },
      answer: brokerOAuthSession,
      signal,
    })
    // The page's address comes from the session, so the session has to be created first.
    await this.#openExternal(session.authorizationUrl)
    const encryptedResult = await this.#awaitResult(session, signal)
    // The expected request id is that of the call that created the session, not of a later poll.
    const bundle = await open(encryptedResult, { provider, requestId, sessionId: session.sessionId })
    // Sent only after the envelope was opened, so an unreadable result is never acknowledged. If
    // this call fails, `connect` fails too.
    await this.#certifiedCall({ path: `${sessionPath(session)}/ack`, body: {}, answer: z.unknown(), signal })
    return bundle
  }

  async refresh(name: string, refreshToken: string, { signal }: Abortable = {}): Promise<BrokerTokenBundle> {
    const provider = brokerProvider(name)
    const { recipientJwk, open } = this.#newRecipient()
    const { data, requestId } = await this.#certifiedCall({
      path: `/v1/oauth/${provider}/refresh`,
      body: { refreshToken, recipientJwk },
      answer: brokerRefreshResult,
      signal,
    })
    return open(data.encryptedResult, { provider, requestId })
  }

  /**
   * The private key lives only in the closure of `open`, so an answer can be opened only through
   * the object whose public key was sent.
   */
  #newRecipient() {
    const { identity, now } = this.#sender
    const { publicKey, privateKey } = generateKeyPairSync('x25519')
    return {
      recipientJwk: publicKey.export({ format: 'jwk' }),
      async open(encryptedResult: string, expected: Omit<ExpectedEnvelope, 'installationId' | 'now'>) {
        // Read at opening and not with the key, since the request in between may have enrolled the
        // installation.
        const installationId = await identity.installationId()
        return openBrokerTokenEnvelope(encryptedResult, privateKey, {
          ...expected,
          installationId,
          now: now(),
        })
      },
    }
  }

  async #awaitResult(session: BrokerOAuthSession, signal?: AbortSignal): Promise<string> {
    const { now } = this.#sender
    // Whichever comes first: a session that expires in ten minutes is still given up after five.
    const deadline = Math.min(Date.parse(session.expiresAt), now() + SIGN_IN_LIMIT_MS)
    // A missing or zero wait becomes 2000 ms, and a wait of 500 is raised to 1500.
    let gap = Math.max(MIN_POLL_GAP_MS, session.waitAfterMs || DEFAULT_POLL_GAP_MS)
    while (now() < deadline) {
      const { data: poll } = await this.#certifiedCall({
        path: `${sessionPath(session)}/wait`,
        body: { maxWaitMs: MAX_WAIT_MS },
        answer: brokerPollResult,
        signal,
      })
      if (poll.status === 'complete') return poll.encryptedResult
      if (poll.status === 'failed') {
        throw new CodedError(poll.errorCode, 'Brokered OAuth authorization failed', {
          userMessage: 'Sign-in did not complete. Try connecting the account again.',
        })
      }
      // A new hint replaces the gap and stays in force for later polls that bring none; even a
      // hint of 0 gives 1500.
      gap = Math.max(MIN_POLL_GAP_MS, poll.retryAfterMs ?? gap)
      // The jitter adds 0 to 749 ms, so a gap of 1500 waits up to 2249, but never past the
      // deadline. A slow poll can already have passed it, hence the lower bound of 0.
      await this.#sleep(Math.max(0, Math.min(gap + randomInt(POLL_JITTER_MS), deadline - now())), signal)
    }
    throw new CodedError('OAUTH_TIMEOUT', 'Brokered OAuth timed out', {
      userMessage: 'Sign-in took too long. Try connecting the account again.',
    })
  }

  /** A certificate that the broker refuses is replaced, and the request repeated, once. */
  async #certifiedCall<S extends z.ZodType>(call: BrokerCall<S>) {
    // Runs before every certified call, so a certificate that falls due while a sign-in is polling
    // is renewed on the way.
    const { certificate } = await this.enroll()
    try {
      return await signedPost(this.#sender, certificate, call)
    } catch (error) {
      if (!hasErrorCode(error, 'CERTIFICATE_INVALID', 'CERTIFICATE_KEY_MISMATCH')) throw error
      await this.#sender.identity.clearCertificate()
      const renewed = await this.enroll({ force: true })
      // Its failure is not caught here, so a second refusal reaches the caller instead of starting
      // a loop.
      return signedPost(this.#sender, renewed.certificate, call)
    }
  }
}
