/*
 * Tests the guest image and release checks against archives built by hand and against one made by
 * the real packing and signing code. The hand-made images have correct digests throughout, so each
 * failure case comes from the one thing it changes. Expected messages are compared as well as
 * codes, because many failures share a code and the message shows which check refused. The tests
 * work below one temporary root, which is removed at the end.
 */
import assert from 'node:assert/strict'
import { createHash, generateKeyPairSync } from 'node:crypto'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { packAndSign } from '../../../platform/guest-image/signed-archive.ts'
import { cacheDevelopmentImage } from './development-image.ts'
import { verifyGuestImage } from './guest-image.ts'
import { readOciTarEntry } from './oci-archive.ts'
import { parseRuntimeRelease, verifyRuntimeRelease } from './runtime-release.ts'

const root = mkdtempSync(join(tmpdir(), 'guest-image-'))
after(() => rmSync(root, { recursive: true, force: true }))

const sha256 = (content: string | Buffer) => createHash('sha256').update(content).digest('hex')

/**
 * Builds one tar member: a 512-byte header with the name at 0, the size as 11 octal digits at 124
 * and the name prefix at 345, then the content padded to a full block. The 4 bytes of "text" get
 * 508 zeros; content of exactly 512 bytes gets none, thanks to the outer remainder. The header
 * checksum stays zero, so the reader must not depend on it.
 */
function tarMember(name: string, content: string | Buffer, prefix = ''): Buffer {
  const header = Buffer.alloc(512)
  header.write(name)
  header.write(Buffer.byteLength(content).toString(8).padStart(11, '0'), 124)
  header.write(prefix, 345)
  const padding = Buffer.alloc((512 - (Buffer.byteLength(content) % 512)) % 512)
  return Buffer.concat([header, Buffer.from(content), padding])
}

/** A whole image folder whose digests are all right, whatever the image says of itself. */
function writeImage({ User = 'quorlin:quorlin', architecture = 'amd64', manifests = 1 } = {}) {
  // The verifier looks for the archive from three levels above the manifest's folder, so the image
  // has to lie this deep.
  const folder = join(mkdtempSync(join(root, 'resources-')), 'runtime/guest-image')
  // Built from the inside out, since the manifest holds the digest of the config and the index
  // holds that of the manifest.
  const config = JSON.stringify({ os: 'linux', architecture, config: { User } })
  const manifest = JSON.stringify({ config: { digest: `sha256:${sha256(config)}` } })
  const descriptor = { digest: `sha256:${sha256(manifest)}` }
  const index = JSON.stringify({ manifests: Array(manifests).fill(descriptor) })
  // The members are named in different ways on purpose: the index with a leading "./", the
  // manifest split into prefix and name, the config in one piece. The layer comes first, so the
  // reader has to skip its 1000 bytes and their padding to find the rest.
  const archive = Buffer.concat([
    tarMember('layer', Buffer.alloc(1000, 'x')),
    tarMember('./index.json', index),
    tarMember(sha256(manifest), manifest, 'blobs/sha256'),
    tarMember(`blobs/sha256/${sha256(config)}`, config),
    Buffer.alloc(1024),
  ])
  const record = JSON.stringify({
    image: { platform: 'linux/amd64', reference: 'test' },
    output: {
      archive: 'runtime/guest-image/image.tar',
      archiveBytes: archive.length,
      archiveSha256: sha256(archive),
      ociIndexDigest: `sha256:${sha256(index)}`,
      manifestDigest: descriptor.digest,
      configDigest: `sha256:${sha256(config)}`,
    },
  })
  mkdirSync(join(folder, 'manifests'), { recursive: true })
  const manifestPath = join(folder, 'manifests/test.json')
  const archivePath = join(folder, 'image.tar')
  writeFileSync(archivePath, archive)
  writeFileSync(manifestPath, record)
  // The digest comes first and the file name after it; the verifier takes the first word.
  writeFileSync(`${manifestPath}.sha256`, `${sha256(record)}  test.json\n`)
  return { manifestPath, archivePath }
}

test('an image is accepted only when every digest and its user are right', async () => {
  const sound = writeImage()
  const image = await verifyGuestImage({ manifestPath: sound.manifestPath, expectedPlatform: 'linux/amd64' })
  assert.deepEqual([image.archivePath, image.reference], [sound.archivePath, 'test'])

  const changed = writeImage()
  const bytes = readFileSync(changed.archivePath)
  // The layer's content lies at bytes 512 to 1511, so this changes a letter of it and keeps the
  // size. The hash of the whole archive has to notice.
  bytes[600] = 0
  writeFileSync(changed.archivePath, bytes)
  const edited = writeImage()
  // Changes the reference to "best", which leaves valid JSON of the same length; the checksum file
  // still holds the old digest.
  writeFileSync(edited.manifestPath, readFileSync(edited.manifestPath, 'utf8').replace('test', 'best'))
  const gone = writeImage()
  rmSync(gone.archivePath)
  const cases: [{ manifestPath: string }, string, string][] = [
    [{ manifestPath: '' }, 'IMAGE_MISSING', 'Pinned guest image manifest is missing'],
    [gone, 'IMAGE_MISSING', 'Pinned guest image artifact has not been installed'],
    [changed, 'IMAGE_CORRUPT', 'Guest image artifact checksum does not match its manifest'],
    [edited, 'IMAGE_CORRUPT', 'Guest image manifest checksum does not match'],
    [
      writeImage({ User: 'quorlin' }),
      'IMAGE_CORRUPT',
      'Guest image does not select the non-root quorlin user',
    ],
    [
      writeImage({ architecture: 'arm64' }),
      'IMAGE_CORRUPT',
      'Guest image OCI config platform does not match',
    ],
    [
      writeImage({ manifests: 2 }),
      'IMAGE_CORRUPT',
      'Guest image OCI index must contain exactly one platform manifest',
    ],
  ]
  for (const [{ manifestPath }, code, message] of cases) {
    // No platform is expected here, so the arm64 image gets as far as the comparison of its config
    // with the manifest, which says linux/amd64.
    await assert.rejects(verifyGuestImage({ manifestPath }), { code, message })
  }
  // The same sound image is refused once the caller asks for another platform.
  await assert.rejects(
    verifyGuestImage({ manifestPath: sound.manifestPath, expectedPlatform: 'linux/arm64' }),
    { message: 'Guest image platform linux/amd64 does not match linux/arm64' },
  )
})

test('a damaged archive is called damaged', () => {
  const path = join(root, 'damaged.tar')
  const sizeless = tarMember('a', '')
  // The digits 8 and 9 aren't octal, so this is no size at all.
  sizeless.write('12345678901', 124)
  const huge = tarMember('big', '')
  // Octal 200000000 is 33554432 bytes, or 32 MiB. The archive has no such content, but the size is
  // refused before that matters.
  huge.write('00200000000', 124)
  // The cut at 514 leaves the header and 2 of the 4 content bytes. The last archive is whole but
  // holds no member of the name asked for.
  const cases: [Buffer, string, string][] = [
    [Buffer.alloc(100, 'x'), 'a', 'Truncated OCI tar header'],
    [sizeless, 'a', 'Invalid tar entry size: 12345678901'],
    [huge, 'big', 'Refusing oversized OCI metadata entry big'],
    [tarMember('a', 'text').subarray(0, 514), 'a', 'Truncated OCI tar entry a'],
    [tarMember('a', 'text'), 'b', 'OCI archive is missing b'],
  ]
  for (const [archive, name, message] of cases) {
    writeFileSync(path, archive)
    assert.throws(() => readOciTarEntry(path, name), { code: 'IMAGE_CORRUPT', message })
  }
})

test('the application accepts what the set-up signed, and no other release', async () => {
  const folder = mkdtempSync(join(root, 'signed-'))
  // The layer is stored as it is, so both digests are the same; 5 is the length of its text.
  const layer = { path: join(folder, 'layer'), bytes: 5, digest: sha256('layer'), diffId: sha256('layer') }
  writeFileSync(layer.path, 'layer')
  const image = join(folder, 'runtime/guest-image')
  await packAndSign(layer, 'x64', folder, image)
  const releasePath = join(image, 'manifests/linux-amd64.release.json')
  const publicKeyPath = join(image, 'signing/release-public-key.pem')
  const release = verifyRuntimeRelease({ releasePath, publicKeyPath })
  const { archivePath, manifestDigest } = await verifyGuestImage({
    manifestPath: join(image, 'manifests/linux-amd64.json'),
    expectedPlatform: 'linux/amd64',
  })
  assert.equal(manifestDigest, release.manifestDigest)

  // A run from the sources keeps a copy of its own and mends it.
  const cache = join(folder, 'images')
  const cached = await cacheDevelopmentImage(cache, archivePath, release)
  // Zeros of the same length, so the size alone can't give the damage away.
  const damaged = Buffer.alloc(statSync(cached).size)
  writeFileSync(cached, damaged)
  assert.equal(await cacheDevelopmentImage(cache, archivePath, release), cached)
  assert.ok(readFileSync(cached).equals(readFileSync(archivePath)))
  writeFileSync(archivePath, damaged)
  // Without this the good cached copy would be returned before the damaged source is looked at.
  rmSync(cached)
  await assert.rejects(cacheDevelopmentImage(cache, archivePath, release), { code: 'RELEASE_CORRUPT' })

  const record = JSON.parse(readFileSync(releasePath, 'utf8'))
  // One byte more keeps the record well formed, so it is the signature that must fail.
  writeFileSync(releasePath, JSON.stringify({ ...record, archiveBytes: record.archiveBytes + 1 }))
  assert.throws(() => verifyRuntimeRelease({ releasePath, publicKeyPath }), {
    code: 'RELEASE_SIGNATURE',
    message: 'Runtime release signature verification failed',
  })
  const other = generateKeyPairSync('ed25519').publicKey
  // The record is still the altered one, yet the key ID is what gets reported: it is compared
  // before the signature is verified.
  writeFileSync(publicKeyPath, other.export({ type: 'spki', format: 'pem' }))
  assert.throws(() => verifyRuntimeRelease({ releasePath, publicKeyPath }), {
    code: 'RELEASE_SIGNATURE',
    message: 'Runtime release signing key ID does not match',
  })
})

test('a release record is judged member by member', () => {
  // The values are valid but not in their final form. Parsing lowers the case of the manifest
  // digest and adds its prefix, takes the prefix off the archive digest, turns "12" into 12 and
  // completes the URL with a slash.
  const record = {
    schemaVersion: 1,
    platform: 'linux/arm64',
    imageReference: 'image',
    manifestDigest: 'AB'.repeat(32),
    archiveSha256: `sha256:${'cd'.repeat(32)}`,
    archiveBytes: '12',
    artifactUrl: 'https://example.org',
    signature: { algorithm: 'ed25519', value: '', keyId: '' },
  }
  const { manifestDigest, archiveSha256, archiveBytes, artifactUrl } = parseRuntimeRelease(record)
  assert.deepEqual(
    [manifestDigest, archiveSha256, archiveBytes, artifactUrl],
    [`sha256:${'ab'.repeat(32)}`, 'cd'.repeat(32), 12, 'https://example.org/'],
  )
  // Apart from null, each case spoils one member of the valid record, so the message must name
  // that member. Repeating "ab" 31 times gives 62 hex digits instead of 64.
  const cases: [object | null, string][] = [
    [null, 'Runtime release schema is unsupported'],
    [{ ...record, platform: 'linux/386' }, 'Runtime release platform is invalid'],
    [{ ...record, manifestDigest: 'ab'.repeat(31) }, 'Runtime manifest digest is invalid'],
    [{ ...record, archiveBytes: 0 }, 'Runtime archive size is invalid'],
    [{ ...record, artifactUrl: 'http://example.org' }, 'Runtime artifact URL must use HTTPS'],
    [{ ...record, signature: { algorithm: 'rsa' } }, 'Runtime release signature metadata is invalid'],
  ]
  for (const [value, message] of cases) {
    assert.throws(() => parseRuntimeRelease(value), { code: 'RELEASE_CORRUPT', message })
  }
})
