import { test } from 'node:test'
import { type Random, randomFrom } from '../../runtime/app-sync/testing/random.ts'
import type { MeshMessageType } from '../membership/envelopes/mesh-envelope.ts'
import type { MeshDevice } from './testing/mesh-device.ts'
import { MeshGroup } from './testing/mesh-group.ts'

// `SEED` chooses the first history, and `HISTORIES` how many are played from there on.
const first = Number(process.env.SEED ?? 4)
const count = Number(process.env.HISTORIES ?? (process.env.SEED ? 1 : 2))
const STEPS = 40

/** One message that a member can sign, with any values in it. `stranger` is a device that joins later. */
async function lie(hostile: MeshDevice, victims: MeshDevice[], stranger: string, random: Random) {
  const pick = <Item>(items: readonly Item[]): Item => items[random(items.length)]!
  const { mesh } = pick(victims)
  const ids = [...victims, hostile].flatMap(({ id, mesh }) => [id, mesh.localReplicaIncarnation()])
  const anyId = () =>
    pick([
      ...ids,
      stranger,
      random(2 ** 30)
        .toString(16)
        .padStart(64, '0'),
    ])
  const number = () => pick([0, 1, 2, 5, 1_000, 1e9, 1e15])
  const entries = (size: number) => Array.from({ length: size }, () => [anyId(), number()])
  const frontier = () => Object.fromEntries(entries(pick([1, 3, 250])))
  const { manifest } = await hostile.mesh.prepareInitialState()
  const forged = { ...manifest, frontier: pick([manifest.frontier, frontier()]) }
  const origin = { originDeviceId: anyId(), originReplicaIncarnationId: anyId() }
  const head = { syncProtocol: 4, dataGeneration: 1 }
  const greeting = (capabilities: object) => ({ ...head, online: true, frontier: frontier(), capabilities })
  const operations = { ...head, operations: [], frontier: frontier() }
  const snapshot = await hostile.bridge.snapshot()
  const controls = [
    { kind: 'replica-incarnation', deviceId: hostile.id, replicaIncarnationId: anyId() },
    { kind: 'snapshot-manifest', mode: 'initial', manifest: forged },
    { kind: 'snapshot-manifest', mode: 'merge', manifest: forged },
    { kind: 'snapshot-complete', snapshotId: manifest.id, frontier: frontier() },
    { kind: 'range-request', requestId: 'r', ...origin, from: 1, to: 1 + random(400) },
    { kind: 'reset-required', requestId: 'r', ...origin, retainedFloor: number(), manifest: forged },
  ]
  const messages: [MeshMessageType, object][] = [
    ['presence', greeting({ direct: { run: String(number()) } })],
    ['presence', greeting({ data: { awaited: true } })],
    ['operations', operations],
    ['operations', { ...operations, snapshot }],
    ['ack', { ...head, id: 'unknown', frontier: frontier() }],
    ...controls.map((control): [MeshMessageType, object] => ['sync-control', { ...head, ...control }]),
  ]
  const send = (type: MeshMessageType, payload: object) =>
    mesh.receiveEnvelope(hostile.seal(type, payload)).catch(() => {})
  await send(...pick(messages))
  for (const { index } of manifest.chunks) {
    const chunk = await hostile.bridge.snapshotChunk(manifest.id, index)
    const transfer = { snapshotId: manifest.id, manifestDeliveryId: 'any' }
    await send('sync-control', { ...head, kind: 'snapshot-chunk', ...transfer, chunk })
  }
  await hostile.bridge.releaseSnapshot(manifest.id)
}

async function play(seed: number): Promise<void> {
  const random = randomFrom(seed)
  await using group = await MeshGroup.start(4)
  const honest = group.devices.slice(0, 3)
  const hostile = group.devices.at(-1)!
  const stranger = group.sharing.addDevice()
  const written = new Set<string>()
  const write = (device: MeshDevice) => {
    const id = `note-${written.size}`
    device.store.create('notes', { id })
    written.add(id)
  }
  const settle = (what: string) =>
    group.passesUntil(what, async () => {
      for (const { mesh } of honest) {
        for (const { peerId } of mesh.repairStates().filter(({ state }) => state === 'reset-required'))
          await mesh
            .confirmRepair(peerId, { confirmed: true, evidenceId: 'a-recovery-point' })
            .catch(() => {})
      }
      const lacks = (device: MeshDevice) =>
        written.difference(new Set(device.records().map(({ id }) => id))).size
      return group.inStep && !honest.some(lacks)
    })

  for (let step = 0; step < STEPS; step++) {
    const chance = random(10)
    const device = honest[random(3)]!
    if (chance < 6) await lie(hostile, honest, stranger.deviceId, random)
    else if (chance < 8) write(device)
    else if (chance === 8) await group.refresh(31_000)
    else await device.kill().then(() => device.start())
  }
  await group.remove(hostile)
  write(honest[0]!)
  await group.refresh()
  await settle('all edits everywhere')

  const joiner = await group.join(stranger)
  await joiner.start()
  const [{ mesh }] = group.abc
  await mesh.sendPreparedInitialState(joiner.id, await mesh.prepareInitialState())
  group.endApproval(joiner)
  await group.passesUntil('the first data', () => !joiner.joining)
  honest.push(joiner)
  for (const device of honest) write(device)
  await settle('the edits of a device that joined later')
}

for (let seed = first; seed < first + count; seed++) {
  test(`a member that sends whatever it can sign does no harm that outlasts it (seed ${seed})`, () =>
    play(seed))
}
