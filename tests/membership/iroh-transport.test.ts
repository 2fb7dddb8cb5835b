/*
 * Checks the Iroh transport between real endpoints on one machine. Some tests run both devices in
 * this process through startDevice; others fork the second one from a peer script, so that it can
 * be killed and started again with the same secret file. A forked child reports the result of its
 * transport's start as its first message, and the tests wait for that before they dial. Messages
 * arrive in the list that startDevice fills, and the tests poll it. The temporary folder is
 * shared, so each test that saves a secret there uses a file name of its own.
 */
import assert from 'node:assert/strict'
import { fork } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { withDeadline } from '../../host/core/async/deadline.ts'
import { loadIrohBinding } from '../../host/mesh/transport/iroh-binding.ts'
import { FILE_SERVE_LIMIT } from '../../host/mesh/transport/iroh-files.ts'
import { textBytes } from '../../host/mesh/transport/iroh-streams.ts'
import {
  createIrohTransport,
  IROH_MESSAGE_MAX_BYTES,
  type IrohTransport,
} from '../../host/mesh/transport/iroh-transport.ts'
import {
  type FileAnswer,
  type FileFetchResult,
  SYNC_MESSAGE_ALPN,
  type TransportMessage,
  type TransportPeer,
} from '../../host/mesh/transport/sync-transport.ts'
import type { SignedFileRequest } from '../../runtime/app-sync/protocol/file-transfer.mts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { endOf, until } from '../support/until.ts'

// Even without relays, Iroh asks public discovery servers.
await enterClosedWorld()

const MIB = 1024 * 1024
const folder = mkdtempSync(join(tmpdir(), 'transport-'))

/**
 * Starts a device in this process and stops it when the test ends. The handler is set before the
 * start, so that no early message is missed. The returned peer has the device id 'peer' for
 * whichever device it describes, so one sender can address only one such device at a time.
 */
async function startDevice(t: TestContext) {
  const warnings: string[] = []
  const received: TransportMessage[] = []
  const transport = createIrohTransport({
    relayMode: 'disabled',
    log: ({ message }) => warnings.push(message),
  })
  t.after(() => transport.stop())
  transport.onMessage((message) => received.push(message))
  const info = await transport.start()
  return { transport, warnings, received, info, peer: { deviceId: 'peer', transport: { iroh: info } } }
}

/**
 * Collects the chunks by their offset. A Map keeps the order of insertion, so joining its values
 * gives the file only if the chunks came in ascending order.
 */
async function fetchFrom(transport: IrohTransport, peer: TransportPeer, bytes: number, offset = 0) {
  const chunks = new Map<number, Buffer>()
  const request = { request: { bytes, offset }, signature: '' } as SignedFileRequest
  const result = await transport.files.fetch(peer, request, { onChunk: (at, chunk) => chunks.set(at, chunk) })
  return { result, chunks }
}

test('two processes exchange messages and a file, and keep their endpoint ids over a restart', async (t) => {
  const { transport, received, info } = await startDevice(t)
  const [secretPath, file] = [join(folder, 'sync-transport.secret.json'), join(folder, 'photo')]
  const content = randomBytes(2.5 * MIB)
  writeFileSync(file, content)

  const endpointIds: string[] = []
  for (const text of ['first run', 'second run']) {
    // An empty execArgv keeps the child from inheriting the flags of the test process.
    const child = fork(join(import.meta.dirname, 'iroh-peer.ts'), [secretPath, file], { execArgv: [] })
    t.after(() => child.kill())
    const [iroh] = await once(child, 'message', { signal: endOf(child) })
    endpointIds.push(iroh.endpointId)
    const peer = { deviceId: 'other', transport: { iroh } }
    // The second run is a new process under the same device id. Without this, connect could hand
    // back the connection to the process that has ended.
    transport.invalidatePeer('other')
    await transport.connect(peer)
    await transport.send('other', { text, replyTo: info })
    // Taking the echo out of the list keeps the second round from mistaking the first echo for its
    // own.
    assert.deepEqual(await until('the echo', () => received.pop()), {
      peerId: iroh.endpointId,
      endpointId: iroh.endpointId,
      message: { echo: text },
    })

    const { result, chunks } = await fetchFrom(transport, peer, content.length)
    // The 2.5 MiB come in chunks of 1 MiB, so they start at 0, 1 and 2 MiB, and the last one holds
    // the remaining half.
    assert.deepEqual([result, [...chunks.keys()]], [{ outcome: 'complete' }, [0, MIB, 2 * MIB]])
    assert(Buffer.concat([...chunks.values()]).equals(content))
    // Closing the channel is the peer script's signal to stop its transport. It calls no exit, so
    // code 0 without a signal means that nothing was left to keep it running.
    child.disconnect()
    assert.deepEqual(await once(child, 'exit'), [0, null], 'a stopped transport lets its process end')
  }
  assert.equal(endpointIds[0], endpointIds[1])
  // The mask leaves the permission bits: the owner may read and write the secret, and nobody else
  // may.
  assert.equal(statSync(secretPath).mode & 0o777, 0o600)
})

test('a connection that comes while the transport stops is left alone: it would keep the process for ever', async (t) => {
  const { Endpoint } = await loadIrohBinding()
  const next = Promise.withResolvers()
  // Replaced before the device starts, so that its wait for a connection hangs on a promise that
  // the test resolves by hand.
  t.mock.method(Endpoint.prototype, 'acceptNext', () => next.promise)
  const { transport } = await startDevice(t)
  const stopped = transport.stop()
  await until('the stop', () => !transport.status().started)
  const accept = t.mock.fn(() => next.promise)
  // The status already says stopped, but stop() has not been awaited yet. The fake connection
  // falls into this gap, and its accept must not be called.
  next.resolve({ accept })
  await stopped
  assert.equal(accept.mock.callCount(), 0)
})

test('a killed device comes back on the port that it had last', async (t) => {
  const secretPath = join(folder, 'killed.secret.json')
  async function startAndKill(...options: string[]) {
    const peerScript = join(import.meta.dirname, 'iroh-peer.ts')
    // The script doubles as the file to serve, because the peer reads one at its start and this
    // test fetches none.
    const child = fork(peerScript, [secretPath, peerScript, ...options], { execArgv: [] })
    t.after(() => child.kill())
    const [iroh] = await once(child, 'message', { signal: endOf(child) })
    // SIGKILL leaves no time for tidying up, so the port must have been saved while the device was
    // running.
    child.kill('SIGKILL')
    await once(child, 'exit')
    return iroh.directAddresses
  }
  // The extra argument makes the first process start, stop and start again before it reports. The
  // port must therefore outlast an orderly stop as well as the kill, and the second process must
  // report the same addresses.
  const before = await startAndKill('restarts')
  assert.notDeepEqual(before, [])
  assert.deepEqual(await startAndKill(), before)
})

test('a device that vanished and is back on another port can be dialled once it has dialled this one', async (t) => {
  const { transport, received, info } = await startDevice(t)
  const [secretPath, peerScript] = [
    join(folder, 'moved.secret.json'),
    join(import.meta.dirname, 'iroh-peer.ts'),
  ]
  const child = fork(peerScript, [secretPath, peerScript], { execArgv: [] })
  t.after(() => child.kill())
  const [iroh] = await once(child, 'message', { signal: endOf(child) })
  await transport.connect({ deviceId: 'other', iroh })
  // The peer answers by dialling the address in replyTo, so the echo proves that there is a
  // connection in each direction.
  await transport.send('other', { text: 'Hello', replyTo: info })
  await until('a connection each way', () => received.length === 1)
  child.kill('SIGKILL')
  await once(child, 'exit')

  // The secret stays, so the endpoint id is the same, but the device no longer knows its former
  // port.
  rmSync(`${secretPath}.port`)
  const moved = createIrohTransport({ secretPath, relayMode: 'disabled' })
  t.after(() => moved.stop())
  const movedInfo = await moved.start()
  assert.equal(movedInfo.endpointId, iroh.endpointId)
  await moved.connect({ deviceId: 'asker', iroh: info })
  // The entry for 'other' still belongs to the killed process and is dropped to force a new dial.
  // The deadline turns a dial that hangs into a failure.
  transport.invalidatePeer('other')
  await withDeadline(transport.connect({ deviceId: 'other', iroh: movedInfo }), 10_000, 'The dial')
})

test('an oversized message costs only itself, and hundreds after it arrive in order', async (t) => {
  const [sender, receiver] = [await startDevice(t), await startDevice(t)]
  await sender.transport.connect(receiver.peer)
  // Whether the sender notices depends on how much was still unsent when the receiver stopped reading.
  await Promise.allSettled([sender.transport.send('peer', 'x'.repeat(IROH_MESSAGE_MAX_BYTES))])
  const numbers = Array.from({ length: 300 }, (_, index) => index + 1)
  // Each send is awaited before the next begins, so the numbers leave in the order in which they
  // are expected.
  for (const number of numbers) await sender.transport.send('peer', number)
  await until('all have arrived', () => receiver.received.length === numbers.length)
  assert.deepEqual(
    receiver.received.map(({ message }) => message),
    numbers,
  )
  // The text alone has as many characters as a message may have bytes, so the least wrapping takes
  // it over the limit. It must cause one warning, and none of the 300 numbers may cause another.
  assert.deepEqual(receiver.warnings, ['Iroh message read failed: Message is oversized'])
})

test('hundreds of messages in a burst wait for no garbage collection', async (t) => {
  const { transport, received, info } = await startDevice(t)
  const peerScript = join(import.meta.dirname, 'iroh-peer.ts')
  const child = fork(peerScript, [join(folder, 'burst.secret.json'), peerScript], {
    // So much room that nothing is collected meanwhile.
    execArgv: ['--min-semi-space-size=64'],
  })
  t.after(() => child.kill())
  const [iroh] = await once(child, 'message', { signal: endOf(child) })
  await transport.connect({ deviceId: 'other', iroh })
  // All 300 sends begin before one is awaited, unlike in the test above. The order of the echoes
  // is left open here; only their number counts.
  const sending = Array.from({ length: 300 }, (_, text) => transport.send('other', { text, replyTo: info }))
  await until('all echoes', () => received.length === 300, { seconds: 60 })
  await Promise.all(sending)
})

test('junk costs only itself, and a claimed device id gives no way to that device’s messages', async (t) => {
  const receiver = await startDevice(t)
  const iroh = await loadIrohBinding()
  // A bare endpoint takes the place of a transport, because it can write raw bytes that a
  // transport's send would not produce.
  const stranger = await iroh.Endpoint.bind({}, iroh.RelayMode.disabled())
  t.after(() => stranger.close())
  const address = iroh.EndpointTicket.fromString(receiver.info.ticket).endpointAddr()
  const connection = await stranger.connect(address, textBytes(SYNC_MESSAGE_ALPN))
  for (const text of ['{ junk', '{"deviceId":"owner"}']) {
    const { send } = await connection.openBi()
    await send.writeAll(textBytes(text))
    await send.finish()
  }
  // Only the second text is valid JSON, so exactly one message gets through, and the junk before
  // it must not end the connection.
  await until('the second message', () => receiver.received.length === 1)
  assert.match(receiver.warnings.join(), /^Iroh message read failed/)
  // The stranger is connected and has called itself owner. Were the claim believed, this send
  // would go to the stranger instead of failing.
  await assert.rejects(receiver.transport.send('owner', {}), /not connected to peer owner/)
})

test('a connection is reused, and one that was invalidated while it was dialled is not kept', async (t) => {
  const [{ transport }, { info }] = [await startDevice(t), await startDevice(t)]
  // Holds the id and the direct addresses without the ticket, and lies directly under iroh instead
  // of under transport; this form must be enough for a dial too.
  const peer = {
    deviceId: 'peer',
    iroh: { endpointId: info.endpointId, directAddresses: info.directAddresses },
  }
  const dialling = transport.connect(peer)
  // The dial has not been awaited, so the invalidation overtakes it. Keeping its connection would
  // undo the invalidation, hence the rejection.
  transport.invalidatePeer('peer')
  await assert.rejects(dialling, /superseded/)
  assert.equal((await transport.connect(peer)).endpointId, info.endpointId)
  assert.equal((await transport.connect(peer)).reused, true)
})

test('a fetch resumes at its offset, goes by the holder’s size, and tells a refusal from a failure', async (t) => {
  const [{ transport }, holder] = [await startDevice(t), await startDevice(t)]
  // Both bounds are inclusive while the end of subarray is not, hence the + 1.
  const read = async (first: number, last: number) => Buffer.from('0123456789').subarray(first, last + 1)
  // Each row holds the holder's answer, the offset asked for, the expected result and the text
  // received. The request always names 10 bytes, but the holder's numbers decide: with 9 bytes
  // from 4 the text is '45678', and with 3 bytes from 0 it is '012', although offset 4 was asked
  // for. A start equal to the size completes without a chunk.
  const cases: [FileAnswer, number, FileFetchResult | RegExp, string][] = [
    [{ ok: true, source: { bytes: 10, start: 4, read } }, 4, { outcome: 'complete' }, '456789'],
    [{ ok: true, source: { bytes: 10, start: 10, read } }, 10, { outcome: 'complete' }, ''],
    [{ ok: false, code: 'FILE_MISSING' }, 0, { outcome: 'refused', code: 'FILE_MISSING' }, ''],
    [{ ok: true, source: { bytes: 9, start: 4, read } }, 4, { outcome: 'complete' }, '45678'],
    [{ ok: true, source: { bytes: 3, start: 0, read } }, 4, { outcome: 'complete' }, '012'],
    [
      { ok: true, source: { bytes: 10, start: 0, read: () => Promise.reject(new Error('gone')) } },
      0,
      /"failed"/,
      '',
    ],
  ]
  for (const [answer, offset, expected, text] of cases) {
    holder.transport.files.serve(() => answer)
    const { result, chunks } = await fetchFrom(transport, holder.peer, 10, offset)
    if (expected instanceof RegExp) assert.match(JSON.stringify(result), expected)
    else assert.deepEqual(result, expected)
    assert.equal([...chunks.values()].join(''), text)
  }
})

test('a holder that serves four requests is busy, and a waiting fetch can be aborted', async (t) => {
  const [{ transport }, holder] = [await startDevice(t), await startDevice(t)]
  // Stays unresolved until the end, so each request that reaches the handler keeps its place.
  const answer = Promise.withResolvers<FileAnswer>()
  let asked = 0
  holder.transport.files.serve(() => {
    asked++
    return answer.promise
  })
  const abort = new AbortController()
  const request = { request: { bytes: 1, offset: 0 }, signature: '' } as SignedFileRequest
  const waiting = Array.from({ length: FILE_SERVE_LIMIT }, () =>
    transport.files.fetch(holder.peer, request, { onChunk: () => {}, signal: abort.signal }),
  )
  await until('four are being served', () => asked === FILE_SERVE_LIMIT)
  // The held answers use up the limit, so one more request is refused at once instead of being
  // queued.
  assert.deepEqual((await fetchFrom(transport, holder.peer, 1)).result, { outcome: 'refused', code: 'BUSY' })
  abort.abort()
  for (const result of await Promise.all(waiting))
    assert.deepEqual(result, { outcome: 'failed', error: 'aborted' })
  // Lets the holder's waiting handlers finish before the devices are stopped.
  answer.resolve({ ok: false, code: 'FILE_MISSING' })
})

test('a damaged secret file fails the start and is left as it is', async () => {
  const secretPath = join(folder, 'damaged.secret.json')
  for (const [text, message] of [
    ['{}', /has no Iroh secret key/],
    ['{', /is not valid JSON/],
  ] as const) {
    writeFileSync(secretPath, text)
    await assert.rejects(createIrohTransport({ secretPath }).start(), {
      code: 'TRANSPORT_SECRET_INVALID',
      message,
    })
    // A fresh key written over the damaged file would give the device another endpoint id, so the
    // text must be unchanged.
    assert.equal(readFileSync(secretPath, 'utf8'), text)
  }
})
