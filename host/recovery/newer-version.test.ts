/*
 * Checks that data from a newer version is refused with its own error code, and is neither called
 * damaged nor removed. Most of the cases start from an app with one exported point, then change
 * the archive's header, its records, the point or disk image inside it, or the points already
 * stored. Imports that are refused must leave no files behind. Real damage and older runtimes have
 * codes of their own, so the tests also pin down which finding wins.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { writeTree } from '../../tests/support/write-tree.ts'
import { writeSealedPayload } from './archive/archive-export.ts'
import { ARCHIVE_MAGIC, framed, PAYLOAD_FORMAT, PAYLOAD_MANIFEST_PATH } from './archive/archive-format.ts'
import { sealPoint } from './points/point-folder.ts'
import { sha256 } from './stored-values.ts'
import { forgeArchive, type OpenedArchive } from './testing/forged-archive.ts'
import { openRecoverableApp, temporaryFolder } from './testing/recoverable-app.ts'

const PASSWORD = 'secret'
const NEWER = { code: 'RECOVERY_NEEDS_UPDATE' }

/**
 * Spreading the app copies its symbol-keyed disposer too, on which `await using` in the tests
 * depends.
 */
async function exportedApp(t: TestContext) {
  const root = temporaryFolder(t)
  const archive = join(root, 'archive')
  const app = await openRecoverableApp(root)
  writeTree(app.paths.sourceDir, { 'server.mjs': 'first' })
  app.disk.data = 'first data'
  const point = await app.recovery.capture()
  await app.recovery.export(point.id, archive, PASSWORD)
  return { ...app, root, archive, point }
}

const record = (value: object) => framed(value, 16_384, 'too large')

test('a newer archive is known by its header, with any password and whatever else has changed', async (t) => {
  await using app = await exportedApp(t)
  const file = readFileSync(app.archive)
  // The header's length is a 32-bit number at byte 17, right after the magic bytes, and its JSON
  // starts at byte 21. A header of 500 bytes would end at 521, where the sealed payload begins.
  const end = 21 + file.readUInt32BE(17)
  const { kdf, keyWrap, payload, ...header } = JSON.parse(file.toString('utf8', 21, end))
  // The first two raise the version and drop or reshape the other sections, so the version has to
  // be judged before their form. The rest keep the version and change a single algorithm or
  // parameter, which must count as newer as well.
  const headers = [
    { ...header, version: 2 },
    { ...header, version: 2, kdf: 'none', payload: [] },
    { ...header, kdf: { name: 'argon2id' }, keyWrap, payload },
    { ...header, kdf: { ...kdf, N: 2 ** 20 }, keyWrap, payload },
    { ...header, kdf, keyWrap: { algorithm: 'aes-256-gcm-siv' }, payload },
    { ...header, kdf, keyWrap, payload: { ...payload, compression: 'zstd' } },
    { ...header, kdf, keyWrap, payload: { ...payload, framing: 'records-v2' } },
  ]
  for (const given of headers) {
    writeFileSync(app.archive, Buffer.concat([ARCHIVE_MAGIC, record(given), file.subarray(end)]))
    // The password is wrong on purpose: the answer has to come from the header, before any key is
    // derived from it.
    await assert.rejects(app.recovery.import(app.archive, 'any'), NEWER, JSON.stringify(given))
  }
  assert.deepEqual(app.leftovers(), [])
})

test('records and a list of files that only a newer version knows are no damage, unless the archive has some', async (t) => {
  await using app = await exportedApp(t)
  // The text is plain ASCII, so its length in characters is also the size in bytes that the record
  // must state.
  const manifest = JSON.stringify({ ...PAYLOAD_FORMAT, version: 2 })
  const listed = { path: PAYLOAD_MANIFEST_PATH, size: manifest.length, sha256: sha256(manifest) }
  const end = record({ type: 'end', entries: 1, totalBytes: manifest.length })
  // The first payload holds a well-formed manifest of version 2, the second a record type that
  // this version doesn't know.
  const payloads = [
    [record({ type: 'file', ...listed }), Buffer.from(manifest), end],
    [record({ type: 'folder', path: 'point/source/empty' }), end],
  ]
  for (const payload of payloads) {
    rmSync(app.archive)
    await writeSealedPayload(app.archive, PASSWORD, payload)
    await assert.rejects(app.recovery.import(app.archive, PASSWORD), NEWER)
    const file = readFileSync(app.archive)
    // Flips the lowest bit of the last byte in a copy. Damage outranks the newer format, so the
    // reader has to go through the archive to its end before it may ask for an update.
    writeFileSync(app.archive, file.with(-1, file.at(-1)! ^ 1))
    await assert.rejects(app.recovery.import(app.archive, PASSWORD), { code: 'RECOVERY_ARCHIVE_DAMAGED' })
  }
  assert.deepEqual(app.leftovers(), [])
})

test('a newer point or disk image in an archive is no damage, in this app or as another', async (t) => {
  await using app = await exportedApp(t)
  // Fails if it is ever called: an import under another app's ID must be refused before a private
  // copy is made.
  const importPrivateCopy = () => assert.fail()
  await using other = await openRecoverableApp(temporaryFolder(t), {
    id: crypto.randomUUID(),
    importPrivateCopy,
  })
  // Merges at the top level only, so a change to `volume` has to spread the old volume itself to
  // keep its other fields.
  const changeData =
    (change: (metadata: Record<string, unknown> & { volume: object }) => object) =>
    ({ state }: OpenedArchive) => {
      const path = join(state, 'metadata.json')
      const metadata = JSON.parse(readFileSync(path, 'utf8'))
      writeFileSync(path, JSON.stringify({ ...metadata, ...change(metadata) }))
    }
  // A case without a code expects the newer-version error. Runtime 0.7.10 counts as newer and
  // 0.7.7 as incompatible, which needs a comparison number by number: as text, 0.7.10 sorts before
  // 0.7.7.
  const cases: [(opened: OpenedArchive) => void, code?: string][] = [
    [
      ({ point, manifest }) => {
        Object.assign(manifest, { version: 5 })
        // A file that this version requires is gone too, so the version must be read before the
        // point's files are checked.
        rmSync(join(point, 'preferences.json'))
      },
    ],
    [changeData(() => ({ schemaVersion: 4 }))],
    [changeData(() => ({ runtimeVersion: 'microsandbox@0.7.10' }))],
    [changeData(({ volume }) => ({ volume: { ...volume, filesystem: 'btrfs' } }))],
    [changeData(() => ({ runtimeVersion: 'microsandbox@0.7.7' })), 'RECOVERY_POINT_INCOMPATIBLE'],
  ]
  for (const [change, code = NEWER.code] of cases) {
    const archive = await forgeArchive(app.archive, PASSWORD, change)
    for (const { recovery, leftovers } of [app, other]) {
      await assert.rejects(recovery.import(archive, PASSWORD), { code })
      assert.deepEqual(leftovers(), [])
    }
  }
})

test('after a return to this version, newer points are kept and not called damaged', async (t) => {
  await using app = await exportedApp(t)
  const { recovery, paths, point } = app
  // For this point only the backup behind it is made newer, while the first point gets a newer
  // manifest itself.
  const newerData = await recovery.capture({ kind: 'automatic' })
  await sealPoint(join(paths.recoveryDir, point.id), { ...point, version: 5 as never })
  const folder = readdirSync(paths.stateBackupsDir).find((name) => name.endsWith(newerData.state!.backupId!))!
  const path = join(paths.stateBackupsDir, folder, 'metadata.json')
  writeFileSync(path, JSON.stringify({ ...JSON.parse(readFileSync(path, 'utf8')), schemaVersion: 4 }))

  app.disk.data = 'later data'
  // Capturing runs retention and clean-up, which must pass over both newer items.
  const { id } = await recovery.capture()
  const listed = Object.fromEntries((await recovery.list()).map((found) => [found.id, found]))
  // The second point reads normally, so the list shows nothing unusual about it. Its newer backup
  // comes to light only when a restore is tried.
  assert.deepEqual(
    [id, newerData.id, point.id].map((each) => [listed[each]?.damaged, listed[each]?.newer]),
    [
      [undefined, undefined],
      [undefined, undefined],
      ['This Recovery point needs a newer version of Quorlin. It isn’t damaged.', true],
    ],
  )
  for (const each of [newerData.id, point.id]) await assert.rejects(recovery.restore(each), NEWER)
  // The backup's metadata is still there with its newer schema, so nothing has removed or
  // rewritten it.
  assert.equal(readFileSync(path, 'utf8').includes('"schemaVersion":4'), true)
})
