/*
 * Puts a device back to a backup after another has compacted its history, so that only a snapshot
 * can bring the edits back. The first test loses, repeats and outdates offers, the second fills
 * part of the gap in another way while the offer is open. Both end by counting the records that
 * have come back.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { DAY_MS, MeshGroup } from '../testing/mesh-group.ts'

test('an offer that is overtaken or lost doesn’t keep a device from its data', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  for (const device of group.devices) await device.stop()
  const putBack = b.backUp()
  group.connect.advance(31 * DAY_MS)
  await a.start({ live: false })
  a.write(3)
  // This drops the three edits from what `a` can send singly, which is why the offer below has a
  // `retainedFloor` of 3.
  await a.mesh.frontiers.compactOutbound()
  await a.stop()
  group.connect.advance(31 * DAY_MS)
  for (const device of group.devices) await device.start()
  const offered = () => b.mesh.repairs.all().find(({ state }) => state === 'reset-required')
  await group.passesUntil('the offer', offered)
  await b.stop()
  putBack()
  await b.start()
  await group.passesUntil('the offer that a backup took', offered)
  const { request, manifest } = offered()!
  assert(request && manifest)

  const older = { ...manifest, id: crypto.randomUUID(), createdAt: new Date(0).toISOString() }
  // Each variant is behind the present offer in one respect: an older manifest, or a floor of 1
  // instead of 3, once with `missing`. All are accepted as messages, but the offer must keep its
  // manifest and its floor.
  for (const earlier of [
    { manifest: older },
    { retainedFloor: 1 },
    { retainedFloor: 1, missing: { [a.id]: 1 } },
  ]) {
    const late = a.seal('sync-control', { ...request, ...earlier })
    assert.equal((await b.mesh.inbound.receiveEnvelope(late))?.outcome, 'committed')
    assert.deepEqual([offered()?.manifest?.id, offered()?.request?.retainedFloor], [manifest.id, 3])
  }

  // Without a pass: whoever confirms the next offer must not be too late for that one as well.
  await assert.rejects(a.mesh.snapshotSender.onRequest(b.id, { snapshotId: older.id }), /unavailable/)
  await group.until('the next offer', () => offered()?.manifest?.id !== manifest.id)
  // The pin goes before `b` has confirmed, so the repair has to get past an offer whose snapshot
  // is lost.
  await a.bridge.releaseSnapshot(offered()!.manifest!.id)
  await group.settleWithRepairs()
  assert.deepEqual([b.records().length, a.pins.size], [3, 0])
})

test('an offer stands until all that it was made for has come, though some of it comes in another way', async () => {
  await using group = await MeshGroup.start(3)
  const [a, b, c] = group.abc
  // Without the mailbox, an edit of `c` can't wait there for `b` while `c` is stopped.
  using _noMail = group.connect.misbehave('POST /v1/mailbox', { status: 400 })
  await b.stop()
  const putBack = b.backUp()
  await b.start()
  a.write(3)
  await group.settle()
  await a.mesh.frontiers.compactOutbound()
  await b.stop()
  putBack()
  c.write(1)
  await group.until('the edit', () => a.records().length === 4)
  await c.stop()
  group.connect.advance(2 * DAY_MS)
  await b.start()
  for (let pass = 0; pass < 3; pass++) await group.refresh(31_000)
  await c.start()
  // The one record is that of `c`. The three of `a` are still missing, so the offer must not have
  // closed.
  await group.passesUntil('the edit from its own device', () => b.records().length === 1)
  await group.refresh()
  await group.settleWithRepairs()
  assert.equal(b.records().length, 4)
})
