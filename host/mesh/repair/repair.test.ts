/*
 * Runs groups of test devices through the ways in which data arrives by snapshot: on joining,
 * after the history that a peer needs is gone, and from a member that makes false claims. The
 * helpers below bring a group to such a point, by dropping history or by letting a month pass on
 * the group's clock. A test then waits for an offer, confirms it, lets the group settle, and
 * counts records and pins. The offer must stand before it is confirmed, since `confirmRepair`
 * throws without one.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { forceSnapshot } from '../testing/hostile-member.ts'
import type { MeshDevice } from '../testing/mesh-device.ts'
import { DAY_MS, MeshGroup } from '../testing/mesh-group.ts'

/**
 * `confirmRepair` asks for no more than a non-empty string here, so these tests need no real
 * Recovery point.
 */
const CONFIRMED = { confirmed: true, evidenceId: 'a-recovery-point' }

/**
 * Rows come in the order of peer ids, so with several repairs this sees the first alone. It is
 * undefined while there is none.
 */
const repairState = (device: MeshDevice) => device.mesh.repairs.all()[0]?.state

/** The owner has data whose history is gone, and a device joins. */
async function joinAfter(group: MeshGroup, records: number, text = '') {
  const [owner] = group.abc
  owner.write(records, { text })
  await owner.mesh.frontiers.compactOutbound()
  const joiner = await group.join()
  const initialState = await owner.mesh.initialState.prepareInitialState()
  // Left to the caller, because the order matters to the tests: one sends before the joiner has
  // started, the others while it runs.
  const send = async () => {
    await owner.mesh.initialState.sendPreparedInitialState(joiner.id, initialState)
    group.endApproval(joiner)
  }
  return { owner, joiner, send, chunks: initialState.manifest.chunks.length }
}

/** Each device in turn runs alone a month later, writes, and drops the history that the other lacks. */
async function driftApart(group: MeshGroup, writers: MeshDevice[]): Promise<void> {
  // All stop before anyone writes, so no edit can reach another device while its history is still
  // there.
  for (const device of group.devices) await device.stop()
  for (const device of writers) {
    group.connect.advance(31 * DAY_MS)
    await device.start({ live: false })
    device.write(3)
    await device.mesh.frontiers.compactOutbound()
    await device.stop()
  }
  // One more month, so that the last writer has been away as long too. With one writer 62 days
  // pass in all, with two 93.
  group.connect.advance(31 * DAY_MS)
  for (const device of group.devices) await device.start()
}

/** The next try is put off for as long again. */
function refusedForAnHour(writer: MeshDevice, reader: MeshDevice): void {
  for (let times = 0; times < 6; times++) writer.mesh.refusedPages.note(reader.id)
}

test('20,000 records reach an empty app in chunks, though both sides are killed on the way', async () => {
  await using group = await MeshGroup.start(1, { live: false })
  const { owner, joiner, send, chunks } = await joinAfter(group, 20_000)
  // The two stages below let 2 and 3 chunks through. With at least 10, the transfer can't be
  // complete before either side is killed.
  assert(chunks > 9)
  let allowed = 0
  // Only large envelopes use up `allowed`, since the length is tested first and small ones never
  // reach the decrement. The count goes on falling below zero with each chunk that is held back,
  // so each stage sets it anew and doesn't add to it.
  group.network.fate = ({ envelope }) => (envelope.ciphertext.length > 100_000 && allowed-- <= 0 ? [] : [0])
  // NaN until there is a row with progress, which makes each comparison below false and lets the
  // waiting go on.
  const received = () => Number((joiner.mesh.repairs.all()[0]?.progress as { received?: number })?.received)
  using _noMail = group.connect.misbehave('POST /v1/mailbox', { status: 400 })
  allowed = 2
  await send()
  await joiner.start()
  await group.passesUntil('the first chunks', () => received() === 2)
  await owner.kill()
  allowed = 3
  await owner.start()
  await group.passesUntil('more chunks', () => received() > 2)
  await joiner.kill()
  assert.equal(owner.pins.size, 1)
  allowed = Number.POSITIVE_INFINITY
  await joiner.start()
  await group.passesUntil('the end', () => owner.pins.size === 0 && group.inStep)
  assert.equal(joiner.records().length, 20_000)
  assert.equal(repairState(joiner), 'snapshot-applied')
})

test('a small app goes in one message, and a large one falls back to chunks', async () => {
  await using group = await MeshGroup.start(1, { live: false })
  const [owner] = group.abc
  // Six texts of 200,000 characters make 1.2 million, too much for one message. The owner is the
  // same in both rounds, so the second joiner gets the six small records as well.
  for (const [text, chunked] of [
    ['', false],
    ['x'.repeat(200_000), true],
  ] as const) {
    owner.write(6, { text })
    const joiner = await group.join()
    await joiner.start()
    assert.equal('chunked' in (await owner.mesh.initialState.sendInitialState(joiner.id)), chunked)
    group.endApproval(joiner)
    await group.settle()
  }
})

test('a chunk with a changed byte rejects the transfer on both sides', async (t) => {
  await using group = await MeshGroup.start(1, { live: false })
  const { owner, joiner, send } = await joinAfter(group, 40, 'x'.repeat(100_000))

  // Bound before the mock takes the method's place. Read afterwards, it would be the mock, which
  // would call itself without end.
  const read = owner.bridge.snapshotChunk.bind(owner.bridge)
  t.mock.method(owner.bridge, 'snapshotChunk', async (id: string, index: number) => {
    const chunk = await read(id, index)
    // Changes one letter in the second chunk only. The JSON stays valid and as long as before, so
    // neither parsing nor a look at the length would show the difference.
    return index === 1 ? JSON.parse(JSON.stringify(chunk).replace('xxx', 'xyx')) : chunk
  })
  await joiner.start()
  await send()
  // The reasons are compared below, so the messages that are still queued on either side must be
  // dealt with first.
  const idle = () =>
    owner.mesh.diagnostics.summary().queues.outboxItems === 0 && joiner.mesh.diagnostics.pendingCount() === 0
  await group.until(
    'the rejection',
    () => repairState(joiner) === 'snapshot-rejected' && owner.pins.size === 0 && idle(),
  )
  assert.deepEqual(joiner.reasons(), ['rejected-sync-control:INVALID_SNAPSHOT'])
  // The owner notes the first refusal that it hears, and that of a later chunk may overtake the changed one's.
  assert.match(owner.reasons().join(), /^remote-rejected:INVALID_SNAPSHOT(_TRANSFER)?$/)
  assert.deepEqual(joiner.records(), [])
})

test('an import that can’t be finalized yet keeps its last chunk waiting', async (t) => {
  await using group = await MeshGroup.start(1, { live: false })
  const { joiner, send } = await joinAfter(group, 5)
  await joiner.start()
  const notYet = async (snapshotId: string) => ({ outcome: 'retryable', snapshotId, received: 0, total: 1 })
  const finalize = t.mock.method(joiner.bridge, 'finalizeSnapshotImport', notYet)
  await send()
  await group.passesUntil('the first try', () => repairState(joiner) === 'retryable')
  // The real method is back, and the test sends nothing more. The five records have to come from
  // another try at what has already arrived.
  finalize.mock.restore()
  await group.settle()
  assert.equal(joiner.records().length, 5)
})

test('devices that were a month apart go on without a repair when no history is gone', async (t) => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  // While its app doesn't answer, one side keeps the other marked and takes no edits of it.
  const probe = t.mock.method(b.bridge, 'operations', () => Promise.reject(new Error('The app is busy')))
  await group.refresh(31 * DAY_MS)
  await group.passesUntil(
    'one mark',
    () =>
      a.mesh.diagnostics.status().repairRequired === 0 && b.mesh.diagnostics.status().repairRequired === 1,
  )
  a.write(1)
  refusedForAnHour(a, b)
  probe.mock.restore()
  const endedAt = group.connect.now()
  await group.settle()
  assert.deepEqual([b.records().length, a.mesh.repairs.all(), b.mesh.repairs.all()], [1, [], []])
  // Six refusals put the next try off for much longer than five minutes. The edit can only be this
  // early if the delay ends when the app of `b` answers again.
  assert(group.connect.now() - endedAt < 5 * 60_000)
})

test('edits that were refused until a repair arrive once it is done', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  await driftApart(group, [a])
  b.write(1)
  await group.passesUntil('the offer', () => repairState(b) === 'reset-required')
  await group.refresh(31_000)
  refusedForAnHour(b, a)
  await b.mesh.repairRequests.confirmRepair(a.id, CONFIRMED)
  // Four on each side: three that `a` wrote alone, which reach `b` by snapshot, and the one of
  // `b`, which goes to `a` as an edit although its next try had been put off.
  await group.until('the edit', () => a.records().length === 4 && b.records().length === 4)
})

test('a repair is offered once, and begins only with a confirmation and a Recovery point', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  await driftApart(group, [a])
  await group.passesUntil('the offer', () => repairState(b) === 'reset-required')
  // Counted from after the first offer, so zero below means that five more rounds brought no
  // second one.
  let offers = 0
  b.mesh.on('repair-required', () => offers++)
  for (let pass = 0; pass < 5; pass++) await group.refresh(31_000)
  assert.deepEqual([a.pins.size, offers, a.mesh.diagnostics.status().state], [1, 0, 'repair required'])

  for (const confirmation of [
    { confirmed: true },
    { confirmed: true, evidenceId: '' },
    { evidenceId: 'point' },
  ]) {
    await assert.rejects(
      b.mesh.repairRequests.confirmRepair(a.id, confirmation),
      /requires explicit confirmation/,
    )
  }
  const { manifest } = b.mesh.repairs.all()[0]!
  // The manifest is the very one that was offered, so nothing but the absent confirmation can be
  // the reason for the refusal.
  const unasked = a.seal('sync-control', {
    syncProtocol: 4,
    dataGeneration: 1,
    kind: 'snapshot-manifest',
    mode: 'merge',
    manifest,
  })
  assert.equal((await b.mesh.inbound.receiveEnvelope(unasked))?.outcome, 'rejected')
  assert.deepEqual(b.records(), [])

  await b.mesh.repairRequests.confirmRepair(a.id, CONFIRMED)
  // The first call has moved the row on from 'reset-required', so there is no offer left to
  // confirm.
  await assert.rejects(b.mesh.repairRequests.confirmRepair(a.id, CONFIRMED), /offer is unavailable/)
  await group.settle()
  assert.deepEqual([b.records().length, a.pins.size], [3, 0])
})

test('two devices repair each other at once', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  await driftApart(group, [a, b])
  await group.passesUntil(
    'both offers',
    () => repairState(a) === 'reset-required' && repairState(b) === 'reset-required',
  )
  await Promise.all([
    a.mesh.repairRequests.confirmRepair(b.id, CONFIRMED),
    b.mesh.repairRequests.confirmRepair(a.id, CONFIRMED),
  ])
  await group.settle()
  assert.deepEqual([a.records().length, a.pins.size, b.pins.size], [6, 0, 0])
})

test('an approval is stored once, moves only forward, and ends with the removal of its device', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  const request = {
    requestId: 'join',
    peerId: b.id,
    payload: { initialState: await a.mesh.initialState.prepareInitialState() },
  }
  const { id } = a.mesh.transfers.prepareApproval(request)
  for (const state of ['connect-approved', 'membership-queued', 'shape-queued'] as const)
    a.mesh.transfers.advance(id, state)
  // The same request again finds its stored job, as far as it has come. Under the same
  // `requestId`, another payload is refused rather than put in its place.
  assert.equal(a.mesh.transfers.prepareApproval(request).state, 'shape-queued')
  assert.throws(
    () => a.mesh.transfers.prepareApproval({ ...request, payload: {} }),
    /conflicts with its durable job/,
  )
  assert.throws(() => a.mesh.transfers.advance(id, 'abandoned'), /Invalid approvalTransfer transition/)
  await group.refresh()
  assert.equal(a.mesh.diagnostics.status().state, 'adding a device')
  await group.remove(b)
  // Preparing the initial state pinned a snapshot that was never sent. The pin has to go with the
  // removal, as no transfer will end it.
  await group.passesUntil('the end', () => a.pins.size === 0 && group.inStep)
})

test('a member’s snapshot comes in only with a confirmation, and can’t use up the places of a frontier', async () => {
  await using group = await MeshGroup.start(3)
  const [a, hostile, c] = group.abc
  c.write(1)
  await group.settle()
  hostile.write(1, { forged: true })
  const { manifest } = await hostile.mesh.initialState.prepareInitialState()
  const snapshot = await hostile.bridge.snapshot()
  await hostile.stop()
  await hostile.start({ live: false })
  const joiner = await group.join()
  await joiner.start()

  // With 250 invented origins the manifest is beyond the 192 unknown ones that a repair may leave,
  // and a frontier that took them would have hardly any of its 256 places left.
  const origins = Array.from({ length: 250 }, (_, index) => [index.toString(16).padStart(64, '0'), 1])
  const crowded = { ...manifest, frontier: { ...manifest.frontier, ...Object.fromEntries(origins) } }
  const originDeviceId = hostile.id
  const head = { syncProtocol: 4, dataGeneration: 1 }
  // Three ways to bring in a snapshot that nobody asked for: as first data in chunks, whole within
  // a message of edits, and as an offer of repair.
  const messages = [
    hostile.seal('sync-control', { ...head, kind: 'snapshot-manifest', mode: 'initial', manifest }),
    hostile.seal('operations', { ...head, operations: [], snapshot, frontier: {} }),
    hostile.seal('sync-control', {
      ...{ ...head, kind: 'reset-required', requestId: 'r', originDeviceId, retainedFloor: 99 },
      manifest: crowded,
    }),
  ]
  for (const message of messages) {
    for (const { mesh } of [c, joiner]) {
      // A refusal may be returned or thrown. Both end up in `answer`, so that the code can be
      // compared either way.
      const answer = await mesh.inbound.receiveEnvelope(message).catch((error) => error)
      assert.equal(answer?.code, 'INVALID_SNAPSHOT')
    }
  }
  const offered = c.mesh.repairs.all().some(({ peerId }) => peerId === hostile.id)
  assert.deepEqual([joiner.joining, offered], [true, false])
  await a.mesh.initialState.sendInitialState(joiner.id)
  group.endApproval(joiner)
  await group.passesUntil('the owner’s data', () => !joiner.joining)
})

test('a confirmation is for one snapshot, and not for another that its sender puts under the same id', async () => {
  await using group = await MeshGroup.start(2)
  const [hostile, victim] = group.abc
  // The network carries nothing for this device from here on, so the victim gets just what the
  // test hands to it.
  group.network.isolated.add(hostile.id)
  hostile.write(1)
  const { manifest } = await hostile.mesh.initialState.prepareInitialState()
  const chunk = await hostile.bridge.snapshotChunk(manifest.id, 0)
  const head = { syncProtocol: 4, dataGeneration: 1, snapshotId: manifest.id }
  const answerTo = async (control: object) =>
    (await victim.mesh.inbound.receiveEnvelope(hostile.seal('sync-control', { ...head, ...control })))
      ?.outcome
  const offer = { kind: 'reset-required', requestId: 'r', originDeviceId: hostile.id, retainedFloor: 1 }
  await answerTo({ ...offer, manifest })
  await victim.mesh.repairRequests.confirmRepair(hostile.id, CONFIRMED)

  // The app drops the import of a snapshot that is rejected, and with it what it knew of the id.
  assert.equal(await answerTo({ kind: 'snapshot-chunk', chunk: { ...chunk, records: [] } }), 'rejected')
  const another = { ...manifest, frontier: { ...manifest.frontier, ['f'.repeat(64)]: 1 } }
  const merge = { kind: 'snapshot-manifest', mode: 'merge' }
  assert.equal(await answerTo({ ...merge, manifest: another }), 'rejected')
  // The confirmed manifest is still taken, so neither the bad chunk nor the exchanged manifest has
  // used up the confirmation.
  assert.equal(await answerTo({ ...merge, manifest }), 'committed')
})

test('a member that claims later edits of a device costs the others one repair, however often it does so', async () => {
  await using group = await MeshGroup.start(3)
  const [a, hostile, c] = group.abc
  a.write(3)
  await group.settle()
  await a.mesh.frontiers.compactOutbound()
  group.network.isolated.add(hostile.id)
  let offers = 0
  c.mesh.on('repair-required', () => offers++)
  // Far beyond the few edits that `a` has made, and higher each time, so that no claim is covered
  // by the one before.
  for (const seq of [1e6, 2e6, 3e6]) {
    const presence = { syncProtocol: 4, online: true, dataGeneration: 1, frontier: { [a.id]: seq } }
    await a.mesh.inbound.receiveEnvelope(hostile.seal('presence', presence))
    await a.mesh.catchUp.catchUpPeer(hostile.id)
    a.write(1)
    // Agrees to whatever offer stands, so a second one wouldn't hold up the test, but would show
    // in `offers`.
    const settled = async () => {
      if (repairState(c) === 'reset-required') await c.mesh.repairRequests.confirmRepair(a.id, CONFIRMED)
      return c.records().length === a.records().length
    }
    await group.passesUntil('the edit', settled)
  }
  assert.equal(offers, 1)
})

test('removing a member also ends what its snapshots claimed of another device’s edits', async () => {
  await using group = await MeshGroup.start(4)
  const [writer, hostile, victim] = group.abc
  writer.write(1)
  await group.settle()
  group.network.isolated.add(hostile.id)
  hostile.write(1)
  for (const seq of [1e6, 2e6]) {
    // Once a frontier names 1,000,000 for the writer, its second edit looks like one that the
    // victim has long had.
    await forceSnapshot(hostile, victim, { [writer.id]: seq })
    writer.write(1)
    for (let pass = 0; pass < 4; pass++) {
      await group.refresh(31_000)
      await group.confirmRepairs()
    }
  }
  await group.remove(hostile)
  writer.write(1)
  await group.refresh()
  await group.settleWithRepairs()
  // One record of the writer at the start, one of the hostile member, two from the rounds above,
  // and one after the removal.
  assert.equal(victim.records().length, 5)
})

test('what a removed member has invented keeps no device from a later repair', async () => {
  await using group = await MeshGroup.start(4)
  const [a, hostile, c] = group.abc
  const late = group.devices[3]!
  hostile.write(1)
  await group.settle()
  group.network.isolated.add(hostile.id)
  for (const victim of [a, c, late]) {
    // Two digits, from 10 to 73, take the place of the first two characters. The ids keep their
    // length, and each victim gets a set of its own.
    const invented = Array.from({ length: 64 }, (_, index) => victim.id.slice(2) + (10 + index))
    // As many as the victim takes.
    for (const count of [64, 32, 16, 8]) {
      const claimed = Object.fromEntries(invented.slice(0, count).map((origin) => [origin, 1]))
      await forceSnapshot(hostile, victim, claimed).catch(() => {})
    }
    const frontier = await victim.bridge.frontier()
    // At least one must have got in, or the rest of the test would show nothing.
    assert(invented.some((origin) => Object.hasOwn(frontier, origin)))
  }
  await group.remove(hostile)
  await late.stop()
  for (const device of [a, c]) device.write(1)
  const isMerged = (device: MeshDevice, from: MeshDevice) =>
    device.mesh.repairs.get(from.id)?.state === 'snapshot-applied'
  await group.passesUntil('the same on two devices', async () => {
    await group.confirmRepairs()
    return isMerged(a, c) && isMerged(c, a)
  })
  await late.start()
  late.write(1)
  await group.settleWithRepairs()
  await driftApart(group, [a, c])
  await group.settleWithRepairs()
  // One record each of the hostile member, `a`, `c` and `late`, then three each of `a` and `c`
  // while they were apart: 4 + 6 = 10.
  assert.equal(c.records().length, 10)
})

test('a device that has edits of very many others is sent those that it lacks', async () => {
  await using group = await MeshGroup.start(2, { live: false })
  const [a, b] = group.abc
  const others = Array.from({ length: 250 }, (_, index) => [`${index}`.padStart(64, 'a'), 1])
  const { createdAt } = b.seal('presence', {}).envelope
  // Changes only what `a` has noted of `b`, which holds none of these edits itself. They fill 250
  // of the 256 places of a frontier, and `a` must still find out that its own edit is lacking
  // there.
  a.mesh.frontiers.saveFrontier(b.id, Object.fromEntries(others), createdAt)
  a.write(1)
  await group.settle()
  assert.equal(b.records().length, 1)
})

test('a device that joins while a member edits gets those edits without a repair', async () => {
  const minute = 60_000
  await using group = await MeshGroup.start(2, {
    options: () => ({ settings: { keepHistoryMs: 10 * minute } }),
  })
  const [owner, member] = group.abc
  // Prepared before the member writes, so the edit isn't in it and has to reach the joiner as an
  // edit. That works only while the member keeps it, for ten minutes, even though it is told to
  // compact.
  const first = await owner.mesh.initialState.prepareInitialState()
  member.write(1)
  await group.settle()
  await member.mesh.frontiers.compactOutbound()
  const joiner = await group.join()
  await joiner.start()
  await owner.mesh.initialState.sendPreparedInitialState(joiner.id, first)
  group.endApproval(joiner)
  await group.settle()
  assert.deepEqual([joiner.records().length, repairState(joiner)], [1, 'snapshot-applied'])

  // The floor is the last edit that has been dropped: 0 while the member's only edit is kept, and
  // 1 once eleven minutes have passed.
  const dropped = async () => (await member.bridge.syncStatus()).retainedFloor[member.id]
  assert.equal(await dropped(), 0)
  await group.refresh(11 * minute)
  assert.equal(await dropped(), 1)
})

test('a device that joins is asked for no repair while its first data is on its way', async () => {
  await using group = await MeshGroup.start(2)
  const [owner, member] = group.abc
  member.write(3)
  await group.settle()
  await member.mesh.frontiers.compactOutbound()
  const joiner = await group.join()
  await joiner.start()
  await group.refresh()
  await group.refresh(31_000)
  // The member's history is gone, so it could help the joiner only with a snapshot. No row here
  // and no pin there show that it has prepared none so far.
  assert.deepEqual([joiner.mesh.repairs.all(), member.pins.size], [[], 0])
  await owner.mesh.initialState.sendInitialState(joiner.id)
  group.endApproval(joiner)
  await group.settle()
  assert.equal(joiner.records().length, 3)
})
