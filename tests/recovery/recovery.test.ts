/*
 * Follows one app through recovery points: create, delete, restore, roll back, export, import and
 * open as a new app. The tests share one installation, the first point's id and the exported
 * archive, so they can't run alone or in another order. Some steps go through the page and others
 * through direct calls, and the result is judged by what the running app answers and by what lies
 * on disk.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { before, test } from 'node:test'
import { forgeArchive } from '../../host/recovery/testing/forged-archive.ts'
import { type WorkspacePaths, workspacePaths } from '../../host/workspaces/paths.ts'
import { enterClosedWorld, type Installation } from '../support/closed-world.ts'
import { recordShownTexts } from '../support/installation/shown-texts.ts'
import { writeTree } from '../support/write-tree.ts'
import { addNote, giveSmallDataDisk, notesApp, shownNotes } from './notes-app.ts'

const world = await enterClosedWorld()

// One app's story, in order: each test goes on from the state that the one before has left.
const PASSWORD = 'correct horse'
/**
 * What the app shows at the moment of the first point; later tests compare with it after a
 * restore.
 */
const SAVED = { version: 'first', notes: ['water the fern'] }
const SLOW = { timeout: 300_000 }
let quorlin: Installation
let paths: WorkspacePaths
let pointId: string
let archive: string

/**
 * These are functions because `quorlin` is set only in `before`, after this line has run.
 */
const button = (name: string) => quorlin.page.getByRole('button', { name, exact: true })
const rows = () => quorlin.page.getByRole('list', { name: 'Recovery points' }).getByRole('listitem')
const sees = (text: string | RegExp) => quorlin.page.getByText(text).first().waitFor(SLOW)
const settingsOnDisk = ({ configPath }: WorkspacePaths) =>
  JSON.parse(readFileSync(configPath, 'utf8')).settings
const hiddenEntries = (folder: string) => readdirSync(folder).filter((name) => name.startsWith('.'))
const chunkCount = () =>
  readdirSync(join(paths.stateBackupsDir, '.content-v3/chunks'), { recursive: true }).filter((name) =>
    String(name).endsWith('.deflate'),
  ).length

async function restore(id: string): Promise<unknown> {
  // The call settles only after its dialog is answered, so awaiting it here would hang. It is
  // returned at the end, and a failed restore rejects to the caller.
  const restoring = quorlin.call('recovery-restore', { id })
  ;(await quorlin.nextDialog()).press('Restore')
  return restoring
}

async function importArchive(file: string) {
  const importing = quorlin.call('recovery-import', { password: PASSWORD })
  ;(await quorlin.nextDialog()).choose(file)
  return importing
}

async function openedApp(name: RegExp): Promise<WorkspacePaths> {
  // The call can fail while the page is loading another app; that counts as not yet open, and
  // `until` looks again.
  const isOpen = async () => {
    const current = await quorlin.call('workspace-identity-get').catch(() => null)
    return current && name.test(current.name) && current
  }
  const { id } = await quorlin.until(`the app ${name}`, isOpen, { seconds: 300 })
  return workspacePaths(quorlin.paths, id)
}

before(async () => {
  world.registry.publish({ name: 'greeting', version: '1.0.0' }, { 'index.js': 'module.exports = "Hello"' })
  quorlin = await world.install()
  archive = quorlin.surroundings.path('plants.quorlin-recovery')
  const files = {
    ...notesApp('first', { imports: "import 'greeting'" }),
    'package.json': JSON.stringify({ dependencies: { greeting: '1.0.0' } }),
    '.env': 'TOKEN=old',
  }
  paths = await quorlin.addApp({ name: 'Plants', files })
  // Has to precede the start, or the volume would already exist at its usual size.
  giveSmallDataDisk(quorlin, paths)
  writeFileSync(paths.configPath, JSON.stringify({ settings: { thinkingLevel: 'low' } }))
  await quorlin.start()
  await addNote(quorlin, 'water the fern')
})

test('the tab creates a point, after which the app runs again; a second one costs a few chunks', async () => {
  await button('Settings').waitFor()
  await quorlin.page.keyboard.press('Control+k')
  await quorlin.page.locator('input[role=combobox]:focus').waitFor()
  await quorlin.page.keyboard.type('Open Shapes')
  await quorlin.page.keyboard.press('Enter')
  await button('Create Recovery point').click()
  await sees('Recovery point created')
  await sees(/^Last recovery point (today|yesterday) at /)
  assert.deepEqual(await shownNotes(quorlin), SAVED)
  // This is the only point so far, so the first entry is it.
  pointId = readdirSync(paths.recoveryDir)[0]!
  // The listing is exact: a file added to or dropped from a point's folder fails here.
  assert.deepEqual(readdirSync(join(paths.recoveryDir, pointId)), [
    'complete',
    'manifest.json',
    'preferences.json',
    'source',
    'system-packages.json',
  ])

  const chunks = chunkCount()
  await quorlin.call('recovery-create')
  // An almost unchanged disk shares most of its chunks with the first point. From 40 chunks, 46
  // would pass and 47 would fail.
  assert.ok(chunkCount() - chunks <= 6, `${chunkCount() - chunks} new chunks`)
  // Until the second row is there, `first()` is still the point that later tests restore, and the
  // deletion would hit that one.
  await rows().nth(1).waitFor()
  // The page stands still in its question, and the click with it.
  await Promise.all([
    rows().first().getByRole('button', { name: 'Delete' }).click(),
    quorlin.nextDialog().then((dialog) => dialog.press('OK')),
  ])
  await sees('Recovery point deleted')
  // The newest point stood first in the list and is gone, while the one that later tests need is
  // still there.
  assert.deepEqual(readdirSync(paths.recoveryDir), [pointId])
})

test('a restore brings back source, packages, data and settings, and keeps secrets, history and chats', async () => {
  await addNote(quorlin, 'repot the cactus')
  // With the lock file gone and an empty `package.json`, the restored server can import `greeting`
  // only if the restore brings the packages back too.
  rmSync(join(paths.sourceDir, 'package-lock.json'), { force: true })
  const today = { '.env': 'TOKEN=new', 'api/.envrc': 'export A=1', '.git/HEAD': 'ref: refs/heads/main' }
  writeTree(paths.sourceDir, { ...notesApp('second'), 'package.json': '{}', 'later.txt': '', ...today })
  await quorlin.call('app-runtime-restart')
  assert.equal((await shownNotes(quorlin)).version, 'second')
  // Zen mode and the chat both come after the point: zen goes back to off with the restore, while
  // the chat stays.
  await quorlin.call('set-zen', true)
  await quorlin.call('conversation-create', { name: 'Earlier' })

  await restore(pointId)
  assert.deepEqual(await shownNotes(quorlin), SAVED)
  assert.equal(existsSync(join(paths.sourceDir, 'later.txt')), false)
  for (const [path, text] of Object.entries(today)) {
    assert.equal(readFileSync(join(paths.sourceDir, path), 'utf8'), text)
  }
  assert.deepEqual(settingsOnDisk(paths), { thinkingLevel: 'low' })
  assert.deepEqual(await quorlin.call('ui-state'), { zen: false })
  const chats = JSON.stringify(await quorlin.call('conversation-list'))
  assert.match(chats, /Earlier/)
  assert.match(chats, /Restored /)
  await sees('App restored')
})

test('a target that does not start is rolled back', async () => {
  const source = readFileSync(join(paths.sourceDir, 'server.mjs'), 'utf8')
  // The broken server is on disk only while the point is made. The working source goes back before
  // the restart, so the app itself is healthy and only the point is not.
  writeTree(paths.sourceDir, { 'server.mjs': 'throw new Error("broken")' })
  const { point } = await quorlin.call('recovery-create')
  writeTree(paths.sourceDir, { 'server.mjs': source })
  await quorlin.call('app-runtime-restart')
  // This note is newer than the point; it is lost if the rollback puts back anything but the state
  // right before the restore.
  await addNote(quorlin, 'mist the moss')

  await assert.rejects(restore(String(point.id)), /Your app is back as it was before/)
  assert.deepEqual((await shownNotes(quorlin)).notes, ['water the fern', 'mist the moss'])
  assert.deepEqual(hiddenEntries(paths.recoveryDir), [])
})

test('by keyboard, a point is exported, refused with a wrong password, imported and restored', async () => {
  const { keyboard } = quorlin.page
  await quorlin.page.reload()
  await button('Settings').click()
  await quorlin.page.getByRole('tab', { name: 'Recovery & checkpoints' }).click()
  await sees('Before a major change')
  // Recording starts before the export, because progress texts may be gone by the time they are
  // looked for.
  const everShown = await recordShownTexts(quorlin.page)
  const passwordField = quorlin.page.locator('input[type=password]:focus')
  await rows().last().getByRole('button', { name: 'Export' }).press('Enter')
  // Typing goes to whatever has the focus, so the field must have it first. The line break at the
  // end of the typed text submits the form.
  await passwordField.waitFor()
  await keyboard.type(PASSWORD)
  await keyboard.press('Tab')
  await keyboard.type(`${PASSWORD}\n`)
  const saving = await quorlin.nextDialog()
  assert.ok(saving.suggestedPath?.endsWith(`quorlin-recovery-${pointId.slice(0, 8)}.quorlin-recovery`))
  saving.choose(archive)
  await sees('Recovery archive exported')
  assert.match(await everShown(), /Exporting Recovery archive · [^…]+ of [^…]+…/)

  await button('Import archive').press('Enter')
  await passwordField.waitFor()
  await keyboard.type('wrong\n')
  ;(await quorlin.nextDialog()).choose(archive)
  await sees('That password doesn’t unlock this archive.')
  await quorlin.page.getByPlaceholder('Recovery password').fill(PASSWORD)
  await keyboard.press('Enter')
  ;(await quorlin.nextDialog()).choose(archive)
  await sees('Recovery archive imported')
  assert.match(await everShown(), /Importing Recovery archive · /)

  // The original point is still listed; choosing the row marked as imported makes the restore use
  // the archive's data.
  await rows().filter({ hasText: 'Imported' }).getByRole('button', { name: 'Restore' }).press('Enter')
  ;(await quorlin.nextDialog()).press('Restore')
  await sees('Recovery restored')
  assert.deepEqual(await shownNotes(quorlin), SAVED)
})

test('a disk image whose content is a link to a folder of this computer is rolled back', async () => {
  const [outside, tree] = [quorlin.surroundings.path('outside'), quorlin.surroundings.path('tree')]
  for (const folder of [outside, tree]) mkdirSync(folder)
  symlinkSync(outside, join(tree, 'content'))
  // `mkfs.ext4 -d` fills the new image from `tree` and stores the link as a link, so `content` on
  // the forged disk names the folder `outside` on this computer. If the restore wrote through it,
  // files would appear there, and the last check would find them.
  const forged = await forgeArchive(archive, PASSWORD, ({ image }) => {
    rmSync(image)
    execFileSync('mkfs.ext4', ['-q', '-d', tree, image, '32M'])
  })
  const imported = await importArchive(forged)
  assert.ok('point' in imported)
  await assert.rejects(restore(String(imported.point?.id)), { code: 'RECOVERY_ROLLED_BACK' })
  assert.deepEqual(await shownNotes(quorlin), SAVED)
  assert.deepEqual(readdirSync(outside), [])
})

test('a private copy has the source alone, and an archive becomes a new app on a disk of another size', async () => {
  await rows().last().getByRole('button', { name: 'Private copy' }).click()
  ;(await quorlin.nextDialog()).press('Open private copy')
  await openedApp(/^Plants — \d/)
  assert.deepEqual(await shownNotes(quorlin), { version: 'first', notes: [] })

  // The new app's disk has the usual size, the archive's is small. The page is loaded anew before the answer comes.
  importArchive(archive).catch(() => {})
  const recovered = await openedApp(/^Plants — recovered$/)
  await addNote(quorlin, 'a new life')
  // The old note comes from the archive's data, and the new one shows that the disk takes writes.
  assert.deepEqual((await shownNotes(quorlin)).notes, ['water the fern', 'a new life'])
  assert.deepEqual(settingsOnDisk(recovered), { thinkingLevel: 'low' })
  assert.equal(existsSync(join(recovered.workspaceRoot, 'private-recovery-import')), false)
})
