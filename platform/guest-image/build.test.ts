import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { placeGuestImage } from './build.ts'
import { fileSha256, type ImageFiles, imageFiles } from './signed-archive.ts'

const root = mkdtempSync(join(tmpdir(), 'place-image-'))
after(() => rmSync(root, { recursive: true, force: true }))

test('every set-up leaves a whole image, however the folder looked before', async () => {
  const files = imageFiles(process.arch as 'x64')
  const place = (folder: string) => placeGuestImage(join(root, folder), () => {})
  const path = (folder: string, file: keyof ImageFiles) => join(root, folder, files[file])
  const isWhole = async (folder: string) => {
    const { archiveSha256 } = JSON.parse(readFileSync(path(folder, 'release'), 'utf8'))
    return (await fileSha256(path(folder, 'archive'))) === archiveSha256
  }

  await Promise.all([place('one'), place('one'), place('other')])
  assert.deepEqual([await isWhole('one'), await isWhole('other')], [true, true])

  // Half-way killed, or meddled with.
  truncateSync(path('one', 'archive'), 1000)
  writeFileSync(path('one', 'release'), '{}')
  rmSync(path('one', 'publicKey'))
  await place('one')
  assert.equal(await isWhole('one'), true)
  assert.match(readFileSync(path('one', 'publicKey'), 'utf8'), /BEGIN PUBLIC KEY/)

  const { ctimeMs } = statSync(path('one', 'archive'))
  await place('one')
  assert.equal(statSync(path('one', 'archive')).ctimeMs, ctimeMs, 'nothing is written when nothing changed')
})
