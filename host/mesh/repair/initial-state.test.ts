/*
 * Runs small groups of devices to check that a joiner ends up with the owner's records when its
 * first snapshot is disturbed. One test cuts the transfer off after the manifest and then changes
 * the Shape or removes a member; the other lets edits arrive before the snapshot.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ShapeScope } from '../shapes/shape-scope.ts'
import { MeshGroup } from '../testing/mesh-group.ts'

const shape = (letter: string): ShapeScope => ({
  shapeId: letter.repeat(64),
  syncSchemaVersion: 1,
  manifestDigest: 'd'.repeat(64),
})

test('a new device gets its data although a new version or a removal comes in between', async () => {
  for (const event of ['version', 'removal']) {
    // The options read this variable at each call, so assigning it later changes the Shape that
    // all devices report.
    let scope = shape('a')
    await using group = await MeshGroup.start(2, { options: () => ({ sourceShapeId: () => scope.shapeId }) })
    const [owner, other] = group.abc
    const activate = async () => {
      for (const { mesh } of group.running) mesh.announcements.localShapeAnnouncement(scope)
      for (const { mesh } of group.running) await mesh.announcements.announceShapeActivation(scope)
    }
    await activate()
    // The long text makes the data messages exceed the 100,000 characters above which the network
    // drops them below.
    owner.write(30, { text: 'x'.repeat(200_000) })
    const joiner = await group.join()
    await joiner.start()
    await activate()
    await owner.mesh.shapes.waitForActivation(joiner.id, scope)
    const first = await owner.mesh.initialState.prepareInitialState()
    // The manifest arrives, and none of the data.
    group.network.fate = ({ envelope }) => (envelope.ciphertext.length > 100_000 ? [] : [0])
    // Closes the other way by which the dropped data could reach the joiner.
    using _noMail = group.connect.misbehave('POST /v1/mailbox', { status: 400 })
    await owner.mesh.initialState.sendPreparedInitialState(joiner.id, first)
    group.endApproval(joiner)
    // The event has to hit a transfer that has begun, so the joiner must know the manifest first.
    await group.until('the beginning', () => joiner.mesh.repairs.all()[0]?.state === 'receiving-snapshot')

    if (event === 'removal') await group.remove(other)
    else {
      scope = shape('b')
      await activate()
    }
    group.network.fate = () => [0]
    await group.settle()
    assert.equal(joiner.records().length, 30)
    // The snapshot that was cut off must not stay pinned at the owner either.
    assert.equal(owner.pins.size, 0)
  }
})

test('a new device gets its data although it is sent edits that it can’t take before', async () => {
  const scope = shape('a')
  await using group = await MeshGroup.start(2, {
    clockStands: true,
    options: () => ({ sourceShapeId: () => scope.shapeId }),
  })
  const [owner] = group.abc
  const joiner = await group.join()
  await joiner.start()
  for (const { mesh } of group.running) mesh.announcements.localShapeAnnouncement(scope)
  owner.write(5, { text: 'x'.repeat(200_000) })
  // Taken after the write, so this snapshot holds all five records.
  const first = await owner.mesh.initialState.prepareInitialState()
  await joiner.mesh.announcements.announceShapeActivation(scope)
  await owner.mesh.shapes.waitForActivation(joiner.id, scope)
  // An error in the inbound queue shows that edits have arrived and could not be applied.
  const isWaiting = () => joiner.mesh.diagnostics.inboundQueue().some(({ lastError }) => lastError)
  await group.until('the edits at a device without data', isWaiting)
  await owner.mesh.initialState.sendPreparedInitialState(joiner.id, first)
  group.endApproval(joiner)
  await group.until('the data', () => joiner.records().length === 5)
})
