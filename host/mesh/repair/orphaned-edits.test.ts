/*
 * Checks that edits whose author is removed or away still reach the members that lack them, by way
 * of repairs from devices that hold them. The tests first spread a device's edits unevenly, then
 * remove or stop it, and confirm repairs while passes run until the record counts match. Several
 * also count the offers, since each one may ask a user for a confirmation.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { DAY_MS, MeshGroup } from '../testing/mesh-group.ts'

test('the edits of a removed device reach all members also when one before them is lost', async () => {
  await using group = await MeshGroup.start(3)
  const [owner, other, device] = group.abc
  device.write(1)
  await group.settle()
  await other.stop()
  // The device has written edit 1, so these are 2 to 4. The owner gets 3 and 4, nobody gets 2, and
  // three records are all that can be had.
  await group.writeCutOff(device, 3, [[owner, 3, 4]])
  await group.remove(device)
  await other.start()
  let offers = 0
  other.mesh.on('repair-required', () => offers++)
  await group.passesUntil('the edits', async () => {
    await group.confirmRepairs()
    return other.records().length === 3
  })
  // Further passes would show an offer that is made again after the repair is done.
  for (let pass = 0; pass < 4; pass++) await group.refresh(60_000)
  assert.equal(offers, 1)
})

test('the edits of a device that is removed or lost reach those who were away meanwhile', async () => {
  for (const fate of ['removed', 'lost']) {
    await using group = await MeshGroup.start(4)
    const [a, b, c, d] = group.devices as [(typeof group.devices)[0], ...typeof group.devices]
    assert(b && c && d)
    // Without the mailbox, b can't pick up on its return what c sent while it was away.
    using _noMail = group.connect.misbehave('POST /v1/mailbox', { status: 400 })
    await b.stop()
    c.write(5)
    await group.until('the edits', () => a.records().length === 5 && d.records().length === 5)
    if (fate === 'removed') await group.remove(c)
    else await c.stop()
    a.write(2)
    await b.start()
    // The two edits of a come from their living author; the five of c are still missing.
    await group.passesUntil('what is there as edits', () => b.records().length === 2)
    let offers = 0
    b.mesh.on('repair-required', () => offers++)
    if (fate === 'lost') {
      // A device that is just away may return and send its edits itself, so no offer is due until
      // it has been gone for more than a day.
      await group.refresh()
      const { state } = b.mesh.diagnostics.status()
      assert.deepEqual([offers, state], [0, 'waiting for another device to come online'])
      group.connect.advance(2 * DAY_MS)
    }
    await group.passesUntil('all edits', async () => {
      await group.confirmRepairs()
      // Five edits of c and two of a.
      return b.records().length === 7
    })
    assert(offers <= 1)
    await group.passesUntil('nothing left to do', () =>
      b.mesh.repairs.all().every(({ state }) => state === 'snapshot-applied'),
    )
  }
})

test('the edits of a removed device reach also a member that has a later one already', async () => {
  await using group = await MeshGroup.start(3)
  const [owner, other, device] = group.abc
  device.write(1)
  await group.settle()
  // The other member holds 1 and 4 with a hole between them, and only the owner can fill in 2 and
  // 3.
  await group.writeCutOff(device, 3, [
    [owner, 2, 4],
    [other, 4, 4],
  ])
  await other.stop()
  await group.remove(device)
  await other.start()
  await group.settleWithRepairs()
  assert.equal(other.records().length, 4)
})

test('two members that lack different edits of a removed device give them to each other', async () => {
  await using group = await MeshGroup.start(3)
  const [owner, other, device] = group.abc
  device.write(1)
  await group.settle()
  // Of edits 2 to 5, the owner gets 3 and 5, the other 4 and 5, and 2 is lost. Together with edit
  // 1 each can reach four, but only by taking from the other.
  await group.writeCutOff(device, 4, [
    [owner, 3, 3],
    [owner, 5, 5],
    [other, 4, 5],
  ])
  await group.remove(device)
  await group.settleWithRepairs()
  assert.deepEqual([owner.records().length, other.records().length], [4, 4])
})

test('the later edits of a lost device come too when the earlier ones have come from somebody else', async () => {
  await using group = await MeshGroup.start(4)
  const [owner, first, second] = group.abc
  const lost = group.devices[3]!
  using _noMail = group.connect.misbehave('POST /v1/mailbox', { status: 400 })
  await group.writeCutOff(lost, 2, [
    [first, 1, 2],
    [second, 1, 2],
  ])
  await lost.stop()
  // Both members offer, because the one that lacks the edits is the owner, and a member leaves an
  // offer only to an owner other than the peer.
  await group.passesUntil('two offers', () => owner.mesh.repairs.all().length === 2, DAY_MS)
  await lost.start()
  // Now the second member alone has edits 3 and 4, while the offer of the first covers just 1 and
  // 2.
  await group.writeCutOff(lost, 2, [[second, 3, 4]])
  await lost.stop()
  group.connect.advance(2 * DAY_MS)
  const confirmation = { confirmed: true, evidenceId: 'a-recovery-point' }
  // Confirms one offer by its device and leaves the second open, so that the earlier edits come
  // alone.
  await owner.mesh.repairRequests.confirmRepair(first.id, confirmation)
  await group.passesUntil('the earlier edits', () => owner.records().length === 2)
  await first.stop()
  await group.refresh()
  await group.passesUntil('all edits', async () => {
    await group.confirmRepairs()
    return owner.records().length === 4
  })
})

test('the edits of a removed device reach all members though some had heard that it writes under another id since', async () => {
  await using group = await MeshGroup.start(4)
  const [owner, other, third] = group.abc
  const device = group.devices[3]!
  device.write(1)
  await group.settle()
  // Edit 2 reaches nobody and edit 3 only two members, so the third has to get it from one of
  // them.
  await group.writeCutOff(device, 2, [
    [owner, 3, 3],
    [other, 3, 3],
  ])
  const announcement = owner.mesh.outbox.control('replica-incarnation', {
    deviceId: device.id,
    replicaIncarnationId: 'e'.repeat(64),
  })
  // Given to the owner alone, so that the members disagree on the device's present id when it is
  // removed.
  await owner.mesh.inbound.receiveEnvelope(device.seal('sync-control', announcement))
  await group.remove(device)
  await group.settleWithRepairs()
  // Edits 1 and 3.
  assert.equal(third.records().length, 2)
})
