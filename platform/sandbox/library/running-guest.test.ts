/*
 * Checks that `RunningGuest.stop` gives up on a supervisor that hangs but waits for one whose
 * guest is still writing. A shell that ignores SIGTERM plays the supervisor, and a handmade
 * `running.json` sets the phase.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempDisposableSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { RunningGuest } from './running-guest.ts'

/** A supervisor that takes a second to end, whatever it is told. */
async function endingGuest(folder: string, phase: string) {
  const supervisor = spawn('sh', ['-c', 'trap "" TERM; echo; sleep 1'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  // The shell prints only after its trap is set, so no SIGTERM can come too early.
  await once(supervisor.stdout, 'data')
  const started = Number(
    readFileSync(`/proc/${supervisor.pid}/stat`, 'utf8').split(') ').pop()!.split(' ')[19],
  )
  const note = {
    phase,
    supervisor: { pid: supervisor.pid, started },
    processes: {},
    madeFolders: [],
    loopDevices: {},
  }
  writeFileSync(join(folder, 'running.json'), JSON.stringify(note))
  return new RunningGuest(folder)
}

test('the time for a stop is for processes that don’t end, not for data on its way to a slow disk', async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-ending-'))
  const hanging = await endingGuest(folder.path, 'draining')
  await assert.rejects(hanging.stop(100), /did not end in time/)
  // The new note replaces the first one in the same folder. In this phase the disk's patience of
  // 30 seconds outlasts the 100 ms.
  const writing = await endingGuest(folder.path, 'writing')
  await writing.stop(100)
  assert.equal(await writing.state(), 'stopped')
})
