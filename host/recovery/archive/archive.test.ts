/*
 * Exports small folders, imports them again, and checks both the result and what is refused.
 * Damage is tested in two ways: by changing bytes of a finished archive, which the cryptography
 * has to notice, and by sealing handmade records with the right password, which only the record
 * checks can stop. Each case works in a folder from `prepare`, so that its listing shows whether a
 * failed import or export left something behind.
 */
import assert from 'node:assert/strict'
import { createDecipheriv, randomBytes, scryptSync } from 'node:crypto'
import { readdirSync, readFileSync, statSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { gunzipSync } from 'node:zlib'
import { readTree } from '../../../tests/support/read-tree.ts'
import { writeTree } from '../../../tests/support/write-tree.ts'
import { sha256 } from '../stored-values.ts'
import { temporaryFolder } from '../testing/recoverable-app.ts'
import { type ArchiveExportOptions, exportRecoveryArchive, writeSealedPayload } from './archive-export.ts'
import { type ArchiveProgress, framed, PAYLOAD_FORMAT, PAYLOAD_MANIFEST_PATH } from './archive-format.ts'
import { importRecoveryArchive } from './archive-import.ts'

/**
 * The "ä" takes two bytes in UTF-8, so these 8 characters are 9 bytes. The format test hands the
 * same string to plain scrypt and so fixes the encoding.
 */
const password = 'pässword'
/**
 * Random hex shrinks only to about half, which keeps the payload well over 500 bytes; the case
 * that flips a byte 500 from the end relies on that.
 */
const FILES = { 'a.txt': 'first', 'deep/er/b.txt': randomBytes(2000).toString('hex'), empty: '' }

function prepare(t: TestContext) {
  const folder = temporaryFolder(t)
  // `destination` is only a path here, since an import refuses one that exists.
  const [sourceDir, archive, destination] = [
    join(folder, 'source'),
    join(folder, 'archive'),
    join(folder, 'out'),
  ]
  writeTree(sourceDir, FILES)
  return {
    ...{ sourceDir, archive, destination },
    // `more` is spread last, so a test can add options or replace the defaults.
    pack: (more?: Partial<ArchiveExportOptions>) =>
      exportRecoveryArchive({ sourceDir, destination: archive, password, ...more }),
    // The exact listing proves that neither the destination nor a staging folder remains. It
    // expects the archive to have been written already.
    async refuses(message: string | RegExp, given = password) {
      await assert.rejects(importRecoveryArchive({ archive, destination, password: given }), { message })
      assert.deepEqual(readdirSync(folder), ['archive', 'source'])
    },
    entries: () => readdirSync(folder),
  }
}

test('files come back as they were, a disk of zeros as holes, with progress after each', async (t) => {
  const { pack, sourceDir, archive, destination } = prepare(t)
  // Eight full pieces of zeros, which become holes, and a tail of 5 bytes, which is written.
  truncateSync(join(sourceDir, 'empty'), 8 * 2 ** 20 + 5)
  const progress: ArchiveProgress[] = []
  const onProgress = (step: ArchiveProgress) => progress.push(step)
  const exported = await pack({ metadata: { pointId: 'p' }, onProgress })
  const imported = await importRecoveryArchive({ archive, destination, password, onProgress })
  assert.deepEqual(imported.manifest, exported.manifest)
  // The exported files sit under `point` in the archive, apart from the manifest.
  assert.deepEqual(readTree(join(destination, 'point')), readTree(sourceDir))
  // `blocks` counts units of 512 bytes. Less than 1 MiB on disk for a file of over 8 MiB shows
  // that the holes were kept.
  assert.ok(statSync(join(destination, 'point/empty')).blocks * 512 < 2 ** 20)
  const { totalBytes } = progress[0]!
  // Three files and the manifest make four steps each way, so indexes 3 and 7 are the last of the
  // export and of the import. Both must arrive at the same total.
  assert.deepEqual(
    [progress.length, progress[3], progress[7]],
    [
      8,
      { phase: 'exporting', completedBytes: totalBytes, totalBytes },
      { phase: 'importing', completedBytes: totalBytes, totalBytes: null },
    ],
  )
})

test('the file is in the documented format, which a few lines of standard cryptography can read', async (t) => {
  const { pack, archive } = prepare(t)
  await pack()
  const file = readFileSync(archive)
  // Sizes and names are written out here instead of imported, so that a changed constant fails
  // this test.
  assert.equal(file.toString('latin1', 0, 17), 'QUORLIN-RECOVERY\0')
  const prefix = file.subarray(0, 21 + file.readUInt32BE(17))
  const { kdf, keyWrap, payload } = JSON.parse(prefix.subarray(21).toString())
  const bytes = (text: string) => Buffer.from(text, 'base64url')
  const decrypt = (key: Buffer, iv: string, additional: Buffer, tag: Buffer, ciphertext: Buffer) => {
    const decipher = createDecipheriv('aes-256-gcm', key, bytes(iv)).setAAD(additional).setAuthTag(tag)
    return Buffer.concat([decipher.update(ciphertext), decipher.final()])
  }
  // The costs are fixed too, not read from the header, so this also notices a change to what is
  // written.
  const wrappingKey = scryptSync(password, bytes(kdf.salt), 32, { N: 32_768, r: 8, p: 1, maxmem: 2 ** 26 })
  const label = Buffer.from('quorlin-recovery/key-wrap/v1')
  const key = decrypt(wrappingKey, keyWrap.iv, label, bytes(keyWrap.tag), bytes(keyWrap.ciphertext))
  // Between the prefix and the last 16 bytes lies the ciphertext, with the whole prefix as
  // additional data.
  const records = gunzipSync(
    decrypt(key, payload.iv, prefix, file.subarray(-16), file.subarray(prefix.length, -16)),
  )
  // The first four bytes hold the record's length and its JSON starts at byte 4.
  const first = JSON.parse(records.toString('utf8', 4, 4 + records.readUInt32BE()))
  assert.equal(first.path, '.quorlin/archive-manifest.json')
})

test('a wrong password, a changed byte or a cut file is refused and leaves nothing', async (t) => {
  const { pack, archive, refuses } = prepare(t)
  await pack()
  const sound = readFileSync(archive)
  const wrongKey = 'Recovery password is incorrect or the archive key wrapper was changed'
  const forged = 'Recovery archive authentication failed'
  // `with` returns a changed copy, so each case starts from the sound archive. A negative position
  // counts from the end: -1 is in the tag, -500 in the ciphertext.
  const flip = (at: number) => sound.with(at, sound.at(at)! ^ 1)
  // Latin-1 maps each byte to one character and back, so the binary payload survives. The
  // replacements used below keep the header's length, which would otherwise no longer match.
  const edit = (from: string | RegExp, to: string) =>
    Buffer.from(sound.toString('latin1').replace(from, to), 'latin1')
  await refuses(wrongKey, 'password')
  await refuses('Recovery password must contain 1-1024 UTF-8 bytes', 'ä'.repeat(513))
  // One byte more or less at the end shifts what is read as the tag. A cut at 100 bytes falls
  // inside the header, and 36 is one below the smallest size. The replaced IV still decodes to 12
  // bytes, so only the tag can refuse it. An N of 16,384 is allowed but derives another key, so it
  // looks like a wrong password.
  const cases: [Uint8Array, string][] = [
    [flip(0), 'Recovery archive format is invalid'],
    [flip(-1), forged],
    [flip(-500), forged],
    [sound.subarray(0, -1), forged],
    [Buffer.concat([sound, Buffer.of(0)]), forged],
    [sound.subarray(0, 100), 'Recovery archive header is incomplete'],
    [sound.subarray(0, 36), 'Recovery archive file is invalid'],
    [edit(/"iv":"[\w-]{16}","compression"/, '"iv":"AAAAAAAAAAAAAAAA","compression"'), forged],
    [edit('"N":32768', '"N":16384'), wrongKey],
    [edit('"N":32768', '"N":32769'), 'Recovery scrypt N is invalid'],
    [edit('"p":1', '"p":5'), 'Recovery scrypt p is invalid'],
    [edit('"version":1', '"version":2'), 'Recovery archive version is unsupported'],
  ]
  for (const [content, message] of cases) {
    writeFileSync(archive, content)
    await refuses(message)
  }
})

test('a byte changed early in a long archive is refused too', async (t) => {
  const { pack, archive, refuses } = prepare(t)
  // Noise doesn't compress, so the payload spans several 1 MiB pieces. The changed byte is in the
  // first, which is decrypted and passed on long before the tag is checked.
  await pack({ virtualFiles: { 'state/noise': randomBytes(3 * 2 ** 20) } })
  const sound = readFileSync(archive)
  writeFileSync(archive, sound.with(100_000, sound[100_000]! ^ 1))
  // Which check notices first depends on where the damage surfaces, and either one will do.
  await refuses(/authentication failed|file integrity failed/)
})

test('records that someone wrote by hand reach nothing outside the destination', async (t) => {
  const record = (value: object) => framed(value, 16_384, 'too large')
  // `text.length` equals the size in bytes only because the texts are ASCII.
  const describe = (path: string, text: string) => ({ path, size: text.length, sha256: sha256(text) })
  // `files` is what the archive holds and `listed` what its manifest claims; `end` overrides
  // fields of the end record.
  const payload = (files: [string, string][], listed = files, end = {}) => {
    // There is no `createdAt`, as each case is refused before that field is read.
    const manifest = JSON.stringify({ ...PAYLOAD_FORMAT, files: listed.map((file) => describe(...file)) })
    const all: [string, string][] = [[PAYLOAD_MANIFEST_PATH, manifest], ...files]
    const totalBytes = all.reduce((sum, [, text]) => sum + text.length, 0)
    return [
      ...all.flatMap(([path, text]) => [
        record({ type: 'file', ...describe(path, text) }),
        Buffer.from(text),
      ]),
      record({ type: 'end', entries: all.length, totalBytes, ...end }),
    ]
  }
  const one: [string, string] = ['a', 'x']
  // Each case breaks one rule. `entries: 1` is wrong because the manifest counts as well, which
  // makes 2. In the last case "y" has the declared size but not the digest of "x".
  const cases: [Buffer[], RegExp][] = [
    [payload([['../escaped', 'x']]), /path escapes its root/],
    [payload([['a/../../escaped', 'x']]), /path escapes its root/],
    [payload([['/escaped', 'x']]), /path is invalid/],
    [payload([['..\\escaped', 'x']]), /path is invalid/],
    [payload([one, one]), /duplicate paths/],
    [payload([one, ['a/b', 'x']]), /duplicate paths/],
    [payload([one], []), /inventory does not match/],
    [payload([], [one]), /inventory does not match/],
    [payload([one, ['b', 'x']], [one, one]), /inventory does not match/],
    [payload([one], [one], { entries: 1 }), /end record is invalid/],
    [[...payload([one]), Buffer.of(0)], /end record is invalid/],
    [[record({ type: 'link', path: 'a' })], /record type is invalid/],
    [[record({ type: 'file', ...describe('a', 'x') }), Buffer.from('y')], /file integrity failed: a/],
  ]
  for (const [records, message] of cases) {
    const { archive, refuses } = prepare(t)
    // Sealed with a valid tag, so a refusal can't come from the authentication.
    await writeSealedPayload(archive, password, records)
    await refuses(message)
  }
})

test('a failed export leaves the file that was at the destination', async (t) => {
  const { pack, archive, sourceDir, entries } = prepare(t)
  writeFileSync(archive, 'last week')
  await assert.rejects(pack({ onProgress: () => assert.fail('the drive was pulled') }), /drive was pulled/)
  // The metadata is stored in the manifest, and 2 ** 24 characters alone reach its limit of 16
  // MiB.
  await assert.rejects(pack({ metadata: 'x'.repeat(2 ** 24) }), /Recovery archive manifest is too large/)
  symlinkSync('/etc/passwd', join(sourceDir, 'link'))
  await assert.rejects(pack(), /Recovery archives cannot contain links/)
  // Checked once after all three failures: the old content is intact and no temporary file lies
  // beside it.
  assert.deepEqual([readFileSync(archive, 'utf8'), entries()], ['last week', ['archive', 'source']])
})
