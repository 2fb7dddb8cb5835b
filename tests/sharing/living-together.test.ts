/*
 * Runs three installations against one connect service: the owner shares an app, two others join
 * it and follow its updates, and the group goes through a removal and a restore. The tests depend
 * on each other; `notes` is the list that the app should hold at each moment, and `note` extends
 * it together with the app. Later tests rely on the point, the id and the folder that earlier ones
 * store in the shared variables.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { ConnectService } from '../stand-ins/connect/connect-service.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { writeTree } from '../support/write-tree.ts'
import { addNote, approveJoin, openJoinedApp, SYNCING, sharedNotes, shows } from './shared-notes.ts'

const world = await enterClosedWorld({ installations: 3 })
const service = await ConnectService.start()
const install = () => world.install({ environment: { QUORLIN_CONNECT_URL: service.url } })
const [owner, anna, ben] = [await install(), await install(), await install()]
after(() => Promise.all([owner.dispose(), anna.dispose(), ben.dispose(), service.close()]))

const { sourceDir } = await owner.addApp({ name: 'Notes', files: sharedNotes('first') })
// Joiners begin with an app of their own, so the shared one has to arrive next to it.
for (const joiner of [anna, ben]) await joiner.addApp({ name: 'Own', files: sharedNotes('own') })
await Promise.all([owner, anna, ben].map((quorlin) => quorlin.start()))

let notes: string[] = []
let earlier = { pointId: '', notes }
let benId = ''
let annasSource = ''

async function note(author: typeof owner, text: string) {
  // `shows` sorts before it compares, so the order of the entries doesn't matter.
  notes.push(text)
  return addNote(author, text)
}

test('a file of an app that nobody shares can be saved as a copy', async () => {
  const reference = await note(owner, 'before anyone joined')
  const workspaceId = owner.registry.list()[0]?.localWorkspaceId ?? ''
  const folder = join(owner.surroundings.folder, 'copies')
  // The older file must be replaced by the save, and the listing below shows that nothing
  // temporary stays beside it.
  writeTree(folder, { 'note.txt': 'older' })
  const saving = owner.call('file-save-copy', { workspaceId, reference })
  ;(await owner.nextDialog()).choose(join(folder, 'note.txt'))
  assert.deepEqual(await saving, { saved: true })
  assert.equal(readFileSync(join(folder, 'note.txt'), 'utf8'), 'before anyone joined')
  assert.deepEqual(readdirSync(folder), ['note.txt'])
})

test('people join with a code, also over kills of both sides, get the app with its data, and edits go every way', async () => {
  const first = await approveJoin(owner, anna)
  await owner.call('sharing-device-name', { deviceId: first.deviceId, name: 'Anna’s laptop' })
  // With the owner gone, Anna can't get the data and stays in the waiting phase, which is where
  // her own kill is to fall.
  await owner.kill()
  annasSource = (await openJoinedApp(anna, first.requestId)).sourceDir
  const status = () => anna.call('app-runtime-status').catch(() => null)
  await anna.until(
    'the wait for the owner',
    async () => (await status())?.phase === 'getting shared data',
    SYNCING,
  )
  await anna.kill()
  await Promise.all([owner.start(), anna.start()])
  await shows(anna, 'first', notes)
  // The preview has loaded this page once: with the record, and perhaps before its file.
  await anna.app.getByText(/"notes":\["(before anyone joined|on its way)"\]/).waitFor()
  assert.partialDeepStrictEqual(
    anna.registry.list().find(({ joined }) => joined),
    { name: 'Notes', deviceNames: { [first.deviceId]: 'Anna’s laptop' } },
  )
  await note(anna, 'from Anna')
  await shows(owner, 'first', notes)

  const second = await approveJoin(owner, ben)
  benId = second.deviceId
  await openJoinedApp(ben, second.requestId)
  await shows(ben, 'first', notes)
  await note(ben, 'from Ben')
  await note(owner, 'from the owner')
  for (const quorlin of [owner, anna, ben]) await shows(quorlin, 'first', notes)
})

test('shared changes reach every member, one that was away on its return, and .env files stay', async () => {
  // The copy keeps these notes as they are now; `notes` goes on growing with each call of `note`.
  earlier = { pointId: String((await owner.call('recovery-create')).point.id), notes: [...notes] }
  const hasChanges = async () => (await owner.call('sharing-status')).unpublishedChanges
  // Anna alone is given a `.env`. It must outlive the update, and the next test uses it to make a
  // version fail on her device only.
  writeTree(annasSource, { '.env': 'MINE=1' })
  // Ben misses the publication and has to catch up when he starts again.
  await ben.quit()
  assert.equal(await hasChanges(), false)
  writeTree(sourceDir, sharedNotes('second'))
  assert.equal(await hasChanges(), true)
  await assert.rejects(anna.call('shape-publish'), { code: 'SHAPE_PUBLISH_FORBIDDEN' })
  await owner.call('shape-publish')
  assert.equal(await hasChanges(), false)
  await owner.call('app-runtime-restart')
  await note(owner, 'in the second version')
  await shows(anna, 'second', notes)
  assert.equal(readFileSync(join(annasSource, '.env'), 'utf8'), 'MINE=1')
  await ben.start()
  await shows(ben, 'second', notes)
})

test('a version that doesn’t start on a member’s device is put back there', async () => {
  const files = sharedNotes('third')
  const dislikesEnv = "if (process.getBuiltinModule('fs').existsSync('.env')) process.exit(1)"
  writeTree(sourceDir, { 'server.mjs': `${files['server.mjs']}\n${dislikesEnv}` })
  const checkpoints = async () => (await anna.call('checkpoints-list')).length
  const before = await checkpoints()
  await owner.call('shape-publish')
  await shows(ben, 'third', notes)
  // A higher count of checkpoints is taken as the sign that Anna's device has tried the version.
  // Without that wait, the check for 'second' could pass before the third version has even
  // arrived.
  await anna.until('the attempt', async () => (await checkpoints()) > before, SYNCING)
  await shows(anna, 'second', notes)

  writeTree(sourceDir, sharedNotes('second'))
  await owner.call('shape-publish')
  await note(anna, 'after the third version')
  for (const quorlin of [owner, ben]) await shows(quorlin, 'second', notes)
})

test('a removed device loses the app for good, and the others go on under the new key', async () => {
  assert.partialDeepStrictEqual(await owner.call('sharing-member-remove', { deviceId: benId }), {
    keyEpoch: 2,
  })
  // Asks for a start instead of reading the status, so it also proves that a start is refused.
  const isBlocked = async () => (await ben.call('app-runtime-start')).state === 'blocked'
  await ben.until('the removal', async () => (await ben.call('sharing-status')).detached, SYNCING)
  await ben.page.getByText('Access removed').first().waitFor()
  await ben.until(
    'the app to stop',
    async () => (await ben.call('app-runtime-status')).rawState === 'stopped',
  )
  assert.ok(await isBlocked())

  await note(anna, 'under the new key')
  await shows(owner, 'second', notes)
  await note(owner, 'and back')
  await shows(anna, 'second', notes)

  // The block has to survive a restart, here one without the address of the service.
  await ben.quit()
  await ben.start({ QUORLIN_CONNECT_URL: undefined })
  await ben.page.getByText('Access removed').first().waitFor()
  assert.ok(await isBlocked())
})

test('a restore of a broken app reaches a member that was away, also over a kill of the owner, and edits flow again', async () => {
  // Everyone is offline when the source breaks, so Anna learns of the restore only on her return.
  await Promise.all([anna.quit(), ben.quit(), owner.quit()])
  writeTree(sourceDir, { 'server.mjs': 'process.exit(1)' })
  await owner.start()
  const isBroken = async () => (await owner.call('app-runtime-status')).state === 'crashed'
  await owner.until('the crash', isBroken)
  const restoring = owner.call('recovery-restore', { id: earlier.pointId })
  ;(await owner.nextDialog()).press('Restore for everyone')
  assert.partialDeepStrictEqual(await restoring, { restored: earlier.pointId, generation: 2 })
  // The restore takes the data back for everyone, so the list returns to the one saved with the
  // point, and notes written since then must be gone.
  notes = earlier.notes
  await note(owner, 'meanwhile')
  // The new note and the restore must both outlast this kill, as Anna gets them only afterwards.
  await owner.kill()
  await Promise.all([owner.start(), anna.start()])
  await shows(anna, 'first', notes)
  await note(anna, 'afterwards')
  await shows(owner, 'first', notes)
})
