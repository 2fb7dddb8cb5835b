/*
 * Runs a real worker thread from source text to see how failures cross the thread boundary.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { WorkerPool } from './worker-pool.ts'

/**
 * The import has to be absolute, because a module from a `data:` URL has no folder to resolve a
 * relative path against.
 */
const WORKER = `
  import { serveOperations } from '${import.meta.resolve('./worker-pool.ts')}'
  serveOperations({
    double: (number) => 2 * number,
    refuse() { throw Object.assign(new Error('no'), { code: 'REFUSED', userMessage: 'Not now.' }) },
    die: () => process.exit(1),
  })
`

test('a failure keeps its code and sentence, and a thread that dies fails only its own operation', async () => {
  const entry = new URL(`data:text/javascript,${encodeURIComponent(WORKER)}`)
  // With one thread, `double` can succeed only on the replacement for the thread that died.
  const pool = new WorkerPool<{ double(number: number): number; refuse(): void; die(): void }>(entry, {
    size: 1,
  })
  const [, , doubled] = await Promise.all([
    assert.rejects(pool.run('refuse'), { code: 'REFUSED', message: 'no', userMessage: 'Not now.' }),
    assert.rejects(pool.run('die'), /ended unexpectedly/),
    pool.run('double', 21),
  ])
  assert.equal(doubled, 42)
})
