/*
 * Decides whether a build may update itself and from which origins. Validation takes an unknown
 * value, throws at the first broken rule, and returns either the same object, now typed, or the
 * shared disabled constant. The order of the checks matters, since later ones use fields that
 * earlier ones have proved. The approved origins are then applied to each address passed to
 * approvedArtifactUrl.
 */
import { createPublicKey, X509Certificate } from 'node:crypto'
import { PRODUCT_APP_ID } from '../../core/product.ts'
import {
  check,
  type Fields,
  hasOnly,
  isAbsent,
  isList,
  isOneOf,
  matches,
  requireUpdateRecord,
} from './update-checks.ts'
import { UPDATE_CHANNELS, UPDATE_TARGETS, type UpdateTarget } from './update-targets.ts'

export const UPDATE_CONFIG_FILE = 'quorlin-update.json'
export const DISABLED_UPDATES = { schema: 1, enabled: false } as const

const PRODUCTION = { appId: PRODUCT_APP_ID, productName: 'Quorlin' }
const PLATFORMS = Object.keys(UPDATE_TARGETS) as UpdateTarget['platform'][]
const LOOPBACK = '127.0.0.1'
/**
 * Has to name the optional fields as well: validation refuses a configuration with a field that is
 * not listed here.
 */
const FIELDS = [
  'schema',
  'enabled',
  'platform',
  'arch',
  'channel',
  'distribution',
  'profile',
  'appId',
  'productName',
  'feedUrl',
  'artifactOrigins',
  'keys',
  'publisherNames',
  'fixtureCertificate',
]

/** The trust anchor of updates. It ships with a build and is never written by the application. */
export interface EnabledUpdates extends UpdateTarget {
  schema: 1
  enabled: true
  distribution: 'mac' | 'nsis' | 'portable' | 'appimage'
  profile: 'production' | 'acceptance'
  appId: string
  productName: string
  feedUrl: string
  artifactOrigins: string[]
  /** Ed25519 public keys in PEM, by name. */
  keys: Record<string, string>
  /**
   * Optional to the type, but demanded by checkPublishers when the platform is win32.
   */
  publisherNames?: string[]
  fixtureCertificate?: string | null
}

export type UpdateConfiguration = EnabledUpdates | typeof DISABLED_UPDATES

function checkTarget({ platform, arch, channel, distribution }: Fields): void {
  check(isOneOf(platform, PLATFORMS), 'Invalid update target')
  // The platform must be proved first: an unlisted one would give undefined here, and the
  // destructuring would fail with a TypeError in place of the update message.
  const { architectures, distributions } = UPDATE_TARGETS[platform]
  check(isOneOf(arch, architectures) && isOneOf(channel, UPDATE_CHANNELS), 'Invalid update target')
  check(isOneOf(distribution, distributions), 'Invalid update distribution')
}

function checkIdentity({ profile, appId, productName }: Fields): void {
  check(isOneOf(profile, ['production', 'acceptance']), 'Invalid update profile')
  check(
    matches(appId, /^[a-z][a-z0-9.-]{5,100}$/) && matches(productName, /^[a-zA-Z0-9 -]{3,80}$/),
    'Invalid update application identity',
  )
  if (profile === 'production') {
    check(
      appId === PRODUCTION.appId && productName === PRODUCTION.productName,
      'Unexpected production identity',
    )
  } else {
    // Both halves must differ. A new appId with the name QUORLIN is still refused, because names
    // are compared without regard to case.
    const isDistinct =
      appId !== PRODUCTION.appId && productName.toLowerCase() !== PRODUCTION.productName.toLowerCase()
    check(isDistinct, 'Acceptance builds need a distinct application and Keychain identity')
  }
}

/**
 * Malformed text gives null, not an exception. A query is let through, so a caller that forbids
 * one must look for it, as checkAddresses does.
 */
function plainHttpsUrl(text: unknown, base?: string): URL | null {
  const url = typeof text === 'string' ? URL.parse(text, base) : null
  return url?.protocol === 'https:' && !url.username && !url.password && !url.hash ? url : null
}

function checkAddresses({ feedUrl, artifactOrigins }: Fields): void {
  const feed = plainHttpsUrl(feedUrl)
  // The final slash keeps the last folder when names are resolved: a.zip against /feed/ gives
  // /feed/a.zip, but against /feed it would give /a.zip.
  check(feed && !feed.search && feed.pathname.endsWith('/'), 'Invalid HTTPS update feed')
  check(isList(artifactOrigins, 8), 'Missing artifact origins')
  // An origin must be spelled just as URL.origin spells it, without a final slash, a path or the
  // default port, because approval later compares strings. The test for a truthy value matters:
  // for undefined, both sides of the comparison would be undefined and agree.
  for (const origin of artifactOrigins)
    check(origin && plainHttpsUrl(origin)?.origin === origin, 'Invalid artifact origin')
  check(artifactOrigins.includes(feed.origin), 'Feed origin must be approved')
}

function isEd25519PublicKey(pem: unknown): boolean {
  try {
    // Without the marker a private key would pass too: its public half can be derived.
    return matches(pem, /^-----BEGIN PUBLIC KEY-----/) && createPublicKey(pem).asymmetricKeyType === 'ed25519'
  } catch {
    return false
  }
}

function checkKeys({ keys, profile }: Fields): void {
  const entries = Object.entries(requireUpdateRecord(keys, 'Missing update trust keys'))
  check(isList(entries, 8), 'Missing update trust keys')
  for (const [name, pem] of entries) {
    check(/^[a-zA-Z0-9_-]{1,64}$/.test(name) && isEd25519PublicKey(pem), 'Invalid public update key')
    // The words are found anywhere in a name and in any case, so a production key called latest is
    // refused too.
    check(profile !== 'production' || !/test|fixture/i.test(name), 'Test keys are forbidden in production')
  }
}

function checkPublishers({ platform, publisherNames: names }: Fields): void {
  const areNamed = isList(names, Infinity) && names.every((name) => matches(name, /\S/))
  check(platform !== 'win32' || areNamed, 'Windows updates require an expected publisher')
}

function isLoopbackCertificate(pem: string): boolean {
  try {
    const certificate = new X509Certificate(pem)
    // checkIP answers undefined when the certificate does not cover the address. An expired
    // certificate is refused as well, and one that cannot be parsed ends in the catch.
    return certificate.checkIP(LOOPBACK) !== undefined && certificate.validToDate > new Date()
  } catch {
    return false
  }
}

/**
 * Runs after checkAddresses, which has proved that the feed URL parses and that the origins are a
 * list.
 */
function checkFixture({ fixtureCertificate, profile, feedUrl, artifactOrigins }: EnabledUpdates): void {
  if (isAbsent(fixtureCertificate)) return
  const feed = new URL(feedUrl)
  // Origins include the port, so an artifact server on another loopback port is refused.
  const isLocal = feed.hostname === LOOPBACK && artifactOrigins.every((origin) => origin === feed.origin)
  check(profile === 'acceptance' && isLocal, 'Fixture TLS is restricted to loopback acceptance builds')
  check(
    typeof fixtureCertificate === 'string' && isLoopbackCertificate(fixtureCertificate),
    'Invalid loopback fixture certificate',
  )
}

export function validateUpdateConfig(value: unknown): UpdateConfiguration {
  const fields = requireUpdateRecord(value, 'Invalid update configuration')
  check(fields.schema === 1 && typeof fields.enabled === 'boolean', 'Invalid update configuration')
  if (!fields.enabled) return DISABLED_UPDATES
  for (const checkPart of [checkTarget, checkIdentity, checkAddresses, checkKeys, checkPublishers])
    checkPart(fields)
  const config = value as EnabledUpdates
  checkFixture(config)
  check(hasOnly(fields, FIELDS), 'Unknown update configuration field')
  return config
}

/**
 * Resolves a relative name against the feed and leaves an absolute address its own host, which
 * must then be approved. Throws on refusal, so callers get a usable URL or none.
 */
export function approvedArtifactUrl(text: string, config: EnabledUpdates): URL {
  const url = plainHttpsUrl(text, config.feedUrl)
  check(url && config.artifactOrigins.includes(url.origin), 'Unapproved update artifact URL')
  return url
}
