/*
 * Builds one tree with plain files, links, a hard link and a pipe, then reads from it through both
 * ways of opening a file. The tests only read, so they can share the tree. A regular file gives
 * its bytes, a missing one null, and all else the caller's own refusal with no trace of what was
 * found.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { linkSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { inspect } from 'node:util'
import { readUntrustedFile } from './untrusted-file.ts'

const folder = mkdtempSync(join(tmpdir(), 'untrusted-'))
after(() => rmSync(folder, { recursive: true, force: true }))

const root = join(folder, 'source')
const outside = join(folder, 'outside')
mkdirSync(join(root, 'sub'), { recursive: true })
mkdirSync(outside)
writeFileSync(join(outside, 'hidden'), 'hidden text')
writeFileSync(join(root, 'plain'), 'plain text')
writeFileSync(join(root, 'sub', 'plain'), 'x'.repeat(100))
symlinkSync(join(outside, 'hidden'), join(root, 'link'))
symlinkSync('plain', join(root, 'inner-link'))
symlinkSync(outside, join(root, 'linked-folder'))
symlinkSync(join(outside, 'nowhere'), join(root, 'dangling'))
// This looks like a regular file even to `lstat`; only its link count of 2 gives it away.
linkSync(join(outside, 'hidden'), join(root, 'second-name'))
// Nobody writes to this pipe, so opening it without `O_NONBLOCK` would hang the test.
execFileSync('mkfifo', [join(root, 'pipe')])

// The root may itself be a link: only the steps below it must be real.
symlinkSync(root, join(folder, 'root-link'))

for (const descriptorPaths of [true, false]) {
  const options = {
    maxBytes: 100,
    refusal: 'Not a file of this app',
    code: 'INVALID_CONFIG',
    descriptorPaths,
  }
  const way = descriptorPaths ? 'by descriptors' : 'by paths'

  test(`a regular file below the root is read ${way}, and a missing one is null`, () => {
    assert.equal(readUntrustedFile(root, 'plain', options)?.toString(), 'plain text')
    // Exactly `maxBytes` long, so still allowed; the last assertion lowers the limit to 99 and is
    // refused.
    assert.equal(readUntrustedFile(join(folder, 'root-link'), 'sub/plain', options)?.length, 100)
    for (const missing of ['none', 'none/deeper', 'sub/none']) {
      assert.equal(readUntrustedFile(root, missing, options), null)
    }
  })

  test(`everything else is refused ${way}, in the words of the caller and at once`, () => {
    // Even a link that stays inside the root is refused. The last five fail on their steps alone,
    // before anything is opened: `..`, an empty step, `.` or a null character.
    const refused = [
      'link',
      'inner-link',
      'linked-folder/hidden',
      'dangling',
      'second-name',
      'pipe',
      'sub',
      'plain/deeper',
      '../outside/hidden',
      join(outside, 'hidden'),
      './plain',
      '',
      'pl\0ain',
    ]
    for (const path of refused) {
      assert.throws(
        () => readUntrustedFile(root, path, options),
        (error: Error & { code?: string }) => {
          assert.equal(error.message, 'Not a file of this app', path)
          assert.equal(error.code, 'INVALID_CONFIG')
          // Searches nested and hidden properties as well, since a cause attached to the error
          // could name a link's target.
          assert.doesNotMatch(
            inspect(error, { showHidden: true, depth: 9 }).replace(error.stack ?? '', ''),
            /hidden|outside/,
          )
          return true
        },
        path,
      )
    }
    assert.throws(() => readUntrustedFile(root, 'sub/plain', { ...options, maxBytes: 99 }), /Not a file/)
  })
}
