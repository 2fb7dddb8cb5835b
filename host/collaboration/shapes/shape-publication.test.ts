/*
 * Tests how an owner's edits become shared versions and how a member takes one over. Each test
 * opens an app with a real project, runtime and source folder, joined to a mesh made of plain
 * functions that record what is queued. Tests steer it by replacing those functions or changing
 * the session and outbox, then look at the queued frames, the published folders and the reported
 * state. The devices and the HTTP server are shared by all tests, while folders, mesh and outbox
 * are new for each app.
 */
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readdirSync, readFileSync, symlinkSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { after, type TestContext, test } from 'node:test'
import { until } from '../../../tests/support/until.ts'
import { writeTree } from '../../../tests/support/write-tree.ts'
import { type Device, SharingDevices } from '../../membership/testing/sharing-devices.ts'
import { AppLife } from '../../runtime/app-life.ts'
import { RuntimeService } from '../../runtime/runtime-service.ts'
import { ProjectLifecycle } from '../../runtime/source/project-lifecycle.ts'
import { SourceWork } from '../../runtime/source/source-work.ts'
import { ScriptedBackend } from '../../runtime/testing/scripted-backend.ts'
import { type PublishingMesh, ShapePublication } from './shape-publication.ts'
import { sendShapeBundle } from './shape-transfer.ts'
import { publishTree, randomTree, type Tree } from './testing/shape-devices.ts'

const devices = await SharingDevices.start({ members: 1 })
/**
 * Port 0 lets the system choose a free port. Listening must have begun before `openApp` asks for
 * the address, hence the wait for the event.
 */
const server = createServer((_, response) => response.end()).listen(0, '127.0.0.1')
await once(server, 'listening')
after(async () => {
  server.close()
  await devices.dispose()
})
const { owner } = devices
const newFolder = () => mkdtempSync(join(owner.root, 'case-'))

/** The outbox of a Mesh whose peers are all offline. */
function offlineMesh() {
  const delivered = new Map<string, string>()
  // The mesh functions read these members through the object at each call, so a test can replace
  // `frames`, `maxFrames` or `roomBytes` at any time and the mesh sees it.
  const outbox = { frames: [] as { peerId: string; payload: unknown }[], maxFrames: 1000, roomBytes: 2 ** 28 }
  const outbids: boolean[] = []
  // Until `activateLocal` is called the owner's own version counts as unverified, as on a device
  // that has shared nothing yet.
  let hasShared = false
  const mesh: PublishingMesh = {
    life: { started: true, closed: false },
    authority: { assertMemberActive() {} },
    currentGeneration: () => 1,
    generations: { awaitsBaseline: () => false },
    peers: { get: () => undefined },
    announcements: {
      localShapeAnnouncement(_, { outbid }) {
        // Keeps the flag of each announcement, so that a test can read the latest with `pop`.
        outbids.push(outbid)
        return { activationRevision: 1 }
      },
      missesShape: () => false,
    },
    shapes: {
      activeShapeId: () => null,
      localUnverified: () => !hasShared,
      runsUnknownShape: () => false,
      activateLocal() {
        hasShared = true
      },
      expect: () => ({ state: 'expected' }),
      peerState: () => null,
    },
    outbox: {
      queueDurableAll(messages) {
        // Checked once before a batch, which is then taken whole, so the number of frames can end
        // above `maxFrames`.
        if (outbox.frames.length >= outbox.maxFrames) throw new Error('The outbox is full')
        // Other message types are not kept, which lets the tests count Shape frames alone. The
        // result still has an entry for each message.
        outbox.frames.push(...messages.filter(({ type }) => type === 'shape'))
        return messages.map(({ peerId }) => ({ id: '', peerId }))
      },
      flushSoon() {},
    },
    shapeDeliveries: {
      recordShapeDelivery(shapeId, deliveries) {
        for (const { peerId } of deliveries) delivered.set(peerId, shapeId)
      },
      shapeDelivery: (peerId) => delivered.get(peerId) ?? null,
      holdsShapeFrames: (peerId) => outbox.frames.some((frame) => frame.peerId === peerId),
      dropShapeFrames(peerId) {
        outbox.frames = outbox.frames.filter((frame) => frame.peerId !== peerId)
        // With the frames goes the record of the delivery, so the peer counts again as one that
        // was sent nothing.
        delivered.delete(peerId)
      },
      outboxRoomForShape: () => outbox.roomBytes,
    },
  }
  return { mesh, outbox, outbids }
}

/** An app with the real runtime and project. It doesn't start while its source has a file `broken`. */
function openApp(t: TestContext, device: Device, files: Tree) {
  const root = newFolder()
  const paths = {
    sourceDir: writeTree(join(root, 'source'), files),
    publishedShapesDir: writeTree(join(root, 'published'), {}),
    checkpointsDir: join(root, 'checkpoints'),
    runtimeCacheDir: root,
  }
  const sourceWork = new SourceWork()
  const life = new AppLife()
  const runtime = new RuntimeService({
    paths,
    life,
    backend: new ScriptedBackend((server.address() as AddressInfo).port),
    backendKind: 'microsandbox',
    sourceWork,
  })
  // Throws while the file is there, which makes the start fail. The path is looked up at each
  // start, so a version that adds or removes `broken` takes effect.
  life.assertStartAllowed = () => assert(!existsSync(join(paths.sourceDir, 'broken')))
  t.after(() => runtime.disposeWorkloads())
  const project = new ProjectLifecycle({ paths, life, runtime, sourceWork })
  const { mesh, outbox, outbids } = offlineMesh()
  const { certificate } = device.authority()
  // The two peer ids belong to no device of `devices`. They exist only as receivers in the outbox.
  const session = {
    paths,
    record: { workspaceId: certificate.workspaceId },
    identity: device.identity,
    connect: device.connect,
    access: { remoteSyncAllowed: true },
    certificate,
    ownerCertificate: owner.authority().certificate,
    keyEpoch: 1,
    isOwner: device === owner,
    peerIds: ['laptop', 'tablet'],
    mesh,
    activeMesh: mesh,
    openApprovals: [] as { peerId: string; state: string }[],
    isRestoring: false,
    openGenerationJobs: [],
    restoredShape: undefined as { shapeId: string } | undefined,
    life,
    getProject: () => project,
  }
  const shapes = new ShapePublication(session, {
    approvalPreparationRunning: () => false,
    syncMembershipFor: async () => {},
    outdateRestore: async () => {},
  })
  const read = (path: string) => readFileSync(join(paths.sourceDir, path), 'utf8')
  return {
    shapes,
    session,
    mesh,
    outbox,
    outbids,
    life,
    paths,
    read,
    write: (more: Tree) => writeTree(paths.sourceDir, more),
  }
}

test('an edit is an unpublished change until it is published or taken back', async (t) => {
  const { shapes, write, paths } = openApp(t, owner, { 'app.js': 'one' })
  // Pairs the id of the source as it is now with whether it differs from what was shared.
  const state = async () => [shapes.sourceShapeId(), await shapes.unpublishedChanges()]
  const first = await shapes.publishSharingShape()
  assert.deepEqual(await state(), [first.shapeId, false])
  write({ 'app.js': 'second' })
  assert.equal(await shapes.unpublishedChanges(), true)
  const second = await shapes.publishSharingShape()
  assert.deepEqual(await state(), [second.shapeId, false])
  // The id depends on paths and content and not on times, so the first id returns. It is a change
  // all the same, since the second version is the one last shared.
  write({ 'app.js': 'one' })
  assert.deepEqual(await state(), [first.shapeId, true])
  symlinkSync('app.js', join(paths.sourceDir, 'alias.js'))
  // A source with a link has no id, yet counts as changed, so the owner gets to see the reason
  // when publishing.
  assert.deepEqual(await state(), [null, true])
  await assert.rejects(shapes.publishSharingShape(), {
    userMessage: /“alias.js” can’t be shared because it is a link/,
  })
})

test('a version that the others run is shared again by an owner that has lost its record of that', async (t) => {
  const { shapes, mesh } = openApp(t, owner, { 'app.js': 'one' })
  const { shapeId } = await shapes.publishSharingShape()
  // Both peers report that they run this version, so at first there is nothing to publish. The
  // next change takes away only the owner's own record, and that alone makes it a change again.
  mesh.shapes.peerState = () => ({ state: 'active', shapeId })
  assert.equal(await shapes.unpublishedChanges(), false)
  mesh.shapes.localUnverified = () => true
  assert.equal(await shapes.unpublishedChanges(), true)
})

test('an edit to a source of many files is noticed although its walks are done ahead', async (t) => {
  const { shapes, outbox, write } = openApp(t, owner, randomTree(600, 1))
  // The frames of so many files for two peers could pass the default limit of 1000.
  outbox.maxFrames = Infinity
  const { shapeId } = await shapes.publishSharingShape()
  async function present() {
    await shapes.prepareShapeScope()
    return shapes.sourceShapeId()
  }
  assert.equal(await present(), shapeId)
  write({ 'src/0/0': 'edited' })
  // Asked repeatedly, because a walk made ahead of the edit may still answer the first calls with
  // the old id.
  await until('the edit to be noticed', async () => (await present()) !== shapeId)
})

test('a device whose approval has yet to queue its first Shape is owed no change', async (t) => {
  const { shapes, session } = openApp(t, owner, { 'app.js': 'one' })
  // With an approval open for each peer, nobody is left who is owed the version, although nothing
  // has been published.
  session.openApprovals.push(...session.peerIds.map((peerId) => ({ peerId, state: 'prepared' })))
  assert.equal(await shapes.unpublishedChanges(), false)
  // Empties the array in place, so the session keeps the same one. Without the approvals, both
  // peers now lack the source's version.
  session.openApprovals.length = 0
  assert.equal(await shapes.unpublishedChanges(), true)
})

test('a version that members get with a restore is no unpublished change, and an edit since then is one', async (t) => {
  const { shapes, session, mesh, write } = openApp(t, owner, { 'app.js': 'restored' })
  mesh.generations.awaitsBaseline = () => true
  // Saves the bundle without sharing it. Recording it as the restored Shape is what makes the
  // source count as known to the members.
  session.restoredShape = await shapes.publishLocally()
  assert.equal(await shapes.unpublishedChanges(), false)
  write({ 'app.js': 'edited' })
  assert.equal(await shapes.unpublishedChanges(), true)
})

test('an offline member has one Shape waiting, however often and whatever is sent', async (t) => {
  const { shapes, mesh, outbox, write } = openApp(t, owner, { 'app.js': 'one' })
  const { root: bundleDir } = await shapes.publishSharingShape()
  // A copy, because queueing appends to the array itself and would change the expected value too.
  const waiting = [...outbox.frames]
  // Two sends of the same bundle at once, to a peer for which it is already waiting, must neither
  // add frames nor reorder them.
  await Promise.all([1, 2].map(() => sendShapeBundle({ mesh, peerIds: ['laptop'], bundleDir })))
  assert.deepEqual(outbox.frames, waiting)
  write({ 'app.js': 'second' })
  const { shapeId } = await shapes.publishSharingShape()
  // Both versions have one small file and so need equally many frames. As many frames as before
  // name the new id, and the total below is the same, so no frame of the old version is left.
  assert.equal(
    outbox.frames.filter(({ payload }) => JSON.stringify(payload).includes(shapeId)).length,
    waiting.length,
  )
  assert.equal(outbox.frames.length, waiting.length)
})

test('an edit made while a device is sent again what it misses isn’t shared unasked', async (t) => {
  const { shapes, mesh, outbox, write, paths } = openApp(t, owner, { 'app.js': 'one' })
  const { shapeId } = await shapes.publishSharingShape()
  // Clears the frames but not the delivery records. `missesShape` then says that both peers lack
  // the version.
  outbox.frames = []
  mesh.announcements.missesShape = () => true
  // Not awaited, so that the edit below is written while the sending is still under way.
  const sending = shapes.sendToThoseWithout()
  write({ 'app.js': 'half an edit' })
  await assert.rejects(sending, /changed meanwhile/)
  // The exact lists show that no frame was queued and that the edited source left neither a bundle
  // nor a staging folder behind.
  assert.deepEqual([outbox.frames, readdirSync(paths.publishedShapesDir)], [[], [shapeId]])
})

test('only to a device that may know of a later version is one sent above all that it remembers', async (t) => {
  const { shapes, mesh, outbox, outbids } = openApp(t, owner, { 'app.js': 'one' })
  const publishAgain = async () => {
    outbox.frames = []
    await shapes.publishSharingShape()
    // Takes the flag of the last announcement in this publication.
    return outbids.pop()
  }
  assert.equal(await publishAgain(), false)
  // The same source is published again, but the peers are still only expected to have the version,
  // so the owner can't tell what they know and outbids.
  assert.equal(await publishAgain(), true)
  mesh.shapes.expect = () => ({ state: 'active' })
  assert.equal(await publishAgain(), false)
  // One peer that runs a version unknown to the owner is enough, even though the state is
  // `active`.
  mesh.shapes.runsUnknownShape = (peerId) => peerId === 'tablet'
  assert.equal(await publishAgain(), true)
  mesh.shapes.runsUnknownShape = () => false
  // Both peers now have a connection object, and that of `tablet` is closed, which alone brings
  // the flag back to true.
  mesh.peers.get = (peerId) => ({ closed: peerId === 'tablet' })
  assert.equal(await publishAgain(), true)
})

test('only the present version and one on its way take space, and an earlier one can be shared again', async (t) => {
  const { shapes, mesh, write } = openApp(t, owner, { 'app.js': 'one' })
  const first = await shapes.publishSharingShape()
  const isHere = ({ root }: { root: string }) => existsSync(root)
  const publish = (version: string) => {
    write({ 'app.js': version })
    return shapes.publishSharingShape()
  }
  const onItsWay = { state: 'expected', shapeId: first.shapeId }
  // The first version stays on its way to `tablet` throughout the test, so its folder must outlast
  // each later publication.
  mesh.shapes.peerState = (peerId) => (peerId === 'tablet' ? onItsWay : null)
  const second = await publish('two')
  const third = await publish('three')
  assert.deepEqual([first, second, third].map(isHere), [true, false, true])
  // The folder of this version was removed when the third was published. It is built again from
  // the source, and equal content gives it the same id.
  assert.equal((await publish('two')).shapeId, second.shapeId)
  assert.deepEqual([first, second, third].map(isHere), [true, true, false])
})

test('a publication that was cut is still an unpublished change, and is sent whole the next time', async (t) => {
  const { shapes, outbox } = openApp(t, owner, { picture: randomBytes(2 ** 20) })
  // For each peer, 1 MiB in chunks of 256 KiB makes 4 frames, and the metadata and the manifest
  // add one each.
  const framesForEach = 6
  // Room for 8 frames where two peers need 12, so the queue fills up before everything is in it.
  outbox.maxFrames = framesForEach + 2
  await assert.rejects(shapes.publishSharingShape(), /^Error: Shape saved locally.*The outbox is full$/)
  assert.equal(await shapes.unpublishedChanges(), true)
  outbox.maxFrames = 1000
  await shapes.publishSharingShape()
  // Exactly 12 frames: those left from the cut attempt are replaced and not added to.
  assert.deepEqual([outbox.frames.length, await shapes.unpublishedChanges()], [2 * framesForEach, false])
})

test('a publication that is refused saves nothing', async (t) => {
  type App = ReturnType<typeof openApp>
  // Each case spoils one condition of an app that could otherwise publish. In the last one the
  // room is 3 MiB: the picture takes about 1.8 MiB sealed, so it would fit for one device but not
  // for two.
  const cases: [prepare: (app: App) => unknown, userMessage: RegExp][] = [
    [({ session }) => Object.assign(session, { isOwner: false }), /Only a verified owner/],
    [({ mesh }) => Object.assign(mesh.life, { started: false }), /Start the app/],
    [
      ({ session }) => session.openApprovals.push({ peerId: 'laptop', state: 'prepared' }),
      /Finish pending device approval/,
    ],
    [({ session }) => Object.assign(session, { isRestoring: true }), /Finish shared Recovery/],
    [({ outbox }) => Object.assign(outbox, { roomBytes: 3 * 2 ** 20 }), /2 devices.*256 MiB/],
  ]
  for (const [prepare, userMessage] of cases) {
    // A new app for each case, so that one spoiled condition can't cause the refusal expected of
    // the next.
    const app = openApp(t, owner, { picture: randomBytes(2 ** 20) })
    prepare(app)
    await assert.rejects(app.shapes.publishSharingShape(), { userMessage })
    // Neither a bundle nor a frame may remain, so the refusal has to come before anything is
    // saved.
    assert.deepEqual([readdirSync(app.paths.publishedShapesDir), app.outbox.frames], [[], []])
  }
})

test('a member keeps its secrets through a new version, and one that doesn’t start is put back', async (t) => {
  // All three names begin with `.env`, which keeps them out of the Shape id and out of what is
  // copied, in subfolders as well.
  const secrets = { '.env': 'mine', '.envrc': 'mine', 'server/.env.local': 'mine' }
  const { shapes, life, paths, read } = openApp(t, devices.member(0), { 'old.js': '', ...secrets })
  const activate = async (files: Tree) =>
    shapes.activateSharedShape({ bundleDir: (await publishTree(owner, newFolder(), files)).root })
  // The owner's `.env` is in the tree that is published, but must not reach the member or replace
  // the member's own.
  const good = { 'app.js': 'good', '.env': 'the owner’s' }
  const { assertStartAllowed } = life
  let seemsChanged: Promise<boolean> | undefined
  // Asks in the middle of the activation, just as the new version is about to start, whether the
  // member has changed the source. The promise is awaited later, and the original check still
  // runs, so `broken` keeps its effect.
  life.assertStartAllowed = () => {
    seemsChanged = shapes.changedByMember()
    assertStartAllowed()
  }
  const { activated, runtimeReady } = await activate(good)
  assert.deepEqual([runtimeReady, await seemsChanged], [true, false])
  // This version has the file `broken`, so its start fails and the activation must put the good
  // version back.
  await assert.rejects(activate({ broken: 'yes' }), { code: 'PROJECT_ACTIVATION_FAILED' })

  // `old.js` went with the first activation and `broken` with the return to the good version.
  // `server` remains because it holds one of the secrets.
  assert.deepEqual(readdirSync(paths.sourceDir), ['.env', '.envrc', 'app.js', 'server'])
  assert.deepEqual(Object.keys(secrets).map(read), Object.values(secrets))
  // The app runs again after the failure, and its source has the id of the good version although
  // the member's secrets lie in it.
  assert.deepEqual([life.status().state, shapes.sourceShapeId()], ['live', activated])
  // The bundle is published anew in another folder, but the same files give the same id, so there
  // is nothing to activate.
  assert.equal((await activate(good)).unchanged, true)
})
