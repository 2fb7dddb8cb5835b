import assert from 'node:assert/strict'
import { test } from 'node:test'
import { enterClosedWorld } from '../../../tests/support/closed-world.ts'
import { shareApp } from '../testing/shared-app.ts'

await enterClosedWorld()
const COMMIT = 'POST /v1/data-generation/transitions'

test('a restore brings everyone to the point: a member, one that was away, and one that joins later', async (t) => {
  const { owner, join, run, capture, publish, allHold, restoreEnded } = await shareApp(t)
  const [present, away] = [await join(), await join()]
  const pointId = await capture()
  await publish('second', [present, away])
  present.store.create('notes', { id: 'dropped' })
  await allHold([owner, present, away], ['early', 'dropped'])
  await away.close()

  assert.partialDeepStrictEqual(await owner.recovery.restore(pointId), { generation: 2 })
  await assert.rejects(owner.recovery.delete(pointId), /in use by an unfinished shared restore/)
  owner.store.create('notes', { id: 'meanwhile' })
  await allHold([owner, present], ['early', 'meanwhile'])
  await owner.close()
  owner.version = 'edited before all have the restore'
  await run(await owner.open())
  await run(await away.open())
  await restoreEnded()
  assert.deepEqual([present.version, away.version], ['first', 'first'])

  await publish('third', [present, away])
  const late = await join()
  for (const [id, app] of Object.entries({ away, late })) app.store.create('notes', { id })
  await allHold([owner, present, away, late], ['early', 'meanwhile', 'away', 'late'])
})

test('a failure before publication leaves all as it was, and one after it is made up for', async (t) => {
  const { devices, owner, join, capture, publish, allHold } = await shareApp(t)
  const member = await join()
  const pointId = await capture()
  await publish('second', [member])
  owner.store.create('notes', { id: 'since' })

  const lastLocalStep = t.mock.method(owner.recovery, 'completeGenerationRestore', () =>
    assert.fail('disk full'),
  )
  await assert.rejects(owner.recovery.restore(pointId), /disk full/)
  lastLocalStep.mock.restore()
  owner.store.create('notes', { id: 'owner' })
  member.store.create('notes', { id: 'member' })
  await allHold([owner, member], ['early', 'since', 'owner', 'member'])
  const { runtimeSyncIdentity, mesh } = owner.collaboration
  assert.deepEqual([owner.version, runtimeSyncIdentity.dataGeneration], ['second', 1])
  assert.ok(mesh?.localShapeAttestation())

  {
    using _away = devices.service.misbehave(COMMIT, { status: 503 })
    await assert.rejects(owner.recovery.restore(pointId))
  }
  await mesh?.refresh()
  await allHold([owner, member], ['early'])
  assert.equal(member.collaboration.runtimeSyncIdentity.dataGeneration, 2)
})

test('an owner whose app can’t start approves nobody, and restores a point or keeps the app as it is', async (t) => {
  const { devices, owner, join, capture, publish, allHold } = await shareApp(t)
  const member = await join()
  const pointId = await capture()
  await publish('second', [member])
  owner.store.create('notes', { id: 'since' })
  await allHold([owner, member], ['early', 'since'])
  await owner.close()
  owner.brokenVersion = 'second'
  await owner.open()
  await assert.rejects(owner.runtime.start(), /crashed/)
  await owner.status()
  const requestId = await devices.requestJoin(devices.addDevice())
  await assert.rejects(owner.collaboration.approveSharingJoin(requestId), { code: 'APP_NOT_RUNNING' })

  const firstLocalStep = t.mock.method(owner.recovery, 'activateGenerationPoint', () =>
    assert.fail('disk full'),
  )
  await assert.rejects(owner.recovery.restore(pointId), /disk full/)
  assert.deepEqual([owner.version, owner.collaboration.mesh?.generationJobs.incomplete()], ['second', []])
  firstLocalStep.mock.restore()
  await owner.recovery.restore(pointId)
  await allHold([owner, member], ['early'])
})

test('removing the only device that a restore waits for ends it, and a second missing one forbids that', async (t) => {
  const { owner, join, run, capture, allHold, eventually, restoreEnded } = await shareApp(t)
  const [lost, away] = [await join(), await join()]
  const pointId = await capture()
  await Promise.all([lost.close(), away.close()])
  await owner.recovery.restore(pointId)
  const { collaboration } = owner
  const removeLost = () => collaboration.removeSharingMember(lost.device.deviceId)
  await assert.rejects(removeLost(), { code: 'OPERATION_IN_PROGRESS' })

  await run(await away.open())
  await eventually('one is left', () => collaboration.mesh?.generationAcknowledgements().length === 2)
  await removeLost()
  await restoreEnded()
  const late = await join()
  for (const [id, app] of Object.entries({ owner, away, late })) app.store.create('notes', { id })
  await allHold([owner, away, late], ['early', 'owner', 'away', 'late'])
})

test('a point from before the app was shared is refused, and nothing changes', async (t) => {
  const { owner, join, capture } = await shareApp(t)
  const pointId = await capture()
  await join()
  await assert.rejects(owner.recovery.restore(pointId), /Sync identity is missing, unsupported, or foreign/)
  assert.equal((await owner.recovery.list()).length, 1)
  await owner.collaboration.publishSharingShape()
})
