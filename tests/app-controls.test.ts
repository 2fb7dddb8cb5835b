/*
 * Drives the window of an installed Quorlin with one sample app, which reports what it can read
 * and write below `/grants`. The tests share one installation and depend on their order: Photos,
 * granted in the second test, is still granted when later ones check for overlap, rename a folder
 * or delete one. What a grant allows is judged by the app's own answer over HTTP and by the files
 * on disk, not by the window's text alone.
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { enterClosedWorld } from './support/closed-world.ts'
import { writeTree } from './support/write-tree.ts'

const world = await enterClosedWorld()

/** Answers with the note in each folder that it has, and whether it can write there. */
const FOLDER_READER = {
  'quorlin.json': JSON.stringify({ version: 2, app: { command: ['node', 'server.mjs'] } }),
  'server.mjs': `
    import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
    import { createServer } from 'node:http'
    function look(name) {
      const note = readFileSync('/grants/' + name + '/note', 'utf8')
      try {
        writeFileSync('/grants/' + name + '/written', 'by the app')
        return note + ' writable'
      } catch (error) {
        return note + ' ' + error.code
      }
    }
    createServer((_, answer) => answer.end(JSON.stringify(readdirSync('/grants').map(look).sort())))
      .listen(process.env.PORT, process.env.HOST)
  `,
}

const quorlin = await world.install()
after(() => quorlin.dispose())
const home = quorlin.surroundings.folder
// The text of a note is what names the folder in the app's answer. Each folder that gets granted
// needs one, as the app reads it outside its `try`.
writeTree(home, {
  'files/Photos/note': 'photos',
  'files/Reports/note': 'reports',
  'files/Music/note': 'music',
})
const folder = (name: string) => join(home, 'files', name)
const { sourceDir } = await quorlin.addApp({ name: 'Reader', files: FOLDER_READER })
await quorlin.start()

/**
 * Without `exact`, Playwright would match `Start` to the Restart button as well.
 */
const button = (name: string) => quorlin.page.getByRole('button', { name, exact: true })
/**
 * The text may stand in several places, and waiting on a locator with two matches would fail
 * without `first`.
 */
const shows = (text: string) => quorlin.page.getByText(text, { exact: true }).first().waitFor()
/**
 * The app looks into its folders at each request, so this is the state of the moment and not that
 * of its start.
 */
const seenByApp = async () => (await fetch(await quorlin.appIsLive())).json()

/**
 * Returns once the path is chosen, not once access is given, so callers wait for the window to
 * show the outcome.
 */
async function add(how: 'Add read-only' | 'Add read + write', path: string) {
  await button(how).click()
  ;(await quorlin.nextDialog()).choose(path)
}

test('the palette opens the tab, and the keyboard alone stops and starts the app', async () => {
  const { keyboard } = quorlin.page
  await quorlin.appIsLive()
  await keyboard.press('Control+k')
  // Letters typed before the field has the focus would not reach it.
  await quorlin.page.locator('input[role=combobox]:focus').waitFor()
  await keyboard.type('app controls')
  await keyboard.press('Enter')
  await shows('Running')
  assert.equal(await button('Start').isDisabled(), true)
  // Presses Tab until the button of that name has the focus, so the number of stops on the way
  // does not matter. The count is 1 only for an element that is both that button and focused; 0
  // leads to another Tab.
  async function tabToAndPress(name: string) {
    await quorlin.until(`the focus on ${name}`, async () => {
      await keyboard.press('Tab')
      return button(name).and(quorlin.page.locator(':focus')).count()
    })
    await keyboard.press('Enter')
  }
  await tabToAndPress('Stop')
  await shows('Stopped')
  await tabToAndPress('Start')
  await shows('Running')
})

test('the app reads a read-only folder, writes to a writable one, and loses a removed one', async () => {
  await shows('No folders have been added.')
  await add('Add read-only', folder('Photos'))
  await shows('Read-only folder access added.')
  await add('Add read + write', folder('Reports'))
  await shows('Read and write folder access added.')
  // The write into Photos fails with EROFS, the error of a read-only file system. The app sorts
  // its answers, so the order of the grants plays no part.
  assert.deepEqual(await seenByApp(), ['photos EROFS', 'reports writable'])
  // Looks at the folders from outside the app too: its write must have arrived in Reports and left
  // no trace in Photos.
  assert.equal(existsSync(join(folder('Photos'), 'written')), false)
  assert.equal(readFileSync(join(folder('Reports'), 'written'), 'utf8'), 'by the app')

  await button('Remove Reports from folder access').click()
  // The app is asked only after the entry is gone; earlier it might still see the folder.
  await button('Remove Reports from folder access').waitFor({ state: 'detached' })
  assert.deepEqual(await seenByApp(), ['photos EROFS'])
})

test('a refused folder is explained', async () => {
  symlinkSync(folder('Music'), folder('Link'))
  // The last path is `files` itself, the parent of Photos, and overlaps only because Photos is
  // still granted. None of the refused paths may leave a grant behind, or the next test would find
  // it in the app's answer.
  const refusals = {
    '/': 'A filesystem root cannot be granted',
    [home]: 'Grant a specific folder, not the entire home directory',
    [quorlin.paths.globalRoot]: 'Quorlin global, runtime, or instance storage cannot be granted',
    [folder('Link')]: 'Selected folder cannot be a symlink or reparse point',
    [folder('')]: 'Folder grant overlaps existing grant Photos',
  }
  for (const [path, text] of Object.entries(refusals)) {
    await add('Add read-only', path)
    await shows(text)
  }
})

test('a folder that was renamed is no longer shown once the app has restarted without it', async () => {
  await add('Add read-only', folder('Music'))
  await button('Remove Music from folder access').waitFor()
  // The grant is for the old path, which now leads nowhere, and the restart has to drop it.
  renameSync(folder('Music'), folder('Songs'))
  await button('Restart').click()
  await button('Remove Music from folder access').waitFor({ state: 'detached' })
  // Under its old name again, the folder must not regain access by itself: after the second
  // restart the app still sees Photos alone.
  renameSync(folder('Songs'), folder('Music'))
  await button('Restart').click()
  assert.deepEqual(await seenByApp(), ['photos EROFS'])
})

test('support information is exported and cleared', async () => {
  const file = join(home, 'support.json')
  await button('Export…').click()
  ;(await quorlin.nextDialog()).cancel()
  await shows('Export canceled.')
  await button('Export…').click()
  ;(await quorlin.nextDialog()).choose(file)
  await shows('Support information exported.')
  // Relies on the tests above, in which folders lost their access.
  assert.match(readFileSync(file, 'utf8'), /Folder grant: folder_revoke/)
  await button('Clear').click()
  await shows('Support information cleared.')
})

test('with a granted folder gone, the app opens with the others', async () => {
  await add('Add read-only', folder('Music'))
  await button('Remove Music from folder access').waitFor()
  // Quits before the folder is deleted, so that its loss is met at the next start and not during a
  // run.
  await quorlin.quit()
  rmSync(folder('Photos'), { recursive: true })
  await quorlin.start()
  assert.deepEqual(await seenByApp(), ['music EROFS'])
})

test('a system package that cannot be had does not keep a Recovery point from being restored', async () => {
  const config = { ...JSON.parse(FOLDER_READER['quorlin.json']), systemPackages: ['jq'] }
  writeTree(sourceDir, { 'quorlin.json': JSON.stringify(config) })
  const { point } = await quorlin.call('recovery-create')
  // Not awaited here: the call waits for the dialog that the next line answers.
  const restoring = quorlin.call('recovery-restore', { id: String(point.id) })
  ;(await quorlin.nextDialog()).press('Restore')
  assert.partialDeepStrictEqual(await restoring, { restored: point.id })
  // The grant of Music from the test above has to outlive the restore.
  assert.deepEqual(await seenByApp(), ['music EROFS'])
})
