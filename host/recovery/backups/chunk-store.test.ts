/*
 * Runs the chunk store end to end on real files in temporary folders. Each test writes an image,
 * captures it, and then rebuilds, verifies or measures it through the manifest that the capture
 * returned. The blocks a, b and c are shared constants, so a test can find or damage the chunk
 * file of a block by its hash. The last test passes altered manifests straight to the validator.
 */
import assert from 'node:assert/strict'
import { hash, randomBytes } from 'node:crypto'
import { existsSync, linkSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { deflateRawSync, inflateRawSync } from 'node:zlib'
import { sha256 } from '../stored-values.ts'
import { temporaryFolder } from '../testing/recoverable-app.ts'
import { createRecoveryChunkStore } from './chunk-store.ts'
import { validateExtentManifest } from './extent-manifest.ts'

/**
 * The smallest chunk size that the store accepts, which keeps the test images small.
 */
const CHUNK = 65_536
const zeros = Buffer.alloc(CHUNK)
/** The same in every run: random blocks now and then deflate to different sizes. */
const noise = (seed: string) => hash('shake256', seed, { outputLength: CHUNK, outputEncoding: 'buffer' })
const [a, b, c] = [noise('a'), noise('b'), noise('c')]

/**
 * A new store for each call. Every capture overwrites the same image file, while `rebuilt` is only
 * a path, because a restore must create that file itself.
 */
function openStore(t: TestContext) {
  const folder = temporaryFolder(t)
  const store = createRecoveryChunkStore({ root: join(folder, 'store'), chunkBytes: CHUNK })
  const image = join(folder, 'image.raw')
  const capture = (blocks: Buffer[], signal?: AbortSignal) => {
    writeFileSync(image, Buffer.concat(blocks))
    return store.captureFile(image, { signal })
  }
  return { store, capture, rebuilt: join(folder, 'rebuilt.raw') }
}

test('an image comes back byte for byte, and only its non-zero blocks are stored', async (t) => {
  const { store, capture, rebuilt } = openStore(t)
  // Every third block is zero, so 66 of the 100 are stored. That is more than a window of 32
  // buffers, which makes a capture and a rebuild reuse them.
  const many = Array.from({ length: 100 }, (_, index) => (index % 3 ? randomBytes(CHUNK) : zeros))
  const images = [[zeros, zeros], [Buffer.of(7)], [zeros, a, zeros, b.subarray(0, 100)], many]
  for (const blocks of images) {
    const { manifest } = await capture(blocks)
    // Zero blocks are told by identity and drop out. The third image leaves the offsets 65536 and
    // 196608.
    const offsets = blocks.flatMap((block, index) => (block === zeros ? [] : index * CHUNK))
    assert.deepEqual(
      manifest.extents.map(({ offset }) => offset),
      offsets,
    )
    assert.equal(manifest.rawSha256, sha256(Buffer.concat(blocks)))
    await store.restoreFile(manifest, rebuilt)
    assert.ok(readFileSync(rebuilt).equals(Buffer.concat(blocks)))
    rmSync(rebuilt)
  }
  assert.ok(inflateRawSync(readFileSync(store.chunkPath(sha256(a)))).equals(a))
})

test('equal blocks are stored once, and a collection keeps what any manifest needs', async (t) => {
  const { store, capture } = openStore(t)
  // Several threads may store the same block at once here, yet its bytes must count once in
  // `addedBytes`.
  const first = await capture([a, a, a, a, b])
  assert.equal(first.addedBytes, await store.totalBytes())
  assert.equal((await capture([a, b])).addedBytes, 0)
  const second = await capture([b, c])
  assert.equal(await store.storedBytes([first.manifest, second.manifest]), await store.totalBytes())

  // It shares a folder with the chunk of `a`, so the collection must delete the one, keep the
  // other and leave the folder standing.
  const foreign = join(dirname(store.chunkPath(sha256(a))), 'notes.txt')
  writeFileSync(foreign, 'kept')
  const reclaimedBytes = statSync(store.chunkPath(sha256(a))).size
  const collected = await store.garbageCollect([second.manifest])
  assert.deepEqual(collected, { removedChunks: 1, reclaimedBytes, retainedChunks: 2 })
  assert.ok(await store.verify(second.manifest, { full: true }))
  assert.ok(existsSync(foreign))
  await assert.rejects(store.verify(first.manifest), { code: 'RECOVERY_CHUNK_MISSING' })
})

test('a damaged chunk fails a rebuild, can still be measured, and is whole after the next capture', async (t) => {
  // Each damage passes the checks before the one it is meant for. The last is valid deflate data
  // of the wrong block, and it must be as long as the chunk of `b`, or the size check would answer
  // first.
  const damages: [RegExp, (path: string) => void][] = [
    [/missing some saved data/, (path) => rmSync(path)],
    [/not a trusted regular file/, (path) => linkSync(path, `${path}.link`)],
    [/size is invalid/, (path) => writeFileSync(path, '')],
    [/decompression failed/, (path) => writeFileSync(path, Buffer.alloc(statSync(path).size, 0xff))],
    [/integrity failed/, (path) => writeFileSync(path, deflateRawSync(c))],
  ]
  for (const [message, damage] of damages) {
    const { store, capture, rebuilt } = openStore(t)
    const { manifest } = await capture([a, b])
    damage(store.chunkPath(sha256(b)))
    await assert.rejects(store.verify(manifest, { full: true }), message)
    await assert.rejects(store.restoreFile(manifest, rebuilt), message)
    assert.equal(existsSync(rebuilt), false)
    assert.ok((await store.storedBytes([manifest])) > 0)
    // Storing `b` anew must not change the order of the extents. It also repairs the older
    // manifest, which names the same chunk.
    assert.deepEqual((await capture([b, a])).manifest.extents[1]!.hash, sha256(a))
    assert.ok(await store.verify(manifest, { full: true }))
  }
})

test('a rebuild proves the whole image, overwrites nothing and can be cancelled', async (t) => {
  const { store, capture, rebuilt } = openStore(t)
  const { manifest } = await capture([a, b])
  // The remaining chunk is whole and the lost block passes for zeros, so only the digest of the
  // whole image can tell.
  const withoutTail = { ...manifest, extents: manifest.extents.slice(0, 1) }
  await assert.rejects(store.restoreFile(withoutTail, rebuilt), /reconstruction integrity failed/)
  const signal = AbortSignal.abort()
  await assert.rejects(store.restoreFile(manifest, rebuilt, { signal }), { name: 'AbortError' })
  await assert.rejects(capture([c], signal), { name: 'AbortError' })
  // With `wx` this write succeeds only if both failed restores removed their file.
  writeFileSync(rebuilt, 'mine', { flag: 'wx' })
  await assert.rejects(store.restoreFile(manifest, rebuilt), { code: 'EEXIST' })
  assert.equal(readFileSync(rebuilt, 'utf8'), 'mine')
})

test('a manifest is refused when its extents could write where they should not', async (t) => {
  const { manifest } = await openStore(t).capture([a, b])
  const [first, second] = manifest.extents
  // Two blocks make 131072 bytes, so three extents are too many, and one that starts at 131072
  // lies past the end.
  const cases: [object, string][] = [
    [{ chunkBytes: 2 * CHUNK }, 'Recovery extent manifest is unsupported'],
    [{ logicalBytes: 0 }, 'Recovery logical size is invalid'],
    [{ extents: [first, second, second] }, 'Recovery extent manifest is invalid'],
    [{ extents: [second, first] }, 'Recovery extent is invalid'],
    [{ extents: [{ ...first, offset: 1 }] }, 'Recovery extent is invalid'],
    [{ extents: [{ ...first, offset: 2 * CHUNK }] }, 'Recovery extent is invalid'],
    [{ extents: [{ ...first, hash: '../../secret' }] }, 'Recovery extent is invalid'],
  ]
  for (const [change, message] of cases) {
    assert.throws(() => validateExtentManifest({ ...manifest, ...change }, CHUNK), { message })
  }
  // A size given as a decimal string is accepted and comes back as a number.
  assert.deepEqual(validateExtentManifest({ ...manifest, logicalBytes: `${2 * CHUNK}` }, CHUNK), manifest)
})
