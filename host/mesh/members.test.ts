/*
 * Tests who belongs to a running Mesh, with groups of two or three devices and a Connect that can
 * be made to misbehave. The cases cover devices that Connect blocks, also across a kill and for a
 * limited time, membership that changes under a running Mesh, and a peer that turns up at a new
 * endpoint. Edits serve as probes: whether one arrives, or still lies in the outbox, shows whom a
 * device counts as a member.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { signRecord } from '../../runtime/app-sync/protocol/signed-record.mts'
import { outboxHolds } from './database/queue-indexes.ts'
import { meshMessage } from './peers/peer-link.ts'
import type { MeshDevice } from './testing/mesh-device.ts'
import { MeshGroup } from './testing/mesh-group.ts'

const memberIds = ({ mesh }: MeshDevice) => mesh.peers.ids().sort()

/** From now on Connect tells the device that it shuts these out. */
function block({ connect }: MeshGroup, device: MeshDevice, revokedDeviceIds: string[]) {
  // The changed list no longer matches the old signature, so the body is signed anew with the
  // signer of Connect's own store.
  const lie = ({ revocations: { signature, ...body } }: { revocations: Record<string, unknown> }) => ({
    revocations: signRecord(connect.store.signer, { ...body, revokedDeviceIds }),
  })
  return connect.misbehave('POST /v1/endpoints', { lie }, { deviceId: device.id })
}

test('a device that Connect blocks is out everywhere at once, and nobody else', async () => {
  await using group = await MeshGroup.start(3)
  const [a, b, c] = group.abc
  // Sealed while its sender is still a member, so that its later refusal is due to the block
  // alone.
  const late = c.seal('presence', {})
  // With the mailbox failing and `c` stopped, the edit for `c` has nowhere to go and stays in the
  // outbox, where the test can see it vanish.
  using _noMailbox = group.connect.misbehave('POST /v1/mailbox', { status: 503 })
  await c.stop()
  a.write(1)
  await group.until('the edit', () => b.records().length === 1 && outboxHolds(a.mesh.db, c.id, 'operations'))

  // The second id is the device's own with its first character replaced, and belongs to nobody in
  // the group. The assertion on `revoked` below shows that it leaves no trace.
  using _block = block(group, a, [c.id, a.id.replace(/^./, 'x')])
  await a.mesh.refresh()
  assert.deepEqual(memberIds(a), [b.id])
  assert.equal(outboxHolds(a.mesh.db, c.id, 'operations'), false)
  assert.deepEqual([...a.membership.authority().revoked], [c.id])
  await assert.rejects(a.mesh.inbound.receiveEnvelope(late), { code: 'MESH_MEMBER_REVOKED' })
  assert.throws(() => a.mesh.outbox.queueDurable('membership', {}, c.id), /not an active member/)
  a.write(1)
  await group.until('the next edit', () => b.records().length === 2)

  // The block must outlast a restart, and not live in memory only.
  await a.stop()
  await a.start()
  assert.deepEqual(memberIds(a), [b.id])
})

test('a kill just after Connect has blocked a device leaves nothing that waits for it', async (t) => {
  await using group = await MeshGroup.start(3)
  const [a, b, c] = group.abc
  using _noMailbox = group.connect.misbehave('POST /v1/mailbox', { status: 400 })
  await c.stop()
  a.write(1)
  await group.until('the edit', () => b.records().length === 1 && outboxHolds(a.mesh.db, c.id, 'operations'))
  // Leaves out the step that clears up after a blocked device, as if the kill had come just before
  // it. The assertion after the refresh proves that the edit is still held, so it is the restart
  // that has to remove it.
  t.mock.method(a.mesh.peers, 'endWithBlocked', () => {})
  using _block = block(group, a, [c.id])
  await a.mesh.refresh()
  assert(outboxHolds(a.mesh.db, c.id, 'operations'))
  await a.kill()
  await a.start()
  await group.until('nothing left to do', () => a.mesh.diagnostics.status().state === 'up to date')
})

test('an edit that waits while Connect blocks its writer arrives when the writer is in again', async (t) => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  // The bridge throws and gives no answer, so the edit is neither committed nor refused and goes
  // on waiting.
  const apply = t.mock.method(a.bridge, 'apply', () => Promise.reject(new Error('The app is busy')))
  b.write(1)
  await group.until('the attempt', () => apply.mock.callCount() > 0)
  // The braces limit the block: `_block` is disposed of at their end, and Connect tells the truth
  // again.
  {
    using _block = block(group, a, [b.id])
    await a.mesh.refresh()
  }
  apply.mock.restore()
  await group.passesUntil('the edit', () => a.records().length === 1)
})

test('until it is built anew, a Mesh keeps to the key and the members that it was started with', async () => {
  await using group = await MeshGroup.start(3)
  const [a, b, c] = group.abc
  const { owner } = group.sharing
  await c.stop()
  await owner.connect.removeMember(owner.workspace, c.id)
  const joiner = await group.sharing.addMember()
  // The owner already has epoch 2 while the running Mesh still works with 1. The next assertions
  // depend on this gap: the removed member is still listed, and the joiner is unknown.
  assert.deepEqual([owner.authority().workspace.epoch, a.mesh.authority.workspace.epoch], [2, 1])

  a.write(1)
  await group.until('the edit under the old key', () => b.records().length === 1)
  assert.deepEqual(memberIds(a), [b.id, c.id].sort())
  const payload = { syncProtocol: 4, dataGeneration: 1, operations: [], frontier: {} }
  const envelope = joiner.crypto().seal({ type: 'operations', payload, senderIdentity: joiner.identity })
  await assert.rejects(a.mesh.inbound.receiveEnvelope(meshMessage(envelope)), { code: 'MESH_MEMBER_UNKNOWN' })

  await group.refresh(31_000)
  // After the refresh the new epoch and the new member list have to appear together.
  assert.deepEqual([a.mesh.authority.workspace.epoch, memberIds(a)], [2, [b.id, joiner.deviceId].sort()])
  b.write(1)
  await group.passesUntil('the edit under the new key', () => a.records().length === 2)
})

test('a device that has joined again is dialled where it greets from, while its old endpoint is still tried', async (t) => {
  await using group = await MeshGroup.start(2)
  const [a, b] = group.abc
  await b.stop()
  const { link } = a.mesh.peers.recipient(b.id)
  const answer = Promise.withResolvers<void>()
  // Node counts a mocked call only after the function has returned, so the first dial sees 0 and
  // gets a promise that never settles. Later dials see at least 1 and wait for `answer`.
  const dials = t.mock.method(a.mesh.transport, 'connect', async () => {
    await (dials.mock.callCount() === 0 ? new Promise(() => {}) : answer.promise)
  })
  const reached = link.dial()
  await group.until('the first dial', () => dials.mock.callCount() === 1)
  // Three greetings arrive with ever newer endpoints while dialling is under way. `setImmediate`
  // gives the link a turn to react to each.
  for (const endpointId of ['new', 'newer', 'newest']) {
    link.noteGreeting({ transport: { iroh: { endpointId } }, run: 'new' })
    await setImmediate()
  }
  answer.resolve()
  // Resolves although the first dial still hangs, so the old endpoint doesn't hold up the new one.
  await reached
  // Each can take ten seconds, for which all others wait, and a peer could move all the time.
  assert.equal(dials.mock.callCount(), 2)
})
