/*
 * Runs the probe against real loopback servers, a new one for each answer, to pin which status
 * codes count as ready and that a protocol switch gives false instead of a promise that never
 * settles.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { serveOnLoopback } from '../../../tests/support/loopback-server.ts'
import { probeHttpHealth } from './http-health.ts'

const answers: [number, boolean][] = [
  [200, true],
  [302, true],
  [404, false],
  [500, false],
]

test('an app is ready once it answers with success or a redirect', async () => {
  for (const [status, ready] of answers) {
    await using server = await serveOnLoopback((_, response) => response.writeHead(status).end())
    assert.equal(await probeHttpHealth(server.url), ready, String(status))
  }
})

test('an app that answers with another protocol is not ready, and holds nobody up', async () => {
  // A 101 answer raises no response event in Node's client, so the probe has to be settled by
  // another handler.
  await using server = await serveOnLoopback(({ socket }) =>
    socket.end('HTTP/1.1 101 Switching Protocols\r\nconnection: upgrade\r\nupgrade: websocket\r\n\r\n'),
  )
  assert.equal(await probeHttpHealth(server.url), false)
})
