/*
 * Puts an older backup back on a device that shares an app with others, and checks that the
 * devices agree again on version and notes. A test usually takes the backup, makes changes that it
 * lacks, puts it back and opens the app again. Nothing tells the test when the devices have
 * settled, so it polls with `eventually` or `allHold`, often running a pass of the Mesh or
 * confirming repairs on each try. The note `early` is there from the start, and the version is
 * `first` until another is published.
 */
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { globSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout } from 'node:timers/promises'
import { fields } from '../../runtime/app-sync/protocol/values.mts'
import { enterClosedWorld } from '../../tests/support/closed-world.ts'
import { SyncBridgeClient } from '../mesh/app-bridge/sync-bridge-client.ts'
import { installDeviceClocks, letTimePass } from './testing/device-clocks.ts'
import type { OpenApp } from './testing/open-app.ts'
import { shareApp } from './testing/shared-app.ts'

// Both calls run while the module loads, ahead of the first `test`, so no device is made before
// them.
await enterClosedWorld()
installDeviceClocks()

/** Confirms the repairs that the devices offer each other, as the person does. */
async function confirmRepairs({ collaboration }: OpenApp): Promise<void> {
  // Without a Mesh there is nothing to confirm, so this can be called on every try of a poll, also
  // while the app is still opening.
  for (const { peerId, state } of collaboration.mesh?.repairs.all() ?? []) {
    if (state !== 'reset-required') continue
    // Another device may have brought the same meanwhile.
    await collaboration.confirmSharingRepair(peerId).catch(({ code }) => {
      // Any other code, or an error without one, fails the test here.
      assert.equal(code, 'REPAIR_NOT_NEEDED')
    })
  }
}

// The backup is taken before `second` and before the note `late`, so the member has to catch up on
// both the version and the data.
test('a member whose backup is older than the last version gets that version and all data', async (t) => {
  const { owner, join, run, backUp, publish, allHold, eventually } = await shareApp(t)
  const member = await join()
  const putBack = await backUp(member)
  await publish('second', [member])
  owner.store.create('notes', { id: 'late' })
  await allHold([owner, member], ['early', 'late'])
  await putBack()
  await run(await member.open())
  // Shows that the backup took effect. If the member still ran `second`, the wait below would end
  // at once and prove nothing.
  assert.equal(member.version, 'first')
  await eventually('the version', async () => {
    await owner.status()
    return member.version === 'second'
  })
  // Made after the return, so it shows that new edits flow again and not just that old ones were
  // caught up. The three notes are `early`, `late` and `later`.
  owner.store.create('notes', { id: 'later' })
  await eventually('all data', async () => {
    await confirmRepairs(member)
    return member.notes?.length === 3
  })
})

test('a member whose backup lacks its own last edits is offered them without the clock’s next pass', async (t) => {
  // Must come before `shareApp`, so that the intervals the devices set are mocked ones. The test
  // doesn't tick them, so the edit has to come back by some other way than a periodic pass.
  t.mock.timers.enable({ apis: ['setInterval'] })
  const { owner, join, run, backUp, allHold, eventually } = await shareApp(t)
  const [member, other] = [await join(), await join()]
  const putBack = await backUp(member)
  // Made after the backup, so once that is put back the member's own edit exists on the other two
  // devices only.
  member.store.create('notes', { id: 'lost' })
  await allHold([owner, member, other], ['early', 'lost'])
  await putBack()
  await run(await member.open())
  await eventually('the edit', async () => {
    await confirmRepairs(member)
    // The two notes are `early` and `lost`.
    return member.notes?.length === 2
  })
})

test('a version arrives although a power cut has emptied the parts that had come', async (t) => {
  // Renamed because `join` from `node:path` is used below.
  const { owner, join: bringIn, run, eventually } = await shareApp(t)
  const member = await bringIn()
  owner.version = 'second'
  // 40 pictures of 512 KiB make 20 MiB, and random bytes don't shrink when compressed. The
  // transfer is thus long enough to be interrupted halfway.
  for (let picture = 0; picture < 40; picture++) {
    writeFileSync(join(owner.entry.paths.sourceDir, `picture-${picture}`), randomBytes(2 ** 19))
  }
  // Searches anew at each call, so the same function serves for the wait, and later for finding
  // the parts to overwrite.
  const staged = () => globSync(join(member.entry.paths.receivedShapesDir, '*.staging/source/picture-*'))
  // Not awaited yet, as the member has to close while the parts are still coming in.
  const publication = owner.collaboration.publishSharingShape()
  await eventually('the first parts', () => staged().length > 0)
  await member.close()
  await publication
  // Fails if the whole version got through before the member closed, since there would then be no
  // interrupted transfer to test.
  assert.equal(member.version, 'first')
  // Each part gets the full length of a picture but holds zeros, so a look at the file sizes
  // wouldn't show that the content is lost.
  for (const part of staged()) writeFileSync(part, Buffer.alloc(2 ** 19))
  await run(await member.open())
  await eventually('the version', async () => {
    await owner.status()
    return member.version === 'second'
  })
})

// The returning owner has `first`, while the member runs `second`. The owner may learn of the
// newer version but must not push its own over it until the person publishes.
test('an owner whose backup is older than the last version replaces it on no other device unasked', async (t) => {
  const { owner, join, run, backUp, publish, allHold, eventually } = await shareApp(t)
  const member = await join()
  const putBack = await backUp(owner)
  // A clock that was ahead would have done the same.
  owner.collaboration.mesh?.shapes.outbidAttestation()
  await publish('second', [member])
  await putBack()
  await run(await owner.open())
  // Both must hold in the same status: the owner knows of the newer version, and still counts its
  // own files as changes that aren't shared.
  await eventually('the owner reads it', async () => {
    const { sync, unpublishedChanges } = await owner.status()
    return /newer version/.test(sync?.state ?? '') && unpublishedChanges
  })
  // The owner's return alone has left the member's version as it was.
  assert.equal(member.version, 'second')
  member.store.create('notes', { id: 'member' })
  // An explicit publication does replace it, and the notes of both sides survive that.
  await publish('third', [member])
  await allHold([owner, member], ['early', 'member'])
})

test('an owner whose backup is older than a join and a later version replaces that version only when asked', async (t) => {
  const { owner, approve, bootstrap, run, backUp, publish, allHold, eventually } = await shareApp(t)
  // Approved but not yet bootstrapped, so the backup below can fall between the approval and the
  // arrival of the first version.
  const joiner = await approve()
  const sentShape = () => owner.collaboration.mesh?.shapeDeliveries.shapeDelivery(joiner.device.deviceId)
  await eventually('the first version on its way', sentShape)
  // Taken while `first` is still on its way, so the restored owner believes that it has yet to
  // deliver a version which the joiner has long since passed.
  const putBack = await backUp(owner)
  await bootstrap(joiner)
  await publish('second', [joiner])
  await putBack()
  await run(await owner.open())
  await eventually('the owner reads it', async () =>
    /newer version/.test((await owner.status()).sync?.state ?? ''),
  )
  // As a new key does, and a refusal.
  owner.collaboration.mesh?.shapeDeliveries.clear()
  // With its record of deliveries gone, this is the owner's chance to send `first` again. The half
  // second below gives such a delivery time to arrive.
  await owner.status()
  // The first version would arrive meanwhile.
  await setTimeout(500)
  assert.equal((await owner.status()).unpublishedChanges, true)
  // Still `second`, so nothing was sent back over it unasked.
  assert.equal(joiner.version, 'second')
  joiner.store.create('notes', { id: 'joiner' })
  await publish('third', [joiner])
  await allHold([owner, joiner], ['early', 'joiner'])
  // The joiner is left with no repair to confirm, so the publication alone has settled matters.
  assert.deepEqual((await joiner.status()).repairs, [])
})

test('a member that joins again gets its owner’s version, though a backup of that owner lacks the one that it ran', async (t) => {
  const { devices, owner, join, enter, bootstrap, run, backUp, publish, allHold, eventually } =
    await shareApp(t)
  const member = await join()
  const { device, entry } = member
  const putBack = await backUp(owner)
  await publish('second', [member])
  await putBack()
  await run(await owner.open())
  // The owner has to hear first that the device runs a version it doesn't know. Otherwise the new
  // join wouldn't meet that record.
  await eventually('the word on it', () => owner.collaboration.mesh?.shapes.runsUnknownShape(device.deviceId))
  await member.close()
  device.registry.trash(entry.localWorkspaceId)
  // The local copy goes for good, so what the device has after the new join can come from the
  // owner alone.
  await device.registry.permanentlyDelete(entry.localWorkspaceId)
  const requestId = await devices.requestJoin(device)
  await owner.collaboration.approveSharingJoin(requestId)
  const back = await bootstrap(await enter(device, requestId))
  // The owner's `first` counts now, although the same device ran `second` before.
  assert.equal(back.version, 'first')
  await allHold([back], ['early'])
})

// The backup misses three things at once: the shared restore, the version `second` and the note
// `late`.
test('a member whose backup is older than the last shared restore gets the present version and data', async (t) => {
  const { owner, join, run, backUp, capture, publish, allHold, restoreEnded, eventually } = await shareApp(t)
  const [member, other] = [await join(), await join()]
  const putBack = await backUp(member)
  await owner.recovery.restore(await capture())
  await restoreEnded()
  await publish('second', [member, other])
  member.store.create('notes', { id: 'late' })
  await allHold([owner, member, other], ['early', 'late'])
  await putBack()
  await run(await member.open())
  await eventually('the version', async () => {
    await owner.status()
    return member.version === 'second'
  })
  await allHold([member], ['early', 'late'])
  // Each device writes a note named after itself, so the check that follows shows edits travelling
  // from and to all three.
  for (const [id, app] of Object.entries({ owner, member, other })) app.store.create('notes', { id })
  await allHold([owner, member, other], ['early', 'late', 'owner', 'member', 'other'])
  await publish('third', [member, other])
})

test('a member that a backup takes out of a shared restore gets the present data', async (t) => {
  const { owner, join, run, backUp, capture, allHold, eventually } = await shareApp(t)
  const member = await join()
  const putBack = await backUp(member)
  const point = await capture()
  const { transport, connect } = member.collaboration.mesh!
  // Bound to its object, because the replacement below calls it as a plain function.
  const send = transport.send.bind(transport)
  // The owner doesn't hear that the member has arrived.
  transport.send = async (to, message) =>
    fields(fields(message).envelope).type === 'sync-control' ? { sent: true, bytes: 1 } : send(to, message)
  // The mailbox is shut as well, so the member's answer can't reach the owner by that way either.
  connect!.uploadMailbox = () => Promise.reject(new Error('The mailbox is full'))
  await owner.recovery.restore(point)
  // The shared restore leads to generation 2, and the restored point holds the single note
  // `early`. Both together show that the member has taken the restored data, although the owner
  // hasn't heard so.
  await eventually(
    'the restored data',
    () => member.collaboration.mesh?.currentGeneration() === 2 && member.notes?.length === 1,
  )
  await putBack()
  owner.store.create('notes', { id: 'late' })
  await run(await member.open())
  // The owner waits a minute for an answer before it takes the baseline for lost.
  await eventually('the present data', async () => {
    // Each try moves the clocks on by 31 seconds, so two tries make 62 and pass the minute that
    // the owner waits.
    letTimePass(31_000)
    for (const { collaboration } of [owner, member]) await collaboration.mesh?.refresh()
    return member.notes?.includes('late')
  })
  await allHold([owner, member], ['early', 'late'])
})

test('an owner whose backup is older than an approval knows that device again, and gives it its data', async (t) => {
  const { owner, join, approve, bootstrap, run, backUp, allHold, publish } = await shareApp(t)
  const member = await join()
  const putBack = await backUp(owner)
  // The member is away during the approval and comes back last, so the owner can't learn of the
  // joiner from it.
  await member.close()
  const joiner = await approve()
  await putBack()
  await run(await owner.open())
  await bootstrap(joiner)
  await run(await member.open())
  joiner.store.create('notes', { id: 'late' })
  await allHold([owner, member, joiner], ['early', 'late'])
  await publish('second', [member, joiner])
})

test('an owner whose backup is older than its first approval meets that device again', async (t) => {
  const { owner, join, run, backUp, eventually } = await shareApp(t)
  // Taken before anybody has joined, so the restored owner knows of no other device at all.
  const putBack = await backUp(owner)
  const member = await join()
  await putBack()
  member.store.create('notes', { id: 'late' })
  await run(await owner.open())
  await eventually('the edit', async () => {
    // Both sides make a pass on each try, as the two have to find each other again before the edit
    // can move.
    await Promise.all([owner, member].map(({ collaboration }) => collaboration.mesh?.refresh()))
    return owner.notes?.length === 2
  })
})

test('an owner whose backup lacks both a device and the version that it runs hears of that version', async (t) => {
  const { owner, join, run, backUp, publish, eventually } = await shareApp(t)
  // Taken before the join and the publication, so the owner lacks the device as well as the
  // version that it reports.
  const putBack = await backUp(owner)
  const member = await join()
  await publish('second', [member])
  await putBack()
  await run(await owner.open())
  await eventually('the word on it', async () => {
    await Promise.all([owner, member].map(({ collaboration }) => collaboration.mesh?.refresh()))
    return /newer version/.test(owner.collaboration.mesh?.diagnostics.status().state ?? '')
  })
})

test('an owner whose backup is older than its last shared restore keeps that data, and takes the present from a member', async (t) => {
  const { owner, join, run, backUp, capture, publish, allHold, restoreEnded, eventually } = await shareApp(t)
  const member = await join()
  const putBack = await backUp(owner)
  await allHold([owner, member], ['early'])
  await owner.recovery.restore(await capture())
  await restoreEnded()
  member.store.create('notes', { id: 'late' })
  await allHold([owner, member], ['early', 'late'])
  await putBack()
  // An app in its guest is still starting when the Recovery point is done.
  owner.beforeStart = () => setTimeout(500)
  // Counts the refused attempts to bring the app to the newer generation.
  let failures = 0
  // Replaced on the prototype and before the app opens, so that the bridge made on opening is
  // covered too.
  const activation = t.mock.method(SyncBridgeClient.prototype, 'activateGeneration', async () => {
    failures++
    // The third attempt fails like the others but leaves a new edit behind. What was saved ahead
    // of the earlier attempts is then out of date, and a second Recovery point is needed.
    if (failures === 3) owner.store.create('notes', { id: 'meanwhile' })
    throw new Error('The app is busy')
  })
  await run(await owner.open())
  await eventually('some attempts', async () => {
    await owner.collaboration.mesh?.refresh()
    return failures >= 3
  })
  // From here on an activation can succeed, so the owner gets as far as offering the member's
  // data.
  activation.mock.restore()
  await eventually('the offer', async () => {
    await owner.collaboration.mesh?.refresh()
    return owner.collaboration.mesh?.repairs.all().some(({ state }) => state === 'reset-required')
  })
  assert.match(owner.collaboration.mesh?.diagnostics.status().state ?? '', /^waiting for this app’s data/)
  assert.equal(owner.life.shownStatus().phase, 'waiting for shared data')
  const points = await owner.recovery.list()
  // One for the backup's data, and one for the edit made between two attempts.
  assert.equal(points.filter(({ reason }) => reason === 'before-shared-generation:2').length, 2)
  // The present data replaces the owner's after this confirmation, and what it had stays in the
  // two Recovery points.
  await confirmRepairs(owner)
  await allHold([owner, member], ['early', 'late'])
  for (const [id, app] of Object.entries({ owner, member })) app.store.create('notes', { id })
  await allHold([owner, member], ['early', 'late', 'owner', 'member'])
  assert.equal(owner.life.shownStatus().state, 'live')
  await publish('second', [member])
  // A device that joins now gets all four notes, so the recovered owner can still hand its data to
  // a newcomer.
  await allHold([await join()], ['early', 'late', 'owner', 'member'])
})

// After the shared restore, the third device is the one that keeps its state. It is closed while
// the other two come back, so neither can help the other.
test('an owner and a member whose backups are older than a shared restore wait for the device that has the data', async (t) => {
  const { owner, join, run, backUp, capture, allHold, restoreEnded, eventually } = await shareApp(t)
  const [member, third] = [await join(), await join()]
  const backups = [await backUp(owner), await backUp(member)]
  await owner.recovery.restore(await capture())
  await restoreEnded()
  await third.close()
  for (const putBack of backups) await putBack()
  for (const app of [owner, member]) await run(await app.open())
  const pass = () => Promise.all([owner, member].map(({ collaboration }) => collaboration.mesh?.refresh()))
  const status = () => owner.collaboration.mesh?.diagnostics.status()
  // Collects the error of every try, as one that shows for a single pass would be missed by a look
  // at the end.
  const errors = new Set<unknown>()
  await eventually('the wait of both', async () => {
    await pass()
    errors.add(status()?.error)
    // The owner must also have heard that the member waits, so this isn't just the state before
    // the two have met.
    const isHeard = owner.collaboration.mesh?.frontiers.awaitsData(member.device.deviceId)
    return isHeard && status()?.state.startsWith('waiting for this app’s data')
  })
  assert.doesNotMatch([...errors].join(), /still on its way/)
  await run(await third.open())
  await eventually('the data', async () => {
    await Promise.all([pass(), third.collaboration.mesh?.refresh()])
    await confirmRepairs(owner)
    // The restored point holds `early` alone, so one note is the full data.
    return [owner, member].every(({ notes }) => notes?.length === 1)
  })
  for (const [id, app] of Object.entries({ owner, member, third })) app.store.create('notes', { id })
  await allHold([owner, member, third], ['early', 'owner', 'member', 'third'])
})

test('an owner whose data nobody has any more restores what it had, though a new device waits for that too', async (t) => {
  const { owner, approve, bootstrap, run, backUp, capture, publish, allHold, eventually } = await shareApp(t)
  const joiner = await approve()
  const putBack = await backUp(owner)
  // The joiner hasn't been bootstrapped, so the data of this restore is on the owner alone and is
  // gone once the backup is put back.
  await owner.recovery.restore(await capture())
  await putBack()
  await run(await owner.open())
  // Can't be awaited here: the joiner needs data that the owner doesn't have until the restore
  // further down.
  const started = bootstrap(joiner)
  await eventually('the device that waits', async () => {
    await owner.collaboration.mesh?.refresh()
    const [approval] = owner.collaboration.mesh?.transfers.approvalTransfers() ?? []
    return owner.collaboration.appBridge?.appIsWaiting && approval?.state === 'shape-activated'
  })
  // This point holds what the backup had, saved before the owner began to wait for the newer
  // generation.
  const kept = (await owner.recovery.list()).find(({ reason }) =>
    reason?.startsWith('before-shared-generation'),
  )
  await publish('second', [joiner])
  await owner.recovery.restore(kept!.id)
  await started
  await allHold([owner, joiner], ['early'])
  // The Recovery point brings its files back along with its notes, so the joiner ends with `first`
  // although `second` was published just before.
  assert.equal(joiner.version, 'first')
})

test('an owner whose backup lacks a shared restore and a later version gets its data under the version it shares again', async (t) => {
  const { owner, join, run, backUp, capture, publish, allHold, eventually } = await shareApp(t)
  const member = await join()
  const putBack = await backUp(owner)
  await owner.recovery.restore(await capture())
  owner.store.create('notes', { id: 'late' })
  await allHold([owner, member], ['early', 'late'])
  await publish('second', [member])
  await putBack()
  await run(await owner.open())
  const pass = () => Promise.all([owner, member].map(({ collaboration }) => collaboration.mesh?.refresh()))
  const state = () => owner.collaboration.mesh?.diagnostics.status().state
  await eventually('what the owner has to do', async () => {
    await pass()
    // The member's data belongs to `second`, which the owner doesn't have, so the owner must first
    // settle the version by sharing its own.
    return /^press “Share changes”/.test(state() ?? '')
  })
  // Under that version, the data could not come in.
  assert.deepEqual(owner.collaboration.mesh?.repairs.all(), [])
  // Has to come before the repairs: once the version is shared again, the offer of the data
  // appears and can be confirmed.
  await owner.collaboration.publishSharingShape()
  await eventually('all data', async () => {
    await pass()
    await confirmRepairs(owner)
    return owner.notes?.length === 2
  })
})

// The backup still counts the removed device as a member and knows nothing of the restore. The
// owner must keep its role and get `late` from the member that is left.
test('an owner whose backup is older than a shared restore and a later removal goes on as the owner', async (t) => {
  const { owner, join, run, backUp, capture, allHold, restoreEnded, eventually } = await shareApp(t)
  const [member, removed] = [await join(), await join()]
  const putBack = await backUp(owner)
  await owner.recovery.restore(await capture())
  await restoreEnded()
  await owner.collaboration.removeSharingMember(removed.device.deviceId)
  member.store.create('notes', { id: 'late' })
  await allHold([owner, member], ['early', 'late'])
  await putBack()
  await run(await owner.open())
  await eventually('all data', async () => {
    await confirmRepairs(owner)
    return owner.notes?.length === 2
  })
  for (const [id, app] of Object.entries({ owner, member })) app.store.create('notes', { id })
  await allHold([owner, member], ['early', 'late', 'owner', 'member'])
})

test('an owner whose backup lacks a shared restore can restore before it has heard of that', async (t) => {
  const { owner, join, backUp, capture, allHold, restoreEnded } = await shareApp(t)
  const member = await join()
  const point = await capture()
  const putBack = await backUp(owner)
  await owner.recovery.restore(point)
  await restoreEnded()
  await putBack()
  await owner.open()
  // Not awaited, so that the restore below is asked for while the app may still be starting and
  // the owner has not yet caught up.
  void owner.life.start()
  await owner.collaboration.restoreSharedGeneration(point)
  await restoreEnded()
  for (const [id, app] of Object.entries({ owner, member })) app.store.create('notes', { id })
  // The same point is restored twice, and the notes made afterwards still reach both devices.
  await allHold([owner, member], ['early', 'owner', 'member'])
})

test('an owner whose backup lacks a shared restore can remove and restore although its app doesn’t start', async (t) => {
  const { devices, owner, join, backUp, capture, publish, allHold, restoreEnded, eventually } =
    await shareApp(t)
  const [member, other] = [await join(), await join()]
  // Captured under `first`, before the version that will be broken. That is why restoring it at
  // the end gives the owner an app that starts.
  const point = await capture()
  await publish('second', [member, other])
  const putBack = await backUp(owner)
  await owner.recovery.restore(point)
  await restoreEnded()
  await putBack()
  // The backup was taken under `second`, so the version that the owner comes back with is the one
  // that can't start.
  owner.brokenVersion = 'second'
  await owner.open()
  await assert.rejects(owner.life.start(), /crashed/)
  // A removal has to work without a running app.
  await owner.collaboration.removeSharingMember(other.device.deviceId)
  const heartbeats = () => devices.service.count('POST /v1/endpoints', owner.device.deviceId)
  // Counts from here, so that the requests made on opening don't weigh in the limit of fewer than
  // ten in one second.
  const before = heartbeats()
  await setTimeout(1_000)
  assert(heartbeats() - before < 10, 'a Mesh whose app is broken makes one pass after the other')
  // The job stays open and is marked as waiting for the app. The restore that follows must get
  // past it.
  await eventually('the owner’s return', () =>
    owner.collaboration.generations.openJobs().some(({ detail }) => detail.awaitsApp),
  )
  await owner.recovery.restore(point)
  await restoreEnded()
  for (const [id, app] of Object.entries({ owner, member })) app.store.create('notes', { id })
  await allHold([owner, member], ['early', 'owner', 'member'])
})

test('an owner that waits for data is told when its last other device is removed, and restores what it had', async (t) => {
  const { owner, join, run, backUp, capture, allHold, restoreEnded, eventually } = await shareApp(t)
  const member = await join()
  const putBack = await backUp(owner)
  await owner.recovery.restore(await capture())
  await restoreEnded()
  // Closed before the owner returns, so the data exists but can't be fetched.
  await member.close()
  await putBack()
  await run(await owner.open())
  // The phase serves both as the text to wait for and as the name of the wait.
  const shows = (phase: string) => eventually(phase, () => owner.life.shownStatus().phase === phase)
  await shows('waiting for shared data')
  // The last device that had the data is gone with this, so the phase must change from waiting to
  // lost.
  await owner.collaboration.removeSharingMember(member.device.deviceId)
  await shows('shared data is lost')
  const [kept] = await owner.recovery.list()
  await owner.recovery.restore(kept!.id)
  await allHold([owner], ['early'])
  await eventually('the app', () => owner.life.shownStatus().state === 'live')
})

test('a device whose backup is from before it had the app gets that again', async (t) => {
  const { owner, approve, bootstrap, allHold, eventually } = await shareApp(t)
  const joiner = await approve()
  await joiner.close()
  // Taken after the approval but before the bootstrap, while the device is closed, so the backup
  // holds no app yet.
  const putBack = joiner.backUp()
  await bootstrap(await joiner.open())
  await joiner.close()
  await putBack()
  // Awaited after the loop, because the loop's passes and its moving clocks are what bring the
  // version.
  const started = bootstrap(await joiner.open())
  await eventually('the version', async () => {
    letTimePass(31_000)
    await owner.status()
    for (const { collaboration } of [owner, joiner]) await collaboration.mesh?.refresh()
    return joiner.version === 'first'
  })
  await started
  await allHold([joiner], ['early'])
})

/** At which step of the restore the backup copies the files, and what has happened since. */
const DURING_RESTORE = [
  { step: 'rollbackId', since: ['its end'] },
  { step: 'guestActivatedAt', since: ['its end', 'a removal'] },
  { step: 'the last', since: ['its failure', 'a removal'] },
  { step: 'the last', since: ['its failure', 'another restore'] },
]

for (const { step, since } of DURING_RESTORE) {
  // Each case copies the owner's files at one moment of a shared restore, lets the restore and
  // later events go on, and then returns to that copy. The first two steps are names of fields
  // that the job records, and `the last` stands for the call that completes the restore.
  test(`an owner whose backup was taken during a shared restore (${step}) returns after ${since.join(' and ')}`, async (t) => {
    const { owner, join, run, capture, publish, allHold, restoreEnded, eventually } = await shareApp(t)
    const [member, other, third] = [await join(), await join(), await join()]
    const point = await capture()
    // Stays in place if the chosen step doesn't come, so the test then fails with a clear message
    // when it puts the backup back.
    let putBack: () => Promise<void> = () => assert.fail('The restore did not get that far')
    if (since.includes('its failure')) {
      // The copy is made in place of the last step, which then fails, so it holds a restore that
      // lacks just its completion.
      const lastStep = t.mock.method(owner.recovery, 'completeGenerationRestore', async () => {
        putBack = owner.backUp()
        assert.fail('disk full')
      })
      await assert.rejects(owner.recovery.restore(point), /disk full/)
      // Put back before anything else runs, so that the same restore can now be completed.
      lastStep.mock.restore()
    } else {
      const { generationJobs } = owner.collaboration.mesh ?? assert.fail('No Mesh')
      const advance = generationJobs.advance.bind(generationJobs)
      const advancing = t.mock.method(
        generationJobs,
        'advance',
        (...[id, to, patch = {}]: Parameters<typeof advance>) => {
          // The real step goes first, so the copy already contains the field that it records. For
          // `rollbackId`, it is made right after the job has that value.
          const job = advance(id, to, patch)
          if (step in patch) putBack = owner.backUp()
          return job
        },
      )
      await owner.recovery.restore(point)
      advancing.mock.restore()
    }
    if (since.includes('another restore')) await owner.recovery.restore(point)
    // In the cases with a failure and no second restore, the interrupted one has to come to its
    // end without being asked for again.
    await restoreEnded()
    if (since.includes('a removal')) await owner.collaboration.removeSharingMember(third.device.deviceId)
    member.store.create('notes', { id: 'late' })
    await allHold([owner, member], ['early', 'late'])

    // Closed before its files are replaced by the copy.
    await owner.close()
    await putBack()
    await run(await owner.open())
    await eventually('all data', async () => {
      await confirmRepairs(owner)
      return owner.notes?.length === 2
    })
    // The owner must be able to do again all that an owner does: publish, remove a device and
    // restore.
    await publish('second', [member])
    await owner.collaboration.removeSharingMember(other.device.deviceId)
    await owner.recovery.restore(point)
    await restoreEnded()
    for (const [id, app] of Object.entries({ owner, member })) app.store.create('notes', { id })
    // The note `late` is younger than the point, so the restore has taken it away, and `early` is
    // left beside the two new ones.
    await allHold([owner, member], ['early', 'owner', 'member'])
  })
}
