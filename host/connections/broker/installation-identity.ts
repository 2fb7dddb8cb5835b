/*
 * Keeps an Ed25519 key pair in one file, its private half sealed by the keyring, and proves this
 * installation to the broker with it. Every public method goes through `#load`, which asks for a
 * usable keyring and then reads the file afresh, or creates it when there is none. No copy stays
 * in memory, so the file is the shared state and each change rewrites it whole. A certificate gets
 * in only through `saveEnrollment`, which checks it against the local key, the pinned broker key
 * and the clock before it writes.
 */
import { createPrivateKey, generateKeyPairSync, hash, sign } from 'node:crypto'
import { importJWK, type JWTPayload, jwtVerify } from 'jose'
import { SingleFlight } from '../../core/async/single-flight.ts'
import { stableStringify } from '../../core/canonical-json.ts'
import { writeJsonAtomic } from '../../core/files/json-file.ts'
import { plainObject } from '../../core/loose-values.ts'
import { OAUTH_BROKER_ORIGIN } from '../../core/maker-addresses.ts'
import { parseOrThrow } from '../../core/schema-checks.ts'
import { isKeyringAvailable, type Keyring, KeyringUnavailableError } from '../accounts/keyring.ts'
import {
  BROKER_AUDIENCE,
  brokerEnrollment,
  type Ed25519PublicJwk,
  ed25519PublicJwk,
} from './broker-protocol.ts'
import { type BrokerInstallationFile, readInstallationFile } from './installation-file.ts'

/**
 * Seven days in milliseconds.
 */
const CERTIFICATE_RENEW_WINDOW_MS = 604_800_000

export interface InstallationCertificate {
  certificate: string
  expiresAt: string
}

export interface InstallationIdentityOptions {
  secretPath: string
  keyring: Keyring
  now?: () => number
}

/**
 * The ID is derived from the public key and stored nowhere. A change to the key's members or to
 * their serialisation would give existing installations a new ID.
 */
const idOf = (publicJwk: Ed25519PublicJwk) => hash('sha256', stableStringify(publicJwk), 'base64url')
/**
 * `a` may come from a certificate without a key; it then compares as null, which equals no key.
 */
const isSameKey = (a: unknown, b: Ed25519PublicJwk) => stableStringify(a ?? null) === stableStringify(b)

/** The key by which the broker knows this installation, and the broker's certificate for it. Made at first use. */
export class BrokerInstallationIdentity {
  readonly secretPath: string
  readonly #keyring: Keyring
  readonly #now: () => number
  /**
   * Callers that arrive together at first use share one creation. Otherwise each could write its
   * own key, and the last write would make the others' keys useless.
   */
  readonly #creation = new SingleFlight<BrokerInstallationFile>()

  constructor({ secretPath, keyring, now = Date.now }: InstallationIdentityOptions) {
    this.secretPath = secretPath
    this.#keyring = keyring
    this.#now = now
  }

  async publicJwk(): Promise<Ed25519PublicJwk> {
    return (await this.#load()).publicJwk
  }

  async installationId(): Promise<string> {
    return idOf(await this.publicJwk())
  }

  /**
   * Undoes the layers of `#create` in reverse: base64 of the file, the keyring's seal, base64 of
   * the PKCS#8 DER. The key is decrypted for each signature and not kept on the instance.
   */
  async sign(data: string): Promise<string> {
    const { encryptedPrivateKey } = await this.#load()
    const der = await this.#keyring.decryptString(Buffer.from(encryptedPrivateKey, 'base64')).catch(() => {
      throw new KeyringUnavailableError(
        'Broker installation identity could not be decrypted by this operating-system account.',
      )
    })
    const key = createPrivateKey({ key: Buffer.from(der, 'base64'), format: 'der', type: 'pkcs8' })
    // Ed25519 has its own hash built in, so the algorithm argument must be null.
    return sign(null, Buffer.from(data), key).toString('base64url')
  }

  /** Null once it has expired. */
  async certificate(): Promise<InstallationCertificate | null> {
    const { certificate, certificateExpiresAt: expiresAt } = await this.#load()
    // The comparison is strict, so a certificate that expires at this very millisecond is already
    // gone. A date that cannot be parsed gives NaN and also ends as null.
    return certificate && expiresAt && Date.parse(expiresAt) > this.#now() ? { certificate, expiresAt } : null
  }

  /**
   * True without a valid certificate, or when no more than the window is left: with the default,
   * eight days left gives false and exactly seven gives true.
   */
  async shouldRenew(windowMs = CERTIFICATE_RENEW_WINDOW_MS): Promise<boolean> {
    const current = await this.certificate()
    return !current || Date.parse(current.expiresAt) - this.#now() <= windowMs
  }

  /**
   * Nothing is written until every check has passed, so a refused answer leaves the earlier
   * certificate and the pinned key as they were.
   */
  async saveEnrollment(answer: unknown): Promise<InstallationCertificate> {
    const file = await this.#load()
    const {
      installationId,
      installationCertificate: certificate,
      brokerSigningPublicKeyJwk: brokerKey,
      expiresAt,
    } = parseOrThrow(brokerEnrollment, answer, 'BROKER_RESPONSE_INVALID', 'Broker enrollment')
    if (installationId !== idOf(file.publicJwk)) {
      throw new Error('Broker enrollment installation ID does not match the local key')
    }
    // The first enrolment finds no pinned key and accepts the one in the answer; from then on a
    // different key is refused.
    if (file.brokerSigningPublicJwk && !isSameKey(file.brokerSigningPublicJwk, brokerKey)) {
      throw new Error('Broker signing key changed unexpectedly')
    }
    // A certificate without `exp` can pass the signature check. The default of 0 makes it fail the
    // expiry check below.
    const { sub, cnf, exp = 0 } = await this.#verify(certificate, brokerKey)
    if (sub !== installationId || !isSameKey(plainObject(cnf).jwk, file.publicJwk)) {
      throw new Error('Broker installation certificate binding is invalid')
    }
    // `exp` counts seconds and the clock milliseconds. The answer's `expiresAt` must be the exact
    // ISO text of `exp`, milliseconds included, because that text is what gets stored and compared
    // later.
    if (exp * 1000 <= this.#now() || new Date(exp * 1000).toJSON() !== expiresAt) {
      throw new Error('Broker installation certificate expiry is invalid')
    }
    this.#write({ ...file, certificate, certificateExpiresAt: expiresAt, brokerSigningPublicJwk: brokerKey })
    return { certificate, expiresAt }
  }

  /** The broker's key stays pinned. */
  async clearCertificate(): Promise<void> {
    this.#write({ ...(await this.#load()), certificate: null, certificateExpiresAt: null })
  }

  /**
   * A wrong issuer, audience or date ends in the same error as a bad signature; `cause` tells them
   * apart.
   */
  async #verify(certificate: string, brokerKey: Ed25519PublicJwk): Promise<JWTPayload> {
    try {
      const { payload } = await jwtVerify(certificate, await importJWK(brokerKey, 'EdDSA'), {
        algorithms: ['EdDSA'],
        // Also a broker that is reached at another address issues under the built-in one.
        issuer: OAUTH_BROKER_ORIGIN,
        audience: BROKER_AUDIENCE,
        currentDate: new Date(this.#now()),
      })
      return payload
    } catch (cause) {
      throw new Error('Broker installation certificate signature is invalid', { cause })
    }
  }

  /**
   * The keyring is checked first, so even reading the public key needs it. Only a missing file
   * leads to a new key: a damaged one throws in `readInstallationFile` and is not replaced.
   */
  async #load(): Promise<BrokerInstallationFile> {
    if (!(await isKeyringAvailable(this.#keyring))) {
      throw new KeyringUnavailableError(
        'Secure broker identity storage is unavailable. Unlock or configure your operating-system keyring and restart Quorlin.',
      )
    }
    return readInstallationFile(this.secretPath) ?? this.#creation.run(() => this.#create())
  }

  /**
   * The private key is sealed before anything is written, so a keyring that fails here leaves no
   * file behind.
   */
  async #create(): Promise<BrokerInstallationFile> {
    const { publicKey, privateKey } = generateKeyPairSync('ed25519')
    const der = privateKey.export({ format: 'der', type: 'pkcs8' })
    const sealed = await this.#keyring.encryptString(der.toString('base64'))
    return this.#write({
      version: 1,
      algorithm: 'Ed25519',
      publicJwk: ed25519PublicJwk.parse(publicKey.export({ format: 'jwk' })),
      encryptedPrivateKey: sealed.toString('base64'),
      createdAt: new Date(this.#now()).toISOString(),
      certificate: null,
      certificateExpiresAt: null,
      brokerSigningPublicJwk: null,
    })
  }

  #write(file: BrokerInstallationFile): BrokerInstallationFile {
    writeJsonAtomic(this.secretPath, file)
    return file
  }
}
