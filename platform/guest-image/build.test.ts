/*
 * Places a real guest image in a temporary folder, damages it, and checks after each repair that
 * the archive has the hash its release file names.
 */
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
  const place = () => placeGuestImage(root, () => {})
  const path = (file: keyof ImageFiles) => join(root, files[file])
  const isWhole = async () => {
    const { archiveSha256 } = JSON.parse(readFileSync(path('release'), 'utf8'))
    return (await fileSha256(path('archive'))) === archiveSha256
  }

  // Two set-ups with the same target at once: the lock makes one wait, and it should then find the
  // work done.
  await Promise.all([place(), place()])
  assert.equal(await isWhole(), true)

  // Half-way killed, or meddled with.
  truncateSync(path('archive'), 1000)
  writeFileSync(path('release'), '{}')
  rmSync(path('publicKey'))
  await place()
  assert.equal(await isWhole(), true)
  assert.match(readFileSync(path('publicKey'), 'utf8'), /BEGIN PUBLIC KEY/)

  // Unlike the modification time, which `cp --archive` carries over, this one changes with every
  // write or rename, so an unneeded copy would show.
  const { ctimeMs } = statSync(path('archive'))
  await place()
  assert.equal(statSync(path('archive')).ctimeMs, ctimeMs, 'nothing is written when nothing changed')
})
