/*
 * Obtains, keeps and renews the credential that authenticated requests to Connect carry. The first
 * call() leads through enroll() to #resume(), which checks the service's key with status(), then
 * takes up the saved token or registers one. Later calls use the credential held in memory until
 * the service answers 401 UNAUTHORIZED, whereupon the same token is registered again and the
 * request repeated. First enrolment and renewal both run through #enrollment, and the key check
 * comes before any token is sent.
 */
import { hash, randomBytes } from 'node:crypto'
import { z } from 'zod'
import { signRecord } from '../../../runtime/app-sync/protocol/signed-record.mts'
import { CONNECT_ENROLLMENT_VERSION } from '../../../runtime/app-sync/protocol/wire.mts'
import { SingleFlight } from '../../core/async/single-flight.ts'
import { CodedError, userError } from '../../core/coded-error.ts'
import { registerSecretValue } from '../../core/redaction.ts'
import { type DeviceIdentity, deviceIdFromPublicKey } from '../device-identity.ts'
import { ConnectHttpError, isRefusedForGood, WRONG_CLOCK } from './connect-errors.ts'
import { ConnectHttp, type ConnectHttpOptions, type ConnectRequest } from './connect-http.ts'
import { parseConnectResponse } from './connect-records.ts'
import { parseConnectOrigin } from './connect-settings.ts'
import type { ConnectCredential, ConnectCredentialStore } from './credential-store.ts'

export interface ConnectClientOptions extends ConnectHttpOptions {
  baseUrl: string
  pinnedSigningKeyFingerprint?: string
  identity: DeviceIdentity
  credentials: ConnectCredentialStore
}

export interface ConnectIdentity {
  signingPublicKeyPem: string
  signingKeyFingerprint: string
}

const statusAnswer = z.looseObject({ signingPublicKeyPem: z.string() })

/** A service is known as a device is: by the digest of its signing key. */
export const signingKeyFingerprint: (publicKeyPem: string) => string = deviceIdFromPublicKey

/** This device's standing with Connect. The token goes only to a service that has shown the expected key. */
export class ConnectEnrollment {
  readonly origin: string
  readonly #options: ConnectClientOptions
  readonly #http: ConnectHttp
  readonly #enrollment = new SingleFlight<ConnectCredential>()
  #service: ConnectIdentity | null = null
  #credential: ConnectCredential | null = null

  constructor(options: ConnectClientOptions) {
    if (!options.identity || !options.credentials)
      throw new Error('Connect client dependencies are incomplete')
    this.origin = parseConnectOrigin(options.baseUrl)
    this.#options = options
    this.#http = new ConnectHttp(this.origin, options)
  }

  /**
   * Measured from the Date header of the latest answer. Before the first answer the difference is
   * zero, so this is false and time() equals the device's own clock.
   */
  get clockIsWrong(): boolean {
    return this.#http.clockIsWrong
  }

  time(): number {
    return this.#http.time()
  }

  async status(): Promise<ConnectIdentity> {
    const { pinnedSigningKeyFingerprint, credentials } = this.#options
    const answer = await this.#http.request({ method: 'GET', path: '/v1/status', label: 'Connect status' })
    const status = parseConnectResponse(statusAnswer, answer, 'Connect status')
    const fingerprint = signingKeyFingerprint(status.signingPublicKeyPem)
    // A pinned fingerprint outranks the saved one. The saved one counts even if it was saved for
    // another baseUrl, so moving to a service with a different key fails here unless that key is
    // pinned. With neither, the key shown is accepted, and #register() saves its fingerprint.
    const expected = pinnedSigningKeyFingerprint || (await credentials.load())?.signingKeyFingerprint
    if (expected && expected !== fingerprint) {
      this.#service = null
      this.#credential = null
      throw new CodedError(
        'CONNECT_IDENTITY_MISMATCH',
        'Connect signing key fingerprint does not match the pinned service identity',
        {
          userMessage:
            'Quorlin Connect has another key than the one this device trusts. Go back to the earlier service, pin the new key, or delete connect.secret.json from Quorlin’s data folder.',
        },
      )
    }
    // The computed fingerprint comes last because the loose schema keeps extra fields: one of the
    // same name in the answer would otherwise replace it.
    this.#service = { ...status, signingKeyFingerprint: fingerprint }
    return this.#service
  }

  async enroll(): Promise<ConnectCredential> {
    return this.#credential ?? this.#enrollment.run(() => this.#resume())
  }

  /** An authenticated request. When the service has forgotten the token, it is enrolled again, once. */
  async call(request: ConnectRequest): Promise<unknown> {
    const used = await this.enroll()
    try {
      return await this.#send(request, used)
    } catch (error) {
      if (!(error instanceof ConnectHttpError && error.status === 401 && error.code === 'UNAUTHORIZED'))
        throw error
      // Several requests can fail with the same credential. The first clears it and starts the
      // renewal with no await in between, so the others find it changed and go on to enroll().
      // Comparing tokens wouldn't show this, as renewal keeps the token.
      if (this.#credential === used) {
        this.#credential = null
        // #resume() won't do here: it would find the saved credential in order and return it
        // without telling the service. Calling status() afresh checks the key again before the
        // token is sent.
        await this.#enrollment.run(async () => this.#register(await this.status(), used.authToken))
      }
      // This second attempt is outside the try, so another 401 reaches the caller instead of
      // starting a loop.
      return this.#send(request, await this.enroll())
    }
  }

  dispose(): void {
    this.#http.dispose()
  }

  /**
   * The headers set here replace any that the request brought along.
   */
  #send(request: ConnectRequest, { authToken, deviceId }: ConnectCredential): Promise<unknown> {
    return this.#http.request({
      ...request,
      headers: { authorization: `Bearer ${authToken}`, 'x-quorlin-device': deviceId },
    })
  }

  async #resume(): Promise<ConnectCredential> {
    const { credentials, identity } = this.#options
    const service = this.#service ?? (await this.status())
    const saved = await credentials.load()
    const isOurs = saved?.baseUrl === this.origin && saved.deviceId === identity.deviceId
    // A missing record, another origin, another device or a null token all lead to a new token: 32
    // random bytes, 43 characters in base64url.
    if (!isOurs || saved.authToken === null)
      return this.#register(service, randomBytes(32).toString('base64url'))
    const { authToken } = saved
    // This happens when a newly pinned key differs from the saved one: status() accepts the
    // service, which is then enrolled with the existing token.
    if (saved.signingKeyFingerprint !== service.signingKeyFingerprint)
      return this.#register(service, authToken)
    // Nothing is sent on this path, so a token that the service no longer knows only comes to
    // light as a 401 in call().
    this.#credential = { ...saved, authToken }
    return this.#credential
  }

  async #register({ signingKeyFingerprint }: ConnectIdentity, authToken: string): Promise<ConnectCredential> {
    const { credentials, identity, now = Date.now } = this.#options
    // A token that can't be saved would be enrolled anew at every attempt.
    await credentials.assertAvailable()
    // Registered before the request, so that redaction already knows the token if enrolment fails
    // and the error is reported.
    registerSecretValue(authToken)
    const { deviceId, publicKeyPem, keyAgreementPublicKeyPem } = identity
    const device = { version: CONNECT_ENROLLMENT_VERSION, deviceId, publicKeyPem, keyAgreementPublicKeyPem }
    const challenge = { timestamp: now(), nonce: randomBytes(24).toString('base64url') }
    // The signature covers the token's hash, while the body carries the token itself. Apart from
    // that hash, each signed field is also in the body, where the service needs it to check the
    // signature; a field added to one belongs in the other.
    const { signature } = signRecord(identity, {
      ...device,
      ...challenge,
      authTokenHash: hash('sha256', authToken),
    })
    const request: ConnectRequest = {
      method: 'POST',
      path: '/v1/devices/enroll',
      label: 'Connect enrollment',
      body: { ...device, authToken, proof: { ...challenge, signature } },
    }
    // The refusal's own Date header has updated clockIsWrong by now. With a wrong clock, a 400
    // becomes CLOCK_WRONG with the refusal as its cause, while a 503 counts as unreachable and
    // passes unchanged.
    await this.#http.request(request).catch((cause) => {
      throw isRefusedForGood(cause) && this.clockIsWrong
        ? userError('CLOCK_WRONG', WRONG_CLOCK, { cause })
        : cause
    })
    // Memory is updated only once saving has succeeded. If it throws, #credential keeps its
    // earlier value.
    this.#credential = await credentials.save({
      baseUrl: this.origin,
      signingKeyFingerprint,
      deviceId,
      authToken,
    })
    return this.#credential
  }
}
