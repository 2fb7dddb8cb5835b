/*
 * Checks what counts toward a guest's memory limit and which process is killed when it is
 * exceeded. The tests share one sandbox with 512 MiB, so each has to free what it took. Their
 * scripts run in the guest and print what they saw; comparing stdout and stderr together makes an
 * unexpected error message fail the test too.
 */
import assert from 'node:assert/strict'
import { dirname } from 'node:path'
import { after, before, test } from 'node:test'
import type { RunningSandbox } from './sandbox.ts'
import { testAsOrdinaryUser } from './testing/test-as-ordinary-user.ts'
import { describeSandbox, openTestLibrary, type TestLibrary } from './testing/test-guest.ts'

let opened: TestLibrary
/** It may use 512 MiB. */
let sandbox: RunningSandbox

before(async () => {
  opened = await openTestLibrary()
  const options = await describeSandbox(opened.library, opened.home, 'memory')
  const hostPath = dirname(process.execPath)
  // Brings the Node that runs this test into the guest, as `/node/node`.
  const mounts = [...options.mounts, { kind: 'bind' as const, hostPath, guestPath: '/node', readonly: true }]
  sandbox = await opened.library.Sandbox.create({ ...options, mounts })
})

// `opened` is still unset if opening the library failed.
after(() => opened?.[Symbol.asyncDispose]())

// That user has no session manager, so no control group: the helper enforces the limit itself.
testAsOrdinaryUser(import.meta.filename)

const node = (script: string) => sandbox.execWith('/node/node', { args: ['--eval', script] })
const python = (script: string) =>
  sandbox.execWith('/usr/bin/python3', { args: ['-c', script], timeoutMs: 120_000 })

test('Node sizes its heap by the guest’s memory', async () => {
  const { stdout } = await node(
    'console.log(JSON.stringify([os.totalmem(), v8.getHeapStatistics().heap_size_limit]))',
  )
  const [total, heap] = JSON.parse(stdout)
  assert.equal(total, 512 * 2 ** 20)
  assert.ok(heap <= total, stdout)
})

test('memory that is only reserved does not count', async () => {
  // The workers' timers would keep the script running, so it exits by itself once all eight are
  // online.
  const { stdout, stderr } = await node(`
    const idle = () => new worker_threads.Worker('setInterval(() => {}, 1000)', { eval: true })
    Promise.all(Array.from({ length: 8 }, () => events.once(idle(), 'online'))).then(() => {
      console.log('online')
      process.exit()
    })`)
  assert.equal(stdout + stderr, 'online\n')
})

// The kernel's own killer, in a control group, looks at mapped memory alone and may take the agent.
const withoutControlGroup = { skip: process.getuid?.() === 0 && 'root’s guests are in a control group' }

test('files in memory count, though no process has them mapped', withoutControlGroup, async () => {
  // The nameless file alone, 600 MiB, is over the limit. Then three files of 60 MiB and a process
  // with 400 MiB make 580, though the process by itself would fit. The files are deleted at the
  // end, as they would outlive the script and burden the next test.
  const { stdout, stderr } = await python(`
import os, signal
def outcome_of(work):
    pid = os.fork()
    if pid == 0:
        work()
        signal.pause()
    return os.wait()[1]
def fill(file, mib):
    for _ in range(mib): os.write(file, bytes(1 << 20))
def hold_nameless_file():
    fill(os.memfd_create('large'), 600)
def hold_memory():
    own = b'x' * (400 << 20)
    signal.pause()
print(outcome_of(hold_nameless_file) == signal.SIGKILL)
for folder in ('/tmp', '/var/tmp', '/dev/shm'):
    fill(os.open(f'{folder}/large', os.O_CREAT | os.O_WRONLY), 60)
print(outcome_of(hold_memory) == signal.SIGKILL)
for folder in ('/tmp', '/var/tmp', '/dev/shm'): os.unlink(f'{folder}/large')`)
  assert.equal(stdout + stderr, 'True\nTrue\n')
})

test('processes count together, what they share counts once, and the largest is killed', async () => {
  // Shared 150, four times 5, then 250 and 150 MiB make 570, which is over the limit; without the
  // largest, 320 are left. Each child closes its end of the pipe once its memory is filled, and
  // the parent's read returns on that, so the children grow one after another.
  const { stdout, stderr } = await python(`
import os, signal
shared = b'x' * (150 << 20)
def hold(mib):
    ready, tell = os.pipe()
    pid = os.fork()
    if pid == 0:
        own = b'x' * (mib << 20)
        os.close(tell)
        signal.pause()
    os.close(tell)
    os.read(ready, 1)
    return pid
small = [hold(5) for _ in range(4)]
largest, other = hold(250), hold(150)
print(os.wait() == (largest, signal.SIGKILL))
for pid in [*small, other]:
    os.kill(pid, signal.SIGTERM)
    print(os.waitpid(pid, 0)[1])`)
  // A status of 15 means that the script's own SIGTERM ended the process, so the other five were
  // still alive after the largest was killed.
  assert.equal(stdout + stderr, `True\n${'15\n'.repeat(5)}`)
})
