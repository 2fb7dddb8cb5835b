import assert from 'node:assert/strict'
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  cpSync,
  mkdirSync,
  mkdtempDisposableSync,
  readdirSync,
  realpathSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { root } from '../project-files.ts'
import { isRunning } from './running-application.mjs'

/** A folder whose `dist/` holds an application, and a way to start that. */
function builtFolder() {
  // `/proc` gives working folders with links resolved, so a linked temporary folder would never
  // compare equal.
  const folder = mkdtempDisposableSync(join(realpathSync(tmpdir()), 'running-'))
  const main = join(folder.path, 'dist', 'host', 'main.mjs')
  mkdirSync(dirname(main), { recursive: true })
  writeFileSync(main, 'console.log("up"); setInterval(() => {}, 1000)')
  async function start(given = main) {
    const child = spawn(process.execPath, [given], {
      cwd: folder.path,
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    // The first output shows that the child is running its script, so its command line can be read
    // by then.
    await once(child.stdout, 'data')
    const end = async () => {
      child.kill()
      // Without this wait the process could still be listed when the test checks that nothing
      // runs.
      await once(child, 'exit')
    }
    return { [Symbol.asyncDispose]: end }
  }
  return { path: folder.path, main, start, [Symbol.dispose]: () => folder.remove() }
}

test('an application is known to run, however its path was given', async () => {
  using folder = builtFolder()
  const { main, start } = folder
  assert.equal(isRunning(main), false)
  for (const given of [main, 'dist/host/main.mjs']) {
    await using _running = await start(given)
    assert.equal(isRunning(main), true)
    assert.equal(isRunning(join(folder.path, 'main.mjs')), false)
  }
  assert.equal(isRunning(main), false)
})

test('nothing is built under a running application', async () => {
  using folder = builtFolder()
  for (const name of readdirSync(root)) {
    if (name !== 'scripts' && name !== 'dist') symlinkSync(join(root, name), join(folder.path, name))
  }
  // Copied, not linked: Node resolves links for `import.meta.url`, and the scripts would take the
  // real project for their root.
  cpSync(join(root, 'scripts'), join(folder.path, 'scripts'), { recursive: true })
  await using _running = await folder.start()
  const { status, stderr } = spawnSync(process.execPath, ['scripts/build.ts'], {
    cwd: folder.path,
    encoding: 'utf8',
  })
  assert.deepEqual([status, stderr], [1, 'Quorlin is running from this folder. Quit it, then try again.\n'])
  // The build must refuse before it writes anything to `dist/`.
  assert.deepEqual(readdirSync(join(folder.path, 'dist')), ['host'])
})
