/*
 * Kills Quorlin in the middle of a backup and again in the middle of a restore, and expects the
 * next start to show today's app, not the recovery point's. One installation goes through both, so
 * the second round runs on what the first has left. Each kill waits for a temporary entry to turn
 * up on disk instead of a fixed delay.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { enterClosedWorld } from '../support/closed-world.ts'
import { writeTree } from '../support/write-tree.ts'
import { addNote, notesApp, shownNotes } from './notes-app.ts'

const world = await enterClosedWorld()

const LOCAL = { '.env': 'TOKEN=today', '.git/HEAD': 'ref: refs/heads/main' }
/**
 * Version and second note are both newer than the point, so a restore that got through in part
 * shows up as a difference.
 */
const TODAY = { version: 'today', notes: ['saved', 'added since'] }

// `interruptions.test.ts` tries many moments on the services alone. These are the ones at which the guest matters.
test('killed while the disk is copied or replaced, Quorlin opens the app as it was', async () => {
  await using quorlin = await world.install()
  const paths = await quorlin.addApp({ name: 'Plants', files: notesApp('saved') })
  await quorlin.start()
  await addNote(quorlin, 'saved')
  const { point } = await quorlin.call('recovery-create')
  // It starts again after the point, and would read half-written files.
  await quorlin.appIsLive()
  writeTree(paths.sourceDir, { ...notesApp('today'), ...LOCAL })
  await addNote(quorlin, 'added since')

  const entries = (folder: string, pattern: RegExp) =>
    readdirSync(folder).filter((name) => pattern.test(name))
  const volumes = join(quorlin.paths.microsandboxHome, 'volumes')
  const diskFiles = (pattern: RegExp) =>
    readdirSync(volumes, { withFileTypes: true })
      .filter((entry) => entry.isDirectory())
      .flatMap(({ name }) => entries(join(volumes, name), pattern))
  async function killWhen(what: string, look: () => string[]): Promise<void> {
    // The temporary entry lasts only as long as its operation, hence the short interval: a look
    // that misses it waits until the limit and fails.
    await quorlin.until(what, () => look().length > 0, { seconds: 300, every: 5 })
    await quorlin.kill()
    await quorlin.start()
    assert.deepEqual(await shownNotes(quorlin), TODAY, what)
    for (const [path, text] of Object.entries(LOCAL)) {
      assert.equal(readFileSync(join(paths.sourceDir, path), 'utf8'), text)
    }
    // Hidden entries named `.content…` may stay, as the chunks of the points are kept under such a
    // folder.
    const leftovers = [
      ...entries(paths.recoveryDir, /^\./),
      ...entries(paths.stateBackupsDir, /^\.(?!content)/),
      ...entries(paths.workspaceRoot, /^source\./),
      ...diskFiles(/^disk\.raw\.(restore|rollback|transaction)/),
    ]
    assert.deepEqual(leftovers, [], what)
  }
  const unanswered = () => {}

  // The kill cuts off this call, so nothing awaits it; without a handler its rejection would fail
  // the test as unhandled.
  quorlin.call('recovery-create').catch(unanswered)
  await killWhen('a backup is under way', () => entries(paths.stateBackupsDir, /^\.incomplete-/))

  quorlin.call('recovery-restore', { id: String(point.id) }).catch(unanswered)
  ;(await quorlin.nextDialog()).press('Restore')
  await killWhen('the guest boots on the restored disk', () => diskFiles(/^disk\.raw\.rollback-/))
})
