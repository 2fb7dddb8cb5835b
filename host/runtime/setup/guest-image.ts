/*
 * Checks a guest image archive against its manifest before it is used. Trust runs down a chain: a
 * checksum file vouches for the manifest, the manifest for the archive's size and hash, and its
 * digests for the index, manifest and config blobs inside the archive. Each link is checked before
 * the next one is relied on. Files that aren't there give IMAGE_MISSING, while contradictions
 * found here give IMAGE_CORRUPT, so callers can tell an absent image from a damaged one.
 */
import { hash } from 'node:crypto'
import { readFileSync, statSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { CodedError, errorMessage, hasErrorCode } from '../../core/coded-error.ts'
import { rememberedFileSha256 } from '../../core/files/file-digest.ts'
import { isRecord, plainObject } from '../../core/loose-values.ts'
import { SHA256_HEX_PATTERN } from '../../core/schema-checks.ts'
import { readOciTarEntry } from './oci-archive.ts'

/**
 * Compared as a whole string, so a config that names the user without the group is refused.
 */
const GUEST_USER = 'quorlin:quorlin'

export interface VerifiedGuestImage {
  readonly manifestPath: string
  readonly archivePath: string
  readonly platform: string
  readonly reference: string
  readonly manifestDigest: string
  readonly archiveSha256: string
  readonly archiveBytes: number
  readonly configDigest: string
}

export interface GuestImageOptions {
  manifestPath: string
  archivePath?: string
  /** Given by who has just hashed the archive. */
  archiveSha256?: string
  /**
   * When absent, the platform is not compared with a wish of the caller, but the image's config
   * must still agree with the manifest.
   */
  expectedPlatform?: string
}

type JsonRecord = Record<string, unknown>

/**
 * The asserts signature narrows the type for the code after a call, so textMember and
 * requireRecord can return without a cast.
 */
function requireIntact(condition: unknown, message: string): asserts condition {
  if (!condition) throw new CodedError('IMAGE_CORRUPT', message)
}

function textMember(record: JsonRecord, name: string): string {
  const text = record[name]
  requireIntact(typeof text === 'string', 'Guest image metadata text is invalid')
  return text
}

function requireRecord(value: unknown): JsonRecord {
  requireIntact(isRecord(value), 'Guest image metadata record is invalid')
  return value
}

/**
 * An empty path counts as missing. Errors other than a path that doesn't exist, such as denied
 * access, are thrown and not mistaken for an absent file.
 */
function isMissing(path: string | undefined): boolean {
  if (!path) return true
  try {
    statSync(path)
    return false
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return true
    throw error
  }
}

/**
 * Returns the raw bytes with the parsed value, so that the checksum is taken over the very bytes
 * that were parsed and not over a second read.
 */
function readManifest(path: string): { bytes: Buffer; manifest: JsonRecord } {
  let bytes: Buffer
  let value: unknown
  try {
    bytes = readFileSync(path)
    value = JSON.parse(bytes.toString('utf8'))
  } catch (error) {
    const message = `Could not read guest image manifest: ${errorMessage(error)}`
    throw new CodedError('IMAGE_CORRUPT', message, { cause: error })
  }
  return { bytes, manifest: requireRecord(value) }
}

function checkManifestChecksum(path: string, bytes: Buffer, authentication: JsonRecord): void {
  const named =
    authentication.checksumFile === undefined ? `${path}.sha256` : textMember(authentication, 'checksumFile')
  // Only the last part of the name is used, so "../other/a.sha256" is looked up as "a.sha256"
  // beside the manifest.
  const checksumPath = join(dirname(path), basename(named))
  requireIntact(!isMissing(checksumPath), 'Guest image manifest checksum is missing')
  // The file may hold a bare digest or a digest followed by a file name; the first word is taken
  // in both cases.
  const checksum = readFileSync(checksumPath, 'utf8').trim().split(/\s+/, 1)[0]!
  requireIntact(
    SHA256_HEX_PATTERN.test(checksum) && checksum === hash('sha256', bytes),
    'Guest image manifest checksum does not match',
  )
}

/** A blob's name is its digest, so a changed one betrays itself. */
function readBlob(archivePath: string, digest: string, what: string): JsonRecord {
  // The digest "sha256:ab…" is looked up as "blobs/sha256/ab…".
  const content = readOciTarEntry(archivePath, `blobs/sha256/${digest.slice('sha256:'.length)}`)
  // The content is hashed before it is parsed, so JSON that doesn't belong to the digest is never
  // interpreted.
  requireIntact(`sha256:${hash('sha256', content)}` === digest, `Guest image OCI ${what} content is invalid`)
  return plainObject(JSON.parse(content.toString('utf8')))
}

/**
 * Follows the digests from the index to the manifest to the config, comparing each with the one
 * recorded in the output member. The platform and user are read last, from a config that is by
 * then tied to the manifest.
 */
function checkArchiveContent(archivePath: string, image: JsonRecord, output: JsonRecord): void {
  const index = readOciTarEntry(archivePath, 'index.json')
  requireIntact(
    `sha256:${hash('sha256', index)}` === textMember(output, 'ociIndexDigest'),
    'Guest image OCI index digest does not match',
  )
  let manifests: unknown
  try {
    manifests = plainObject(JSON.parse(index.toString('utf8'))).manifests
  } catch (error) {
    throw new CodedError('IMAGE_CORRUPT', 'Guest image OCI index is invalid JSON', { cause: error })
  }
  // With two entries it would be open which image the guest starts from, even if both were the
  // same.
  requireIntact(
    Array.isArray(manifests) && manifests.length === 1,
    'Guest image OCI index must contain exactly one platform manifest',
  )
  const manifestDigest = textMember(output, 'manifestDigest')
  requireIntact(
    plainObject(manifests[0]).digest === manifestDigest,
    'Guest image OCI descriptor does not match its manifest',
  )
  const manifest = readBlob(archivePath, manifestDigest, 'manifest')
  const configDigest = textMember(output, 'configDigest')
  requireIntact(
    plainObject(manifest.config).digest === configDigest,
    'Guest image OCI config descriptor does not match',
  )
  const config = readBlob(archivePath, configDigest, 'config')
  // A config with os "linux" and architecture "amd64" must meet "linux/amd64" in the manifest.
  requireIntact(
    `${config.os}/${config.architecture}` === image.platform,
    'Guest image OCI config platform does not match',
  )
  requireIntact(
    plainObject(config.config).User === GUEST_USER,
    'Guest image does not select the non-root quorlin user',
  )
}

/** Proves that the archive is the one that the manifest describes, and one that the guest may start from. */
export async function verifyGuestImage({
  manifestPath,
  expectedPlatform,
  ...given
}: GuestImageOptions): Promise<VerifiedGuestImage> {
  if (isMissing(manifestPath)) {
    throw new CodedError('IMAGE_MISSING', 'Pinned guest image manifest is missing')
  }
  const { bytes, manifest } = readManifest(manifestPath)
  const image = requireRecord(manifest.image)
  const output = requireRecord(manifest.output)
  const authentication = manifest.authentication === undefined ? {} : requireRecord(manifest.authentication)
  // Comes before the platform, path and digests are used, as these are worth no more than the
  // bytes they were read from.
  checkManifestChecksum(manifestPath, bytes, authentication)
  if (expectedPlatform) {
    const platform = typeof image.platform === 'string' ? image.platform : 'unknown'
    requireIntact(
      platform === expectedPlatform,
      `Guest image platform ${platform} does not match ${expectedPlatform}`,
    )
  }

  // For /r/runtime/guest-image/manifests/a.json this is /r, and the archive path in the manifest
  // is relative to it. An archive path from the caller takes precedence.
  const resourceRoot = resolve(dirname(manifestPath), '..', '..', '..')
  const archivePath =
    given.archivePath ?? (output.archive ? resolve(resourceRoot, textMember(output, 'archive')) : undefined)
  if (!archivePath || isMissing(archivePath)) {
    throw new CodedError('IMAGE_MISSING', 'Pinned guest image artifact has not been installed')
  }
  const archive = statSync(archivePath)
  requireIntact(archive.isFile(), 'Guest image artifact is not a regular file')
  // The size costs one stat, so a truncated archive is refused before any hashing.
  requireIntact(archive.size === output.archiveBytes, 'Guest image artifact size does not match its manifest')
  // A hash from the caller is compared with the manifest but not computed again, so it must belong
  // to the archive as it is now.
  const archiveSha256 = given.archiveSha256 ?? (await rememberedFileSha256(archivePath))
  requireIntact(
    archiveSha256 === textMember(output, 'archiveSha256'),
    'Guest image artifact checksum does not match its manifest',
  )
  checkArchiveContent(archivePath, image, output)
  // All members are strings or numbers, so the shallow freeze makes the whole result immutable.
  return Object.freeze({
    manifestPath: resolve(manifestPath),
    archivePath: resolve(archivePath),
    platform: textMember(image, 'platform'),
    reference: textMember(image, 'reference'),
    manifestDigest: textMember(output, 'manifestDigest'),
    archiveSha256,
    archiveBytes: archive.size,
    configDigest: textMember(output, 'configDigest'),
  })
}
