/*
 * Measures a mesh of devices over Iroh: the delay of an edit, the throughput of many operations,
 * the sending of a large snapshot and the emptying of a full outbox. Each measurement starts its
 * own groups, which are disposed when it ends, so none meets another's devices. They run one after
 * the other, since they would otherwise compete for the same machine, and each yields one printed
 * line.
 */
import { MeshGroup, overIroh } from '../../host/mesh/testing/mesh-group.ts'
import { createIrohTransport } from '../../host/mesh/transport/iroh-transport.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { serveInThread, startJoiner } from './mesh-apart.ts'
import { inOwnProcess } from './own-process.ts'
import { median, seconds, watchLoop } from './timing.ts'

const MIB = 1_048_576

/** Iroh runs only in the closed world. */
export function mesh(): string {
  return inOwnProcess(import.meta.filename)
}

async function editToArrival(): Promise<string> {
  const medians: string[] = []
  for (const size of [2, 6]) {
    await using group = await MeshGroup.start(size, overIroh)
    await group.settle()
    const [writer, ...readers] = group.abc
    const times: number[] = []
    for (let edit = 0; edit < 21; edit++) {
      // The subscriptions have to stand before the write begins, or a quick arrival could be
      // missed. The slowest reader decides the time, as `Promise.all` waits for each of them.
      const arrivals = readers.map(({ store }) => new Promise((arrived) => store.subscribe(arrived)))
      times.push(await seconds(() => Promise.all([writer.write(1), ...arrivals])))
      // Traffic left over from this edit could otherwise resolve the promises of the next one.
      await group.until('rest', () => group.inStep)
    }
    medians.push(`${(median(times) * 1000).toFixed(0)} ms with ${size} devices`)
  }
  return `Mesh, edit to arrival on the last device (median): ${medians.join(', ')}`
}

/**
 * The yardstick for `manyOperations`: the same transport without a mesh on top. Sixteen messages
 * of 1.4 MiB make 22.4 MiB, so 2 seconds would give 11.2 MiB/s. The clock stops when the last
 * message has arrived, not when the last send has resolved.
 */
async function bareMibPerSecond(): Promise<number> {
  const [sender, receiver] = [
    createIrohTransport({ relayMode: 'disabled' }),
    createIrohTransport({ relayMode: 'disabled' }),
  ]
  await sender.connect({ deviceId: 'peer', iroh: await receiver.start() })
  const message = { text: 'x'.repeat(1.4 * MIB) }
  const all = Promise.withResolvers<void>()
  let missing = 16
  receiver.onMessage(() => --missing === 0 && all.resolve())
  const took = await seconds(() =>
    Promise.all([all.promise, ...Array.from({ length: missing }, () => sender.send('peer', message))]),
  )
  await Promise.all([sender.stop(), receiver.stop()])
  return (16 * 1.4) / took
}

async function manyOperations(): Promise<string> {
  let bytes = 0
  // Wraps the usual transport to add up the length of the ciphertext that arrives, so the speed is
  // that of the envelopes and not of the plain text.
  const transport: typeof overIroh.transport = (device) => {
    const iroh = overIroh.transport(device)
    iroh.onMessage(({ message }) => {
      bytes += (message as { envelope: { ciphertext: string } }).envelope.ciphertext.length
    })
    return iroh
  }
  await using group = await MeshGroup.start(2, { ...overIroh, transport })
  await group.settle()
  const [a, b] = group.abc
  let arrived = 0
  // One event can stand for many operations, so the counts are summed, not the events.
  b.mesh.on('operations', ({ count }) => {
    arrived += count
  })
  a.write(5_000, { text: 'x'.repeat(2_500) })
  const took = await seconds(() => group.until('the operations', () => arrived >= 5_000))
  const [speed, bare] = [bytes / MIB / took, await bareMibPerSecond()]
  return `Mesh, 5,000 operations of 3 KB: ${speed.toFixed(1)} MiB/s of envelopes, ${(speed / bare).toFixed(2)} of the bare transport's ${bare.toFixed(1)}`
}

async function draining(): Promise<string> {
  await using group = await MeshGroup.start(2, overIroh)
  await group.settle()
  const [a, b] = group.abc
  const payload = { text: 'x'.repeat(500) }
  // Queueing is done before the clock starts; only the sending is timed. The wait after `flush()`
  // ends the time at the moment nothing is pending any more.
  a.mesh.outbox.queueDurableAll(
    Array.from({ length: 10_000 }, () => ({ type: 'shape', payload, peerId: b.id })),
  )
  const took = await seconds(async () => {
    await a.mesh.outbox.flush()
    await group.until('an empty outbox', () => a.mesh.diagnostics.pendingCount() === 0)
  })
  return `Mesh, draining 10,000 waiting envelopes: ${took.toFixed(1)} s`
}

/** Here each main loop carries only its own device's Mesh, as in the application. */
async function largeSnapshot(): Promise<string> {
  await using group = await MeshGroup.start(1, { ...overIroh, live: false })
  const [owner] = group.abc
  owner.write(6_000, { text: 'x'.repeat(10_000) })
  // `serve` is replaced while the device is stopped, so that the new start puts the app in a
  // thread and its work doesn't show up as blocks of this loop.
  await owner.stop()
  owner.serve = serveInThread
  await owner.start({ live: false })
  const { id, membership } = await group.join()
  await using joiner = await startJoiner(membership.root, group.connect.url)
  await group.refresh()
  // Prepared ahead of the watch and the clock, which then cover the transfer alone.
  const prepared = await owner.mesh.initialState.prepareInitialState()
  const bytes = prepared.manifest.chunks.reduce((sum, chunk) => sum + chunk.bytes, 0)
  const longestBlock = watchLoop()
  const took = await seconds(() =>
    Promise.all([joiner.longestBlock, owner.mesh.initialState.sendPreparedInitialState(id, prepared)]),
  )
  // The joiner's promise has already been awaited above; awaiting it again gives the same number.
  const blocks = `${longestBlock()} ms at the sender, ${await joiner.longestBlock} ms at the receiver`
  return `Mesh, a snapshot of ${(bytes / MIB).toFixed(0)} MiB: ${took.toFixed(1)} s, longest block of the loop ${blocks}`
}

if (import.meta.main) {
  await enterClosedWorld()
  for (const measure of [editToArrival, manyOperations, largeSnapshot, draining]) console.log(await measure())
}
