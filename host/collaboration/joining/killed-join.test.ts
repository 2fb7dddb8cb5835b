/*
 * Kills the owner or the joiner at named steps of a join, opens it again, and checks that both
 * sides still end up with the same notes. Two tests kill one side at each step in turn; the third
 * cuts the joiner off once and has the owner restore before it returns. Each test also creates
 * notes after the join, which must reach both apps.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { enterClosedWorld } from '../../../tests/support/closed-world.ts'
import { killAtEach } from '../testing/killed-app.ts'
import { shareApp } from '../testing/shared-app.ts'

await enterClosedWorld()

test('an owner that is killed at every step of an approval goes on, and approves once', async (t) => {
  const { devices, owner, enter, run, bootstrap, allHold } = await shareApp(t)
  const device = devices.addDevice()
  const requestId = await devices.requestJoin(device)
  const connectUrl = devices.service.url
  const later = ['membership-queued', 'shape-queued', 'shape-activated', 'snapshot-queued', 'completed']
  await owner.close()
  // Only this call carries the approval as a task. The later kills pass none, so their steps are
  // reached from what the owner has kept.
  await killAtEach(owner, ['connect-approved'], { connectUrl, task: { approve: requestId } })
  const joiner = await enter(device, requestId)
  // The joiner waits for the owner's Shape and first snapshot, so its bootstrap runs beside the
  // kills; awaited before them, it would wait on a closed owner.
  await Promise.all([
    bootstrap(joiner),
    killAtEach(owner, later, { connectUrl }).then(async () => run(await owner.open())),
  ])

  joiner.store.create('notes', { id: 'late' })
  await allHold([owner, joiner], ['early', 'late'])
  assert.partialDeepStrictEqual(await owner.collaboration.approveSharingJoin(requestId), {
    resumed: true,
    state: 'completed',
  })
  assert.equal(owner.collaboration.mesh?.transfers.approvalTransfers().length, 1)
  assert.equal((await owner.status()).members.length, 2)
})

test('a joiner that is killed at every step goes on in the same attempt', async (t) => {
  const { devices, owner, approve, bootstrap, allHold } = await shareApp(t)
  const joiner = await approve()
  await joiner.close()
  const steps = [
    'shape-pending',
    'Shape chunk',
    'source state',
    'snapshot-pending',
    'Shape record',
    'snapshot chunk',
    'snapshot import',
    'completed',
  ]
  await killAtEach(joiner, steps, { connectUrl: devices.service.url })
  await bootstrap(await joiner.open())

  const marker = JSON.parse(readFileSync(joiner.entry.paths.syncBootstrapPath, 'utf8'))
  // All the reopenings count as one attempt. `recovered` is written when a start of the app finds
  // the data, not when a snapshot arrives.
  assert.partialDeepStrictEqual(marker, { state: 'completed', attempt: 1, recovered: true })
  joiner.store.create('notes', { id: 'joiner' })
  owner.store.create('notes', { id: 'owner' })
  await allHold([owner, joiner], ['early', 'joiner', 'owner'])
})

test('a joiner that is cut off in its first data and meets a restore is ready when the data is in', async (t) => {
  const { devices, owner, join, approve, capture, eventually, allHold } = await shareApp(t)
  await join()
  const pointId = await capture()
  owner.store.create('notes', { id: 'since' })
  const joiner = await approve()
  await joiner.close()
  await killAtEach(joiner, ['snapshot chunk'], { connectUrl: devices.service.url })
  // Without a Mesh the optional chain gives undefined, not 0, so the wait can't end early.
  await eventually(
    'the end of the approval',
    () => owner.collaboration.mesh?.transfers.countIncomplete() === 0,
  )
  await owner.recovery.restore(pointId)
  const { collaboration } = await joiner.open()
  await collaboration.bootstrap.bootstrapSharedWorkspace()
  // The restore point was captured before 'since' was created, so that note is gone.
  assert.deepEqual(joiner.notes, ['early'])
  for (const [id, app] of Object.entries({ owner, joiner })) app.store.create('notes', { id })
  await allHold([owner, joiner], ['early', 'owner', 'joiner'])
})
