/*
 * Checks that a body is joined whole within its limit, that reading stops at the first piece past
 * it, and that many tiny pieces don't pile up in memory.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readBoundedBody } from './bounded-body.ts'

const oversized = () => new Error('oversized')

test('a body is read whole up to its limit, and not a piece further', async () => {
  let sent = 0
  async function* send() {
    for (const piece of ['ab', '', 'c', 'defg']) {
      sent++
      yield Buffer.from(piece)
    }
  }
  assert.equal((await readBoundedBody(send(), 7, oversized)).toString(), 'abcdefg')
  assert.equal((await readBoundedBody(null, 7, oversized)).length, 0)
  sent = 0
  await assert.rejects(readBoundedBody(send(), 2, oversized), /oversized/)
  // The limit is 2: `ab` fills it, the empty piece adds nothing, and `c` would make 3. So `defg`
  // is never asked for.
  assert.equal(sent, 3)
})

test('a body that comes byte by byte takes no more memory than its bytes', async () => {
  const length = 1_000_000
  const before = process.memoryUsage().heapUsed
  let most = 0
  async function* send() {
    for (let sent = 0; sent < length; sent++) {
      yield Buffer.of(sent % 256)
      if (sent % 100_000 === 0) most = Math.max(most, process.memoryUsage().heapUsed - before)
    }
  }
  const body = await readBoundedBody(send(), length, oversized)
  assert.deepEqual([body.length, body.at(-1)], [length, (length - 1) % 256])
  // At 90 bytes for each piece kept, a million would take about 90 MB and break this bound.
  assert.ok(most < 50e6, `${most} bytes`)
})
