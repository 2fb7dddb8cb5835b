/*
 * Starts real child processes in a temporary folder and watches them from outside, once with the
 * real server script and once with a script that exits at once. The table of ports needs no
 * process.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { PATIENCE_MS, until } from '../../../tests/support/until.ts'
import { readShellDevPort, startShellDevServer } from './shell-dev-server.ts'

const shellFolder = mkdtempSync(join(tmpdir(), 'page-server-'))
after(() => rmSync(shellFolder, { recursive: true, force: true }))

test('the port of the page server is a port or nothing', () => {
  const cases: [given: string | undefined, port: number | null][] = [
    [undefined, 0],
    ['', 0],
    ['65535', 65_535],
    ['70000', null],
    ['-1', null],
    ['http', null],
    ['80.5', null],
  ]
  for (const [given, port] of cases) {
    const read = () => readShellDevPort({ QUORLIN_SHELL_DEV_PORT: given })
    if (port === null)
      assert.throws(read, { code: 'INVALID_ARGUMENT', message: /QUORLIN_SHELL_DEV_PORT.*valid TCP port/ })
    else assert.equal(read(), port)
  }
})

test('the real page server answers with the page, and ends when told', async () => {
  writeFileSync(join(shellFolder, 'index.html'), '<!doctype html><title>page</title>')
  // Port 0 leaves the choice to the server, so its address is known only once `ready` has
  // resolved.
  const server = startShellDevServer({ shellFolder, port: 0, readyTimeoutMs: PATIENCE_MS })
  assert.equal(server.url, null)
  await server.ready
  const page = await fetch(server.url!)
  assert.match(await page.text(), /<title>page<\/title>/)
  // Both calls share one end, so closing twice must not fail.
  await Promise.all([server.close(), server.close()])
  // The address can still be read after closing, so a fetch that fails is what shows that the
  // server has gone.
  const isGone = () =>
    fetch(server.url!).then(
      () => false,
      () => true,
    )
  await until('the server to end', isGone)
})

test('a page server that ends early says why', async () => {
  const script = join(shellFolder, 'broken.mjs')
  writeFileSync(script, 'console.error("port is taken"); process.exit(3)')
  const server = startShellDevServer({ shellFolder, port: 0, script })
  // Exit status 3 and the text from stderr must both reach the error.
  await assert.rejects(server.ready, /ended early \(3\):\nport is taken/)
})
