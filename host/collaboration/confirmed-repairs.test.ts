/*
 * Plays a confirmed repair between an owner and a member, and interrupts it at different points.
 * `shareWithMember` prepares both devices; its `offer` has to run before a `confirm` can succeed,
 * as it makes the owner drop history that the member still needs. The tests then let the capture
 * fail, confirm twice, close the app halfway or stop it while the snapshot travels. Each ends by
 * expecting both notes, 'early' and 'compacted away', on the member.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { enterClosedWorld } from '../../tests/support/closed-world.ts'
import { shareApp } from './testing/shared-app.ts'

await enterClosedWorld()

async function shareWithMember(t: TestContext) {
  const shared = await shareApp(t)
  const { devices, owner, join, eventually } = shared
  const member = await join()

  /** Has the owner lose the history of an edit that the member lacks. */
  async function offer(): Promise<void> {
    // Without a Mesh the count is undefined and not 0, so the wait goes on.
    await eventually(
      'the first data confirmed',
      () => owner.collaboration.mesh?.diagnostics.summary().repairs.outgoingSnapshots === 0,
    )
    // `using` ends the 503 answers where this block closes, so the status calls after it meet a
    // service that works again.
    {
      using _down = devices.service.misbehave('*', { status: 503 })
      // Kept here, because `owner.collaboration.mesh` is already empty when `stop()` is awaited.
      const { mesh } = owner.collaboration
      await owner.status()
      await eventually('the owner’s Mesh stops', () => !owner.collaboration.mesh)
      // Until its end, it takes the last edits.
      await mesh?.stop()
      // Made while the owner has no Mesh, so the member can't get the edit before its history is
      // compacted.
      owner.store.create('notes', { id: 'compacted away' })
      const bridge = owner.collaboration.appBridge ?? assert.fail('No bridge')
      // The first snapshot holds compaction back until it is released.
      await eventually('the history gone', async () => {
        await bridge.compact(await bridge.frontier())
        return (await bridge.syncStatus()).retainedFloor[owner.device.deviceId] === 2
      })
    }
    await Promise.all([owner.status(), member.status()])
    await eventually(
      'the offer',
      async () => (await member.status()).repairs?.[0]?.state === 'reset-required',
    )
  }

  const confirm = () => member.collaboration.confirmSharingRepair(owner.device.deviceId)
  return { ...shared, member, offer, confirm }
}

test('a repair waits for the person, and takes a Recovery point before it changes data', async (t) => {
  const { owner, member, confirm, offer, allHold } = await shareWithMember(t)
  await assert.rejects(confirm(), { code: 'REPAIR_NOT_NEEDED' })

  await offer()

  const capture = member.recovery.capture.bind(member.recovery)
  // Serves the captures that no `mockImplementationOnce` below takes over. The member must still
  // hold only its old data when the point has been saved.
  const captured = t.mock.method(member.recovery, 'capture', async (request: object) => {
    const point = await capture(request)
    assert.deepEqual(member.notes, ['early'])
    return point
  })
  // This fails after `confirmedAt` was stored. `#confirm` sets it back to null and leaves the
  // state, so the repair can be confirmed again.
  captured.mock.mockImplementationOnce(() => assert.fail('disk full'))
  await assert.rejects(confirm(), /disk full/)

  const repairs = () => member.collaboration.mesh?.repairs ?? assert.fail('No Mesh')
  const offered = repairs().get(owner.device.deviceId) ?? assert.fail('No offer')
  // The point is saved, but the second `#offered` check, in `#begin`, then finds 'completed' and
  // refuses.
  captured.mock.mockImplementationOnce(async (request: object) => {
    const point = await capture(request)
    // Another device has brought the same meanwhile.
    repairs().update(offered, { state: 'completed' })
    return point
  })
  await assert.rejects(confirm(), { code: 'REPAIR_NOT_NEEDED' })
  repairs().update(offered, { state: 'reset-required' })

  const { evidenceId } = await confirm()
  // The partial comparison tolerates a point left by the refused attempt above.
  assert.partialDeepStrictEqual(await member.recovery.list(), [{ id: evidenceId, kind: 'pre-destructive' }])
  await allHold([member], ['early', 'compacted away'])
})

test('a repair that is confirmed again meanwhile saves one Recovery copy, though the app restarts once more', async (t) => {
  const { member, confirm, offer, allHold } = await shareWithMember(t)
  await offer()
  await member.life.stop()
  // The stopped app has no `life.url`, so `#offered` throws before anything is noted or captured.
  await assert.rejects(confirm(), { userMessage: 'Start the app before repairing its data' })
  assert.deepEqual(await member.recovery.list(), [])
  await member.life.start()

  const isAgreed = async () => typeof (await member.status()).repairs?.[0]?.confirmedAt === 'string'
  assert.equal(await isAgreed(), false)
  const presses = [confirm()]
  // Runs in the restart that the Recovery point causes. It removes itself first, or the second
  // restart below would add a third confirmation.
  member.beforeStart = async () => {
    member.beforeStart = () => {}
    assert.equal(await isAgreed(), true)
    presses.push(confirm())
  }
  const { repairRequests } = member.collaboration.mesh ?? assert.fail('No Mesh')
  const confirmRepair = repairRequests.confirmRepair.bind(repairRequests)
  // If this restart breaks the call, `#begin` waits for the app and tries again with the same
  // `evidenceId`, without a new capture.
  t.mock.method(repairRequests, 'confirmRepair').mock.mockImplementationOnce((...repair) => {
    void member.life.restart()
    return confirmRepair(...repair)
  })
  await presses[0]
  assert.deepEqual(await presses[1], await presses[0])
  assert.equal((await member.recovery.list()).length, 1)
  await allHold([member], ['compacted away', 'early'])
})

test('a repair goes on at the next opening of an app that was closed in the middle of it', async (t) => {
  const { member, confirm, offer, run, allHold } = await shareWithMember(t)
  await offer()
  const stopped = Promise.withResolvers<void>()
  member.beforeStart = stopped.resolve
  // The expectation is attached at once, so the rejection during `close()` is never unhandled.
  const cutOff = assert.rejects(confirm())
  await stopped.promise
  await member.close()
  await cutOff
  // Nobody confirms again here: the stored `confirmedAt`, which closing leaves in place, has to
  // carry the repair on.
  await run(await member.open())
  await allHold([member], ['compacted away', 'early'])
})

test('an app that is stopped while its repair arrives takes that later, and the sync reports no failure', async (t) => {
  const { owner, member, confirm, offer, eventually, allHold } = await shareWithMember(t)
  await offer()
  const { snapshotSender } = owner.collaboration.mesh ?? assert.fail('No Mesh')
  const onRequest = snapshotSender.onRequest.bind(snapshotSender)
  t.mock.method(snapshotSender, 'onRequest', async (...request: Parameters<typeof onRequest>) => {
    // The owner answers only after the member's app is down, so the snapshot arrives where nothing
    // can apply it.
    await member.life.stop()
    return onRequest(...request)
  })
  await confirm()
  const mesh = member.collaboration.mesh ?? assert.fail('No Mesh')
  await eventually('the snapshot', () =>
    mesh.diagnostics.inboundQueue().some(({ state, lastError }) => state === 'received' && lastError),
  )
  assert.notEqual(mesh.diagnostics.status().state, 'error')
  await member.life.start()
  await allHold([member], ['compacted away', 'early'])
})
