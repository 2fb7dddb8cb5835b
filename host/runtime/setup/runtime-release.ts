/*
 * Decides whether a guest image archive is the one that was released. `verifyRuntimeRelease`
 * parses the record, rebuilds the signed text from the parsed fields and checks the signature with
 * the public key. The record it returns then serves as the measure for the archive on disk, by
 * size and SHA-256, with a note file that spares a later start the hashing. The archive functions
 * trust the record they get, so it has to be verified first.
 */
import { createPublicKey, hash, type KeyObject, verify } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { readFile, stat, writeFile } from 'node:fs/promises'
import { CodedError, hasErrorCode } from '../../core/coded-error.ts'
import { fileIdentity, rememberedFileSha256 } from '../../core/files/file-digest.ts'
import { nonEmptyString, plainObject, safeInteger } from '../../core/loose-values.ts'
import { SHA256_HEX_PATTERN } from '../../core/schema-checks.ts'

const PLATFORMS = ['linux/arm64', 'linux/amd64'] as const

/** What the release key vouches for: one image archive, byte for byte. */
export interface RuntimeReleaseRecord {
  readonly schemaVersion: 1
  readonly platform: (typeof PLATFORMS)[number]
  readonly imageReference: string
  readonly manifestDigest: string
  readonly archiveSha256: string
  readonly archiveBytes: number
  readonly artifactUrl: string
  readonly signature: { readonly algorithm: 'ed25519'; readonly value: string; readonly keyId: string }
}

/**
 * Besides throwing, it narrows types: after the call the compiler knows that the tested value is
 * present.
 */
function requireThat(condition: unknown, message: string, code = 'RELEASE_CORRUPT'): asserts condition {
  if (!condition) throw new CodedError(code, message)
}

/**
 * Takes a digest in either letter case, with or without the `sha256:` prefix, and returns the bare
 * lowercase hex. Anything but a string becomes an empty text and fails the pattern.
 */
function sha256Hex(value: unknown, label: string): string {
  const hex = typeof value === 'string' ? value.toLowerCase().replace(/^sha256:/, '') : ''
  requireThat(SHA256_HEX_PATTERN.test(hex), `${label} is invalid`)
  return hex
}

/**
 * Checks the form only; the signature is still unproved afterwards. The values are brought to one
 * spelling here, and `runtimeReleaseMessage` builds the signed text from that spelling.
 */
export function parseRuntimeRelease(value: unknown): RuntimeReleaseRecord {
  const record = plainObject(value)
  requireThat(record.schemaVersion === 1, 'Runtime release schema is unsupported')
  const platform = PLATFORMS.find((known) => known === record.platform)
  requireThat(platform, 'Runtime release platform is invalid')
  const imageReference = nonEmptyString(record.imageReference)
  requireThat(imageReference, 'Runtime image reference is missing')
  const manifestDigest = `sha256:${sha256Hex(record.manifestDigest, 'Runtime manifest digest')}`
  const archiveSha256 = sha256Hex(record.archiveSha256, 'Runtime archive digest')
  const archiveBytes = safeInteger(record.archiveBytes)
  requireThat(archiveBytes !== null && archiveBytes >= 1, 'Runtime archive size is invalid')
  // `URL.parse` returns null for a bad address instead of throwing. The record keeps `href`, the
  // normalized form, so that is what the signature has to cover.
  const artifactUrl = typeof record.artifactUrl === 'string' ? URL.parse(record.artifactUrl) : null
  requireThat(artifactUrl, 'Runtime artifact URL is invalid')
  requireThat(artifactUrl.protocol === 'https:', 'Runtime artifact URL must use HTTPS')
  const signature = plainObject(record.signature)
  const { algorithm, value: signed, keyId } = signature
  requireThat(
    algorithm === 'ed25519' && typeof signed === 'string' && typeof keyId === 'string',
    'Runtime release signature metadata is invalid',
  )
  return Object.freeze({
    schemaVersion: 1,
    platform,
    imageReference,
    manifestDigest,
    archiveSha256,
    archiveBytes,
    artifactUrl: artifactUrl.href,
    signature: Object.freeze({ ...signature, algorithm, value: signed, keyId }),
  })
}

/**
 * Signer and verifier must build the same bytes, so the order, the version line and the final
 * newline, which comes from the empty last item, are part of the format. Any change here
 * invalidates existing signatures.
 */
export function runtimeReleaseMessage(release: Omit<RuntimeReleaseRecord, 'signature'>): string {
  return [
    'quorlin-runtime-guest-release-v1',
    release.platform,
    release.imageReference,
    release.manifestDigest,
    release.archiveSha256,
    release.archiveBytes,
    release.artifactUrl,
    '',
  ].join('\n')
}

/**
 * The first 24 hex digits, that is 12 bytes, of the SHA-256 of the key in its DER form.
 */
function releaseKeyId(publicKey: KeyObject): string {
  const der = publicKey.export({ type: 'spki', format: 'der' })
  return hash('sha256', der).slice(0, 24)
}

/** The release record, once the key that the application carries has proved it. */
export function verifyRuntimeRelease({
  releasePath,
  publicKeyPath,
}: {
  releasePath: string
  publicKeyPath: string
}): RuntimeReleaseRecord {
  const release = parseRuntimeRelease(JSON.parse(readFileSync(releasePath, 'utf8')))
  const publicKey = createPublicKey(readFileSync(publicKeyPath))
  // A wrong key gets a message of its own here; the proof itself is the signature below.
  requireThat(
    releaseKeyId(publicKey) === release.signature.keyId,
    'Runtime release signing key ID does not match',
    'RELEASE_SIGNATURE',
  )
  const signature = Buffer.from(release.signature.value, 'base64')
  // Base64 decoding skips invalid characters without an error, so the length is checked: an
  // Ed25519 signature has exactly 64 bytes. The null stands for the digest, which this algorithm
  // does not take separately.
  requireThat(
    publicKey.asymmetricKeyType === 'ed25519' &&
      signature.length === 64 &&
      verify(null, Buffer.from(runtimeReleaseMessage(release)), publicKey, signature),
    'Runtime release signature verification failed',
    'RELEASE_SIGNATURE',
  )
  return release
}

export async function archiveMatchesRelease(path: string, release: RuntimeReleaseRecord): Promise<boolean> {
  try {
    const file = await stat(path)
    // The size costs almost nothing to compare and spares the hashing of a file that can't match.
    if (!file.isFile() || file.size !== release.archiveBytes) return false
    return (await rememberedFileSha256(path)) === release.archiveSha256
  } catch (error) {
    // A missing archive is an ordinary no. Other errors, such as denied access, are passed on,
    // since they say nothing about the content.
    if (hasErrorCode(error, 'ENOENT')) return false
    throw error
  }
}

/**
 * Hashing the archive would hold up every start, so `notePath` keeps which file has matched. Whoever can write the
 * note can also write the unpacked image beside it.
 */
export async function archiveStillMatchesRelease(
  path: string,
  release: RuntimeReleaseRecord,
  notePath: string,
): Promise<boolean> {
  const identity = await fileIdentity(path).catch(() => null)
  // Ties the file to the digest, so a changed identity or another release makes the old note
  // useless. Without an identity the text would begin with 'null', and the check below never
  // accepts such a note.
  const note = `${identity} ${release.archiveSha256}`
  if (identity && (await readFile(notePath, 'utf8').catch(() => null)) === note) return true
  if (!(await archiveMatchesRelease(path, release))) return false
  await writeFile(notePath, note).catch(() => {
    // Then the next start hashes the archive again.
  })
  return true
}
