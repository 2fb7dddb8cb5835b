/*
 * Runs small groups of mesh devices on a simulated network, puts a disk back to an earlier state
 * and checks which edits return. The usual path is to back up a stopped device, let it write or
 * receive more, put the disk back, start it, and drive passes with repairs confirmed until the
 * record counts match. Who is online, which packets the network drops and whether the mailbox
 * takes mail decide which device still holds a lost edit, so the order of stops and starts is part
 * of each scenario.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import { meshMessage } from '../peers/peer-link.ts'
import { type RepairState, repairPhase } from '../repair/repair-rows.ts'
import type { Packet } from '../testing/faulty-network.ts'
import type { MeshDevice } from '../testing/mesh-device.ts'
import { DAY_MS, MeshGroup } from '../testing/mesh-group.ts'

/** The device's whole disk goes back to what `meanwhile` found. */
async function putBackAfter(device: MeshDevice, meanwhile: () => Promise<void>): Promise<void> {
  // The backup is taken and put back while the device is stopped, so no running mesh carries state
  // across the change of disk. The device is left stopped, and the caller starts it once the
  // others are online or away as the scenario needs.
  await device.stop()
  const putBack = device.backUp()
  await device.start()
  await meanwhile()
  await device.stop()
  putBack()
}

/** Of its six edits, which all have, a backup takes five from the device. */
async function loseEdits(group: MeshGroup, device: MeshDevice): Promise<void> {
  // One edit is settled before the backup and five follow it, so the disk goes back to 1 of 6. The
  // device has six records as soon as it has written them; it is `inStep` that makes sure the
  // others hold them before they are lost.
  device.write(1)
  await group.settle()
  await putBackAfter(device, async () => {
    device.write(5)
    await group.until('the edits', () => group.inStep && device.records().length === 6)
  })
}

/** The device gets its lost edits back, while others may be away. */
async function getsAll(group: MeshGroup, device: MeshDevice, records: number): Promise<void> {
  // Repairs are confirmed again on each pass, because an offer may turn up only after an earlier
  // pass. The count is compared for equality, so a surplus record does not pass either.
  await group.passesUntil('the lost edits', async () => {
    await group.confirmRepairs()
    return device.records().length === records
  })
}

/** The device has taken a snapshot of the owner, which hears nothing of that before a backup takes it again. */
async function getsAgain(group: MeshGroup, device: MeshDevice, putBack: () => void): Promise<void> {
  const [owner] = group.abc
  // While the owner has a transfer to the device in state `sending`, the device's control packets
  // are dropped. Earlier ones still pass, so that the transfer can begin. The data therefore
  // arrives, but the owner never learns that it did.
  const isSent = () => owner.mesh.snapshotTransfers.open(device.id).some(({ state }) => state === 'sending')
  group.network.fate = ({ from, envelope }) =>
    from === device.id && envelope.type === 'sync-control' && isSent() ? [] : [0]
  await group.passesUntil('the snapshot', () => device.records().length === 3)
  await group.until('its last answer', () => owner.mesh.diagnostics.summary().queues.outboxItems === 0)
  await device.kill()
  putBack()
  // The network has to deliver again before the device starts, or the answers of the second round
  // would be lost as well.
  group.network.fate = () => [0]
  await device.start()
  await group.settleWithRepairs()
  assert.equal(device.records().length, 3)
}

const isSettled = (repair: RepairState) => repairPhase(repair) === 'settled'
/**
 * An offer stands for as long as a repair is in `reset-required`, which it leaves once the person
 * has confirmed it.
 */
const isOffered = ({ mesh }: MeshDevice) => mesh.repairs.all().some(({ state }) => state === 'reset-required')

/** The person at one device writes and leaves its repairs alone, while all others agree to theirs. Returns the edits. */
async function hesitate(group: MeshGroup, device: MeshDevice): Promise<number> {
  // At least six passes go by, with one edit each, even if the others have nothing to repair,
  // since `every` holds for an empty list. That gives an unwanted further offer time to show. The
  // number of passes can vary, so callers add the returned count to the records they expect.
  const others = group.running.filter((other) => other !== device)
  let edits = 0
  await group.passesUntil('the repairs of the others', async () => {
    await group.confirmRepairs(others)
    device.write(1)
    edits += 1
    return edits > 5 && others.every(({ mesh }) => mesh.repairs.all().every(isSettled))
  })
  return edits
}

test('a device that was put back to a backup gets all that it lost, be it a member or the owner', async () => {
  // Index 1 is the member and 0 the owner, and `1 - restored` gives the other of the two.
  for (const restored of [1, 0]) {
    await using group = await MeshGroup.start(2)
    const device = group.devices[restored]!
    const other = group.devices[1 - restored]!
    await putBackAfter(device, async () => {
      other.write(5)
      await group.until('the edits', () => device.records().length === 5)
      // The other device goes down before the disk is put back, while its own records still say
      // that the five edits arrived.
      await other.stop()
    })
    await other.start({ live: false })
    await device.start()
    await group.settleWithRepairs()
    assert.equal(device.records().length, 5)
  }
})

for (const thirdIs of ['online', 'away'] as const) {
  test(`an owner whose disk fails thrice in a week gets all that it lost each time, with a third device ${thirdIs}`, async () => {
    await using group = await MeshGroup.start(3)
    const [owner, , third] = group.abc
    owner.write(1)
    await group.settle()
    if (thirdIs === 'away') await third.stop()
    // Counts the owner's edits over all rounds: 1 before the loop, then 4, 7 and 10. Each round
    // begins with everything restored by `getsAll`, so each failure takes just the three newest
    // edits.
    let written = 1
    for (let failure = 0; failure < 3; failure++) {
      await group.refresh(DAY_MS)
      await putBackAfter(owner, async () => {
        owner.write(3)
        written += 3
        // Asks only the running devices, because a third device that is away could not reach the
        // count and the wait would not end.
        await group.until('the edits', () =>
          group.running.every((device) => device.records().length === written),
        )
      })
      await owner.start()
      await getsAll(group, owner, written)
    }
    if (thirdIs === 'away') await third.start()
    await group.settleWithRepairs()
    assert.equal(third.records().length, written)
  })
}

test('a device that was put back to a backup gets its own edits from whoever has them, for all others too', async () => {
  await using group = await MeshGroup.start(3)
  const [owner, other, device] = group.abc
  device.write(1)
  await group.settle()
  await putBackAfter(device, async () => {
    // With the owner away, the five edits reach just the other member. The owner has to end up
    // with all six too, although it was neither their writer nor the device that was put back.
    await owner.stop()
    device.write(5)
    await group.until('the edits', () => other.records().length === 6)
  })
  await owner.start()
  await device.start()
  await group.settleWithRepairs()
  assert.equal(owner.records().length, 6)
  // Full records do not prove that the device's own offers are gone, so their end is awaited
  // separately.
  await group.passesUntil('no more offers', () =>
    device.mesh.repairs.all().every(({ state }) => state !== 'reset-required'),
  )
})

test('the edits that a backup took come from another device when the one that told of them is removed', async () => {
  await using group = await MeshGroup.start(3)
  const [owner, teller, device] = group.abc
  await loseEdits(group, device)
  // The owner has all six edits but is offline, so it is the teller from which the device learns
  // of its loss.
  await owner.stop()
  await device.start()
  await group.passesUntil('the loss', () => device.reasons().includes('claimed-later-edits-of-this-device'))
  await owner.start()
  // No repair has been confirmed up to here. The removal takes away the peer that reported the
  // loss, and the five edits have to come from the owner instead.
  await group.remove(teller)
  await group.settleWithRepairs()
  assert.equal(device.records().length, 6)
})

test('a device that has some of the lost edits offers them once, and for as long as they are lost', async () => {
  await using group = await MeshGroup.start(3)
  const [owner, teller, device] = group.abc
  device.write(1)
  await group.settle()
  await putBackAfter(device, async () => {
    device.write(2)
    await group.until('the first edits', () => group.inStep && owner.records().length === 3)
    await owner.stop()
    // Without mailbox delivery the last three edits are not left for the stopped owner. It stays
    // at 3 records while the teller has 6, and the device goes back to 1.
    device.mesh.connect!.mailboxDelivery = () => false
    device.write(3)
    await group.until('the later edits', () => teller.records().length === 6)
  })
  await device.start()
  await group.passesUntil('the loss', () => device.reasons().includes('claimed-later-edits-of-this-device'))
  await teller.stop()
  await owner.start()
  const offer = () => device.mesh.repairs.all().find(({ peerId }) => peerId === owner.id)?.state
  await group.passesUntil('the offer', () => offer() === 'reset-required')
  // The teller, which has more of the lost edits, shows up briefly and leaves again. The owner's
  // offer must outlast that, as it is then the one source within reach.
  await teller.start()
  await device.mesh.refresh()
  await teller.stop()
  await group.refresh()
  assert.equal(offer(), 'reset-required')

  // Confirms the repair with the owner alone, where `confirmRepairs` would also have agreed to
  // those of the other devices.
  await device.mesh.repairRequests.confirmRepair(owner.id, {
    confirmed: true,
    evidenceId: 'a-recovery-point',
  })
  await group.passesUntil('the first edits', () => device.records().length === 3)
  // The owner's person has not confirmed a repair, so it still stands at the old number.
  for (let pass = 0; pass < 4; pass++) await group.refresh(60_000)
  assert.equal(offer(), 'snapshot-applied')
  // The owner's snapshot brought the device from 1 to 3 records, and the last three can come only
  // from the teller.
  await teller.start()
  await group.settleWithRepairs()
  assert.equal(device.records().length, 6)
})

test('a device that got further in the lost edits gives the rest, though it comes after the loss seems mended', async () => {
  await using group = await MeshGroup.start(3)
  const [owner, first, second] = group.abc
  owner.write(1)
  await group.settle()
  await putBackAfter(owner, async () => {
    owner.write(3)
    await group.until('the first edits', () => group.inStep && second.records().length === 4)
    // The first device stops at 4 records and the second goes on to 7, while the owner's disk goes
    // back to 1. Each of them can thus give back a different share of the loss.
    await first.stop()
    owner.mesh.connect!.mailboxDelivery = () => false
    owner.write(3)
    await group.until('the later edits', () => second.records().length === 7)
    await second.stop()
  })
  await first.start()
  await owner.start()
  await getsAll(group, owner, 4)
  await owner.stop()
  await owner.start()
  // The owner has regained 4 records and restarted, and now writes on before the one holder of the
  // other three is back. The sum at the end is 4 + 3 + 10 = 17.
  owner.write(10)
  await second.start()
  await group.settleWithRepairs()
  assert.equal(owner.records().length, 17)
})

test('the edits that a backup took come back though an older snapshot was on offer already', async () => {
  await using group = await MeshGroup.start(3)
  const [owner, other, lost] = group.abc
  await owner.stop()
  lost.mesh.connect!.mailboxDelivery = () => false
  lost.write(3)
  await group.until('the edits of the lost device', () => other.records().length === 3)
  await lost.stop()
  await owner.start()
  // This offer covers the three edits of the lost device and is older than the two that the owner
  // writes next. Once the owner is put back, that snapshot alone would bring it to 3 records of 5.
  await group.passesUntil('the offer', () => owner.mesh.repairs.all().length > 0, DAY_MS)
  await putBackAfter(owner, async () => {
    owner.write(2)
    await group.until('the edits', () => other.records().length === 5)
  })
  await owner.start()
  await getsAll(group, owner, 5)
})

for (const repaired of ['later', 'first']) {
  test(`the edits that a backup took come back once also from a device that lacks one before them, and is repaired ${repaired}`, async () => {
    await using group = await MeshGroup.start(3)
    const [owner, other, device] = group.abc
    device.write(1)
    await group.settle()
    await putBackAfter(device, async () => {
      await other.stop()
      await group.writeCutOff(device, 3, [[owner, 3, 3]])
    })
    group.network.isolated.clear()
    await device.start()
    await other.start()
    await group.passesUntil('the loss', () => device.reasons().includes('claimed-later-edits-of-this-device'))
    // In the `first` case the owner's own repair is finished while the offer at the restored
    // device still waits for its person.
    const edits = repaired === 'first' ? await hesitate(group, device) : 0
    device.write(2)
    await group.settleWithRepairs()
    // Adds the settled edit, the one of the three cut-off edits that reached the owner, and the
    // two written just now: 1 + 1 + 2 = 4, plus whatever `hesitate` wrote.
    assert.equal(device.records().length, 4 + edits)
    // Another six or more passes must bring no second offer for a loss that is already made good.
    await hesitate(group, device)
    assert(!isOffered(device))
  })
}

test('lost edits that two devices have cost one confirmation, and one snapshot however long that takes', async () => {
  await using group = await MeshGroup.start(3)
  const [, , device] = group.abc
  await loseEdits(group, device)
  await device.start()
  await group.passesUntil('the offer', () => isOffered(device))
  const offered = () => device.mesh.repairs.all().map(({ manifest }) => manifest?.id)
  const first = offered()
  const edits = await hesitate(group, device)
  // The manifest ids are compared, not just their number, so a snapshot that was replaced by a
  // newer one would show here. They must still be the same after the confirmation, when the second
  // holder could have added its own offer.
  assert.deepEqual(offered(), first)
  await group.confirmRepairs([device])
  await group.passesUntil('the lost edits', () => device.records().length === 6 + edits)
  await hesitate(group, device)
  assert.deepEqual(offered(), first)
  await group.settle()
})

test('lost edits come back from a device whose offer came while another was to give them', async () => {
  await using group = await MeshGroup.start(3)
  const [owner, other, device] = group.abc
  await loseEdits(group, device)
  // Of two that have as many of them, the first by its id is asked.
  const [asked, second] = owner.id < other.id ? [owner, other] : [other, owner]
  const passesAsking = (whom: MeshDevice) =>
    group.passesUntil('the question', () => device.mesh.lostHistory.isWith(whom.id))
  const isOffer = ({ envelope }: Packet) => envelope.type === 'sync-control'
  using _noMail = group.connect.misbehave('POST /v1/mailbox', { status: 400 })
  await asked.stop()
  // All control packets are dropped, so the second device makes its offer but the restored one
  // does not receive it yet.
  group.network.fate = (packet) => (isOffer(packet) ? [] : [0])
  await device.start()
  await passesAsking(second)
  await group.passesUntil('the offer', () => second.mesh.snapshotTransfers.offers().length > 0)

  // With presence to the second device dropped, it does not hear that the question has moved to
  // the device that just came back, and it keeps its offer.
  const isNews = ({ to, envelope }: Packet) => to === second.id && envelope.type === 'presence'
  group.network.fate = (packet) => (isOffer(packet) || isNews(packet) ? [] : [0])
  await asked.start()
  await passesAsking(asked)
  // Now the second device's offer gets through while the asked one's is still held back, so the
  // offer arrives from a device that is not being asked at that moment.
  group.network.fate = (packet) =>
    isNews(packet) || (packet.from === asked.id && isOffer(packet)) ? [] : [0]
  await group.passesUntil('the late offer', () => second.mesh.diagnostics.summary().queues.outboxItems === 0)
  // The asked device leaves without having given anything, so the late offer must have been kept
  // for the edits to return.
  await asked.stop()
  group.network.fate = () => [0]
  await getsAll(group, device, 6)
})

for (const fate of ['waits', 'starts anew'] as const) {
  test(`lost edits come back though the app was stopped before the person agreed, while their holder ${fate}`, async () => {
    await using group = await MeshGroup.start(2)
    const [other, device] = group.abc
    let isAway = false
    // Set before `loseEdits` restarts the device. The closure reads the flag at each call, so the
    // app can go away and come back while the mesh runs.
    device.options = { appIsAway: () => isAway }
    await loseEdits(group, device)
    await device.start()
    await group.passesUntil('the offer', () => isOffered(device))
    isAway = true
    if (fate === 'starts anew') await other.stop().then(() => other.start())
    for (let pass = 0; pass < 2; pass++) await group.refresh(31_000)
    isAway = false
    await group.confirmRepairs()
    // Stops at either outcome, so that a second offer fails the assertion below at once and does
    // not use up the passes.
    await group.passesUntil(
      'the edits, or another offer',
      () => device.records().length === 6 || isOffered(device),
    )
    assert.equal(device.records().length, 6)
  })
}

test('two devices that are never on together find out through the mailbox that one was put back', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  await putBackAfter(b, async () => {
    a.write(5)
    await group.until('the edits', () => b.records().length === 5 && group.inStep)
    await a.stop()
  })
  // A greeting, an offer, a request, the manifest, its answer, and the data.
  for (const device of [b, a, b, a, b, a]) {
    // Time moves on a day before each turn, and each device stops before the next one starts. What
    // one sends can reach the other only through the mailbox.
    group.connect.advance(DAY_MS)
    await device.start()
    await group.confirmRepairs()
    await device.mesh.refresh()
    await device.stop()
  }
  // The data was sent in the last turn of `a`, so `b` needs one more start to take it in.
  await b.start()
  assert.equal(b.records().length, 5)
})

test('a greeting from an earlier run that comes late out of the mailbox changes nothing', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  // The envelope is sealed now but kept aside until `b` has restarted. Its empty frontier would,
  // if believed, tell `a` that `b` has none of the five edits that it has confirmed since.
  const { envelope } = b.seal('operations', {
    syncProtocol: 4,
    dataGeneration: 1,
    operations: [],
    frontier: {},
    capabilities: { direct: { run: 'an earlier one' } },
  })
  group.connect.advance(1_000)
  await b.stop()
  await b.start()
  a.write(5)
  await group.until('the edits', () => b.records().length === 5 && group.inStep)
  const known = a.mesh.frontiers.checkpointStates()
  await a.mesh.inbound.receiveEnvelope(meshMessage(envelope))
  assert.deepEqual(a.mesh.frontiers.checkpointStates(), known)
})

test('a snapshot arrives though a backup takes from its sender that it was asked for', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  await putBackAfter(b, async () => {
    // The long texts make the snapshot's data packets large enough to be told from the small
    // control packets by their length.
    a.write(3, { text: 'x'.repeat(200_000) })
    await group.settle()
  })
  // With the history compacted, `a` can no longer replay the three edits to `b` and has to offer a
  // snapshot.
  await a.mesh.frontiers.compactOutbound()
  await b.start()
  await group.passesUntil('the offer', () => isOffered(b))
  using _noMail = group.connect.misbehave('POST /v1/mailbox', { status: 400 })
  // The backup of `a` is older than the consent of `b`. After it is put back, `a` no longer knows
  // that the snapshot was requested, while `b` is already waiting for its data.
  await putBackAfter(a, async () => {
    group.network.fate = ({ envelope }) => (envelope.ciphertext.length > 100_000 ? [] : [0])
    await group.passesUntil('the beginning', async () => {
      await group.confirmRepairs([b])
      return b.mesh.repairs.all()[0]?.state === 'receiving-snapshot'
    })
  })
  group.network.fate = () => [0]
  await a.start()
  // `settle` is used and not `settleWithRepairs`, so the consent that was already given has to be
  // enough.
  await group.settle()
  assert.equal(b.records().length, 3)
})

test('a repair comes again when a backup takes it before its sender has heard of its end', async () => {
  await using group = await MeshGroup.start(2)
  const [owner, device] = group.abc
  using _noMail = group.connect.misbehave('POST /v1/mailbox', { status: 400 })
  await device.stop()
  // The backup is made by hand, not with `putBackAfter`, because the disk goes back to it twice:
  // here to bring about the repair, and in `getsAgain` to undo it.
  const putBack = device.backUp()
  await device.start()
  owner.write(3)
  await group.settle()
  await owner.mesh.frontiers.compactOutbound()
  await device.stop()
  putBack()
  await device.start()
  await group.passesUntil('the offer', () => isOffered(device))
  await group.confirmRepairs()
  await getsAgain(group, device, putBack)
})

test('first data comes again when a backup takes it before its sender has heard of its end', async () => {
  await using group = await MeshGroup.start(1)
  const [owner] = group.abc
  using _noMail = group.connect.misbehave('POST /v1/mailbox', { status: 400 })
  owner.write(3)
  const device = await group.join()
  await device.start()
  await device.stop()
  // This backup holds a device that has joined but has no data yet, so putting it back undoes the
  // whole first transfer.
  const putBack = device.backUp()
  const data = await owner.mesh.initialState.prepareInitialState()
  await owner.mesh.initialState.sendPreparedInitialState(device.id, data)
  group.endApproval(device)
  await device.start()
  await getsAgain(group, device, putBack)
})

test('a snapshot is offered anew when a backup has taken the offer from its sender', async () => {
  await using group = await MeshGroup.start(4)
  const [owner, other, ...lost] = group.devices as [MeshDevice, MeshDevice, MeshDevice, MeshDevice]
  const offered = () => owner.mesh.repairs.all().map(({ manifest }) => manifest?.id)
  const lose = async (device: MeshDevice) => {
    const earlier = offered()
    await group.writeCutOff(device, 2, [[other, 1, 2]])
    await device.stop()
    // The owner may already have an offer from an earlier loss. The wait is therefore for a change
    // in the manifest ids, not for the mere presence of an offer.
    await group.passesUntil('the offer', () => !isDeepStrictEqual(offered(), earlier), DAY_MS)
  }
  await lose(lost[0])
  // The backup of `other` was taken after the first loss and before the second, so it knows the
  // first offer but not the one that replaced it.
  await putBackAfter(other, () => lose(lost[1]))
  await other.start()
  await group.refresh()
  // Four edits were written, but the last two were on `other` and their stopped writer only, and
  // `other` has just lost them. That leaves 2 for the owner.
  await getsAll(group, owner, 2)
})

test('a device that lacks history which has gone just now hears so, although newer edits wait for it', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  await b.stop()
  const putBack = b.backUp()
  await b.start()
  a.write(3)
  await group.settle()
  await b.stop()
  putBack()
  await a.mesh.frontiers.compactOutbound()
  using _noMail = group.connect.misbehave('POST /v1/mailbox', { status: 400 })
  group.network.fate = ({ envelope }) => (envelope.type === 'operations' ? [] : [0])
  a.write(1)
  // An edit in the outbox makes `CatchUp` pass a peer by and wait for its answer. That must not
  // hold for `b`, which stands before the start of the kept history and cannot use the edit, so it
  // still has to get an offer.
  await group.until('the edit that waits', () => a.mesh.diagnostics.summary().queues.outboxItems > 0)
  await b.start()
  await group.passesUntil('the offer', () =>
    b.mesh.repairs.all().some(({ state }) => state === 'reset-required'),
  )
})

test('the edits that a backup took come from the device that still has them, though another had more once', async () => {
  await using group = await MeshGroup.start(3)
  const [owner, teller, device] = group.abc
  device.write(1)
  await group.settle()
  // The outer backup belongs to the teller. It is put back after the device has heard of six
  // edits, so the device's best known source no longer has them.
  await putBackAfter(teller, async () => {
    await putBackAfter(device, async () => {
      device.write(2)
      await group.until('the first edits', () => group.inStep && owner.records().length === 3)
      await owner.stop()
      device.mesh.connect!.mailboxDelivery = () => false
      device.write(3)
      await group.until('the later edits', () => teller.records().length === 6)
    })
    await device.start()
    await group.passesUntil('the loss', () => device.reasons().includes('claimed-later-edits-of-this-device'))
  })
  await teller.start()
  await owner.start()
  await group.settleWithRepairs()
  // The last three edits were on the device and the teller only, and both disks went back. What
  // remains is the settled edit and the two that the owner has: 1 + 2 = 3.
  assert.equal(device.records().length, 3)
})

test('the edits that a backup took come back from a device that finds them in its mailbox only later', async (t) => {
  await using group = await MeshGroup.start(3)
  const [device, away, teller] = group.abc
  await away.stop()
  await putBackAfter(device, async () => {
    device.write(3)
    await group.passesUntil('the edits', () => teller.records().length === 3)
  })
  await device.start()
  await group.passesUntil('the loss', () => device.reasons().includes('claimed-later-edits-of-this-device'))
  await teller.stop()
  await group.refresh()
  // The snapshot that waits for it is there before the next catch-up.
  const busy = t.mock.method(device.mesh.catchUp, 'catchUpPeer', async () => ({ skipped: true }))
  await away.start()
  await group.passesUntil('the snapshot', async () => {
    await group.confirmRepairs([away])
    return away.mesh.repairs.all().some(({ state }) => state === 'snapshot-applied')
  })
  busy.mock.restore()
  await getsAll(group, device, 3)
})

test('a device that is put back to a backup twice gets back what it wrote each time, from different devices', async () => {
  await using group = await MeshGroup.start(3)
  const [device, first, second] = group.abc
  using _noMail = group.connect.misbehave('POST /v1/mailbox', { status: 400 })
  await second.stop()
  await putBackAfter(device, async () => {
    device.write(1)
    await group.until('the first edit', () => first.records().length === 1)
  })
  // The device is still stopped from the first round, and this second backup is of the disk that
  // was just put back. Neither backup holds an edit, so the first edit survives on one device and
  // the second on the other.
  await putBackAfter(device, async () => {
    await group.passesUntil('the loss', () => device.reasons().includes('claimed-later-edits-of-this-device'))
    await first.stop()
    await second.start()
    device.write(1)
    await group.passesUntil('the second edit', async () => {
      await group.confirmRepairs([second])
      return second.records().length === 1
    })
  })
  await device.start()
  // Just the second device is online, so one record is all that can return before the first one
  // starts.
  await getsAll(group, device, 1)
  await first.start()
  await group.settleWithRepairs()
  assert.equal(device.records().length, 2)
})

test('what a backup has taken from a device comes to all others, though it goes before it has that back', async () => {
  await using group = await MeshGroup.start(3)
  const [owner, other, device] = group.abc
  await putBackAfter(device, async () => {
    device.write(1)
    await group.until('the first edit', () => [owner, other].every((one) => one.records().length === 1))
    await other.stop()
    device.mesh.connect!.mailboxDelivery = () => false
    device.write(1)
    await group.until('the second edit', () => owner.records().length === 2)
    await owner.stop()
  })
  await other.start()
  await device.start()
  // The other device was stopped before the second edit, so it can give back only the first.
  await getsAll(group, device, 1)
  device.write(1)
  await group.passesUntil('the third edit', async () => {
    await group.confirmRepairs()
    return other.records().length === 2
  })
  await device.stop()
  // The writer of all three edits is gone. The owner has the first and second, the other device
  // the first and third, so each must hand on an edit that is not its own.
  await owner.start()
  const haveAll = async () => {
    await group.confirmRepairs()
    return [owner, other].every((one) => one.records().length === 3)
  }
  await group.passesUntil('all three edits', haveAll, DAY_MS / 2)
})
