/*
 * Takes devices through joining a shared app and checks what they hold afterwards. The usual path
 * is a join request from a device, the owner's approval, entry on that device and then a bootstrap
 * that brings the app and its first data. The tests disturb one step of that path, by closing or
 * restarting an app, altering an answer of Connect or replacing a method for a while, and then
 * require the expected notes to be there or a particular error. Those that run apps build their
 * own world with shareApp, whose first note is the "early" expected below; the last test only
 * parses messages.
 */
import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { test } from 'node:test'
import { signRecord } from '../../../runtime/app-sync/protocol/signed-record.mts'
import { enterClosedWorld } from '../../../tests/support/closed-world.ts'
import { SyncBridgeClient } from '../../mesh/app-bridge/sync-bridge-client.ts'
import { ShapeActivationStore } from '../../mesh/shapes/shape-activation-store.ts'
import { ShapePublication } from '../shapes/shape-publication.ts'
import type { OpenApp } from '../testing/open-app.ts'
import { shareApp } from '../testing/shared-app.ts'
import { parseSharedNames } from './membership-messages.ts'

// Awaited at module level, so the closed world stands before the first test is registered.
await enterClosedWorld()
const APPROVE = 'POST /v1/joins/approve'

test('a joiner that gets no data in time says so, and its next start succeeds', async (t) => {
  const { owner, approve, bootstrap, run, allHold } = await shareApp(t)
  const joiner = await approve()
  const { collaboration, life, entry } = joiner
  // With the owner closed nobody can supply the data, so the one-second limit below has to run
  // out.
  await owner.close()
  await assert.rejects(collaboration.bootstrap.bootstrapSharedWorkspace({ timeoutMs: 1_000 }), {
    code: 'SYNC_BOOTSTRAP_TIMEOUT',
  })
  assert.partialDeepStrictEqual(life.shownStatus(), {
    state: 'crashed',
    error: 'Timed out waiting for the owner app Shape and initial state',
  })
  // The bootstrap has already been rejected here, yet a sharing repair is still refused as an
  // operation in progress.
  await assert.rejects(collaboration.confirmSharingRepair(owner.device.deviceId), {
    code: 'OPERATION_IN_PROGRESS',
  })

  await run(await owner.open())
  await bootstrap(joiner)
  const marker = JSON.parse(readFileSync(entry.paths.syncBootstrapPath, 'utf8'))
  // The attempt that timed out counts as the first, so the successful one is recorded as attempt 2
  // with "failed" as the state before it.
  assert.partialDeepStrictEqual(marker, { state: 'completed', attempt: 2, previousTerminalState: 'failed' })
  assert.deepEqual([joiner.version, entry.name], ['first', 'Plants'])
  joiner.store.create('notes', { id: 'late' })
  await allHold([owner, joiner], ['early', 'late'])

  await joiner.close()
  // Only workspaceId differs from the marker that was just accepted, so the refusal comes from
  // that one field. The joiner is closed first because the marker is checked when the app opens.
  writeFileSync(entry.paths.syncBootstrapPath, JSON.stringify({ ...marker, workspaceId: 'another' }))
  await assert.rejects(joiner.open(), /Shared bootstrap state is invalid/)
})

test('a joiner whose clock is wrong says so at once, and joins when it is set', async (t) => {
  const { devices, owner, enter, bootstrap, allHold } = await shareApp(t)
  const device = devices.addDevice()
  const requestId = await devices.requestJoin(device)
  await owner.collaboration.approveSharingJoin(requestId)
  // One hour in milliseconds. The clock function reads this variable at each call, so setting it
  // to 0 later corrects the device's clock without another restart.
  let aheadMs = 3_600_000
  await device.restart({ now: () => Date.now() + aheadMs })
  const joiner = await enter(device, requestId)
  const { bootstrap: joining } = joiner.collaboration
  await assert.rejects(joining.bootstrapSharedWorkspace(), { code: 'CLOCK_WRONG' })
  aheadMs = 0
  await allHold([await bootstrap(joiner)], ['early'])
})

// Each operation is one that the joiner needs at a different stage, so the same fault strikes the
// start of the app, the start of the Mesh and the first contact with the owner in turn.
for (const [moment, operation] of [
  ['as it opens', 'GET /v1/membership-transitions'],
  ['as its Mesh starts', 'POST /v1/endpoints'],
  ['as it hears from the owner', 'GET /v1/data-generation'],
] as const) {
  test(`a joiner that misses an answer of Connect ${moment} gets its data in the same half minute`, async (t) => {
    const { devices, owner, enter, allHold } = await shareApp(t)
    const device = devices.addDevice()
    const requestId = await devices.requestJoin(device)
    await owner.collaboration.approveSharingJoin(requestId)
    const { deviceId } = device
    // The fault is limited to this device and to two answers, so a later request gets through. The
    // using declaration lifts it when the test ends, even if an assertion throws.
    using _lost = devices.service.misbehave(operation, 'lose-answer', { deviceId, times: 2 })
    const joiner = await enter(device, requestId)
    joiner.collaboration.startAuthorityRefresh()
    // Twenty-five seconds is less than the half minute of the title, so both lost answers must be
    // made up for within a single bootstrap call.
    await joiner.collaboration.bootstrap.bootstrapSharedWorkspace({ timeoutMs: 25_000 })
    await allHold([joiner], ['early'])
  })
}

test('a joiner whose app restarts while it waits for its first data gets that data', async (t) => {
  const { approve, bootstrap, allHold } = await shareApp(t)
  const joiner = await approve()
  // The restart is started but not awaited, and the call fails at once with the message of a
  // stopped app, so the import is interrupted while the app is on its way down.
  const restart = async () => {
    void joiner.life.restart()
    throw new Error('The app is not running')
  }
  const begun = t.mock.method(SyncBridgeClient.prototype, 'beginSnapshotImport', restart, { times: 1 })
  await bootstrap(joiner)
  // Shows that the interruption took place; otherwise an undisturbed bootstrap would pass this
  // test too.
  assert.equal(begun.mock.callCount(), 1)
  await allHold([joiner], ['early'])
})

test('a joiner whose app restarts in the moment in which its first data is in is ready when it is back', async (t) => {
  const { approve, bootstrap, eventually, allHold } = await shareApp(t)
  const joiner = await approve()
  const { collaboration, life, diagnostics } = joiner
  // Left pending on purpose: the listener below has to be attached after the Mesh exists but
  // before the snapshot is applied.
  const started = bootstrap(joiner)
  await eventually('the Mesh', () => collaboration.mesh)
  collaboration.mesh!.on('operations', ({ snapshotApplied }) => {
    if (!snapshotApplied) return
    // Set before the restart, this holds the app back until the diagnostics show that the Mesh has
    // asked an app that is not running. Without it a quick restart could hide the moment under
    // test.
    joiner.beforeStart = () =>
      eventually('the vain question', () => diagnostics.includes('mesh: The app is not running'))
    void life.restart()
  })
  await started
  await allHold([joiner], ['early'])
})

test('a joiner whose app crashes while it waits for its first data goes on when the person starts it', async (t) => {
  const { approve, bootstrap, eventually, allHold } = await shareApp(t)
  const joiner = await approve()
  const { collaboration, life } = joiner
  // The joiner runs "first", so marking that version as broken before the restart turns the
  // restart into a crash.
  const crash = async () => {
    joiner.brokenVersion = 'first'
    await life.restart()
  }
  t.mock.method(SyncBridgeClient.prototype, 'beginSnapshotImport', crash as never, { times: 1 })
  const started = bootstrap(joiner)
  await eventually('the crash', () => life.state.name === 'crashed')
  joiner.brokenVersion = null
  // This second call stands for the person starting the app. The call from before the crash is
  // still pending and has to succeed as well, which the next await checks.
  await collaboration.bootstrap.bootstrapSharedWorkspace()
  await started
  await allHold([joiner], ['early'])
})

test('a joiner whose app doesn’t start any more gets the version that mends it', async (t) => {
  const { approve, publish, eventually, allHold } = await shareApp(t)
  const joiner = await approve()
  // A promise that never settles keeps the import under way until the app is closed, so the
  // cancellation can't race with a finished import.
  const begun = t.mock.method(SyncBridgeClient.prototype, 'beginSnapshotImport', () => new Promise(() => {}))
  const { bootstrap: joining } = joiner.collaboration
  // The expectation is attached before the app closes, so the rejection is already handled when
  // close causes it.
  const cut = assert.rejects(joining.bootstrapSharedWorkspace(), { code: 'SYNC_BOOTSTRAP_CANCELLED' })
  await eventually('the first data on its way', () => begun.mock.callCount() > 0)
  await joiner.close()
  await cut
  // The real import must be back before the app reopens, because the data still has to arrive at
  // the end.
  begun.mock.restore()
  joiner.brokenVersion = 'first'
  await joiner.open()
  await assert.rejects(
    joiner.collaboration.bootstrap.bootstrapSharedWorkspace(),
    /^Error: The app has crashed$/,
  )
  // "first" stays broken on this device, so the data can arrive only if the joiner moves on to
  // "second".
  await publish('second', [joiner])
  await allHold([joiner], ['early'])
})

test('a joiner’s first data is not shown as a repair', async (t) => {
  const { approve, bootstrap } = await shareApp(t)
  const joiner = await approve()
  const seen: unknown[] = []
  // The original is taken before it is replaced, so the wrapper can look at the status first and
  // then still import the chunk on the right client.
  const { importSnapshotChunk } = SyncBridgeClient.prototype
  t.mock.method(SyncBridgeClient.prototype, 'importSnapshotChunk', async function (
    this: SyncBridgeClient,
    chunk,
  ) {
    seen.push((await joiner.status()).repairs)
    return importSnapshotChunk.call(this, chunk)
  } satisfies typeof importSnapshotChunk)
  await bootstrap(joiner)
  // One inner list stands for one imported chunk, and it is empty because no repair was shown. A
  // snapshot of two chunks would give two inner lists and fail here.
  assert.deepEqual(seen, [[]])
})

test('a joiner on which the owner’s version can’t start says why', async (t) => {
  const { approve, eventually } = await shareApp(t)
  const joiner = await approve()
  const { collaboration, life, diagnostics } = joiner
  joiner.brokenVersion = 'first'
  let timeOut = () => {}
  // Keeps the callback of the next timer instead of starting it, so the test decides when the time
  // is up. The returned object offers unref because it takes the place of a real timer.
  const holdTimer = (expired: () => void) => {
    timeOut = expired
    return { unref() {} }
  }
  // Only one call is intercepted, so the bootstrap has to follow directly; a setTimeout call
  // placed between them would be captured in its stead.
  t.mock.method(globalThis, 'setTimeout', holdTimer as unknown as typeof setTimeout, { times: 1 })
  const started = collaboration.bootstrap.bootstrapSharedWorkspace()
  await eventually('the failed start', () => diagnostics.includes('mesh-shape: The app has crashed'))
  // The time runs out only after the failed start has been logged, so the bootstrap has a known
  // cause to report instead of a general timeout.
  timeOut()
  await assert.rejects(started, /^Error: The app has crashed$/)
  assert.partialDeepStrictEqual(life.shownStatus(), {
    state: 'crashed',
    error: 'The app has crashed',
  })
})

test('an approval waits for an app that restarts, also while its data is being prepared', async (t) => {
  const { devices, owner, enter, bootstrap, allHold } = await shareApp(t)
  const device = devices.addDevice()
  const requestId = await devices.requestJoin(device)
  const restart = async () => {
    void owner.life.restart()
    throw new Error('The app is not running')
  }
  // Strikes when the approval asks for the snapshot, after it has already waited out the restart
  // below. The approval thus meets a stopped app twice, and the call count confirms the second
  // time.
  const pinned = t.mock.method(SyncBridgeClient.prototype, 'snapshotManifest', restart, { times: 1 })
  void owner.life.restart()
  await owner.collaboration.approveSharingJoin(requestId)
  assert.equal(pinned.mock.callCount(), 1)
  await allHold([await bootstrap(await enter(device, requestId))], ['early'])
})

test('an approval that Connect refuses for good is given up, and one whose answer was lost goes on', async (t) => {
  const { devices, owner, eventually } = await shareApp(t)
  const { collaboration } = owner
  const refused = await devices.requestJoin(devices.addDevice())
  devices.service.misbehave(APPROVE, { status: 410, code: 'JOIN_REQUEST_EXPIRED' }, { times: 1 })
  await assert.rejects(collaboration.approveSharingJoin(refused), { code: 'JOIN_REQUEST_EXPIRED' })
  // The refusal was set up for one answer only, so this different code shows that the owner
  // remembers having given up the approval.
  await assert.rejects(collaboration.approveSharingJoin(refused), { code: 'JOIN_APPROVAL_ABANDONED' })
  await collaboration.publishSharingShape()

  const requestId = await devices.requestJoin(devices.addDevice())
  {
    // No number of times is given, so answers stay lost until the block ends and disposes the
    // fault. From then on the approval can continue.
    using _lost = devices.service.misbehave(APPROVE, 'lose-answer')
    await assert.rejects(collaboration.approveSharingJoin(requestId))
  }
  await owner.status()
  const job = () => collaboration.mesh?.transfers.get(`approval:${requestId}`)
  await eventually('the approval goes on by itself', () => job()?.state === 'shape-queued')
  // Asking again picks up the approval that is already under way, which resumed reports, and does
  // not begin another.
  assert.partialDeepStrictEqual(await collaboration.approveSharingJoin(requestId), {
    approved: true,
    resumed: true,
  })
  assert.equal((await owner.status()).members.length, 2)
})

test('an approval that Connect has not answered keeps nobody from being removed, and holds under the new key', async (t) => {
  const { devices, owner, join, enter, bootstrap, allHold } = await shareApp(t)
  const { collaboration } = owner
  // Both faults make the approval call reject, so the owner can't tell from the failure alone
  // whether Connect has taken it.
  for (const fault of ['cut', 'lose-answer'] as const) {
    const removed = await join()
    const device = devices.addDevice()
    const requestId = await devices.requestJoin(device)
    devices.service.misbehave(APPROVE, fault, { times: 1 })
    await assert.rejects(collaboration.approveSharingJoin(requestId))
    // The removal comes while the approval is still unanswered. It must succeed, and the same
    // approval must then be resumed and admit the device under the key that the removal brings.
    await collaboration.removeSharingMember(removed.device.deviceId)
    assert.equal((await collaboration.approveSharingJoin(requestId)).resumed, true)
    await allHold([await bootstrap(await enter(device, requestId))], ['early'])
  }
})

test('an approval that Connect has taken and forgotten can be given again', async (t) => {
  const { devices, owner, enter, bootstrap, allHold } = await shareApp(t)
  const { service } = devices
  const device = devices.addDevice()
  const requestId = await devices.requestJoin(device)
  // Puts the request back to pending and deletes the member after Connect has handled the
  // approval, then passes the true answer on unchanged. The owner therefore believes in an
  // approval that Connect no longer holds.
  const forget = (answer: object) => {
    service.store.run("UPDATE joins SET status = 'pending', package = NULL WHERE id = ?", requestId)
    service.store.run('DELETE FROM members WHERE deviceId = ?', device.deviceId)
    return answer
  }
  service.misbehave(APPROVE, { lie: forget }, { times: 1 })
  await owner.collaboration.approveSharingJoin(requestId)
  const { pending } = await owner.status()
  assert.equal(pending[0]?.key, requestId)
  await owner.collaboration.approveSharingJoin(requestId)
  await allHold([await bootstrap(await enter(device, requestId))], ['early'])
})

test('an approval of an app with too much data says by how much', async (t) => {
  const { devices, owner } = await shareApp(t)
  const text = 'x'.repeat(250_000)
  // 280 notes of 250,000 characters make 70 MB of text, so an excess of 2.9 MB puts the limit at
  // about 67 MB.
  owner.store.transaction(() => {
    for (let count = 0; count < 280; count++) owner.store.create('notes', { text })
  })
  const requestId = await devices.requestJoin(devices.addDevice())
  await assert.rejects(owner.collaboration.approveSharingJoin(requestId), {
    userMessage: /^The app’s data is too large to share, by 2\.9 MB: .+ Nothing was approved\.$/,
  })
  // The refusal must leave no unfinished transfer behind, in keeping with its promise that nothing
  // was approved.
  assert.equal(owner.collaboration.mesh?.transfers.countIncomplete(), 0)
})

test('a device that joins while another edits gets every edit, and is asked for no repair', async (t) => {
  const { join, eventually } = await shareApp(t)
  const member = await join()
  let count = 0
  const editing = setInterval(() => member.store.create('notes', { id: `note-${count++}` }), 100)
  // Editing stops whether the join succeeds or fails, so the timer can't outlive the test, and
  // count is final before it is compared.
  const joiner = await join().finally(() => clearInterval(editing))
  // The 1 is the note that was there from the start: after 12 edits the joiner must hold 13 notes.
  await eventually('all edits', () => joiner.notes?.length === 1 + count)
  assert.deepEqual((await joiner.status()).repairs, [])
})

test('devices that never arrive keep nobody from a new version, and can be removed', async (t) => {
  const { owner, approve, bootstrap, publish, allHold, eventually } = await shareApp(t)
  const { collaboration } = owner
  const [lost, slow, other] = [await approve(), await approve(), await approve()]
  // While there is no Mesh the expression is undefined and the wait goes on. The new version is
  // published only once the earlier one is queued for the approved devices.
  await eventually('the versions are on their way', () =>
    collaboration.mesh?.transfers.approvalTransfers().every(({ state }) => state === 'shape-queued'),
  )
  // The list is empty because none of the three devices has arrived yet; the publication must not
  // wait for them.
  await publish('second', [])
  await collaboration.removeSharingMember(lost.device.deviceId)
  const arriving = bootstrap(slow)
  await collaboration.removeSharingMember(other.device.deviceId)
  await arriving
  await collaboration.connected()
  await collaboration.publishSharingShape()
  assert.equal(slow.version, 'second')
  slow.store.create('notes', { id: 'slow' })
  await allHold([owner, slow], ['early', 'slow'])
})

test('devices that are slow to arrive get their data although the owner’s source has changed since', async (t) => {
  const { owner, approve, bootstrap, publish, allHold } = await shareApp(t)
  const [early, resent] = [await approve(), await approve()]
  // Changing the version alters the owner's source without publishing it, so the approvals before
  // and after this point carry different versions.
  owner.version = 'second'
  const late = await approve()
  owner.version = 'third'
  await owner.collaboration.resendSharingShape(resent.device.deviceId)
  const joiners = [early, late, resent]
  await Promise.all(joiners.map(bootstrap))
  await allHold(joiners, ['early'])
  assert.deepEqual([early.version, late.version], ['first', 'second'])

  // Neither the approval nor the resend counts as publishing, so the owner still has changes to
  // share.
  assert.equal((await owner.status()).unpublishedChanges, true)
  await publish('fourth', joiners)
  for (const [index, joiner] of joiners.entries()) joiner.store.create('notes', { id: String(index) })
  await allHold([owner, ...joiners], ['early', '0', '1', '2'])
})

test('a device gets its data at once also when the owner shares the version of its approval again', async (t) => {
  const { owner, approve, run, bootstrap, publish, eventually, allHold } = await shareApp(t)
  const joiner = await approve()
  await publish('second', [])
  await owner.close()
  // No replacement is given, so the real method still runs and the spy only tells when the
  // approval has begun to wait. Sharing "first" any earlier would miss the situation under test.
  const waiting = t.mock.method(ShapeActivationStore.prototype, 'waitForActivation')
  await run(await owner.open())
  await eventually('the approval waits under the second version', () => waiting.mock.callCount() > 0)
  await publish('first', [])
  await allHold([await bootstrap(joiner)], ['early'])
})

test('a version that is shared while an earlier approval goes on reaches the device', async (t) => {
  const { owner, join, approve, bootstrap, publish, eventually } = await shareApp(t)
  const { collaboration } = owner
  const member = await join()
  const joiner = await approve()
  const isOnItsWay = () => collaboration.mesh?.transfers.countAwaitingActivation() === 1
  await eventually('the first version on its way', isOnItsWay)
  const { renewShape } = ShapePublication.prototype
  const renewing = t.mock.method(
    ShapePublication.prototype,
    'renewShape',
    async function (this: ShapePublication, root: string) {
      // Publishes in the middle of the renewal that the removal below sets off, then lets the real
      // renewal run with the root it was given. The device must still end up with "second".
      await publish('second', [])
      return renewShape.call(this, root)
    },
    { times: 1 },
  )
  // Its new key drops what was on its way.
  await collaboration.removeSharingMember(member.device.deviceId)
  await eventually('the approval goes on', () => renewing.mock.callCount() > 0)
  await bootstrap(joiner)
  assert.equal(joiner.version, 'second')
})

test('the data that an approval needs anew is pinned once, however often sending it fails', async (t) => {
  const { owner, join, approve, bootstrap, capture, restoreEnded, eventually, allHold } = await shareApp(t)
  const member = await join()
  const joiner = await approve()
  // The restore falls between the approval and the arrival of the device, so the data prepared for
  // the approval has to be pinned anew. The spies are set afterwards and count only that.
  await owner.recovery.restore(await capture())
  await restoreEnded()
  const { initialState, snapshotSender, transfers } = owner.collaboration.mesh!
  const pinning = t.mock.method(initialState, 'prepareInitialState')
  // Each attempt to send fails while preparation keeps working, so a retry that pinned the data
  // again would show in the count below.
  const sending = t.mock.method(snapshotSender, 'queueSnapshotManifest', () => assert.fail('full'))
  const started = bootstrap(joiner)
  await eventually('three attempts', async () => {
    await owner.status()
    return sending.mock.callCount() > 2
  })
  assert.equal(pinning.mock.callCount(), 1)
  sending.mock.restore()
  await eventually('the end of the approval', async () => {
    await owner.status()
    return transfers.countIncomplete() === 0
  })
  await started
  await allHold([member, joiner], ['early'])
})

for (const meanwhile of ['a new version', 'a shared restore'] as const) {
  test(`an approval that failed on its way goes on by itself, also after ${meanwhile}`, async (t) => {
    const { owner, join, approve, bootstrap, publish, capture, eventually, allHold } = await shareApp(t)
    const member = await join()
    const point = await capture()
    const { transfers, outbox, snapshotSender } = owner.collaboration.mesh!
    const fail = () => {
      throw new Error('The disk is full')
    }
    // Waits for both the state and a recorded error, since a transfer also passes through the same
    // state when nothing goes wrong. The newest approval is the joiner's, as the member joined
    // earlier.
    const failsAt = (state: string) =>
      eventually(`the failure at ${state}`, () => {
        const job = transfers.approvalTransfers().at(-1)
        return job?.state === state && job.lastError
      })
    const queue = outbox.queueDurableAll.bind(outbox)
    // Only batches that contain a shape message fail. Membership messages still go out, which is
    // why the approval stops at "membership-queued".
    const queueing = t.mock.method(outbox, 'queueDurableAll', (messages: Parameters<typeof queue>[0]) =>
      messages.some(({ type }) => type === 'shape') ? fail() : queue(messages),
    )
    const joiner = await approve()
    await failsAt('membership-queued')
    queueing.mock.restore()
    // The second fault is in place before the approval moves on, so it gets past the shape this
    // time and stops at the snapshot.
    const sending = t.mock.method(snapshotSender, 'queueSnapshotManifest', fail)
    await owner.status()
    const started = bootstrap(joiner)
    await failsAt('shape-activated')
    sending.mock.restore()
    if (meanwhile === 'a new version') await publish('second', [member, joiner])
    else await owner.recovery.restore(point)
    await owner.status()
    await started
    await allHold([member, joiner], ['early'])
  })
}

test('a device that was approved under a version from which the owner has gone back gets that version', async (t) => {
  const { owner, join, approve, bootstrap, publish, allHold } = await shareApp(t)
  const member = await join()
  await publish('second', [member])
  const joiner = await approve()
  owner.version = 'first'
  await owner.life.restart()
  // Nothing of "first" was published after the owner went back. The removal renews the key while
  // the joiner's approval is open, and the joiner must still receive "second", under which it was
  // approved.
  await owner.collaboration.removeSharingMember(member.device.deviceId)
  await allHold([await bootstrap(joiner)], ['early'])
  assert.equal(joiner.version, 'second')
})

test('a member that has changed the app itself says so, and the owner’s version brings its data back', async (t) => {
  const { owner, join, eventually, allHold } = await shareApp(t)
  const member = await join()
  const isChanged = async () => (await member.status()).changedByMember
  assert.equal(await isChanged(), false)
  member.version = 'mine'
  assert.equal(await isChanged(), true)
  // Written while the member runs its own version, so the last check covers data from that time as
  // well as the older note.
  owner.store.create('notes', { id: 'late' })
  await owner.collaboration.resendSharingShape(member.device.deviceId)
  await eventually('the owner’s version', async () => !(await isChanged()))
  await allHold([member], ['early', 'late'])
})

test('a member that has deleted its copy joins again, also after a restore that it took part in', async (t) => {
  const { devices, owner, join, enter, run, bootstrap, publish, capture, restoreEnded, allHold } =
    await shareApp(t)
  const [left, other] = [await join(), await join()]
  await publish('second', [left, other])
  left.store.create('notes', { id: 'before' })
  const leave = async (app: OpenApp) => {
    const { device, entry } = app
    await app.close()
    device.registry.trash(entry.localWorkspaceId)
    await device.registry.permanentlyDelete(entry.localWorkspaceId)
  }
  // The device is the same but the request and the opened app are new, so callers must go on with
  // the returned app and not with the one that was deleted.
  const joinAnew = async ({ device }: OpenApp) => {
    const requestId = await devices.requestJoin(device)
    await owner.collaboration.approveSharingJoin(requestId)
    return bootstrap(await enter(device, requestId))
  }
  const held = ['early', 'before']
  // Each key serves as the id of the note its app writes, and held keeps growing, so every round
  // also checks all earlier notes. Ids must therefore be new in each round, hence names such as
  // ownerRestored.
  const allWrite = async (apps: Record<string, OpenApp>) => {
    for (const [id, app] of Object.entries(apps)) app.store.create('notes', { id })
    held.push(...Object.keys(apps))
    await allHold(Object.values(apps), held)
  }
  await allHold([owner, left, other], held)
  await leave(left)
  const back = await joinAnew(left)
  await publish('third', [back, other])
  await allWrite({ owner, back, other })

  // The state is captured right before it is restored, so the notes collected in held remain the
  // expected ones.
  await owner.recovery.restore(await capture())
  await restoreEnded()
  await allWrite({ ownerRestored: owner, backRestored: back, otherRestored: other })
  await leave(back)
  // It has never heard of the one that comes back.
  const late = await join()
  const again = await joinAnew(back)
  await allWrite({ ownerAgain: owner, again, otherAgain: other, late })
  await again.close()
  await run(await again.open())
  await allWrite({ ownerLast: owner, last: again, otherLast: other, lateLast: late })
})

test('a member that Connect has shut out for a while hears who has joined meanwhile', async (t) => {
  const { devices, owner, join, allHold } = await shareApp(t)
  const { service } = devices
  const member = await join()
  // The old signature is taken off and the changed body is signed with the service's own signer,
  // so the altered revocations carry a signature that matches them.
  const block = ({ revocations: { signature, ...body } }: { revocations: Record<string, unknown> }) => ({
    revocations: signRecord(service.store.signer, { ...body, revokedDeviceIds: [member.device.deviceId] }),
  })
  const { deviceId } = owner.device
  const blocked = service.misbehave('POST /v1/endpoints', { lie: block }, { deviceId })
  await owner.collaboration.mesh!.refresh()
  const late = await join()
  // Disposed by hand because the block has to end in the middle of the test, after the newcomer
  // has joined; the refresh that follows lets the owner learn of it.
  blocked[Symbol.dispose]()
  await owner.collaboration.mesh!.refresh()
  for (const [id, app] of Object.entries({ member, late })) app.store.create('notes', { id })
  await allHold([owner, member, late], ['early', 'member', 'late'])
})

test('names count only from the owner, and only when they can be shown', () => {
  // 120 characters is the longest name accepted here; the table below refuses 121.
  const appName = { name: 'x'.repeat(120), revision: 1 }
  const deviceNames = { names: { ['a'.repeat(64)]: 'Laptop' }, revision: 0 }
  const parse = (payload: object, fromOwner = true) =>
    parseSharedNames({ syncProtocol: 4, ...payload }, { fromOwner })
  assert.deepEqual(parse({ appName, deviceNames }), { appName, deviceNames })
  // A message without names yields null and no error, even when it does not come from the owner.
  assert.equal(parse({ certificate: {} }, false), null)
  // The first entry carries both kinds of names from a sender that is not the owner, and the app
  // name is the one reported. The last differs from the accepted device names only in its capital
  // letters.
  const refusals: [code: string, payload: object, fromOwner?: boolean][] = [
    ['INVALID_APP_NAME', { appName, deviceNames }, false],
    ['INVALID_DEVICE_NAMES', { deviceNames }, false],
    ['INVALID_APP_NAME', { appName: { ...appName, name: ' padded' } }],
    ['INVALID_APP_NAME', { appName: { ...appName, name: 'x'.repeat(121) } }],
    ['INVALID_DEVICE_NAMES', { deviceNames: { ...deviceNames, names: { ['A'.repeat(64)]: 'Laptop' } } }],
  ]
  for (const [code, payload, fromOwner] of refusals) {
    assert.throws(() => parse(payload, fromOwner), { code, disposition: 'rejected' })
  }
})
