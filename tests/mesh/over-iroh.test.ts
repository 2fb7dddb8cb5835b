import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { test } from 'node:test'
import { storeFile } from '../../host/mesh/testing/app-files.ts'
import { MeshGroup, overIroh } from '../../host/mesh/testing/mesh-group.ts'
import { enterClosedWorld } from '../support/closed-world.ts'

await enterClosedWorld()

test('edits, a picture and a newcomer’s first data travel over Iroh, and go on after a restart', async () => {
  await using group = await MeshGroup.start(2, overIroh)
  const [a, b] = group.abc
  await a.membership.connect.setMailboxDelivery(a.membership.workspace, false)
  // The other device learns of it in this pass. Until then, a first connection that is slow means an upload.
  await group.refresh()
  await group.settle()
  const uploads = () => group.connect.count('POST /v1/mailbox')
  const earlierUploads = uploads()
  const picture = await storeFile(a.bridge, randomBytes(1_500_000))
  a.store.create('notes', { picture })
  a.write(10, { text: 'x'.repeat(200_000) })
  await group.until(
    'the picture',
    () => b.records().length === 11 && b.store.files.has(picture) && group.inStep,
  )

  await b.kill()
  await b.start()
  b.write(1)
  const joiner = await group.join()
  await joiner.start()
  await a.mesh.initialState.sendInitialState(joiner.id)
  group.endApproval(joiner)
  await group.passesUntil('the first data', () => !joiner.joining)
  await group.passesUntil('all devices in step', async () => {
    // The restarted device may have dropped its last edit from its history before it knew the newcomer.
    for (const { peerId, state } of joiner.mesh.repairs.all()) {
      if (state === 'reset-required')
        await joiner.mesh.repairRequests.confirmRepair(peerId, { confirmed: true, evidenceId: 'point' })
    }
    return group.inStep
  })
  assert.equal(joiner.records().length, 12)
  assert.equal(uploads(), earlierUploads)
})
