/*
 * Kills the host process, the supervisor or all processes of a guest at chosen moments, then
 * checks through the library what is left: state, processes, folders, loop devices and rows
 * written. One library, opened before the first test, serves them all, and each test uses sandbox
 * names of its own. The tests follow a guest through its `running.json`, which tells them that a
 * start has begun and which pids to kill.
 */
import assert from 'node:assert/strict'
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { after, before, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { commandLines, signalIfAlive } from '../../tests/support/installation/processes.ts'
import { PATIENCE_MS, until } from '../../tests/support/until.ts'
import { testAsOrdinaryUser } from './testing/test-as-ordinary-user.ts'
import { describeSandbox, openTestLibrary, type TestLibrary } from './testing/test-guest.ts'

let opened: TestLibrary

before(async () => {
  opened = await openTestLibrary()
})

// `opened` is still unset when opening failed; the optional call then does nothing.
after(() => opened?.[Symbol.asyncDispose]())

testAsOrdinaryUser(import.meta.filename)

/** Resolves with the last row that the guest had written for good. */
async function killWhileWriting(host: ChildProcess, alsoKill: () => Promise<number[]>): Promise<number> {
  let text = ''
  host.stdout!.setEncoding('utf8').on('data', (piece: string) => {
    text += piece
  })
  // Listens before anything is killed, since an event that has already passed would never be seen.
  const closed = once(host, 'close')
  // Twenty pieces mean nineteen complete rows, as the piece after the last newline is empty or
  // unfinished.
  while (text.split('\n').length < 20) {
    // Without `closed` in the race, a host that died silently would leave this waiting for data
    // for ever.
    await Promise.race([once(host.stdout!, 'data'), closed])
    if ((host.exitCode ?? host.signalCode) !== null) throw new Error('The host process ended by itself')
  }
  for (const pid of await alsoKill()) signalIfAlive(pid, 'SIGKILL')
  host.kill('SIGKILL')
  await closed
  // After `close` no more output arrives. The last piece is not a whole row: in `41\n42\n4` the
  // answer is 42, the last but one.
  return Number(text.split('\n').at(-2))
}

/**
 * Each function returns the pids to kill besides the host. It runs only after the rows have
 * arrived, when the note can be read.
 */
const killed = {
  'the host process': async () => [],
  'the host process and the supervisor': async (note: string) => [
    JSON.parse(await readFile(note, 'utf8')).supervisor.pid as number,
  ],
}

for (const [what, others] of Object.entries(killed)) {
  test(`when ${what} were killed, the next start ends what is left and finds all data`, async () => {
    const { library, home } = opened
    const name = `crash-${crypto.randomUUID().slice(0, 8)}`
    const folder = join(home, 'sandboxes', name)
    const program = join(import.meta.dirname, 'testing/test-host-process.ts')
    const host = spawn(process.execPath, [program, home, name], { stdio: ['ignore', 'pipe', 'inherit'] })
    const lastRow = await killWhileWriting(host, () => others(join(folder, 'running.json')))

    const found = await library.Sandbox.get(name)
    await found.stopWithTimeout(PATIENCE_MS)
    await found.refresh()
    assert.ok(['stopped', 'crashed'].includes(found.state), found.state)
    // The random part of the name limits the search to processes of this sandbox.
    assert.deepEqual(
      commandLines().filter((line) => line.includes(name)),
      [],
    )
    assert.deepEqual(await readdir(join(home, 'source', name)), [])

    const options = await describeSandbox(library, home, name)
    const again = await library.Sandbox.create(options)
    const { stdout } = await again.execWith('/usr/bin/tail', { args: ['-n', '1', '/state/rows'] })
    // The guest may have written further rows that this process had not read yet, so more is fine
    // and fewer means lost data.
    assert.ok(Number(stdout) >= lastRow, `${stdout} of ${lastRow}`)
    await again.stopWithTimeout(PATIENCE_MS)
  })
}

test('a guest whose host was killed ends although it has only begun to start', async () => {
  const { library, home, helper } = opened
  const agent = join(dirname(helper), '../lib/libkrunfw.so.5.6.1')
  const program = readFileSync(agent, 'utf8')
  // The one-second sleep, put before the program's own first line, holds the guest in its start
  // while the host is killed.
  writeFileSync(agent, `import time; time.sleep(1)\n${program}`)
  const note = join(home, 'sandboxes/early/running.json')
  const words = [join(import.meta.dirname, 'testing/test-host-process.ts'), home, 'early']
  const host = spawn(process.execPath, words, { stdio: ['ignore', 'ignore', 'inherit'] })
  await until('its start', () => existsSync(note) && /"running"/.test(readFileSync(note, 'utf8')))
  host.kill('SIGKILL')
  // Later tests start guests from the same file, so the original text has to be back.
  writeFileSync(agent, program)
  await until('its end', async () => (await library.Sandbox.get('early')).state === 'stopped')
})

test('a guest that is stopped at any moment of its start ends', async () => {
  const { library, home } = opened
  const options = await describeSandbox(library, home, 'unwanted')
  const note = join(home, 'sandboxes/unwanted/running.json')
  // Six moments: 0, 40, 80, 120, 160 and 200 ms after the note appears.
  for (let ms = 0; ms <= 200; ms += 40) {
    // A start that is stopped midway may reject. Catching it here, not at the later `await`,
    // avoids an unhandled rejection in between.
    const starting = library.Sandbox.create(options).catch(() => {})
    await until('its start', () => existsSync(note))
    await sleep(ms)
    await (await library.Sandbox.get('unwanted')).stopWithTimeout(PATIENCE_MS)
    await starting
  }
})

test('a guest whose processes were all killed has not ended before its disks are written', async () => {
  const { library, home } = opened
  const guest = await library.Sandbox.create(await describeSandbox(library, home, 'unwritten'))
  // Leaves 50 MB that may still be on their way to the disk when the processes die.
  await guest.execWith('/bin/sh', { args: ['-c', 'head -c 50000000 /dev/urandom > /state/large'] })
  const note = JSON.parse(await readFile(join(home, 'sandboxes/unwritten/running.json'), 'utf8'))
  for (const { pid } of [note.supervisor, ...Object.values<{ pid: number }>(note.processes)]) {
    signalIfAlive(pid, 'SIGKILL')
  }
  await until('the crash', async () => (await library.Sandbox.get('unwritten')).state === 'crashed')
  // The kernel offers `backing_file` only while a loop device is attached, and it holds the path
  // of the file behind it. The check ignores paths outside `home`, because a freed device may
  // already serve someone else.
  const files = Object.keys(note.loopDevices).map((device) => `/sys/block/${device}/loop/backing_file`)
  const disks = files.filter(existsSync).map((file) => readFileSync(file, 'utf8'))
  assert.deepEqual(
    disks.filter((disk) => disk.startsWith(home)),
    [],
  )
})
