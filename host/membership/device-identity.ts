/*
 * Makes, stores and loads the two key pairs that stand for a device: Ed25519 for signatures and
 * X25519 for shared secrets. loadDeviceIdentity reads the secret file, or creates it when there is
 * none, checks it in stages, and returns a frozen object whose methods use the private keys. The
 * id is the SHA-256 digest of the public signing key, so the same file gives the same id at every
 * start. A file that exists but can't be read or fails a check throws and is not replaced. Keys
 * named by other devices are checked with parsePublicKey and isOwnKey.
 */
import {
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hash,
  hkdfSync,
  type KeyObject,
  sign,
  verify,
} from 'node:crypto'
import { chmodSync, readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { hasErrorCode } from '../core/coded-error.ts'
import { writeJsonAtomic } from '../core/files/json-file.ts'
import { isRecord } from '../core/loose-values.ts'

/**
 * The content of the secret file. Public keys and the id are not stored, as each load derives them
 * from the private keys. Loading does not check createdAt.
 */
export interface DeviceIdentitySecret {
  version: 1
  algorithm: 'ed25519'
  privateKeyPem: string
  keyAgreementAlgorithm: 'X25519'
  keyAgreementPrivateKeyPem: string
  createdAt: string
}

export interface DevicePublicMetadata {
  deviceId: string
  publicKeyPem: string
  keyAgreementPublicKeyPem: string
  algorithm: 'ed25519'
  keyAgreementAlgorithm: 'X25519'
}

/** This installation, as all others know it: by the digest of its signing key. */
export interface DeviceIdentity extends Readonly<DevicePublicMetadata> {
  /**
   * Absolute, even if the identity was loaded by a relative path.
   */
  readonly secretPath: string
  /**
   * The signing key has no such field and is reached only through sign and deriveSecret.
   */
  readonly keyAgreementPrivateKey: KeyObject
  readonly publicMetadata: Readonly<DevicePublicMetadata>
  sign(data: string | Uint8Array): Buffer
  verify(data: string | Uint8Array, signature: string | Uint8Array): boolean
  deriveSharedSecret(peerPublicKeyPem: string): Buffer
  /** 32 bytes that only this device can make, and makes again for the same purpose. */
  deriveSecret(purpose: string): Buffer
}

/** What the check of a file has shown so far: its signing half. */
type SigningSecret = Pick<DeviceIdentitySecret, 'version' | 'algorithm' | 'privateKeyPem'> &
  Record<string, unknown>

/**
 * The digest is taken over the DER bytes, so PEM text and key object of the same key give the same
 * 64 hex digits. Text that can't be read as a key throws.
 */
export function deviceIdFromPublicKey(key: string | KeyObject): string {
  const publicKey = typeof key === 'string' ? createPublicKey(key) : key
  return hash('sha256', publicKey.export({ type: 'spki', format: 'der' }))
}

/** A device's id is the digest of its signing key, so Connect can't name another key for a known device. */
export function isOwnKey(deviceId: string, publicKeyPem: string): boolean {
  // A key of another type or with other text around it gives null here, and so the answer false
  // instead of an error.
  const key = parsePublicKey(publicKeyPem, 'ed25519')
  return key !== null && deviceIdFromPublicKey(key) === deviceId
}

/**
 * A device's public key; null unless the text is exactly that key's PEM. A reader of PEM skips whatever stands
 * around it, and would let a device swell every record that names its keys.
 */
export function parsePublicKey(pem: string, type: 'ed25519' | 'x25519'): KeyObject | null {
  try {
    const key = createPublicKey(pem)
    // Exporting the key again gives its one exact text. A PEM with a line in front of it reads as
    // the same key but differs from that text, and so does a private key's PEM, from which
    // createPublicKey derives the public key.
    return key.asymmetricKeyType === type && publicPem(key) === pem ? key : null
  } catch {
    return null
  }
}

/**
 * Makes new keys at each call without looking for an existing file, so it may be called only where
 * there is none.
 */
export function createDeviceIdentitySecret(path: string): DeviceIdentitySecret {
  const secret: DeviceIdentitySecret = {
    version: 1,
    algorithm: 'ed25519',
    privateKeyPem: privatePem(generateKeyPairSync('ed25519').privateKey),
    keyAgreementAlgorithm: 'X25519',
    keyAgreementPrivateKeyPem: privatePem(generateKeyPairSync('x25519').privateKey),
    createdAt: new Date().toISOString(),
  }
  // Half a file would keep every later start from loading the identity, and it is never made anew.
  writeJsonAtomic(path, secret)
  return secret
}

/**
 * Checks the signing half alone, and loadDeviceIdentity checks the rest. The test for a record
 * comes first because the later ones read fields.
 */
export function parseDeviceIdentitySecret(secret: unknown, path: string): SigningSecret {
  if (!isRecord(secret)) throw new Error(`device identity secret is invalid JSON object: ${path}`)
  if (secret.version !== 1) throw new Error(`unsupported device identity secret version in ${path}`)
  if (secret.algorithm !== 'ed25519') {
    throw new Error(`unsupported device identity algorithm in ${path}: ${secret.algorithm}`)
  }
  if (!isPrivatePem(secret.privateKeyPem)) {
    throw new Error(`device identity secret is missing privateKeyPem: ${path}`)
  }
  return secret as SigningSecret
}

export function loadDeviceIdentitySecret(path: string): SigningSecret {
  let value: unknown
  try {
    value = JSON.parse(readFileSync(path, 'utf8'))
  } catch (error) {
    // Only a missing file leads to a new identity. No permission or broken JSON must throw, since
    // new keys would give the device another id.
    if (hasErrorCode(error, 'ENOENT')) return { ...createDeviceIdentitySecret(path) }
    // The parser's message would quote the key.
    const cause = error instanceof SyntaxError ? undefined : error
    throw new Error(`could not read device identity secret ${path}`, { cause })
  }
  return parseDeviceIdentitySecret(value, path)
}

export function restrictSecretFileMode(path: string): void {
  try {
    chmodSync(path, 0o600)
  } catch {
    // Some file systems have no modes.
  }
}

export function loadDeviceIdentity({ secretPath }: { secretPath: string }): DeviceIdentity {
  if (!secretPath) throw new Error('device identity secretPath is required')
  const secret = loadDeviceIdentitySecret(secretPath)
  // SigningSecret leaves these two fields unknown, so they are checked before the key is read. A
  // missing key is not filled in with a new one.
  if (secret.keyAgreementAlgorithm !== 'X25519' || !isPrivatePem(secret.keyAgreementPrivateKeyPem)) {
    throw new Error(
      `device identity key agreement secret is incomplete or invalid; preserve it and use a fresh isolated root: ${secretPath}`,
    )
  }
  const signingKey = readSigningKey(secret.privateKeyPem)
  const publicKey = createPublicKey(signingKey)
  const agreementKey = createPrivateKey(secret.keyAgreementPrivateKeyPem)
  if (agreementKey.asymmetricKeyType !== 'x25519') {
    throw new Error('device identity key agreement key must be X25519')
  }
  // Comes after the checks, so a refused file keeps its mode too. It runs at each load, which
  // brings a file loosened to 0o644 back to 0o600.
  restrictSecretFileMode(secretPath)

  // Plain strings without the private keys or the path, so it can go into a message as it is.
  const publicMetadata = Object.freeze<DevicePublicMetadata>({
    deviceId: deviceIdFromPublicKey(publicKey),
    publicKeyPem: publicPem(publicKey),
    keyAgreementPublicKeyPem: publicPem(createPublicKey(agreementKey)),
    algorithm: 'ed25519',
    keyAgreementAlgorithm: 'X25519',
  })
  return Object.freeze<DeviceIdentity>({
    ...publicMetadata,
    publicMetadata,
    secretPath: resolve(secretPath),
    keyAgreementPrivateKey: agreementKey,
    // The algorithm is null because Ed25519 has its hash built in and Node takes no digest name
    // for it.
    sign: (data) => sign(null, bytesOf(data), signingKey),
    // Checks against this device's own key, not a peer's. Text is read as base64url, and a
    // signature that doesn't match gives false.
    verify: (data, signature) =>
      verify(
        null,
        bytesOf(data),
        publicKey,
        typeof signature === 'string' ? Buffer.from(signature, 'base64url') : signature,
      ),
    // Each side combines its own private key with the other's public key and gets the same 32
    // bytes. They are the raw X25519 output, with no key derivation applied here.
    deriveSharedSecret(peerPublicKeyPem) {
      const peerKey = createPublicKey(peerPublicKeyPem)
      if (peerKey.asymmetricKeyType !== 'x25519') throw new Error('Peer key agreement key must be X25519')
      return diffieHellman({ privateKey: agreementKey, publicKey: peerKey })
    },
    // HKDF over the signing key, with the purpose in its info argument, so another purpose gives
    // unrelated bytes. A change to the prefix or the export format would change every secret
    // derived before.
    deriveSecret(purpose) {
      const secret = signingKey.export({ type: 'pkcs8', format: 'der' })
      return Buffer.from(hkdfSync('sha256', secret, '', `quorlin-device-secret-v1:${purpose}`, 32))
    },
  })
}

function readSigningKey(pem: string): KeyObject {
  let key: KeyObject
  try {
    key = createPrivateKey(pem)
  } catch (error) {
    throw new Error('device identity private key is unreadable', { cause: error })
  }
  // An X25519 or RSA key is read just as readily, and would get an id although it can't make
  // Ed25519 signatures.
  if (key.asymmetricKeyType !== 'ed25519') throw new Error('device identity signing key must be Ed25519')
  return key
}

/**
 * Looks for the marker only. The text "a PRIVATE KEY" passes here and is refused when
 * createPrivateKey reads it.
 */
function isPrivatePem(value: unknown): value is string {
  return typeof value === 'string' && value.includes('PRIVATE KEY')
}

function privatePem(key: KeyObject): string {
  return key.export({ type: 'pkcs8', format: 'pem' }).toString()
}

/**
 * parsePublicKey compares with this exact text, final line break included, so another format here
 * would make it refuse keys that were exported before.
 */
function publicPem(key: KeyObject): string {
  return key.export({ type: 'spki', format: 'pem' }).toString()
}

function bytesOf(data: string | Uint8Array): Uint8Array {
  return typeof data === 'string' ? Buffer.from(data, 'utf8') : data
}
