/*
 * Interrupts restores by killing the owner's or the member's app at named steps, then opens it
 * again and checks that both devices reach the restored state. The tests start from movedOn and
 * end with its assertRestored. Each closes the app in question before killAtEach gets it.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { enterClosedWorld } from '../../../tests/support/closed-world.ts'
import { killAtEach } from '../testing/killed-app.ts'
import { shareApp } from '../testing/shared-app.ts'

await enterClosedWorld()

/** Two devices that have moved on, in source and data, from the owner's point. */
async function movedOn(t: TestContext) {
  const shared = await shareApp(t)
  const { owner, join, publish, allHold, restoreEnded } = shared
  const member = await join()
  const pointId = await shared.capture()
  // The version 'second' and the note 'dropped' come after the captured point, so the restore has
  // to take both away, while 'early' stays.
  await publish('second', [member])
  member.store.create('notes', { id: 'dropped' })
  await allHold([owner, member], ['early', 'dropped'])

  async function assertRestored() {
    await restoreEnded()
    // Each side writes a note after the restore, which shows that edits still travel both ways.
    member.store.create('notes', { id: 'member' })
    owner.store.create('notes', { id: 'owner' })
    await allHold([owner, member], ['early', 'member', 'owner'])
    // The source goes back to 'first', but the generation has to be exactly 2, however often the
    // app was killed.
    for (const app of [owner, member]) {
      assert.deepEqual([app.version, app.collaboration.runtimeSyncIdentity.dataGeneration], ['first', 2])
    }
  }
  return { ...shared, member, pointId, assertRestored, connectUrl: shared.devices.service.url }
}

test('a restore finishes by itself when its owner is killed at every step', async (t) => {
  const { owner, pointId, connectUrl, run, assertRestored } = await movedOn(t)
  await owner.close()
  const steps = [
    'rollbackId',
    'restoredAt',
    'guestActivatedAt',
    'baseline',
    'baseline-pinned',
    'published',
    'publicationCommitted',
    'waiting-for-peers',
    'complete',
  ]
  await killAtEach(owner, steps, { connectUrl, task: { restore: pointId } })
  await run(await owner.open())
  await assertRestored()
})

test('a restore whose owner was killed goes on after Connect was away', async (t) => {
  const { devices, owner, pointId, connectUrl, run, eventually, assertRestored } = await movedOn(t)
  await owner.close()
  await killAtEach(owner, ['guestActivatedAt'], { connectUrl, task: { restore: pointId } })
  const question = 'GET /v1/data-generation/transitions'
  const attempts = () => devices.service.count(question, owner.device.deviceId)
  // Counted before the owner opens again, so the wait below needs a request made while Connect
  // answers 503.
  const earlier = attempts()
  const away = devices.service.misbehave(question, { status: 503 })
  await run(await owner.open())
  await eventually('an attempt', () => attempts() > earlier)
  away.end()
  await owner.collaboration.mesh?.refresh()
  await eventually('the end', () => owner.collaboration.mesh?.generationJobs.incomplete().length === 0)
  await assertRestored()
})

test('a member that is killed at every step of a restore adopts it', async (t) => {
  const { owner, member, pointId, connectUrl, run, assertRestored } = await movedOn(t)
  await member.close()
  // The member is closed while the owner restores, so it can enter the new generation only in the
  // runs that follow.
  await owner.recovery.restore(pointId)
  const steps = [
    'Mesh generation',
    'local-activated',
    'Shape record',
    'replicaActivation',
    'snapshot import',
    'complete',
  ]
  await killAtEach(member, steps, { connectUrl })
  await run(await member.open())
  await assertRestored()
})
