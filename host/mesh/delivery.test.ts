/*
 * Runs groups of two or three test devices over a simulated network and a stand-alone Connect, and
 * checks that an edit written to one store turns up in the others, be it directly, through the
 * mailbox or by catch-up. A test starts a `MeshGroup`, disturbs it through `group.network` or
 * `group.connect`, and waits with `until`, `settle` or `passesUntil` before it asserts. A `fate`
 * function sees the messages on the network: an empty list loses one, `[0]` lets it through. Other
 * tests hand sealed messages straight to `inbound.receiveEnvelope` or write rows into the stored
 * queues, and read the result from queue counts, quarantine reasons and records. `await using`
 * disposes of the group even when an assertion fails.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { createWorkspaceKeyEpoch } from '../../runtime/app-sync/protocol/membership.mts'
import { signRecord } from '../../runtime/app-sync/protocol/signed-record.mts'
import { fields } from '../../runtime/app-sync/protocol/values.mts'
import type { SyncOperation } from '../../runtime/app-sync/protocol.mts'
import { stableStringify } from '../core/canonical-json.ts'
import { encryptAesGcm } from '../membership/aes-gcm.ts'
import { MeshCrypto } from '../membership/envelopes/mesh-crypto.ts'
import { envelopeHeader } from '../membership/envelopes/mesh-envelope.ts'
import { openMeshDatabase } from './database/mesh-store.ts'
import { OUTBOX_MAX_ROWS } from './outbox/outbox-rows.ts'
import { meshMessage } from './peers/peer-link.ts'
import type { MeshDevice } from './testing/mesh-device.ts'
import { DAY_MS, MeshGroup } from './testing/mesh-group.ts'

/**
 * One string serves both `misbehave` and `count`, so the request that a test refuses is the same
 * as the one it counts.
 */
const UPLOAD = 'POST /v1/mailbox'

/**
 * The empty frontier claims to hold nothing, so the answer begins with the device's first
 * operation. Callers pick operations by position, which works only because of that.
 */
const ownOperations = async (device: MeshDevice) =>
  (await device.bridge.operations({}, { cursor: null })).operations
/**
 * The defaults are what a fresh group accepts. `more` is spread last and so can override them: `{
 * dataGeneration: 2 }` turns a good batch into one that is refused as stale.
 */
const batch = (operations: unknown[], more = {}) => ({
  syncProtocol: 4,
  dataGeneration: 1,
  operations,
  frontier: {},
  ...more,
})
const queues = (device: MeshDevice) => device.mesh.diagnostics.summary().queues

// No pass is asked for and the clock stands, so what the write itself sets off has to carry the
// edit.
test('an edit reaches every device without a refresh pass, and then nothing is left to do', async () => {
  await using group = await MeshGroup.start(3, { clockStands: true })
  const [a, b, c] = group.abc
  const note = a.store.create('notes', { text: 'Water the plants' })
  await group.until('the note everywhere', () => c.store.get('notes', note.id) && group.inStep)
  b.store.patch('notes', note.id, { done: true })
  await group.until('the change everywhere', () => a.store.get('notes', note.id)?.done && group.inStep)
  // Compares the whole list, so a second copy of the note would fail here as well as a lost
  // change.
  assert.deepEqual(c.records(), [{ ...note, done: true }])
  assert.equal(group.connect.count(UPLOAD), 0)
  // Device `a` made one operation, the `create`. A retained floor of 1 therefore means that this
  // operation is no longer kept as history; while it is still held for somebody, the floor stays
  // 0.
  await group.until(
    'the history compacted',
    async () => (await a.bridge.syncStatus()).retainedFloor[a.id] === 1,
  )
})

test('a device that quits counts as away at once, and as there again when it is back', async () => {
  await using group = await MeshGroup.start(2, { clockStands: true })
  const [a, b] = group.abc
  const link = () => a.mesh.peers.get(b.id)?.link
  // Both flags are compared together. Waiting for `online` to become false would also accept a
  // link that merely failed, without the goodbye.
  const seen = () => [link()?.hasJustLeft, link()?.online]
  assert.deepEqual(seen(), [false, true])
  await b.stop()
  await group.until('the goodbye', () => isDeepStrictEqual(seen(), [true, false]))
  await b.start()
  await group.until('the greeting', () => isDeepStrictEqual(seen(), [false, true]))
})

for (const operation of [UPLOAD, 'GET /v1/mailbox']) {
  test(`devices that are online get every edit while the mailbox refuses "${operation}"`, async () => {
    await using group = await MeshGroup.start(3, { live: false, clockStands: true })
    const [a, b, c] = group.abc
    // With `c` off there is a device that needs the mailbox, so the refusals have something to
    // hold up.
    await c.stop()
    // The service asks for a minute's pause, and passes are 31 seconds apart. So the pass after a
    // refusal falls inside that minute and the one after it, at 62 seconds, outside: both cases
    // are met in three edits.
    using _busy = group.connect.misbehave(operation, { status: 429, headers: { 'retry-after': '60' } })
    for (let edits = 1; edits <= 3; edits++) {
      a.write(1)
      await group.refresh(31_000)
      await group.until('the edit', () => b.records().length === edits)
    }
  })
}

test('a device that comes back is sent what waits for it without a refresh pass of the sender', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  // Refusing uploads leaves the direct route as the only one by which the edit can arrive.
  using _noMailbox = group.connect.misbehave(UPLOAD, { status: 400 })
  await b.stop()
  a.write(1)
  // `b` must not start before `a` has given it up. Otherwise the first attempt could still
  // succeed, and nothing would show that the return of `b` sets off a new one.
  await group.until('the failed attempt', () => a.mesh.peers.get(b.id)?.link.online === false)
  await b.start()
  await group.until('the edit', () => b.records().length === 1)
})

test('a device that started without a network greets its peer with the first edit that gets through', async () => {
  await using group = await MeshGroup.start(2, { clockStands: true })
  const [a, b] = group.abc
  await b.stop()
  // Cut off before it starts, so that the greeting sent at the start can't get through.
  group.network.isolated.add(b.id)
  await b.start()
  const greetings: unknown[] = []
  a.mesh.on('presence', (presence) => greetings.push(presence))
  // The listener on `a` is registered before the link is restored. In the other order a greeting
  // could pass unseen and the wait below would never end well.
  group.network.isolated.delete(b.id)
  group.connect.advance(60_000)
  b.write(1)
  await group.until('the greeting', () => greetings.length > 0)
})

test('an edit that the Mesh didn’t hear of goes out with its timer', async () => {
  await using group = await MeshGroup.start(2, {
    live: false,
    // `live: false` keeps the Mesh from hearing of the write, so this short interval is what has
    // to find it.
    options: () => ({ settings: { maintenanceIntervalMs: 200 } }),
  })
  const [a, b] = group.abc
  a.write(1)
  await group.until('the edit', () => b.records().length === 1)
})

test('a burst of many batches drains without a refresh pass', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  // 1,600 texts of 2,500 characters are 4,000,000 characters. As a single operation of 1 MiB
  // already fits no batch, this takes at least four, and each has to bring on the next by itself.
  a.write(1_600, { text: 'x'.repeat(2_500) })
  await group.until('all of it', () => b.records().length === 1_600 && group.inStep)
})

test('a slow line carries each edit once', async () => {
  await using group = await MeshGroup.start(2, { clockStands: true })
  const [a, b] = group.abc
  using _noMailbox = group.connect.misbehave(UPLOAD, { status: 400 })
  // The line is a first-in, first-out queue. `left` is what remains to be carried of a message,
  // which is delivered only once that reaches 0.
  const line: { message: unknown; from: string; to: string; left: number }[] = []
  let sent = 0
  // The empty list keeps the network from delivering anything by itself; the loop below does so at
  // the speed of the line. `sent` grows as a message joins the line, so needless repeats count
  // even while they wait.
  group.network.fate = ({ from, to, ...message }) => {
    const bytes = JSON.stringify(message).length
    sent += bytes
    line.push({ message, from, to, left: bytes })
    return []
  }
  a.write(3_000, { text: 'x'.repeat(2_000) })
  // With what stands around each text.
  const dataBytes = 3_000 * 2_400 * (4 / 3)
  // The limit of 300 turns ends a stalled transfer, so that the assertions below fail instead of
  // the test hanging.
  let seconds = 0
  for (; b.records().length < 3_000 && seconds < 300; seconds++) {
    // The devices work in real time, for which the line's clock stands still.
    for (let idle = 0; !line[0] && idle < 50; idle++) await setTimeout(20)
    // 1 Mbit/s.
    for (let room = 125_000; room > 0 && line[0]; ) {
      // `room` is what is left of this second. A message of 200,000 bytes takes all 125,000 of the
      // first second and 75,000 of the next, which leaves 50,000 for those behind it. If the head
      // isn't finished, the room is used up and the loop ends.
      const carried = Math.min(room, line[0].left)
      room -= carried
      line[0].left -= carried
      if (line[0].left > 0) break
      const { message, from, to } = line.shift()!
      group.network.deliver(to, message, from)
      // Gives the receiver real time to react, so that its answer can join the line while the same
      // simulated second lasts.
      await setTimeout(20)
    }
    group.connect.advance(1_000)
    // Not awaited, because a pass may wait for messages that only later turns of this loop carry.
    if (seconds % 30 === 0) void group.refresh()
    await setTimeout(2)
  }
  assert.equal(b.records().length, 3_000)
  // `dataBytes` is 9,600,000, so up to 14,400,000 bytes may join the line. That leaves room for
  // acknowledgements and a few repeats, but not for sending the data twice.
  assert(sent < 1.5 * dataBytes, `${sent} bytes for ${dataBytes}`)
  // 14,400,000 bytes at 125,000 a second take 115.2 seconds. This also catches a sender that
  // repeats nothing but leaves the line idle.
  assert(seconds < (1.5 * dataBytes) / 125_000, `${seconds} seconds`)
})

test('two devices that are never on together exchange an edit through the mailbox', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  await b.stop()
  a.write(1)
  // Both conditions matter before `a` stops: without the upload `b` would find nothing, and the
  // status shows that `a` knows it is waiting for a device rather than failing.
  await group.until(
    'waiting',
    () =>
      group.connect.count(UPLOAD) &&
      a.mesh.diagnostics.status().state === 'waiting for another device to come online',
  )
  await a.stop()
  await b.start()
  // Asserted without a wait: by the time `start` returns, the mailbox has been read and its edit
  // applied.
  assert.equal(b.records().length, 1)
  await b.stop()
  await a.start()
  // `b` is off again, so the acknowledgement that empties this outbox can only have come through
  // the mailbox as well.
  assert.equal(queues(a).outboxItems, 0)
})

test('history is kept for a device that is heard of only through the mailbox', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  for (const device of [a, b]) await device.stop()
  // Eight rounds of five days. The clock moves 2.5 days before each start, and each device is
  // stopped before the other starts, so they never meet directly in these 40 days.
  for (let day = 0; day < 40; day += 5) {
    for (const device of [b, a]) {
      group.connect.advance(2.5 * DAY_MS)
      await device.start()
      await device.stop()
    }
  }
  await a.start()
  a.write(1)
  await a.mesh.frontiers.compactOutbound()
  // A floor of 0 says that the one operation of `a` is still kept, although compaction was asked
  // for explicitly.
  assert.deepEqual((await a.bridge.syncStatus()).retainedFloor, { [a.id]: 0 })
  // `b` was last on 2.5 days before. Had only direct contact counted, it would have been away for
  // the whole 40 days.
  assert(a.mesh.peers.awayMs(b.id) < 3 * DAY_MS)
})

test('the last edits before quitting reach a device that had just gone to sleep, while the writer is off', async () => {
  await using group = await MeshGroup.start(2, { clockStands: true })
  const [a, b] = group.abc
  let sent = 0
  // Loses whatever is sent directly, but counts the batches, so the test knows when the first is
  // under way and unanswered.
  group.network.fate = ({ envelope }) => {
    if (envelope.type === 'operations') sent++
    return []
  }
  a.write(1)
  await group.until('the first edit on its way', () => sent === 1)
  a.write(1)
  // Two pending operations mean that the Mesh knows of the second edit while the first still lacks
  // its answer. Stopping earlier could test an edit that the Mesh hadn't noticed.
  await group.until('the second heard of', () => a.mesh.diagnostics.pendingCount() === 2)
  await a.stop()
  // `a` is off and its direct messages were lost, so this one pass has to find both edits in the
  // mailbox.
  await b.mesh.refresh()
  assert.equal(b.records().length, 2)
})

test('one pass brings a device that is back the edits that were queued for it and those that were not', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  group.network.isolated.add(b.id)
  a.write(1)
  await group.until('a queued batch', () => queues(a).operationBatches === 1)
  await a.stop()
  // Restarted without live updates, so the next write stays unqueued while the batch from before
  // is still stored. The single pass below has to handle both kinds.
  await a.start({ live: false })
  a.write(1)
  group.network.isolated.delete(b.id)
  await a.mesh.refresh()
  await group.until('both edits', () => b.records().length === 2)
  await group.settle()
})

test('the last edits of a device that is off are there before anybody has noticed that it is off', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  await b.stop()
  for (let count = 0; count < 3; count++) {
    a.write(1)
    // Each round waits for an upload of its own: more than 0, then more than 1, then more than 2.
    // Without this the three edits could share a copy, and reading several wouldn't be tested.
    await group.until(
      'the copy',
      () => group.connect.count(UPLOAD) > count && queues(a).pendingOperations === 0,
    )
  }
  await a.stop()
  // A silent device gives no answer at all, unlike one that refuses. The dial therefore lasts
  // until its timeout, set to eight seconds below, which leaves time to see the edits arrive
  // first.
  group.network.silent.add(a.id)
  b.options = { settings: { transportTimeoutMs: 8_000 } }
  let dialled = false
  // Kept as a promise, because awaiting it would hide the order of events. `dialled` is still
  // false when the records are there, which proves that reading the mailbox doesn't wait for the
  // dial.
  const starting = b.start().then(() => {
    dialled = true
  })
  await group.until('the edits', () => b.running && b.records().length === 3)
  assert.equal(dialled, false)
  await starting
})

test('a device that is back while another still dials in vain gets its edits without a further pass', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  await a.stop()
  a.options = { settings: { transportTimeoutMs: 3_000 } }
  group.network.silent.add(b.id)
  await b.kill()
  // Not awaited: the dial to the silent `b` has to be still running when `b` starts and becomes
  // reachable again.
  const starting = a.start()
  await b.start()
  group.network.silent.delete(b.id)
  await starting
  a.write(1)
  await group.until('the edit', () => b.records().length === 1)
})

test('with the owner’s switch off nothing is uploaded, and a message outlives its envelope', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  // Set before `a` stops, and followed by a pass, so that the switch is in effect when `b` later
  // has an edit for a device that is off.
  await a.membership.connect.setMailboxDelivery(a.membership.workspace, false)
  await group.refresh()
  await a.stop()
  b.write(1)
  await group.until('a queued batch', () => queues(b).operationBatches === 1)
  // Eight days pass with the batch undelivered. Its first envelope is out of date by then, but the
  // operation behind it has to reach `a` all the same.
  await group.refresh(8 * DAY_MS)
  await a.start()
  await group.settle()
  assert.equal(a.records().length, 1)
  assert.equal(group.connect.count(UPLOAD), 0)
})

test('after the clock is set back, nothing waits for the old time to come again', async () => {
  await using group = await MeshGroup.start(2, { live: false })
  const [a, b] = group.abc
  // Moves a day ahead first, so that setting the clock back later returns to about where the group
  // began and not to a time before it.
  await group.refresh(DAY_MS)
  group.network.fate = () => []
  b.write(1)
  await b.mesh.refresh()
  assert.equal(queues(b).operationBatches, 1, 'a lost batch')
  group.network.fate = () => [0]
  // While `b` is quiesced it stores the batch from `a` but can't apply it. Together with the lost
  // batch of its own, there is now a waiting entry in each direction, both with times from the
  // later day.
  b.mesh.quiesceForGeneration()
  a.write(1)
  await a.mesh.refresh()
  await group.until('a batch that waits', () => b.mesh.diagnostics.inboundQueue()[0]?.lastError)
  group.connect.advance(-DAY_MS)
  b.mesh.resumeAfterGeneration()
  // Three passes cover 93 seconds. An entry that still kept to the old time would need a whole
  // day, so the wait below would fail.
  for (let pass = 0; pass < 3; pass++) await group.refresh(31_000)
  await group.until('both edits', () => group.inStep && a.records().length === 2)
  assert.deepEqual([a.reasons(), b.reasons()], [[], []])
})

test('a device that is far behind gets one page after the other', async () => {
  await using group = await MeshGroup.start(2, { live: false, clockStands: true })
  const [a, b] = group.abc
  const seen: unknown[] = []
  // Both directions pass through here, and `a` can open its own batches as well as the answers of
  // `b`. So one list shows how they alternate.
  group.network.fate = ({ envelope }) => {
    const payload = fields(a.mesh.crypto.open(envelope).payload)
    if (envelope.type === 'operations') seen.push((payload.operations as unknown[]).length)
    if (envelope.type === 'ack') seen.push('ack')
    return [0]
  }
  a.write(1_200)
  await a.mesh.refresh()
  await group.until('all pages', () => b.records().length === 1_200 && group.inStep)
  // 1,200 edits make pages of 500, 500 and 200. The order shows that a page leaves only after the
  // one before it was answered, which keeps a slow receiver from being flooded.
  assert.deepEqual(seen, [500, 'ack', 500, 'ack', 200, 'ack'])
})

test('a device that is more than 100,000 edits behind catches up, though the latest waits for it', async (t) => {
  await using group = await MeshGroup.start(2, { live: false })
  const [a, b] = group.abc
  // Bound before the mock replaces it, so that the replacement can call the real method without
  // calling itself.
  const apply = b.bridge.apply.bind(b.bridge)
  t.mock.method(b.bridge, 'apply', async (...batch: Parameters<typeof apply>) => {
    const answer = await apply(...batch)
    // The host of an earlier version doesn't look for the reason.
    return answer.outcome === 'retryable' ? { ...answer, code: undefined } : answer
  })
  a.write(100_200)
  await a.mesh.frontiers.recordLocalFrontier()
  const latest = await a.bridge.range(a.id, 100_200, 100_200)
  // Fails early if the range is no longer there, and narrows the type so that `operations` can be
  // read.
  assert(latest.outcome === 'committed')
  const { operations } = latest
  // Without named recipients nothing is queued, as `b` lacks the 100,199 operations before this
  // one. Naming `b` below forces the gap that the test is about.
  assert.deepEqual(await a.mesh.broadcast.broadcastOperations({ operations }), { queuedOperations: 0 })
  // As when it was queued before a backup took earlier ones from the device.
  await a.mesh.broadcast.broadcastOperations({ operations, recipients: [b.id] })
  await group.passesUntil('the latest edit', () => b.store.get('notes', operations[0]!.recordId))
})

test('a hole is asked for, and a batch that is formed again is still answered', async () => {
  await using group = await MeshGroup.start(2, { live: false })
  const [a, b] = group.abc
  a.write(3)
  const [first, , third] = await ownOperations(a)
  // Sends the third operation alone, so `b` has to notice that 1 and 2 are missing and ask for
  // them.
  await a.mesh.broadcast.broadcastOperations({ operations: [third] })
  await group.until('the hole filled', () => b.records().length === 3 && group.inStep)
  for (const seq of [4, 5]) {
    // The operation is one that `b` holds already, and the changed frontier, first 4 and then 5,
    // makes a different batch of it each time. If `b` ignored it as known, it would stay pending
    // on `a`.
    await a.mesh.broadcast.broadcastOperations({ operations: [first], frontier: { [a.id]: seq } })
    await group.until('the answer', () => a.mesh.diagnostics.pendingCount() === 0)
  }
  assert.deepEqual([a.reasons(), b.reasons()], [[], []])
})

test('copies of one message reach the app once, and its id can’t be used for another', async (t) => {
  await using group = await MeshGroup.start(2, { live: false })
  const [a, b] = group.abc
  a.write(2)
  const [first, second] = await ownOperations(a)
  const apply = t.mock.method(b.bridge, 'apply')
  const message = a.seal('operations', batch([first]))
  const outcomes = await Promise.all([
    b.mesh.inbound.receiveEnvelope(message),
    b.mesh.inbound.receiveEnvelope(message),
  ])
  // One call applies the message while the other finds it in progress and is told to try again.
  // Which is which isn't fixed, hence the sorting.
  assert.deepEqual(outcomes.map((answer) => answer?.outcome).sort(), ['committed', 'retryable'])
  assert.deepEqual(await b.mesh.inbound.receiveEnvelope(message), { outcome: 'idempotent' })
  // The same id with the second operation inside. Taking it for a repeat would acknowledge an
  // operation that was never applied, so it has to be refused as a conflict.
  await assert.rejects(
    b.mesh.inbound.receiveEnvelope(a.seal('operations', batch([second]), message.envelope.id)),
    {
      code: 'MESH_DELIVERY_CONFLICT',
    },
  )
  assert.equal(apply.mock.callCount(), 1)
})

test('a message that was being applied when the disk became full is settled once there is room again', async () => {
  await using group = await MeshGroup.start(2, { live: false })
  const [a, b] = group.abc
  a.write(1)
  // The last one is refused on purpose: `toString` is no kind of control message, though a plain
  // object would yield something under that name through its prototype.
  const messages = [
    a.seal('operations', batch(await ownOperations(a))),
    a.seal('shape', {}),
    a.seal('sync-control', { syncProtocol: 4, dataGeneration: 1, kind: 'toString' }),
  ]
  // Rows can still be inserted and marked as `applying`, but not leave that state. This stops each
  // message exactly between the work and the record of its result.
  b.mesh.db.connection.exec(`CREATE TEMP TRIGGER full_disk BEFORE UPDATE ON mesh_inbound
    WHEN OLD.state = 'applying' BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`)
  for (const message of messages)
    await assert.rejects(b.mesh.inbound.receiveEnvelope(message), /disk is full/)
  b.mesh.db.connection.exec('DROP TRIGGER full_disk')
  // The messages aren't delivered again. Their stored rows alone must suffice to finish them, the
  // refused one included.
  await b.mesh.inbound.replayInbound()
  const states = messages.map(({ envelope }) => b.mesh.inboundRows.get(envelope)?.state)
  assert.deepEqual(states, ['acked', 'acked', 'rejected'])
})

test('bad messages reach no app and hold up nobody', async (t) => {
  await using group = await MeshGroup.start(3, { live: false })
  const [a, b, c] = group.abc
  a.write(1)
  const operations = await ownOperations(a)
  const apply = t.mock.method(b.bridge, 'apply')
  const { envelope } = a.seal('operations', batch(operations))
  // Seals with the real identity of `a` but under a changed workspace. The certificate is fetched
  // beforehand, so that sealing doesn't check membership against the changed values.
  const sealedWith = (changes: object) => {
    const { authority } = a.mesh
    const workspace = createWorkspaceKeyEpoch({ ...authority.workspace, ...changes })
    const certificate = authority.assertMemberActive(a.id)
    return new MeshCrypto({ ...authority, workspace, assertMemberActive: () => certificate }).seal({
      type: 'operations',
      payload: batch(operations),
      senderIdentity: a.membership.identity,
    })
  }
  // In order: content changed after signing, a foreign workspace, another key epoch, and a message
  // from `c` that names `a` as its sender.
  const unopenable = [
    { ...envelope, id: 'altered' },
    sealedWith({ workspaceId: crypto.randomUUID() }),
    sealedWith({ epoch: 2 }),
    { ...c.seal('operations', batch(operations)).envelope, senderDeviceId: a.id },
  ]
  let answers = 0
  // `++answers` is at least 1 and so truthy: an acknowledgement is counted and then lost, while
  // other messages pass.
  group.network.fate = ({ envelope }) => (envelope.type === 'ack' && ++answers ? [] : [0])
  const handedBack = b.seal('operations', batch([])).envelope
  for (const envelope of unopenable) group.network.deliver(b.id, meshMessage(envelope))
  for (const envelope of [...unopenable, handedBack])
    await assert.rejects(b.mesh.inbound.receiveEnvelope(meshMessage(envelope)), { code: 'INVALID_ENVELOPE' })
  // Sent directly, such messages leave no trace: no row, no quarantine entry and no answer. The
  // same ones are recorded when they come from the mailbox below.
  assert.deepEqual([b.mesh.diagnostics.inboundQueue(), b.reasons(), answers], [[], [], 0])
  assert.notEqual(b.mesh.diagnostics.status().state, 'error')

  // `a` uploads all six, so the genuine greeting from `c` arrives under the wrong sender and is
  // refused for that reason alone.
  for (const [index, envelope] of [...unopenable, 'junk', c.seal('presence', {}).envelope].entries()) {
    await a.mesh.connect?.uploadMailbox({ recipientDeviceId: b.id, envelope, idempotencyKey: `bad-${index}` })
  }
  await b.mesh.mailbox.pollMailbox()
  const signed = [
    c.seal('operations', batch(operations)),
    a.seal('operations', batch(operations, { dataGeneration: 2 })),
    a.seal('operations', batch(operations, { syncProtocol: 3 })),
    a.seal('sync-control', { syncProtocol: 4, dataGeneration: 1, kind: 'toString' }),
    c.seal('sync-control', {
      syncProtocol: 4,
      dataGeneration: 1,
      kind: 'replica-incarnation',
      deviceId: a.id,
    }),
  ]
  // One at a time, which keeps the reasons in a fixed order. `allSettled` is there because a
  // refusal may come as a rejected promise.
  for (const message of signed) await Promise.allSettled([b.mesh.inbound.receiveEnvelope(message)])
  assert.deepEqual(b.reasons(), [
    'mailbox-copy-rejected:INVALID_ENVELOPE',
    'mailbox-copy-rejected:MESH_SENDER_MISMATCH',
    ...Array(4).fill('rejected-before-admission:INVALID_ENVELOPE'),
    'invalid-inbound-operation:SPOOFED_OPERATION_ORIGIN',
    'stale-inbound-operation',
    'incompatible-sync-protocol',
    ...Array(2).fill('rejected-sync-control:INVALID_SYNC_CONTROL'),
  ])
  // Six copies from the mailbox and five signed messages make 11 entries. The five could be opened
  // and so are answered, and the app was called for none.
  assert.deepEqual(
    [b.mesh.diagnostics.status().quarantined, answers, apply.mock.callCount()],
    [11, signed.length, 0],
  )
  // Acknowledgements pass again, and the very operation that was misused above now arrives in a
  // proper batch. The refusals must not have marked it as done.
  group.network.fate = () => [0]
  await group.settle()
  assert.equal(b.records().length, 1)
})

test('a full inbound queue answers nothing, keeps room for control messages, and loses nothing', async () => {
  await using group = await MeshGroup.start(2, {
    live: false,
    options: () => ({ settings: { maxPendingInboundRows: 2 } }),
  })
  const [a, b] = group.abc
  a.write(2)
  const [first, second] = await ownOperations(a)
  b.mesh.quiesceForGeneration()
  const receive = (type: 'operations' | 'membership', payload: object) =>
    b.mesh.inbound.receiveEnvelope(a.seal(type, payload))
  const waiting = (code: string) => ({ outcome: 'retryable', code })
  assert.deepEqual(await receive('operations', batch([first])), waiting('GENERATION_TRANSITION_ACTIVE'))
  // With a limit of 2 and one row waiting, an ordinary batch is refused already, whereas the
  // membership message after it still finds room. Were the limit shared evenly, waiting edits
  // could shut out a change of members.
  assert.deepEqual(await receive('operations', batch([second])), waiting('INBOUND_FULL'))
  assert.equal((await receive('membership', {}))?.outcome, 'committed')
  b.mesh.resumeAfterGeneration()
  // The refused batch was never stored on `b`, so `a` has to offer it again.
  await group.settle()
  assert.equal(b.records().length, 2)
})

/** Changes the Mesh's file while the device is off. */
async function withDatabase(device: MeshDevice, sql: string): Promise<void> {
  // The Mesh counts its queues in temporary tables, and their triggers fire only for its own
  // connection. Rows written from here while it runs would go uncounted. The caller has to start
  // the device again afterwards.
  await device.stop()
  using db = openMeshDatabase(device.dbPath)
  db.exec(sql)
}

/**
 * The start of a statement, to be followed by an `INSERT` that selects from `n`. With a count of
 * 300, `i` runs from 1 to 300 and can serve as a unique id.
 */
const manyRows = (count: number) =>
  `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${count})`

test('full queues refuse, and catch-up brings the edits later', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  // Fills both queues with rows for a peer that doesn't exist. The outbox rows fall due in five
  // minutes, so none is tried and removed during the test.
  await withDatabase(
    a,
    `${manyRows(OUTBOX_MAX_ROWS)} INSERT INTO mesh_outbox (id, peer_id, type, envelope_json, next_attempt_at) SELECT i, 'lost', 'shape', '{}', ${group.connect.now() + 300_000} FROM n;
    ${manyRows(100_000)} INSERT INTO mesh_pending_operations SELECT 'lost', i, '{}', '{}', 1, '', NULL, NULL, NULL FROM n`,
  )
  await a.start({ live: false })
  a.write(1)
  await assert.rejects(a.mesh.broadcast.broadcastOperations({ operations: await ownOperations(a) }), {
    code: 'SYNC_BACKPRESSURE',
  })
  const control = { type: 'membership', payload: {}, peerId: b.id } as const
  // Both messages are queued or neither. The membership message alone would be accepted, as shown
  // below, but the `shape` beside it is refused, and the unchanged row count proves that nothing
  // was left behind.
  assert.throws(() => a.mesh.outbox.queueDurableAll([control, { ...control, type: 'shape' }]), {
    code: 'SYNC_BACKPRESSURE',
  })
  assert.equal(queues(a).outboxItems, OUTBOX_MAX_ROWS)
  // The outbox is at its limit, yet a control message still goes in: what changes the membership
  // must not wait for room.
  a.mesh.outbox.queueDurableAll([control])
  await withDatabase(a, "DELETE FROM mesh_outbox WHERE peer_id = 'lost'; DELETE FROM mesh_pending_operations")
  await a.start()
  await group.settle()
  assert.equal(b.records().length, 1)
})

test('a lost device doesn’t fill the outbox, and one that can’t take operations blocks nobody', async () => {
  await using group = await MeshGroup.start(3)
  const [a, b, c] = group.abc
  await c.stop()
  // One row more than half of the limit, for a device that is off and whose stored protocol is too
  // old to take operations.
  await withDatabase(
    a,
    `${manyRows(OUTBOX_MAX_ROWS / 2 + 1)} INSERT INTO mesh_outbox (id, peer_id, type, envelope_json) SELECT i, '${c.id}', 'operations', '{}' FROM n;
    UPDATE mesh_peer_state SET sync_protocol = 3 WHERE device_id = '${c.id}'`,
  )
  // Connect has forgotten by now that the lost device spoke the present protocol.
  group.connect.advance(DAY_MS)
  await group.refresh()
  await a.start()
  a.write(1)
  // The count is back at its starting value, so the new edit was sent to `b` and added no row for
  // `c`.
  await group.until(
    'the edit on the device that is there',
    () => b.records().length === 1 && queues(a).outboxItems === OUTBOX_MAX_ROWS / 2 + 1,
  )
  assert.equal(queues(a).pendingOperations, 0)
  // As at each start of the owner's Mesh.
  for (const authority of [{ certificate: 1 }, { certificate: 1 }])
    a.mesh.outbox.queueDurable('membership', authority, c.id)
  // The second certificate equals the first, which is still queued, and adds nothing: half the
  // limit plus 1, and one row for both.
  assert.equal(queues(a).outboxItems, OUTBOX_MAX_ROWS / 2 + 2)
  assert.equal(a.mesh.diagnostics.status().state, 'upgrade required')
})

test('a device that is online and takes nothing doesn’t fill the outbox, whatever it asks for', async () => {
  await using group = await MeshGroup.start(3)
  const [a, b, c] = group.abc
  a.write(3)
  await group.settle()
  // Whatever `c` sends is lost, so it appears to be there but doesn't acknowledge anything.
  group.network.fate = ({ from }) => (from === c.id ? [] : [0])
  // Just over a quarter of the limit, all for one device. Beyond this, no further operations are
  // queued for it.
  const full = OUTBOX_MAX_ROWS / 4 + 1
  await withDatabase(
    a,
    `${manyRows(full)} INSERT INTO mesh_outbox (id, peer_id, type, envelope_json, next_attempt_at) SELECT i, '${c.id}', 'operations', '{}', ${group.connect.now() + 300_000} FROM n`,
  )
  await a.start()
  a.write(1)
  await group.until('the edit on the device that takes it', () => b.records().length === 4)
  // The two requests differ in their range, so the second can't be dismissed as a repeat of the
  // first.
  for (const to of [1, 2]) {
    const request = { kind: 'range-request', requestId: 'r', originDeviceId: a.id, from: 1, to }
    const head = { syncProtocol: 4, dataGeneration: 1 }
    await a.mesh.inbound.receiveEnvelope(c.seal('sync-control', { ...head, ...request }))
  }
  // `outbox_index` is a temporary table and exists only on the Mesh's own connection. An unchanged
  // count shows that neither request added a batch.
  assert.equal(a.mesh.db.count("outbox_index WHERE peer_id = ? AND type = 'operations'", c.id), full)
})

test('an operation that fits no batch is set aside, and the next one goes on', async () => {
  await using group = await MeshGroup.start(2, { live: false })
  const [a, b] = group.abc
  a.write(2)
  const [first, second] = (await ownOperations(a)) as [SyncOperation, SyncOperation]
  // The length is measured with the empty `padding` field in place, so the result is exactly
  // 1,048,576 characters. If the rest takes 300, the padding gets 1,048,276. Nothing is left for
  // what a batch puts around it.
  const padding = 'x'.repeat(1_048_576 - JSON.stringify({ ...second, padding: '' }).length)
  // The oversized one goes first, so the small one arrives only if the refusal doesn't end the
  // whole broadcast.
  await a.mesh.broadcast.broadcastOperations({ operations: [{ ...second, padding }, first] })
  await group.until('the small one', () => b.records().length === 1)
  assert.deepEqual(a.reasons(), ['oversized-operation'])
})

test('a malformed greeting or answer is no failure of the device that gets it', async () => {
  await using group = await MeshGroup.start(2, { live: false })
  const [a, b] = group.abc
  const head = { syncProtocol: 4, dataGeneration: 1 }
  const greeting = { ...head, frontier: {}, capabilities: { data: { sparse: { [b.id]: 'all' } } } }
  // `b` has sealed both properly, so they can be opened and fail on their content: a word where a
  // checkpoint belongs, and a number as the id.
  const messages = [
    [b.seal('presence', greeting), 'INVALID_SYNC_CHECKPOINT'],
    [b.seal('ack', { ...head, id: 1 }), 'INVALID_DISPOSITION'],
  ] as const
  for (const [message, code] of messages)
    await assert.rejects(a.mesh.inbound.receiveEnvelope(message), { code, disposition: 'rejected' })
})

test('no app, member or Connect service that sends junk without end can fill the quarantine', async () => {
  await using group = await MeshGroup.start(2, { live: false })
  const [a, b] = group.abc
  for (let count = 0; count < 10; count++)
    a.bridge.emit('operations', { operations: ['x'.repeat(6_000_000)] })
  // Entries count separately for each member: these 10 take nothing from the 256 that the messages
  // of `b` may use up below.
  assert.equal(a.mesh.diagnostics.status().quarantined, 10)
  for (let count = 0; count < 300; count++) await a.mesh.inbound.receiveEnvelope(b.seal('sync-control', {}))
  assert.equal(a.mesh.diagnostics.status().quarantined, 10 + 256)
  // 300 different senders, none of them a member. They share one allowance, so 256 entries are
  // added and not 300.
  group.connect.store.run(
    `${manyRows(300)} INSERT INTO mailbox SELECT NULL, 'junk-' || i, ?, 'invented-' || i, ?, i, ?, '' FROM n`,
    ...[a.mesh.authority.workspace.workspaceId, a.id, group.connect.now() + DAY_MS],
  )
  await a.mesh.mailbox.pollMailbox()
  assert.equal(a.mesh.diagnostics.status().quarantined, 10 + 256 + 256)

  const bytes = () =>
    a.mesh.db.one('SELECT SUM(octet_length(envelope_json)) AS n FROM mesh_quarantine', { n: 'integer' }).n
  const before = bytes()
  // The size is checked before an entry is written. At 0, 6 and 12 million bytes the total is
  // still below 16 MiB, so three envelopes are stored, 18 million in all; the other seven are
  // noted as `null`.
  assert(before < 20_000_000)
  await a.stop()
  await a.start({ live: false })
  a.bridge.emit('operations', { operations: ['x'.repeat(6_000_000)] })
  // The number of entries is kept in memory and begins anew with the restart, hence one more.
  assert.equal(a.mesh.diagnostics.status().quarantined, 10 + 256 + 256 + 1)
  // The bytes are counted from the table and so survive the restart. The allowance is still used
  // up, and the new entry stores `null`, four bytes instead of six million.
  assert(bytes() < before + 100)
})

test('large messages that are refused don’t fill the disk', async () => {
  const settings = { maxPendingInboundBytes: 100_000 }
  await using group = await MeshGroup.start(2, { options: () => ({ settings }) })
  const [a, b] = group.abc
  const junk = { junk: 'x'.repeat(20_000) }
  // Fifty messages of over 20,000 bytes come to ten times the limit of 100,000.
  for (let count = 0; count < 50; count++) await a.mesh.inbound.receiveEnvelope(b.seal('sync-control', junk))
  await a.mesh.inbound.replayInbound()
  assert(a.mesh.diagnostics.inboundQueue().length < 20)
})

test('a member that names other devices in each greeting can’t fill the disk', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  for (let count = 0; count < 300; count++) {
    // Makes an id of 64 digits that names no device, a new one for each greeting: 7 becomes 63
    // zeros and a 7.
    const frontier = { [`${count}`.padStart(64, '0')]: 1 }
    const greeting = { syncProtocol: 4, dataGeneration: 1, online: true, frontier }
    group.network.deliver(a.id, b.seal('presence', greeting), b.id)
  }
  await group.until('the last greeting', () => a.mesh.frontiers.checkpointStates().length >= 256)
  // The wait above ends at 256 already. Letting the rest of the 300 arrive first is what gives the
  // exact count below its meaning.
  await group.settle()
  assert.equal(a.mesh.frontiers.checkpointStates().length, 256)
})

test('a page that the peer’s app refuses is set aside once, and tried ever more rarely', async (t) => {
  await using group = await MeshGroup.start(2, { live: false, clockStands: true })
  const [a, b] = group.abc
  const apply = t.mock.method(b.bridge, 'apply', async () => ({ outcome: 'rejected', code: 'NO', error: '' }))
  // Twenty passes at 30 seconds each, with a new edit in each one. New edits must not make the
  // refused page due any sooner.
  for (let pass = 0; pass < 20; pass++) {
    a.write(1)
    await group.refresh(30_000)
    await group.until('the answer', () => queues(a).outboxItems === 0)
  }
  // The app refused four times, but the reason is recorded once. Otherwise a lasting refusal would
  // use up the quarantine.
  assert.deepEqual(a.reasons(), ['remote-rejected:NO'])
  assert.equal(apply.mock.callCount(), 4)
  apply.mock.restore()
  a.write(1)
  // The refused edits were kept by the sender, so all 21 arrive once the app accepts them.
  await group.settle()
  assert.equal(b.records().length, 21)
})

test('a transport that can’t start is reported and tried again, and the mailbox works meanwhile', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  await b.stop()
  a.write(1)
  await group.until('the copy', () => queues(a).operationBatches && group.connect.count(UPLOAD))
  await a.mesh.outbox.flush()
  group.network.broken.add(b.id)
  await b.start()
  const { state, error } = b.mesh.diagnostics.status()
  // `start` returned although the transport failed, and the edit had come through the mailbox by
  // then. The error is shown but doesn't stop the device.
  assert.deepEqual([state, error, b.records().length], ['error', 'The transport is broken', 1])
  group.network.broken.clear()
  await group.settle()
  await group.passesUntil('a direct route', () => b.mesh.diagnostics.status().onlinePeers === 1)
})

test('while Connect is away edits wait, and the status says so', async () => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  // Held in a plain constant and not with `using`, because the outage has to end in the middle of
  // the test.
  const outage = group.connect.misbehave('*', { status: 503 })
  await group.refresh(60_000)
  a.write(1)
  await group.until('the queued edit', () => queues(a).pendingOperations === 1)
  assert.equal(a.mesh.diagnostics.status().state, 'offline—saved locally')
  outage.end()
  await group.settle()
  assert.equal(b.records().length, 1)
})

test('after a removal, what was sealed with the old key is set aside and catch-up sends it anew', async () => {
  await using group = await MeshGroup.start(3)
  const [a, b, c] = group.abc
  b.write(1)
  // `a` must hold a settled delivery before the key changes. Only then does the missing `inbound`
  // reason below show that settled ones aren't set aside.
  await group.until(
    'a settled delivery',
    () => group.inStep && a.mesh.diagnostics.inboundQueue()[0]?.state === 'acked',
  )
  // With `b` off, the batch for it stays in the outbox of `a`, sealed with the key that the
  // removal replaces.
  await b.stop()
  a.write(1)
  await group.until('the batch', () => c.records().length === 2 && queues(a).outboxItems === 1)
  await group.remove(c)
  await b.start()
  await group.settle()
  assert.equal(b.records().length, 2)
  assert.deepEqual(
    ['outbound', 'inbound'].map((queue) => a.reasons().includes(`obsolete-membership-epoch-${queue}`)),
    [true, false],
  )
  // Queued envelopes are set aside with their id and type only. A `ciphertext` in such an entry
  // would mean that the whole envelope had been copied.
  const carried = "json_extract(envelope_json, '$.ciphertext') NOT NULL"
  assert(!a.mesh.db.has(`mesh_quarantine WHERE reason GLOB 'obsolete-*' AND ${carried}`))
  assert.deepEqual(a.mesh.peers.ids(), [b.id])
})

test('a message that is nested too deeply doesn’t keep the others from the key that shuts its sender out', async () => {
  await using group = await MeshGroup.start(3)
  const [a, b, c] = group.abc
  // The signature is taken off because the content changes; `signRecord` makes a valid one for the
  // altered envelope.
  const { signature: _, ...sealed } = c.seal('sync-control', {
    ...{ syncProtocol: 4, dataGeneration: 2, kind: 'replica-incarnation' },
    ...{ deviceId: c.id, replicaIncarnationId: 'f'.repeat(64) },
  }).envelope
  // 1,001 levels are more than the JSON functions of SQLite accept, while `JSON.parse` takes them.
  const nested = JSON.parse('['.repeat(1_001) + ']'.repeat(1_001))
  const envelope = signRecord(c.membership.identity, { ...sealed, nested })
  // Earlier versions have stored such a thing.
  a.mesh.inboundRows.insert(envelope, JSON.stringify(envelope), true)
  // The change of key copies the queues in one transaction. If it read this envelope as JSON it
  // would fail and roll back, and `a` would stay on the old key that `c` still has.
  await group.remove(c)
  b.write(1)
  await group.passesUntil('an edit under the new key', () => a.records().length === 1)
})

test('a message that can be read but not written again holds up nobody', async () => {
  await using group = await MeshGroup.start(2, { live: false })
  const [a, b] = group.abc
  // Such a name keeps `JSON.stringify` from its way without recursion, which any depth could take.
  const deep = `{"0":${'['.repeat(10_000)}${']'.repeat(10_000)}}`
  const { authority, inbound, mailbox } = a.mesh
  const { envelope } = b.seal('presence', {})
  // Built as text, since writing the nested value is what fails: the closing brace is cut off and
  // one more member put in before a new one.
  const nested = `${JSON.stringify(envelope).slice(0, -1)},"more":${deep}}`
  const header = envelopeHeader(envelope)
  const greeting = `{"frontier":{},"capabilities":{"direct":{"run":"r"},"data":{"origin":${deep}}},"syncProtocol":4,"dataGeneration":1}`
  // Encrypted by hand, because the normal way would have to write the payload as JSON first. Here
  // the depth is hidden inside the ciphertext and shows only after opening.
  const sealed = encryptAesGcm(authority.workspace.key, Buffer.from(greeting), stableStringify(header))
  for (const message of [JSON.parse(nested), signRecord(b.membership.identity, { ...header, ...sealed })])
    await assert.rejects(inbound.receiveEnvelope(meshMessage(message)), { code: 'INVALID_ENVELOPE' })

  // Put into the store directly, as an upload would have to write the envelope as JSON.
  group.connect.store.run(
    "INSERT INTO mailbox VALUES (NULL, 'junk', ?, ?, ?, 'junk', ?, ?)",
    ...[authority.workspace.workspaceId, b.id, a.id, group.connect.now() + DAY_MS],
    Buffer.from(nested).toString('base64url'),
  )
  await mailbox.pollMailbox()
  // One entry, from the mailbox copy. The two messages received directly were refused without a
  // record.
  assert.deepEqual(a.reasons(), ['mailbox-copy-rejected:INVALID_ENVELOPE'])
})
