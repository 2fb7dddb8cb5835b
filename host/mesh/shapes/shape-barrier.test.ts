/*
 * Puts small groups of devices through Shape changes, restarts, restored backups, lost envelopes
 * and wrong clocks, and checks which edits arrive and when. A test first brings its devices to a
 * Shape with `run`, then disturbs one side, lets time pass with `refresh` or `passesUntil`, and at
 * the end compares records. The map `sources` stands for what each device's app source is at the
 * moment; it is shared by the whole module and lies outside the devices, so neither a restart nor
 * a backup changes it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { MeshDevice } from '../testing/mesh-device.ts'
import { DAY_MS, MeshGroup } from '../testing/mesh-group.ts'
import type { ShapeScope } from './shape-scope.ts'

/**
 * Yields 64 equal characters, so letters from a to f keep the id in the form of a hex SHA-256
 * digest, which `checkShapeScope` asks for. All scopes share one manifest digest and differ by
 * letter or schema version alone.
 */
const shape = (letter: string, syncSchemaVersion = 1): ShapeScope => ({
  shapeId: letter.repeat(64),
  syncSchemaVersion,
  manifestDigest: 'd'.repeat(64),
})

/**
 * Deleting an entry makes a device's source unverified, while the Shape that its database holds as
 * active stays there.
 */
const sources = new Map<string, ShapeScope>()
/**
 * The lookup happens at each call, so a test can change a device's source while it runs.
 */
const options = ({ id }: MeshDevice) => ({ sourceShapeId: () => sources.get(id)?.shapeId })

/**
 * The order matters: the announcement throws unless the local attestation already has this very
 * scope, so the Shape is activated first, and the source must name it before either.
 */
async function run(device: MeshDevice, scope: ShapeScope): Promise<void> {
  sources.set(device.id, scope)
  device.mesh.announcements.localShapeAnnouncement(scope)
  await device.mesh.announcements.announceShapeActivation(scope)
}

/**
 * Counts edits in the pending queue only, not those that already wait in the outbox.
 */
const pending = (device: MeshDevice) => device.mesh.diagnostics.summary().queues.pendingOperations

test('edits wait for each peer until it runs their Shape, also across a new schema', async () => {
  await using group = await MeshGroup.start(3, { options })
  const [a, b, c] = group.abc
  await run(a, shape('a'))
  await run(b, shape('a'))
  await a.mesh.shapes.waitForActivation(b.id, shape('a'))
  a.write(1)
  await group.until('the edit on one peer', () => b.records().length === 1)
  // 61 seconds is just over the 60 000 ms after which a peer's missing confirmation counts as
  // overdue. So c is awaited here, while b, which has confirmed, is not.
  await group.refresh(61_000)
  // The edit has gone to b, so it no longer counts as pending although c still lacks it.
  assert.equal(pending(a), 0, 'edits that nobody can take yet')
  assert.deepEqual(
    [
      a.mesh.announcements.awaitingShapeConfirmation(b.id),
      a.mesh.announcements.awaitingShapeConfirmation(c.id),
      c.records(),
    ],
    [false, true, []],
  )
  // A full copy of the data is held back by the same rule as single edits.
  await assert.rejects(a.mesh.initialState.sendInitialState(c.id), { code: 'SHAPE_ACTIVATION_REQUIRED' })

  // The third device never runs the Shape under which the edit was queued.
  for (const device of group.devices) await run(device, shape('b', 2))
  await group.settle()
  // c goes from no Shape straight to b with schema 2 and still gets the edit that was written
  // under a with schema 1.
  assert.equal(c.records().length, 1)
})

test('nothing travels while the source is no verified Shape, and all of it afterwards', async () => {
  await using group = await MeshGroup.start(2, { options })
  const [a, b] = group.abc
  for (const device of group.devices) await run(device, shape('a'))
  await group.settle()
  // From here a has an active Shape in its database but no source that matches it. Its own edit
  // must stay at home, and the one from b must wait in its inbound queue.
  sources.delete(a.id)
  a.write(1)
  b.write(1)
  await group.until('the waiting batch', () =>
    a.mesh.diagnostics.inboundQueue().some(({ lastError }) => lastError === 'local-shape-unverified'),
  )
  await group.refresh()
  // Each side has just its own edit, and the wait shows as syncing, not as an error.
  assert.deepEqual(
    [a.records().length, b.records().length, a.mesh.diagnostics.status().state],
    [1, 1, 'syncing'],
  )
  // The scope is the one that was active before, so it is the source's return that lets both edits
  // go on.
  await run(a, shape('a'))
  await group.settle()
  assert.equal(b.records().length, 2)
})

test('a device whose source goes back to an earlier Shape tells so by itself', async () => {
  await using group = await MeshGroup.start(2, { options })
  const [a, b] = group.abc
  for (const scope of [shape('a'), shape('b')]) {
    for (const device of group.devices) await run(device, scope)
    await group.settle()
  }
  // Only the source changes here, without `run`, so nothing is announced by the test. `meetApp`
  // has to notice the difference and tell b.
  sources.set(a.id, shape('a'))
  await a.mesh.meetApp()
  await group.until('the word', () => b.mesh.shapes.runsAnotherShape(a.id))
  assert.equal(a.mesh.shapes.localAttestation()?.shapeId, shape('a').shapeId)
  // The way forward must work like the way back: the edit from b arrives only if both count as
  // running b again.
  sources.set(a.id, shape('b'))
  await a.mesh.meetApp()
  b.write(1)
  await group.settle()
  assert.equal(a.records().length, 1)
})

test('a Shape that comes while a device introduces itself stays the one that runs there', async () => {
  await using group = await MeshGroup.start(2, { options })
  const [a, b] = group.abc
  await run(a, shape('a'))
  // Not awaited yet, so that the introduction begins under a and overlaps with the activation of
  // b. When it ends it must not bring a back.
  const introduced = a.mesh.presence.introduceSelf(b.id)
  for (const device of group.devices) await run(device, shape('b'))
  await introduced
  assert.equal(a.mesh.shapes.localAttestation()?.shapeId, shape('b').shapeId)
  b.write(1)
  await group.settle()
  assert.equal(a.records().length, 1)
})

test('two members that are never on together get each other’s edits also across a new key', async () => {
  await using group = await MeshGroup.start(4, { options })
  const [owner, b, c] = group.abc
  for (const device of group.devices) await run(device, shape('a'))
  await group.settle()
  // Both sleep while the fourth device is removed, so they wake with the earlier key and have to
  // learn the new one from the owner.
  for (const sleeper of [b, c]) await sleeper.stop()
  await group.remove(group.devices[3]!)
  await group.settle()
  // With index 0, b wakes to no records and writes the first. With index 1, c wakes and must find
  // that one record, although b is off again, and then writes the second. The owner is the only
  // link between them.
  for (const [index, awake] of [b, c].entries()) {
    await awake.start()
    await group.passesUntil('the earlier edits', () => awake.records().length === index)
    awake.write(1)
    await group.passesUntil('the edit', () => owner.records().length === index + 1)
    await awake.stop()
  }
})

test('edits under a Shape that a backup has taken from the owner come once their writer has left it too', async () => {
  await using group = await MeshGroup.start(2, { options })
  const [owner, member] = group.abc
  const runAll = async (scope: ShapeScope) => {
    for (const device of group.devices) await run(device, scope)
    await group.settle()
  }
  await runAll(shape('a'))
  await owner.stop()
  // The backup is taken and put back while the device is stopped. This one holds Shape a, before
  // anything was known of b.
  const putBack = owner.backUp()
  await owner.start()
  await runAll(shape('b'))
  await owner.stop()
  putBack()
  // The backup doesn't cover the map, so the source is set back by hand to match the restored
  // database.
  sources.set(owner.id, shape('a'))
  // Written under b while the owner is off; the restored owner knows only a, so it can't take this
  // edit on arrival.
  member.write(1)
  await group.refresh(31_000)
  await owner.start()
  // It is refused when it arrives before the owner has heard what its writer runs.
  const waits = /^(awaiting-shape-activation|STALE_SHAPE_SCOPE)$/
  // Either reason will do, since it depends on timing whether the edit or the member's word on its
  // Shape comes first.
  const waiting = () =>
    owner.mesh.diagnostics.inboundQueue().some(({ lastError }) => waits.test(lastError ?? ''))
  await group.passesUntil('the edit that must wait', waiting)
  // The writer gives way here, not the owner: once both run a, the waiting edit can be applied.
  await run(member, shape('a'))
  await group.passesUntil('the edit', () => owner.records().length === 1)
})

test('a refused edit that a backup has taken from its writer makes room for the next under its number', async () => {
  await using group = await MeshGroup.start(2, { options })
  const [a, b] = group.abc
  for (const device of group.devices) await run(device, shape('a'))
  await group.settle()
  await a.stop()
  const putBack = a.backUp()
  await a.start()
  // An empty list loses the envelope, and `[0]` delivers it once. As nothing from b gets through,
  // a doesn't learn of Shape b and sends its edit under a.
  group.network.fate = ({ from }) => (from === b.id ? [] : [0])
  await run(b, shape('b'))
  a.write(1)
  await group.until('the refusal', () => b.reasons().includes('stale-shape-scope'))
  await a.stop()
  // Takes the refused edit away from its writer, so the next one is written under the same number.
  // If b held on to the refused one, it would take the new edit for a known one.
  putBack()
  group.network.fate = () => [0]
  await a.start()
  await run(b, shape('a'))
  a.write(1, { text: 'next' })
  await group.settle()
  assert.deepEqual(
    b.records().map(({ text }) => text),
    ['next'],
  )
})

test('a snapshot under a Shape that a backup has taken from its receiver gives way to one under the next', async () => {
  await using group = await MeshGroup.start(2, { options })
  const [a, b] = group.abc
  const runAll = async (scope: ShapeScope) => {
    for (const device of group.devices) await run(device, scope)
  }
  await runAll(shape('a'))
  await group.settle()
  await b.stop()
  const putBack = b.backUp()
  await b.start()
  await runAll(shape('b'))
  a.write(3)
  await group.settle()
  // b will lose the three edits with its backup. Since the log is compacted by then, they come
  // back to it as a snapshot.
  await a.mesh.frontiers.compactOutbound()
  // Kept from before the backup, to be replayed later as a word that b itself no longer knows of.
  const said = b.mesh.shapes.localAttestation()
  await b.stop()
  putBack()
  sources.set(b.id, shape('a'))
  await b.start()
  await group.passesUntil('the word', () => a.mesh.shapes.runsAnotherShape(b.id))
  // What was said before the backup comes late, as from the mailbox.
  group.network.fate = ({ envelope, from }) => (from === b.id && envelope.type === 'presence' ? [] : [0])
  // The revision lies a day ahead, so it outranks what b has said since it was put back. Now a
  // believes that b runs Shape b and sends a snapshot for it, which b can't apply under a.
  a.mesh.shapes.record(b.id, { ...said, activationRevision: group.connect.now() + DAY_MS })
  const waiting = () =>
    b.mesh.diagnostics
      .inboundQueue()
      .some(({ lastError }) => /required Shape activation/.test(lastError ?? ''))
  await group.passesUntil('the snapshot that must wait', async () => {
    await group.confirmRepairs()
    return waiting()
  })
  await runAll(shape('c'))
  await group.settleWithRepairs()
  // The three records have come under c, and a holds no pin any more for the snapshot that was
  // given up.
  assert.deepEqual([b.records().length, a.pins.size], [3, 0])
})

test('a device that starts again with the old Shape, although all of the new one has come, is known to miss it', async () => {
  await using group = await MeshGroup.start(2, { options, clockStands: true })
  const [owner, member] = group.abc
  for (const device of group.devices) await run(device, shape('a'))
  await group.settle()
  // Marks Shape b as on its way to the member without sending it, so the member's own word is
  // still about a.
  owner.mesh.shapes.expect(member.id, shape('b'))
  await run(owner, shape('b'))
  // The clock stands still, so the 60 second limit can't pass. Only a word from the member can
  // turn this to true.
  assert.equal(owner.mesh.announcements.missesShape(member.id), false)
  await member.mesh.meetApp()
  await group.until('the word', () => owner.mesh.announcements.missesShape(member.id))
})

test('while the owner has unshared changes, what it can’t take yet isn’t sent again and again', async () => {
  await using group = await MeshGroup.start(2, { options })
  const [owner, member] = group.abc
  for (const device of group.devices) await run(device, shape('a'))
  await group.settle()
  sources.delete(owner.id)
  let sent = 0
  group.network.fate = ({ envelope, from }) => {
    if (envelope.type === 'operations' && from === member.id) sent += 1
    return [0]
  }
  member.write(1)
  await group.until('the first attempt', () => sent === 1)
  // Twenty passes of 31 seconds are over ten minutes. One attempt and at most one more are allowed
  // in that time, so the member must know that the owner can't take the edit.
  for (let pass = 0; pass < 20; pass++) await group.refresh(31_000)
  assert(sent <= 2, `sent ${sent} times`)
  await run(owner, shape('a'))
  await group.until('the edit', () => owner.records().length === 1)
})

test('a device that doesn’t heed that, as of an earlier version, sends it ever more rarely', async () => {
  await using group = await MeshGroup.start(2, { options })
  const [owner, member] = group.abc
  for (const device of group.devices) await run(device, shape('a'))
  await group.settle()
  await owner.stop()
  let sent = 0
  // Loses every greeting from and to the member, which therefore never hears that the owner can't
  // take its edit and has to go by the refusals alone.
  group.network.fate = ({ envelope, from, to }) => {
    if (envelope.type === 'operations' && from === member.id) sent += 1
    return envelope.type === 'presence' && (from === member.id || to === member.id) ? [] : [0]
  }
  sources.delete(owner.id)
  await owner.start()
  member.write(1)
  for (let pass = 0; pass < 20; pass++) await group.refresh(31_000)
  // Twenty passes may bring 2 to 11 attempts: it must try again, but not in each pass.
  assert(sent > 1 && sent < 12, `sent ${sent} times`)
  await run(owner, shape('a'))
  await group.passesUntil('the edit', () => owner.records().length === 1)
})

test('a peer’s word on its Shape is judged against its earlier words and the Shape that was sent', async () => {
  await using group = await MeshGroup.start(2, { options })
  const [a, b] = group.abc
  for (const scope of [shape('a'), shape('b', 2)]) await run(a, scope)
  a.mesh.shapes.expect(b.id, shape('b', 2))
  // A whole and valid word on the given Shape, unless `changes` spoils a part of it.
  const attest = (activationRevision: number, scope: ShapeScope, changes = {}) =>
    a.mesh.shapes.record(b.id, {
      activationVersion: 1,
      activationRevision,
      ...scope,
      sourceDigest: scope.shapeId,
      runtimeReady: true,
      ...changes,
    })
  // The order counts, because a refused word can still use up its revision. Revisions 2 and 3 are
  // first spent on Shapes a and c, so the right Shape is refused under the same numbers
  // afterwards, and only 4 is accepted.
  const refusals: [() => unknown, RegExp][] = [
    [() => attest(0, shape('b', 2)), /version or revision is invalid/],
    [() => attest(1, shape('b', 2), { runtimeReady: false }), /attestation is invalid/],
    [() => attest(1, shape('b')), /superseded local schema/],
    [() => attest(2, shape('a')), /retired local Shape/],
    [() => attest(3, shape('c', 2)), /does not match the expected transfer/],
    [() => attest(2, shape('b', 2)), /stale or conflicts/],
    [() => attest(3, shape('b', 2)), /stale or conflicts/],
  ]
  for (const [attempt, message] of refusals) assert.throws(attempt, message)
  assert.equal(a.mesh.shapes.activeForPeer(b.id), false)
  attest(4, shape('b', 2))
  assert.equal(a.mesh.shapes.activeForPeer(b.id), true)
  // A word on another Shape throws, yet it has an effect: b no longer counts as active, since it
  // has said itself that it runs something else.
  assert.throws(() => attest(5, shape('c', 2)), { code: 'AWAITING_SHAPE_ACTIVATION' })
  assert.equal(a.mesh.shapes.activeForPeer(b.id), false)
})

test('a peer that still lacks the version on its way to it is no failure of this device', async () => {
  await using group = await MeshGroup.start(2, { options })
  const [a, b] = group.abc
  for (const device of group.devices) await run(device, shape('a'))
  await group.settle()
  const states = new Set<string>()
  a.mesh.on('status', ({ state }) => states.add(state))
  // Shape b is expected at the peer, which then says that it runs c. That mismatch must be waited
  // out and never show as the state `error`.
  a.mesh.shapes.expect(b.id, shape('b'))
  await run(b, shape('c'))
  await group.passesUntil('its word', () => a.mesh.shapes.runsAnotherShape(b.id))
  for (const device of group.devices) await run(device, shape('b'))
  await group.settle()
  assert(!states.has('error'))
})

test('no wrong clock and no backup keeps two devices from taking each other’s word on their Shape', async () => {
  // An earlier version doesn't go by what a greeting says.
  for (const heedsGreetings of [true, false]) {
    await using group = await MeshGroup.start(2, { options })
    const [a, b] = group.abc
    for (const device of group.devices) await run(device, shape('a'))
    await group.settle()
    if (!heedsGreetings) group.network.fate = ({ envelope }) => (envelope.type === 'presence' ? [] : [0])
    // Each is remembered by a word that it has said when its clock was ahead, and that it knows nothing of any more.
    for (const device of group.devices) {
      await device.stop()
      const putBack = device.backUp()
      // Revisions follow the clock, so what is said now is numbered 400 days ahead. After
      // `putBack` the device has forgotten that number, but its peer has not.
      device.options = { now: () => new Date(group.connect.now() + 400 * DAY_MS) }
      await device.start()
      await group.settle()
      await device.stop()
      putBack()
      device.options = {}
      await device.start()
    }
    // By the right clock these words have lower revisions than the remembered ones, so each device
    // has to outbid its own forgotten word before the edits can pass.
    for (const device of group.devices) await run(device, shape('c'))
    a.write(1)
    b.write(1)
    await group.settle()
    assert.equal(a.records().length, 2)
  }
})
