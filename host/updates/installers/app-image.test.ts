/*
 * Replaces and starts real files in temporary folders, covering the swap, the refusals, a retry
 * after a failed start and a kill midway. The ordinary user is taken before the image is made,
 * since an image is accepted only when the effective user, who may not be root, owns it. Disposal
 * runs in reverse order of declaration.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import {
  chmodSync,
  mkdtempDisposableSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { actAsOrdinaryUser, hashOf } from '../testing/sample-release.ts'
import { assertUpdatableAppImage, removeCutOffReplacements, replaceAppImage } from './app-image.ts'
import { VerifiedAppImageUpdater } from './app-image-updater.ts'

/**
 * A script that does nothing and ends at once, so the updater can really start it.
 */
const NEW = '#!/bin/sh\n'
const expected = hashOf(Buffer.from(NEW))

function installed() {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'app-image-'))
  const [image, download] = [join(folder.path, 'image'), join(folder.path, 'download')]
  writeFileSync(image, 'old', { mode: 0o700 })
  writeFileSync(download, NEW)
  const contents = () =>
    Object.fromEntries(
      readdirSync(folder.path).map((name) => [name, readFileSync(join(folder.path, name), 'utf8')]),
    )
  return { folder: folder.path, image, download, contents, [Symbol.dispose]: () => folder.remove() }
}

test('only a verified copy takes the image’s place, and the old one is kept', async () => {
  using _user = actAsOrdinaryUser()
  using files = installed()
  const { image, download, contents } = files
  // The wrong hash fails on the copy, before any rename, so the error says that nothing was
  // replaced. The listing after it also proves that the temporary copy is gone.
  await assert.rejects(replaceAppImage(image, download, hashOf(Buffer.from('other'))), {
    message: /integrity/,
    replacementCompleted: false,
  })
  assert.deepEqual(contents(), { image: 'old', download: NEW })
  await replaceAppImage(image, download, expected)
  assert.deepEqual(contents(), { image: NEW, 'image.previous': 'old', download: NEW })
  // The download was written without this mode, so 0o700 can only come from the old image.
  assert.equal(statSync(image).mode & 0o777, 0o700)
})

test('an image behind a link, a read-only one and one of root’s are updated by hand', () => {
  assert.throws(() => assertUpdatableAppImage('/etc/passwd'), /needs a manual update/)
  using _user = actAsOrdinaryUser()
  using files = installed()
  // The link is the folder, and the image inside is a regular file. Only comparing the real path
  // with the given one reveals it.
  symlinkSync(files.folder, join(files.folder, 'link'))
  assert.throws(
    () => assertUpdatableAppImage(join(files.folder, 'link', 'image')),
    /regular, directly writable/,
  )
  chmodSync(files.image, 0o500)
  assert.throws(() => assertUpdatableAppImage(files.image), /needs a manual update/)
})

test('after a failed start the lock is taken again, and a retry only starts', async () => {
  using _user = actAsOrdinaryUser()
  using files = installed()
  const log: string[] = []
  const updater = new VerifiedAppImageUpdater(files.image, {
    releaseSingleInstanceLock: async () => void log.push('release'),
    requestSingleInstanceLock: async () => log.push('take') > 0,
    quit: () => log.push('quit'),
  })
  // The new image takes over the old mode, so without the execute bit the replacement succeeds and
  // the start fails with EACCES.
  chmodSync(files.image, 0o600)
  await assert.rejects(updater.install({ file: files.download, expected }), { code: 'EACCES' })
  chmodSync(files.image, 0o700)
  await updater.install({ file: files.download, expected })
  // A second replacement would have put the new script in image.previous; finding the old content
  // there shows that the retry skipped it. The failed start did not quit the application.
  assert.deepEqual([log, files.contents()['image.previous']], [['release', 'take', 'release', 'quit'], 'old'])
})

test('killed at any moment, the image and the previous one are whole releases, and the next start removes the rest', async () => {
  for (let kill = 0; kill < Number(process.env.QUORLIN_KILLS ?? 4); kill++) {
    using folder = mkdtempDisposableSync(join(tmpdir(), 'app-image-'))
    // Temporary folders are made for their owner alone, and the ordinary user has to remove files
    // here later.
    chmodSync(folder.path, 0o777)
    const worker = spawn(
      process.execPath,
      [join(import.meta.dirname, '../testing/replace-crash-worker.ts'), folder.path],
      { stdio: ['ignore', 'pipe', 'inherit'] },
    )
    const ended = once(worker, 'exit')
    // Waiting for the exit as well keeps a worker that dies early from hanging the test; the check
    // of the signal then reports it.
    await Promise.race([once(worker.stdout, 'data'), ended])
    const moment = randomInt(100)
    await sleep(moment)
    worker.kill('SIGKILL')
    assert.deepEqual(await ended, [null, 'SIGKILL'])
    // A whole release is 1 MiB of one repeated byte, so comparing with a buffer filled from the
    // first byte exposes any mixture or short file.
    for (const name of ['image', 'image.previous']) {
      const content = readFileSync(join(folder.path, name))
      assert.ok(content.equals(Buffer.alloc(1024 * 1024, content[0])), `${name} is torn after ${moment} ms`)
    }
    // Shares the prefix of the temporary files but has no 36-character identifier, so the cleaning
    // must leave it.
    writeFileSync(join(folder.path, '.quorlin-update-notes'), '')
    using _user = actAsOrdinaryUser()
    await removeCutOffReplacements(join(folder.path, 'image'))
    assert.deepEqual(readdirSync(folder.path).sort(), [
      '.quorlin-update-notes',
      'a',
      'b',
      'image',
      'image.previous',
    ])
  }
})
