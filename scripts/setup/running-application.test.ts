import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempDisposableSync, realpathSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { isRunning } from './running-application.mjs'

test('an application is known to run, however its path was given', async () => {
  using folder = mkdtempDisposableSync(join(realpathSync(tmpdir()), 'running-'))
  const main = join(folder.path, 'host', 'main.mjs')
  mkdirSync(join(folder.path, 'host'))
  writeFileSync(main, 'console.log("up"); setInterval(() => {}, 1000)')
  assert.equal(isRunning(main), false)
  for (const given of [main, 'host/main.mjs']) {
    const child = spawn(process.execPath, [given], {
      cwd: folder.path,
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    await once(child.stdout, 'data')
    assert.equal(isRunning(main), true)
    assert.equal(isRunning(join(folder.path, 'main.mjs')), false)
    child.kill()
    await once(child, 'exit')
  }
  assert.equal(isRunning(main), false)
})
