import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import type { MeshDevice } from '../testing/mesh-device.ts'
import { MeshGroup } from '../testing/mesh-group.ts'

test('devices to which a removed member had sent different edits end with the same records', async () => {
  await using group = await MeshGroup.start(4)
  const [owner, hostile, b, c] = group.devices as [MeshDevice, MeshDevice, MeshDevice, MeshDevice]
  const { id: deviceId } = hostile
  const { workspaceId } = owner.mesh
  b.write(3)
  await group.settle()
  group.network.isolated.add(deviceId)
  const send = async ({ mesh }: MeshDevice, seq: number, text: string) => {
    const clock = { lamport: 9, deviceId }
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
    await send(device, 3, `${text}-behind-a-hole`)
  }
  await group.remove(hostile)
  await group.refresh()
  await group.passesUntil('the same records', async () => {
    await group.confirmRepairs()
    const [first, ...others] = group.devices.map((device) => device.records())
    return first?.length === 9 && others.every((records) => isDeepStrictEqual(records, first))
  })
  await group.settleWithRepairs()
  let offers = 0
  for (const { mesh } of group.devices) mesh.on('repair-required', () => offers++)
  b.write(1)
  for (let pass = 0; pass < 5; pass++) await group.refresh(11 * 60_000)
  assert.equal(offers, 0)
})
