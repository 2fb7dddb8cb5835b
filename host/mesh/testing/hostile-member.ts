/*
 * Lets a member of the mesh send properly sealed messages with false content, to test how other
 * devices cope. Both functions hand their envelopes straight to the victim's inbound side, without
 * a transport. One sends a random lie followed by real snapshot chunks; the other leads a victim
 * through a whole repair with a manifest whose frontier claims too much.
 */
import type { Frontier } from '../../../runtime/app-sync/protocol.mts'
import type { Random } from '../../../runtime/app-sync/testing/random.ts'
import type { MeshMessageType } from '../../membership/envelopes/mesh-envelope.ts'
import type { MeshDevice } from './mesh-device.ts'

type Victim = Pick<MeshDevice, 'id' | 'mesh'>
type HostileMember = Pick<MeshDevice, 'id' | 'mesh' | 'bridge' | 'seal'>

/** One message that a member can sign, with any values in it. `stranger` is a device that joins later. */
export async function sendLie(
  hostile: HostileMember,
  victims: readonly Victim[],
  stranger: string,
  random: Random,
): Promise<void> {
  // Needs `random(n)` to give a whole number from 0 to n - 1. The choices all come from it, so a
  // seeded one repeats them.
  const pick = <Item>(items: readonly Item[]): Item => items[random(items.length)]!
  const { mesh } = pick(victims)
  // Device and incarnation ids share one pool, so either kind can turn up where the other belongs.
  const ids = [...victims, hostile].flatMap(({ id, mesh }) => [id, mesh.incarnations.localOrigin()])
  const anyId = () =>
    pick([
      ...ids,
      stranger,
      random(2 ** 30)
        .toString(16)
        .padStart(64, '0'),
    ])
  // Even 1e15 stays below 2 ** 53, so adding 1 to it is still exact.
  const number = () => pick([0, 1, 2, 5, 1_000, 1e9, 1e15])
  const entries = (size: number) => Array.from({ length: size }, () => [anyId(), number()])
  // Ids drawn twice collapse into one key, so 250 entries can give a smaller frontier.
  const frontier = () => Object.fromEntries(entries(pick([1, 3, 250])))
  const { manifest } = await hostile.mesh.initialState.prepareInitialState()
  // Id and chunks stay genuine even when the frontier is invented, so the real chunks sent at the
  // end still fit this manifest.
  const forged = { ...manifest, frontier: pick([manifest.frontier, frontier()]) }
  const origin = { originDeviceId: anyId(), originReplicaIncarnationId: anyId() }
  const head = { syncProtocol: 4, dataGeneration: 1 }
  const greeting = (capabilities: object) => ({ ...head, online: true, frontier: frontier(), capabilities })
  const shape = {
    ...{ activationVersion: 1, activationRevision: 1 + number(), syncSchemaVersion: 1, runtimeReady: true },
    ...{ shapeId: 'e'.repeat(64), sourceDigest: 'e'.repeat(64), manifestDigest: 'e'.repeat(64) },
  }
  // The two numbers of a drawn pair come in any order, so [1000, 2] is as possible as [2, 1000].
  const lacking = {
    ...{ awaited: pick([true, false]), lost: pick([true, false]), shape },
    sparse: pick([frontier(), { [anyId()]: [number(), number()] }, { [anyId()]: [3, 5] }]),
    records: { edits: 'e'.repeat(64), digest: 'd'.repeat(64), asks: true },
  }
  const operations = { ...head, operations: [], frontier: frontier() }
  const seq = 1 + random(3_000)
  const clock = { lamport: 1 + number(), deviceId: hostile.id }
  // Id, record and clock agree with each other: seq 7 gives an id ending in `:7` and record '7',
  // and the lamport is that of the clock.
  const edit = {
    ...{ version: 4, workspaceId: mesh.workspaceId, dataGeneration: 1, deviceId: hostile.id, seq },
    ...{ id: `1:${hostile.id}:${seq}`, lamport: clock.lamport, collection: 'forged', recordId: `${seq}` },
    ...{ patch: {}, clocks: { $exists: clock }, exists: true },
  }
  const snapshot = await hostile.bridge.snapshot()
  const controls = [
    { kind: 'replica-incarnation', deviceId: hostile.id, replicaIncarnationId: anyId() },
    { kind: 'shape-activated', ...shape },
    { kind: 'snapshot-manifest', mode: 'initial', manifest: forged },
    { kind: 'snapshot-manifest', mode: 'merge', manifest: forged },
    { kind: 'snapshot-complete', snapshotId: manifest.id, frontier: frontier() },
    { kind: 'range-request', requestId: 'r', ...origin, from: 1, to: 1 + random(400), last: number() },
    {
      ...{ kind: 'reset-required', requestId: 'r', ...origin, retainedFloor: number(), manifest: forged },
      missing: pick([undefined, frontier()]),
    },
  ]
  const messages: [MeshMessageType, object][] = [
    ['presence', greeting({ direct: { run: String(number()) } })],
    ['presence', greeting({ data: { awaited: true } })],
    ['presence', greeting({ data: lacking, direct: { run: String(random(3)) } })],
    ['operations', operations],
    ['operations', { ...operations, operations: [edit] }],
    ['operations', { ...operations, snapshot }],
    ['ack', { ...head, id: 'unknown', frontier: frontier() }],
    ...controls.map((control): [MeshMessageType, object] => ['sync-control', { ...head, ...control }]),
  ]
  // A refusal by the victim is an expected outcome and must not end the run.
  const send = (type: MeshMessageType, payload: object) =>
    mesh.inbound.receiveEnvelope(hostile.seal(type, payload)).catch(() => {})
  // Seven of the fourteen candidates are controls, so half of the picks are of type sync-control.
  await send(...pick(messages))
  // The chunks follow whatever was picked, so a victim that took a forged manifest also gets the
  // data to complete it.
  for (const { index } of manifest.chunks) {
    const chunk = await hostile.bridge.snapshotChunk(manifest.id, index)
    const transfer = { snapshotId: manifest.id, manifestDeliveryId: 'any' }
    await send('sync-control', { ...head, kind: 'snapshot-chunk', ...transfer, chunk })
  }
  // Gives up the snapshot that prepareInitialState pinned in the hostile app.
  await hostile.bridge.releaseSnapshot(manifest.id)
}

/** Has the victim's person confirm a snapshot of the hostile member, which names any edits that it likes. */
export async function forceSnapshot(
  hostile: HostileMember,
  { mesh }: Victim,
  claimed: Frontier,
): Promise<void> {
  const pinned = await hostile.mesh.initialState.prepareInitialState()
  // Claims override real entries: { a: 3 } with claims { a: 9, b: 1 } becomes { a: 9, b: 1 }.
  const manifest = { ...pinned.manifest, frontier: { ...pinned.manifest.frontier, ...claimed } }
  // Only the first chunk is sent, so the hostile app's data has to fit into one.
  const chunk = await hostile.bridge.snapshotChunk(manifest.id, 0)
  const head = { syncProtocol: 4, dataGeneration: 1, snapshotId: manifest.id, manifest }
  // Nothing is caught here, unlike in sendLie: a rejected envelope rejects the whole call.
  const send = (control: object) =>
    mesh.inbound.receiveEnvelope(hostile.seal('sync-control', { ...head, ...control }))
  const offer = { requestId: 'r', originDeviceId: hostile.id, retainedFloor: 1e9 }
  await send({ kind: 'reset-required', ...offer })
  // The offer must have arrived before it can be confirmed, and the merge manifest and its chunk
  // follow only after that consent.
  await mesh.repairRequests.confirmRepair(hostile.id, { confirmed: true, evidenceId: 'a-recovery-point' })
  await send({ kind: 'snapshot-manifest', mode: 'merge' })
  await send({ kind: 'snapshot-chunk', chunk })
}
