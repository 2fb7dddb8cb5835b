/*
 * Exercises publishing and verifying Shape bundles on real folders, with one owner and one member
 * that all tests share. Most cases build a tree in a fresh folder, publish it with `publishTree`,
 * then change the source, the bundle or the key epoch and look at what `verify` or the next
 * publication makes of it. The last two deal with the limits for sharing and with the estimated
 * size of a transfer.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { appendFileSync, linkSync, mkdtempSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { writeTree } from '../../../tests/support/write-tree.ts'
import { SharingDevices } from '../../membership/testing/sharing-devices.ts'
import { shapeSourceDigest, verifyShapeBundle } from './shape-bundle.ts'
import { shapeSourceInventory } from './shape-files.ts'
import { assertShareable, sealedBytes } from './shape-limits.ts'
import { framesOf, publishTree } from './testing/shape-devices.ts'

const devices = await SharingDevices.start({ members: 1 })
after(() => devices.dispose())
const { owner } = devices
const { certificate } = owner.authority()
const newFolder = () => mkdtempSync(join(owner.root, 'case-'))
/**
 * Replaces the epoch alone, so a case can verify under a later one than the bundle was signed in.
 */
const verify = (bundleDir: string, keyEpoch = 1, earlierEpoch = false) =>
  verifyShapeBundle({
    bundleDir,
    workspaceId: certificate.workspaceId,
    publisherCertificate: { ...certificate, keyEpoch },
    earlierEpoch,
  })

test('a source has one id in every language, whatever is installed, built or secret beside it', async () => {
  // Neither the order of character codes nor one of folders: `a.txt` precedes `A.txt`, whose code
  // is lower, and `src.d` precedes `src/a`.
  const ordered = [
    'a.txt',
    'A.txt',
    'ä.txt',
    'aa.txt',
    'package.json',
    'README.md',
    'src_c/y',
    'src.d',
    'src/a',
    'z',
  ]
  const files = Object.fromEntries(ordered.map((path) => [path, path]))
  const plain = writeTree(newFolder(), files)
  assert.deepEqual(
    shapeSourceInventory(plain).map(({ path }) => path),
    ordered,
  )

  // None of these additions may change the id, and the link inside `node_modules` may not cause a
  // refusal.
  const used = writeTree(newFolder(), { ...files, 'src/.envrc': '', 'dist/a': '', 'node_modules/a': '' })
  symlinkSync('/', join(used, 'node_modules', 'link'))
  const script = `const { shapeIdOf, shapeSourceInventory } = await import(process.argv[1])
    console.log(new Intl.Collator().resolvedOptions().locale, shapeIdOf(shapeSourceInventory(process.argv[2])))`
  // Danish sorts `aa` and `ä` after `z`, so an order taken from the locale would differ here. The
  // locale is fixed when a process starts, hence the child, which also prints it to prove that
  // Danish was in force.
  const inDanish = execFileSync(
    process.execPath,
    ['-e', script, import.meta.resolve('./shape-files.ts'), used],
    {
      env: { LC_ALL: 'da_DK.UTF-8' },
      encoding: 'utf8',
    },
  )
  assert.equal(inDanish.trim(), `da-DK ${await shapeSourceDigest(plain)}`)
})

test('a link never brings a file of the person’s into a bundle', async () => {
  // A hard link looks like an ordinary file and shows only in the link count, so both kinds are
  // tried.
  for (const link of [symlinkSync, linkSync]) {
    const folder = writeTree(newFolder(), { secret: 'key', 'source/src/app.js': '' })
    link(join(folder, 'secret'), join(folder, 'source/src/linked'))
    await assert.rejects(publishTree(owner, folder, {}), /contains an unsafe link/)
    // The refusal leaves no `published` folder behind.
    assert.deepEqual(readdirSync(folder), ['secret', 'source'])
  }
})

test('only the owner publishes, and the same source again is signed anew only in a new epoch', async () => {
  const folder = newFolder()
  await assert.rejects(publishTree(devices.member(0), folder, {}), /Only the workspace owner/)
  const first = await publishTree(owner, folder, { 'app.js': 'one' })
  // Equal despite the other `createdAt`, so the existing bundle was used again and not signed
  // anew.
  assert.deepEqual(await publishTree(owner, folder, {}, { createdAt: 'later' }), first)
  await assert.rejects(verify(first.root, 2), {
    code: 'INVALID_SHAPE',
    message: 'Shape publisher is unauthorized',
  })
  await verify(first.root, 2, true)

  // The source is unchanged, so the new signature must leave the id as it was.
  const renewed = await publishTree(
    owner,
    folder,
    {},
    { publisherCertificate: { ...certificate, keyEpoch: 2 } },
  )
  assert.equal((await verify(renewed.root, 2)).shapeId, first.shapeId)
})

test('a bundle that a power cut has damaged is made anew from the source', async () => {
  const folder = newFolder()
  const { root, shapeId } = await publishTree(owner, folder, { 'app.js': 'one' })
  // Three bytes replace the three of `one`, so the size still fits and only the content gives the
  // damage away.
  writeFileSync(join(root, 'source/app.js'), '\0\0\0')
  await publishTree(owner, folder, {})
  assert.equal((await verify(root)).shapeId, shapeId)
})

test('a changed source or changed metadata fails the verification', async () => {
  const { root, ...metadata } = await publishTree(owner, newFolder(), { 'app.js': 'one' })
  appendFileSync(join(root, 'source/app.js'), '!')
  await assert.rejects(verify(root), { code: 'INVALID_SHAPE', message: 'Shape source digest is invalid' })
  // The source is still altered from above, yet the signature is what the error names, so it is
  // checked before the source digest.
  writeFileSync(join(root, 'shape.json'), JSON.stringify({ ...metadata, added: true }))
  await assert.rejects(verify(root), { code: 'INVALID_SHAPE', message: 'Shape signature is invalid' })
})

test('what the app writes during a publication is signed with the rest', async () => {
  const folder = newFolder()
  // Changes the source from `one` to `two` while the publication is under way; the id must be that
  // of `two`.
  const admit = () => writeFileSync(join(folder, 'source/app.js'), 'two')
  const { root, shapeId } = await publishTree(owner, folder, { 'app.js': 'one' }, { admit })
  assert.equal((await verify(root)).shapeId, await shapeSourceDigest(join(folder, 'source')))
  // A single folder, so no bundle of the earlier content remains.
  assert.deepEqual(readdirSync(join(folder, 'published')), [shapeId])
})

test('a source that could never arrive is refused with a sentence that says why', () => {
  const files = (paths: string[], bytes = 1) => paths.map((path) => ({ path, bytes, sha256: '0'.repeat(64) }))
  const many = (count: number) =>
    Array.from({ length: count }, (_, index) => `src/components/part-${index}.tsx`)
  assertShareable(files(many(5_000)))
  // The first pair is one visible name, with `é` composed and decomposed. Four files of 25 MiB
  // make exactly 100 MiB, each within its own limit, and are still refused. The 9,000 files stay
  // below `SHAPE_MAX_FILES`, so it is the 1 MiB limit that stops them.
  for (const [inventory, userMessage] of [
    [files(['e\u0301.txt', '\u00e9.txt']), /both named/],
    [files(['back\\slash']), /can’t be shared/],
    [files(['film.mp4'], 25 * 2 ** 20 + 1), /film.mp4.*25 MiB/],
    [files(many(4), 25 * 2 ** 20), /100 MiB/],
    [files(many(9_000)), /too many files.*1 MiB/],
  ] as const) {
    assert.throws(() => assertShareable(inventory), { userMessage })
  }
})

test('the room that a transfer is said to need is a little more than its sealed frames take', async () => {
  // Twenty files of one byte make the cost of each frame count, and the large one the cost of
  // encoding content.
  const small = Array.from({ length: 20 }, (_, index) => [`src/${index}.js`, 'x'])
  const { root } = await publishTree(owner, newFolder(), {
    ...Object.fromEntries(small),
    big: randomBytes(2 ** 20),
  })
  const crypto = owner.crypto()
  const sizes = (await framesOf(root)).map(
    (payload) =>
      JSON.stringify(crypto.seal({ type: 'shape', payload, senderIdentity: owner.identity })).length,
  )
  const ratio =
    sealedBytes(shapeSourceInventory(join(root, 'source'))) / sizes.reduce((sum, size) => sum + size)
  // For frames of 1,000,000 characters the estimate must lie between 1,000,000 and 1,050,000:
  // never too little room, and at most 5% too much.
  assert(ratio > 1 && ratio < 1.05, `${ratio}`)
})
