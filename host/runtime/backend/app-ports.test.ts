/*
 * Exercises `AppPorts` with a real file in a temporary folder and real loopback sockets. Each new
 * instance reads the same file, so the test sees what was written down and not what one object
 * remembers.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdtempDisposableSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { AppPorts } from './app-ports.ts'

test('an app keeps its port, steps aside while it is in use, and shares none with another app', async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-ports-'))
  const path = join(folder.path, 'app-ports.json')
  writeFileSync(path, 'damaged')
  // The damaged file counts as empty, so a port is drawn and stored; the next instance must read
  // that one back.
  const own = await new AppPorts(path).allocate('plants')
  const ports = new AppPorts(path)
  assert.equal(await ports.allocate('plants'), own)

  const squatter = createServer().listen(own, '127.0.0.1')
  await once(squatter, 'listening')
  const spare = await ports.allocate('plants')
  await once(squatter.close(), 'close')
  assert.notEqual(spare, own)
  assert.equal(await ports.allocate('plants'), own)
  assert.equal(await ports.allocate('plants', [own]), spare)

  // Both ports of `plants` are drawn first and turned down as taken, so the counter from 21000 has
  // to supply one.
  const draws = [own, spare]
  let next = 21_000
  const other = await new AppPorts(path, () => draws.shift() ?? next++).allocate('recipes')
  assert.ok(other !== own && other !== spare)
})
