/*
 * Drives groups of two to four devices through the comparison of their records. One half of the
 * tests gives devices different records and waits until they are the same; the other checks that
 * records read between edits lead to no verdict and no offer. Passes go through `refresh`, and the
 * eleven minutes that recur here exceed the ten that a device waits before it looks at its records
 * again. Counters on `repair-required` show whether a comparison has led to an offer.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import type { MeshDevice } from '../testing/mesh-device.ts'
import { MeshGroup } from '../testing/mesh-group.ts'

/** An edit that has come to all. */
async function write(group: MeshGroup, { store }: MeshDevice): Promise<void> {
  const { id } = store.create('notes', {})
  await group.until('the edit', () => group.devices.every((device) => device.store.get('notes', id)))
}

async function compare({ isBusy }: { isBusy: boolean }): Promise<void> {
  await using group = await MeshGroup.start(4)
  const [owner, hostile, b, c] = group.devices as [MeshDevice, MeshDevice, MeshDevice, MeshDevice]
  const { id: deviceId } = hostile
  const { workspaceId } = owner.mesh
  b.write(3)
  let written = 3
  await group.settle()
  // From here on `hostile` takes part only through the envelopes that `send` hands to each device.
  group.network.isolated.add(deviceId)
  const send = async ({ mesh }: MeshDevice, seq: number, text: string) => {
    const clock = { lamport: 9, deviceId }
    // The id and the number are the same for each receiver, and only the record and its text
    // differ. So number 1 is `forged-a` for the owner and `forged-b` for `b`, while their
    // frontiers agree.
    const edit = {
      ...{ version: 4, workspaceId, dataGeneration: 1, deviceId, seq, id: `1:${deviceId}:${seq}` },
      ...{ lamport: 9, collection: 'notes', recordId: `forged-${text}`, patch: { text }, exists: true },
      clocks: { text: clock, $exists: clock },
    }
    const batch = { syncProtocol: 4, dataGeneration: 1, operations: [edit], frontier: {} }
    assert.equal(
      (await mesh.inbound.receiveEnvelope(hostile.seal('operations', batch)))?.outcome,
      'committed',
    )
  }
  for (const [device, text] of [
    [owner, 'a'],
    [b, 'b'],
    [c, 'c'],
  ] as const) {
    await send(device, 1, text)
    // Number 2 is never sent, so number 3 stays behind a hole, and the comparison must count such
    // edits as well.
    await send(device, 3, `${text}-behind-a-hole`)
  }
  await group.remove(hostile)
  await group.refresh()
  const areSame = async () => {
    await group.confirmRepairs()
    if (isBusy) await write(group, b).then(() => written++)
    const [first, ...others] = group.devices.map((device) => device.records())
    // Each of the three devices got two forged edits with record ids of their own, which makes 6.
    // With the 3 written first, a quiet group must end with 9 records everywhere.
    return first?.length === written + 6 && others.every((records) => isDeepStrictEqual(records, first))
  }
  await group.passesUntil('the same records', areSame, 11 * 60_000)
  await group.settleWithRepairs()
  // Counting starts after the repairs have settled, since the offers before that were needed.
  let offers = 0
  for (const { mesh } of group.devices) mesh.on('repair-required', () => offers++)
  for (let pass = 0; pass < 5; pass++) {
    // A quiet app gets one edit in the first of the five passes, a busy one gets an edit in each.
    if (isBusy || pass === 0) await write(group, b)
    await group.refresh(11 * 60_000)
  }
  assert.equal(offers, 0)
}

test('devices to which a removed member had sent different edits end with the same records', () =>
  compare({ isBusy: false }))

test('they do so in an app that is never quiet', () => compare({ isBusy: true }))

test('records that are read at different moments of a busy app offer no repair', async (t) => {
  await using group = await MeshGroup.start(3)
  const [a, b, gone] = group.abc
  await group.remove(gone)
  await group.refresh()
  let offers = 0
  for (const device of group.devices) {
    device.mesh.on('repair-required', () => offers++)
    const read = device.bridge.recordsDigest.bind(device.bridge)
    // An edit comes in between the reading and its use, so the digest belongs to edits that are
    // already outdated. The next device reads under other edits, and digests of different edits
    // are not compared.
    t.mock.method(device.bridge, 'recordsDigest', async () => {
      const records = await read()
      await write(group, device)
      return records
    })
    // They have been found the same by now.
    device.mesh.sameRecords.noteMerged()
  }
  const compared = () => a.mesh.sameRecords.areSameAs(b.id) && b.mesh.sameRecords.areSameAs(a.id)
  for (let pass = 0; pass < 3; pass++) for (const { mesh } of group.devices) await mesh.refresh()
  // No offer alone would also fit a verdict of `same`, so the test asks for that too: there must
  // be no verdict.
  assert.deepEqual([offers, compared()], [0, false])
  t.mock.restoreAll()
  await group.passesUntil('a comparison', compared, 11 * 60_000)
  assert.equal(offers, 0)
})

test('a device whose records are the same again hears so from one that has found it first', async (t) => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  await write(group, a)
  const read = b.bridge.recordsDigest.bind(b.bridge)
  // The receipt state stays true and only the digest is changed. Equal edits with unequal digests
  // are what counts as different.
  const digest = t.mock.method(b.bridge, 'recordsDigest', async () => {
    const records = await read()
    return records && { ...records, digest: 'f'.repeat(64) }
  })
  // Only `a` has a reason to ask.
  a.mesh.authority.revoked.add('f'.repeat(64))
  await group.passesUntil('the difference', () => b.mesh.sameRecords.differFrom(a.id), 11 * 60_000)
  digest.mock.restore()
  // What was different has come to `a` from a third device. It looks last, and has nothing to ask then.
  a.mesh.sameRecords.noteMerged()
  // `b` still keeps the false digest, and doesn't read again while the edits are those it was read
  // for. A new edit makes it read.
  await write(group, a)
  group.connect.advance(11 * 60_000)
  // The first pass after an edit finds new edits and counts as busy; only the second finds them
  // unchanged and may look. So each device needs two, and `b` has its result before `a` begins.
  for (const { mesh } of [b, b, a, a]) await mesh.refresh()
  assert(a.mesh.sameRecords.areSameAs(b.id))
  await group.passesUntil('the end of the offers', () => group.inStep, 11 * 60_000)
})
