/*
 * Plays through refusals between two devices of a test group and checks that the edits arrive
 * nevertheless. The first test lifts the reason for a refusal and waits for later passes to bring
 * the edit, and the second fills the receipts of the app before an edit arrives ahead of its
 * predecessor.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import type { ShapeScope } from '../shapes/shape-scope.ts'
import type { MeshDevice } from '../testing/mesh-device.ts'
import { MeshGroup } from '../testing/mesh-group.ts'

/**
 * Two of these differ in `shapeId` alone, so a mismatch can only come from the Shape's identity.
 */
const shape = (letter: string): ShapeScope => ({
  shapeId: letter.repeat(64),
  syncSchemaVersion: 1,
  manifestDigest: 'd'.repeat(64),
})

test('an edit that was refused for a while arrives when the reason is gone', async (t) => {
  const sources = new Map<string, ShapeScope>()
  // The map is read at each call, so a later `sources.set` changes a running device.
  const options = ({ id }: MeshDevice) => ({ sourceShapeId: () => sources.get(id)?.shapeId })
  await using group = await MeshGroup.start(2, { options })
  const [a, b] = group.abc
  const run = (device: MeshDevice, letter: string) => {
    sources.set(device.id, shape(letter))
    device.mesh.announcements.localShapeAnnouncement(shape(letter))
    return device.mesh.announcements.announceShapeActivation(shape(letter))
  }
  const refusedFor = (reason: string) => () => b.reasons().includes(`remote-rejected:${reason}`)
  for (const device of group.devices) await run(device, 'a')
  await group.settle()

  // The member hasn't heard of the new version yet.
  sources.set(a.id, shape('b'))
  a.mesh.announcements.localShapeAnnouncement(shape('b'))
  b.write(1)
  await group.until('the refusal', refusedFor('STALE_SHAPE_SCOPE'))
  // Going back to 'a' makes the Shape that the waiting edit asks for current again.
  await run(a, 'a')
  await group.passesUntil('the edit of the old version', () => a.records().length === 1)

  const refused = async () => ({ outcome: 'rejected', code: 'INVALID_OPERATION' }) as const
  const apply = t.mock.method(a.bridge, 'apply', refused)
  b.write(1)
  await group.until('the app’s refusal', refusedFor('INVALID_OPERATION'))
  apply.mock.restore()
  await group.passesUntil('the edit that the app refused', () => a.records().length === 2)
})

test('an edit behind a hole brings those before it, though a removed member’s holes have used up the room', async () => {
  await using group = await MeshGroup.start(2, { live: false })
  const [a, b] = group.abc
  await a.stop()
  using store = new DatabaseSync(join(a.membership.root, 'app-data', 'store.sqlite'))
  // The numbers run from 2 to 2,049, so 1 is missing for each of the eight incarnations, 16,384
  // numbers in all.
  const numbers = JSON.stringify(Array.from({ length: 2_048 }, (_, index) => index + 2))
  for (const incarnation of '01234567')
    store.prepare('INSERT INTO receipts VALUES (?, 0, ?)').run(incarnation.repeat(64), numbers)
  await a.start({ live: false })
  b.write(2)
  // Two edits were written, but only the second is sent. The first can reach the other device only
  // if that device asks for it.
  const latest = await b.bridge.range(b.id, 2, 2)
  assert(latest.outcome === 'committed')
  await b.mesh.broadcast.broadcastOperations({ operations: latest.operations })
  await group.until('both edits', () => a.records().length === 2)
})
