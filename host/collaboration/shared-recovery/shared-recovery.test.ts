import assert from 'node:assert/strict'
import { test } from 'node:test'
import { enterClosedWorld } from '../../../tests/support/closed-world.ts'
import { shareApp } from '../testing/shared-app.ts'

await enterClosedWorld()
const COMMIT = 'POST /v1/data-generation/transitions'

test('a restore brings everyone to the point: a member, one that was away, and one that joins later', async (t) => {
  const { owner, join, run, allHold, eventually } = await shareApp(t)
  const [present, away] = [await join(), await join()]
  const point = await owner.recovery.capture()
  await run(owner)
  owner.version = 'second'
  await owner.collaboration.shapes.publishSharingShape()
  await eventually('the second version', () => present.version === 'second' && present.notes)
  present.store.create('notes', { id: 'dropped' })
  await allHold([owner, present, away], ['early', 'dropped'])
  await away.close()

  const { generations } = owner.collaboration
  assert.equal((await generations.restoreSharedGeneration(point.id)).generation, 2)
  assert.ok(generations.referencedRecoveryPointIds().includes(point.id))
  owner.store.create('notes', { id: 'meanwhile' })
  await allHold([owner, present], ['early', 'meanwhile'])
  await owner.close()
  await run(await owner.open())
  await run(await away.open())
  await allHold([away], ['early', 'meanwhile'])
  await eventually(
    'the end of the restore',
    () => owner.collaboration.mesh?.generationJobs.incomplete().length === 0,
  )

  const late = await join()
  for (const [id, app] of Object.entries({ away, late })) app.store.create('notes', { id })
  await allHold([owner, present, away, late], ['early', 'meanwhile', 'away', 'late'])
  assert.deepEqual([present.version, away.version, late.version], ['first', 'first', 'first'])
})

test('a failure before publication leaves all as it was, and one after it is made up for', async (t) => {
  const { devices, owner, join, run, allHold } = await shareApp(t)
  const member = await join()
  const point = await owner.recovery.capture()
  await run(owner)
  owner.store.create('notes', { id: 'since' })
  const restore = () => owner.collaboration.generations.restoreSharedGeneration(point.id)

  const lastLocalStep = t.mock.method(owner.recovery, 'completeGenerationRestore', () =>
    assert.fail('disk full'),
  )
  await assert.rejects(restore(), /disk full/)
  lastLocalStep.mock.restore()
  owner.store.create('notes', { id: 'afterwards' })
  await allHold([owner, member], ['early', 'since', 'afterwards'])
  assert.equal(owner.collaboration.runtimeSyncIdentity.dataGeneration, 1)

  {
    using _away = devices.service.misbehave(COMMIT, { status: 503 })
    await assert.rejects(restore())
  }
  await allHold([owner, member], ['early'])
  assert.equal(member.collaboration.runtimeSyncIdentity.dataGeneration, 2)
})
