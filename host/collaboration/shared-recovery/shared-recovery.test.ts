/*
 * Runs shared restores from end to end, with an owner and members that `shareApp` sets up. Most
 * tests capture a point, change the version or the notes after it, restore, and then check which
 * notes and which version each app ends up with. Notes are named for their part: `early` is in the
 * point, `dropped` must vanish with the restore, and `since` or `meanwhile` must outlast it.
 * Failures come from mocked methods, from apps that are closed or can't start, and from service
 * operations that are made to misbehave.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { enterClosedWorld } from '../../../tests/support/closed-world.ts'
import { shareApp } from '../testing/shared-app.ts'

// Awaited before any test is registered, so all of them run inside it.
await enterClosedWorld()
const COMMIT = 'POST /v1/data-generation/transitions'

test('a restore brings everyone to the point: a member, one that was away, and one that joins later', async (t) => {
  const { owner, join, run, capture, publish, allHold, restoreEnded } = await shareApp(t)
  const [present, away] = [await join(), await join()]
  // Taken before `second` and `dropped`, so the restore has to undo both.
  const pointId = await capture()
  await publish('second', [present, away])
  present.store.create('notes', { id: 'dropped' })
  await allHold([owner, present, away], ['early', 'dropped'])
  // Closes with `dropped` in its data, and so comes back with notes that the restore has removed
  // meanwhile.
  await away.close()

  // Nothing can be shared before the restore has been published.
  owner.beforeStart = async () => assert.equal((await owner.status()).unpublishedChanges, false)
  // Resolves although `away` is closed: a restore counts as done once it is published, not once
  // everybody has it.
  assert.partialDeepStrictEqual(await owner.recovery.restore(pointId), { generation: 2 })
  owner.beforeStart = () => {}
  // The job still waits for `away`, and it keeps the point in use for as long as it's open.
  await assert.rejects(owner.recovery.delete(pointId), /in use by an unfinished shared restore/)
  owner.store.create('notes', { id: 'meanwhile' })
  await allHold([owner, present], ['early', 'meanwhile'])
  await owner.close()
  // The edit isn't published. Both members must end up with the restored `first`, not with what
  // the owner's app has become since.
  owner.version = 'edited before all have the restore'
  await run(await owner.open())
  await run(await away.open())
  await restoreEnded()
  assert.deepEqual([present.version, away.version], ['first', 'first'])

  await publish('third', [present, away])
  const late = await join()
  // The names of the variables become the ids of the notes, here `away` and `late`.
  for (const [id, app] of Object.entries({ away, late })) app.store.create('notes', { id })
  await allHold([owner, present, away, late], ['early', 'meanwhile', 'away', 'late'])
})

test('a version that is shared right after a restore brings its data along, without the clock’s next pass', async (t) => {
  // With `setInterval` mocked and its clock not moved on, no periodic pass can bring the data. It
  // has to follow from the publication itself.
  t.mock.timers.enable({ apis: ['setInterval'] })
  const { owner, join, capture, publish, allHold } = await shareApp(t)
  const members = [await join(), await join()]
  await owner.recovery.restore(await capture())
  await publish('second', members)
  await allHold(members, ['early'])
})

test('a failure before publication leaves all as it was, and one after it is made up for', async (t) => {
  const { devices, owner, join, capture, publish, allHold } = await shareApp(t)
  const member = await join()
  const pointId = await capture()
  await publish('second', [member])
  // Newer than the point, so it shows below that the failed restore has kept the owner's data.
  owner.store.create('notes', { id: 'since' })

  // This call comes at the end of `pinBaseline`, when the Mesh and the session have already moved
  // to generation 2. A failure here leaves the rollback the most to undo.
  const lastLocalStep = t.mock.method(owner.recovery, 'completeGenerationRestore', () =>
    assert.fail('disk full'),
  )
  await assert.rejects(owner.recovery.restore(pointId), /disk full/)
  lastLocalStep.mock.restore()
  owner.store.create('notes', { id: 'owner' })
  member.store.create('notes', { id: 'member' })
  // Notes written after the failure must travel both ways, which shows that the Mesh has resumed
  // and not just that the data is back.
  await allHold([owner, member], ['early', 'since', 'owner', 'member'])
  const { runtimeSyncIdentity, mesh } = owner.collaboration
  assert.deepEqual([owner.version, runtimeSyncIdentity.dataGeneration], ['second', 1])
  // The rollback has to adopt the earlier Shape again, or the owner would run none that members
  // know.
  assert.ok(mesh?.shapes.localAttestation())

  // Each pass fails one operation with 503, and `using` ends that before the next pass. Neither
  // attempt may report success while Connect can't be reached.
  for (const operation of ['GET /v1/data-generation', COMMIT]) {
    using _away = devices.service.misbehave(operation, { status: 503 })
    await assert.rejects(owner.recovery.restore(pointId), { code: 'CONNECT_UNREACHABLE' })
  }
  // There is no further call to `restore`: the refresh has to finish the job that the failed
  // commit has left open. It leads to generation 2, as the attempt that was rolled back has not
  // used up the number.
  await mesh?.refresh()
  await allHold([owner, member], ['early'])
  assert.equal(member.collaboration.runtimeSyncIdentity.dataGeneration, 2)
})

test('an app that is stopped during its restore for everyone has it, and stays stopped', async (t) => {
  const { owner, join, capture } = await shareApp(t)
  await join()
  const pointId = await capture()
  owner.store.create('notes', { id: 'dropped' })
  const { life } = owner
  // Holds the stop that the hook below begins, so the test can await it after the restore rather
  // than within the start that it interrupts.
  let stopped: Promise<unknown> | null = null
  // The app comes up on the restored data.
  owner.beforeStart = () => {
    if (life.heldFor === 'restore') stopped ??= life.stop()
  }
  assert.partialDeepStrictEqual(await owner.recovery.restore(pointId), { generation: 2 })
  await stopped
  await life.settled()
  assert.equal(life.state.name, 'stopped')
  // The restored data must be there at the next start, without `dropped`, although the app was
  // stopped halfway.
  await life.start()
  assert.deepEqual(owner.notes, ['early'])
})

test('an owner whose app can’t start approves nobody, and restores a point or keeps the app as it is', async (t) => {
  const { devices, owner, join, capture, publish, allHold } = await shareApp(t)
  const member = await join()
  const pointId = await capture()
  await publish('second', [member])
  owner.store.create('notes', { id: 'since' })
  await allHold([owner, member], ['early', 'since'])
  await owner.close()
  // From here on `second` crashes at its start, while the point's own `first` still can run.
  owner.brokenVersion = 'second'
  await owner.open()
  await assert.rejects(owner.life.start(), /crashed/)
  await owner.status()
  const requestId = await devices.requestJoin(devices.addDevice())
  // A new member needs data from a running app, so the approval is refused with a code of its own.
  await assert.rejects(owner.collaboration.approveSharingJoin(requestId), { code: 'APP_NOT_RUNNING' })

  // Activation is the first step that replaces the app's data. When it fails, the version stays
  // `second` and no job is left open.
  const firstLocalStep = t.mock.method(owner.recovery, 'activateGenerationPoint', () =>
    assert.fail('disk full'),
  )
  await assert.rejects(owner.recovery.restore(pointId), /disk full/)
  assert.deepEqual([owner.version, owner.collaboration.mesh?.generationJobs.incomplete()], ['second', []])
  firstLocalStep.mock.restore()
  // Works though the current app is broken, since what has to start is the restored version.
  await owner.recovery.restore(pointId)
  await allHold([owner, member], ['early'])
})

test('a device that never returns after a restore can be removed, while another that is away gets it later, also without a mailbox', async (t) => {
  const { devices, owner, join, run, capture, publish, allHold, restoreEnded } = await shareApp(t)
  const [lost, away] = [await join(), await join()]
  const pointId = await capture()
  await publish('second', [lost, away])
  away.store.create('notes', { id: 'dropped' })
  await allHold([owner], ['early', 'dropped'])
  await Promise.all([lost.close(), away.close()])
  // Not undone in this test, so all that follows, including the return of `away`, has to do
  // without the mailbox.
  devices.service.misbehave('POST /v1/mailbox', { status: 400 })
  await owner.recovery.restore(pointId)
  const { collaboration } = owner
  // The removal happens while the restore still waits for both. It must stop waiting for `lost`
  // and go on waiting for `away`.
  await collaboration.removeSharingMember(lost.device.deviceId)
  const late = await join()

  await run(await away.open())
  await restoreEnded()
  for (const [id, app] of Object.entries({ owner, away, late })) app.store.create('notes', { id })
  await allHold([owner, away, late], ['early', 'owner', 'away', 'late'])
  // A later version must still reach both, which shows that the long wait has left nothing that
  // blocks sharing.
  await publish('third', [away, late])
})

test('while a restore waits for a member that is away, the owner shares a version, and restores the point again', async (t) => {
  const { owner, join, run, capture, publish, allHold, restoreEnded } = await shareApp(t)
  const [present, away] = [await join(), await join()]
  const pointId = await capture()
  // One round in which `away` misses a restore, with `meanwhile` as what the owner does before it
  // returns. Each round restores the point again, so `since` and `away` from the first are gone
  // when the second begins.
  const missesRestore = async (meanwhile: () => Promise<unknown>) => {
    await away.close()
    // Two calls at once for one point have to share a job. The generation that is checked in the
    // second round would be higher if each began its own.
    await Promise.all([owner.recovery.restore(pointId), owner.recovery.restore(pointId)])
    await meanwhile()
    owner.store.create('notes', { id: 'since' })
    await allHold([owner, present], ['early', 'since'])
    await run(await away.open())
    await restoreEnded()
    await allHold([owner, present, away], ['early', 'since'])
    away.store.create('notes', { id: 'away' })
    await allHold([owner, present], ['early', 'since', 'away'])
  }
  await missesRestore(() => publish('second', [present]))
  assert.equal(away.version, 'second')
  // The first round leads to generation 2, the second to 3, and this further restore to 4. `away`
  // then skips 3, and `dropped` must reach nobody for good.
  await missesRestore(async () => {
    owner.store.create('notes', { id: 'dropped' })
    assert.partialDeepStrictEqual(await owner.recovery.restore(pointId), { generation: 4 })
  })
  // Back from `second`, which the first round had published, as the point was captured under
  // `first`.
  assert.equal(away.version, 'first')
})

test('an offer of the present data that comes too late changes nothing for a member that has the restored data', async (t) => {
  const { devices, owner, join, capture, allHold, eventually, restoreEnded } = await shareApp(t)
  const member = await join()
  const pointId = await capture()
  owner.store.create('notes', { id: 'dropped' })
  await allHold([owner, member], ['early', 'dropped'])
  const { deviceId } = member.device
  const acknowledgement = 'POST /v1/data-generation/ack'
  // Fails the acknowledgement of this one device. The member thus has the data while its job stays
  // in `waiting-for-peers`, which is the moment that the test needs.
  const unacknowledged = devices.service.misbehave(acknowledgement, { status: 503 }, { deviceId })
  await owner.recovery.restore(pointId)
  await allHold([member], ['early'])
  const mesh = member.collaboration.mesh!
  const isWaiting = () => mesh.generationJobs.incomplete()[0]?.state === 'waiting-for-peers'
  await eventually('the data without the end of the restore', isWaiting)
  const senderDeviceId = owner.device.deviceId
  // Handed straight to the handler, so it comes at that moment for certain. Accepting it would
  // replace the restored data.
  await mesh.handlers.presentDataOffered?.({ senderDeviceId, snapshotId: 'late', replicaActivation: null })
  // Ended by hand instead of by `using`, because the restore must be able to finish within the
  // test.
  unacknowledged[Symbol.dispose]()
  await restoreEnded()
  member.store.create('notes', { id: 'since' })
  await allHold([owner, member], ['early', 'since'])
})

test('a restore ends when a member has its data, whatever a change of the key has dropped meanwhile', async (t) => {
  const { owner, join, capture, restoreEnded } = await shareApp(t)
  const { mesh } = (await join()).collaboration
  const pointId = await capture()
  // The member's word that it has arrived.
  t.mock.method(mesh!.generations, 'sendActivated', async () => {})
  // With `sendActivated` replaced by nothing, the owner has to learn in another way that the
  // member is done.
  await owner.recovery.restore(pointId)
  await restoreEnded()
  // What would have told the member that its data is in.
  mesh!.db.run("UPDATE recovery_generation_jobs SET state = 'waiting-for-peers'")
  // The update above puts the member's jobs back to waiting, as if that word had been lost. The
  // refresh must find that the data is there and end them again.
  await mesh!.refresh()
  await restoreEnded()
})

test('a device that was approved before a restore, and arrives after it, gets the restored version and data', async (t) => {
  const { owner, join, approve, bootstrap, capture, publish, allHold, restoreEnded } = await shareApp(t)
  const member = await join()
  const pointId = await capture()
  // Approved but not yet started, so its approval dates from generation 1 while its first data
  // will come from 2.
  const joiner = await approve()
  // Names `member` alone, since `joiner` isn't there to receive it. The restore then takes this
  // version back.
  await publish('second', [member])
  await owner.recovery.restore(pointId)
  owner.store.create('notes', { id: 'since' })
  await bootstrap(joiner)
  await restoreEnded()
  // Not `second`, which was current between the approval and the restore.
  assert.equal(joiner.version, 'first')
  joiner.store.create('notes', { id: 'joiner' })
  await allHold([owner, member, joiner], ['early', 'since', 'joiner'])
})

test('a restore that begins while a new device starts the app for the first time reaches it', async (t) => {
  const { owner, join, approve, bootstrap, capture, eventually, allHold, restoreEnded } = await shareApp(t)
  const member = await join()
  const pointId = await capture()
  const joiner = await approve()
  const entering = joiner.collaboration.generations.member
  // Without a replacement the mock still calls the real method and just records it. The recorded
  // arguments are used again below.
  const told = t.mock.method(entering, 'acceptDataGeneration')
  // Runs within the joiner's first start and clears itself first, so that later starts don't begin
  // another restore. The start goes on when the Mesh is in generation 2, with the app not yet
  // there.
  joiner.beforeStart = async () => {
    joiner.beforeStart = () => {}
    await owner.recovery.restore(pointId)
    await eventually('the restore', () => joiner.collaboration.mesh?.currentGeneration() === 2)
  }
  await bootstrap(joiner)
  await restoreEnded()
  // It may be told again at any moment.
  await entering.acceptDataGeneration(told.mock.calls[0]!.arguments[0])
  joiner.store.create('notes', { id: 'joiner' })
  await allHold([owner, member, joiner], ['early', 'joiner'])
})

test('a device that has missed a restore can be sent a later version alone', async (t) => {
  const { owner, join, run, capture, allHold, restoreEnded } = await shareApp(t)
  const member = await join()
  const pointId = await capture()
  await member.close()
  await owner.recovery.restore(pointId)
  // Changed after the restore and sent to this one device below, without a publication to
  // everyone. The member must take that version together with the restored data.
  owner.version = 'second'
  await owner.collaboration.resendSharingShape(member.device.deviceId)
  await run(await member.open())
  await restoreEnded()
  assert.equal(member.version, 'second')
  member.store.create('notes', { id: 'since' })
  await allHold([owner, member], ['early', 'since'])
})

test('only a device that can’t take a restore from before a new key is told to join again, which works', async (t) => {
  const { devices, owner, join, enter, bootstrap, run, capture, allHold, eventually, restoreEnded } =
    await shareApp(t)
  const [lost, old, away] = [await join(), await join(), await join()]
  const pointId = await capture()
  await Promise.all([lost, old, away].map((app) => app.close()))
  const { device, entry } = old
  // As after greetings of an earlier version.
  owner.collaboration.mesh?.db.setMeta(`greeting:${device.deviceId}`, null)
  await owner.recovery.restore(pointId)
  // Brings in a new key while the restore from before it still waits for `old` and `away`.
  await owner.collaboration.removeSharingMember(lost.device.deviceId)

  // Both take the new key. Neither app runs yet.
  for (const app of [away, old]) await (await app.open()).status()
  await eventually('the owner reads it', async () => {
    // Until the owner has read the greeting, `told` is empty and `every` holds for it, so this
    // just polls on. In the end exactly one device may be told, and it must be `old`.
    const { members } = await owner.status()
    const told = members.filter(({ state }) => state?.startsWith('must join again'))
    assert(told.every(({ deviceId }) => deviceId === device.deviceId))
    return told.length === 1
  })
  await run(away)
  await old.close()
  // The device gives up its copy before it asks again, so that it joins like a new one.
  device.registry.trash(entry.localWorkspaceId)
  await device.registry.permanentlyDelete(entry.localWorkspaceId)
  const requestId = await devices.requestJoin(device)
  await owner.collaboration.approveSharingJoin(requestId)
  const back = await bootstrap(await enter(device, requestId))
  await restoreEnded()
  back.store.create('notes', { id: 'back' })
  await allHold([owner, away, back], ['early', 'back'])
})

test('a member that is killed as it finishes a restore, and misses the next one, gets that later', async (t) => {
  const { owner, join, run, capture, allHold, eventually, restoreEnded } = await shareApp(t)
  const member = await join()
  const pointId = await capture()
  const jobs = member.collaboration.mesh?.generationJobs ?? assert.fail('No Mesh')
  // Bound before the mock takes its place, or the mock would call itself without end.
  const advance = jobs.advance.bind(jobs)
  t.mock.method(jobs, 'advance', (...step: Parameters<typeof advance>) =>
    step[1] === 'complete' ? assert.fail('killed') : advance(...step),
  )
  // The member has its data, but the last advance of its job fails. The owner finishes, so the two
  // disagree on whether the restore is over.
  await owner.recovery.restore(pointId)
  await eventually(
    'the owner is done',
    () => owner.collaboration.mesh?.generationJobs.incomplete().length === 0,
  )
  await member.close()
  // The member comes back with an unfinished job for generation 2 while the owner is already in 3.
  await owner.recovery.restore(pointId)
  await run(await member.open())
  await restoreEnded()
  await allHold([owner, member], ['early'])
})

test('a member whose app was starting when a restore came enters it at once, before the person writes', async (t) => {
  const { owner, join, capture, eventually } = await shareApp(t)
  const member = await join()
  const { collaboration, life } = member
  const mesh = collaboration.mesh ?? assert.fail('No Mesh')
  const pointId = await capture()
  const started = Promise.withResolvers<void>()
  // Keeps the app in its start until the news of the restore has come.
  member.beforeStart = () => started.promise
  // Not awaited, because it can't end before `started` is resolved further down.
  void life.restart()
  await owner.recovery.restore(pointId)
  await eventually('the news', () => mesh.generationJobs.incomplete().length > 0)
  // With the owner gone, nothing more can come from it: the member must act on what it already
  // knows.
  await owner.close()
  // The next pass, half a minute later, would make up for it.
  t.mock.method(mesh, 'refresh', async () => {})
  started.resolve()
  // An empty list shows that the member has left its old data, which held `early`. The restored
  // notes may come later.
  await eventually('the restore', () => member.notes?.length === 0)
})

test('a restore brings a member whose app can’t start what it needs to start: the version, and other data', async (t) => {
  const { devices, owner, join, run, capture, publish, allHold, eventually } = await shareApp(t)
  const member = await join()
  const pointId = await capture()
  await publish('second', [member])
  member.store.create('notes', { id: 'dropped' })
  await allHold([owner], ['early', 'dropped'])
  await member.close()
  member.brokenVersion = 'second'
  // Opens the member and waits for its start to crash, so the restore has to reach it without a
  // running app.
  const openMember = async () => {
    await member.open()
    await assert.rejects(member.life.start(), /crashed/)
    await member.status()
  }
  devices.service.misbehave('POST /v1/mailbox', { status: 400 })
  // Owner and member are not open at the same time here. The member learns of generations 2 and 3
  // while the owner is closed, and can't get the data of either yet.
  for (const generation of [2, 3]) {
    await owner.recovery.restore(pointId)
    await owner.close()
    await openMember()
    await eventually('the news', () => member.collaboration.mesh?.currentGeneration() === generation)
    await member.close()
    await run(await owner.open())
  }
  await openMember()
  await allHold([owner, member], ['early'])

  // The same version, which fails for its data.
  const { collaboration } = member
  // Now the start fails for the data: it crashes in generation 3 and works again in 4, to which
  // the next restore leads.
  member.beforeStart = () => assert.notEqual(collaboration.runtimeSyncIdentity.dataGeneration, 3, 'crashed')
  await assert.rejects(member.life.restart(), /crashed/)
  await owner.recovery.restore(pointId)
  await allHold([owner, member], ['early'])
  member.store.create('notes', { id: 'member' })
  await allHold([owner, member], ['early', 'member'])
})

test('a point from before the app was shared is refused, and nothing changes', async (t) => {
  const { owner, join, capture } = await shareApp(t)
  // Captured before anyone has joined, so the point carries no Sync identity.
  const pointId = await capture()
  await join()
  await assert.rejects(owner.recovery.restore(pointId), /Sync identity is missing, unsupported, or foreign/)
  // Still just the captured point: the refusal comes before a rollback point is made.
  assert.equal((await owner.recovery.list()).length, 1)
  // Would fail if the refused restore had left something behind that keeps the owner from
  // publishing.
  await owner.collaboration.publishSharingShape()
})
