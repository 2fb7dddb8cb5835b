/*
 * Plays the agent's side of a socket to check how AgentSocket and a running command take what
 * arrives. Frames are built by hand and fed in, first correct ones cut at different places, then
 * ones that break the protocol.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { type Duplex, duplexPair } from 'node:stream'
import { test } from 'node:test'
import { startCommand } from './commands.ts'
import { AgentSocket, type GuestLink } from './guest-link.ts'

/**
 * `length` can be set apart from the payload, to announce more than follows. Its default counts
 * characters, which equals bytes for the ASCII used here.
 */
const frame = (kind: string, payload: string, length = payload.length) => {
  const header = Buffer.alloc(9)
  header.writeUInt32BE(length, 0)
  // Channel 1 is the first that a new AgentSocket hands out.
  header.writeUInt32BE(1, 4)
  header.write(kind, 8)
  return Buffer.concat([header, Buffer.from(payload)])
}
const started = frame('S', '{"pid":1}')

function commandOver(socket: Duplex) {
  // The account isn't root, so `startCommand` only touches `forUsers`.
  const link = { forUsers: new AgentSocket(socket) } as GuestLink
  const stored = {
    labels: {},
    image: { reference: '', digest: '', env: {} },
    account: { user: 'quorlin', env: {}, workdir: '/' },
  }
  return startCommand(link, stored, 'true', {})
}

test('frames are found wherever the stream is cut', async () => {
  const bytes = Buffer.concat([started, frame('O', 'hello'), frame('O', ''), frame('X', '{"code":0}')])
  const pairs = Array.from(bytes, (_, cut) => [bytes.subarray(0, cut), bytes.subarray(cut)])
  const byteByByte = Array.from(bytes, (byte) => Buffer.of(byte))
  for (const pieces of [...pairs, byteByByte]) {
    const [ours] = duplexPair()
    // The channel is open as soon as this returns, so the frames can follow without waiting.
    const running = commandOver(ours)
    for (const piece of pieces) ours.emit('data', piece)
    assert.partialDeepStrictEqual(await (await running).collect(), { success: true, stdout: 'hello' })
  }
})

/** The guest's root can take the agent's place and say what it likes. */
const LIES = {
  'a frame that never ends': [frame('O', '', 2 ** 31)],
  'an answer that is none': [frame('S', '{')],
  'one start after the other': [started, started],
  'an end without a start': [frame('X', '{"code":0}')],
  'output that nobody made room for': [started, ...Array(3).fill(frame('O', 'x'.repeat(7_000_000)))],
}

test('a guest that lies is let go of', async () => {
  for (const [lie, frames] of Object.entries(LIES)) {
    const [ours, theirs] = duplexPair()
    // Listened for before any frame is sent, or the event could be missed.
    const closed = once(ours, 'close')
    const running = commandOver(ours).then(async (stream) => {
      // Nothing is read until the socket has closed, so unread output adds up. Lies told before
      // the start reject `commandOver`, later ones `collect`.
      await closed
      return stream.collect()
    })
    for (const one of frames) theirs.write(one)
    await assert.rejects(running, { code: 'sandboxNotRunning' }, lie)
  }
})
