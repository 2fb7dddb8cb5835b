/*
 * Runs real locks on real folders. The first test sets a separate process against this one; the
 * other two use two lock objects in this process, one of them playing the application that is
 * ending. Those two push performance.now ahead by hand, so that minutes of waiting pass in a
 * moment.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { test } from 'node:test'
import { until } from '../../../tests/support/until.ts'
import { surroundings } from '../testing/test-surroundings.ts'
import { InstanceLock } from './instance-lock.ts'

test('one process has the folder, hears of each later one, and leaves it free however it ends', async (t) => {
  const around = surroundings(t)
  // Longer than any socket's own path may be.
  const folder = around.path('a-long-name'.repeat(12), 'data')
  const holder = around.write(
    'holder.mts',
    `import { InstanceLock } from ${JSON.stringify(import.meta.resolve('./instance-lock.ts'))}
     const lock = new InstanceLock(process.argv[2]!, (data) => console.log(JSON.stringify(data)))
     console.log(await lock.acquire({ first: true }))
     setInterval(() => {}, 1000)`,
  )
  const first = spawn(process.execPath, [holder, folder], { stdio: ['ignore', 'pipe', 'inherit'] })
  t.after(() => first.kill('SIGKILL'))
  let said = ''
  first.stdout.on('data', (text) => {
    said += text
  })
  await until('the first process holds the lock', () => said === 'true\n')

  const heard: unknown[] = []
  // push returns the new length, never false, so this lock answers that it stays.
  const lock = new InstanceLock(folder, (data) => heard.push(data))
  assert.equal(await lock.acquire({ root: folder }), false)
  await until('the first process heard', () => said === `true\n${JSON.stringify({ root: folder })}\n`)
  assert.equal(await new InstanceLock(around.path('other'), () => {}).acquire(null), true)

  // SIGKILL leaves no time to clean up: the socket file stays behind, and the next owner removes
  // it before it listens.
  first.kill('SIGKILL')
  await until('the lock is free', () => lock.acquire(null))
  assert.equal(await new InstanceLock(folder, () => {}).acquire('me too'), false)
  assert.deepEqual(heard, ['me too'])
  await lock.release()
  assert.equal(await lock.acquire(null), true)
  await lock.release()
})

test('a process that is started while the one before it ends takes its place, however long that takes', async (t) => {
  const folder = surroundings(t).path('data')
  // Bound before the mock is in place, or the replacement would call itself.
  const now = performance.now.bind(performance)
  let passed = 0
  t.mock.method(performance, 'now', () => now() + passed)
  // The first answer already takes 10 seconds, more than the 3 a silent holder gets, so it has to
  // extend the wait. The seventh makes 70 and releases the lock, within the limit of 120.
  const ending = new InstanceLock(folder, () => {
    passed += 10_000
    if (passed > 60_000) void ending.release()
    return false
  })
  assert.equal(await ending.acquire(null), true)
  const next = new InstanceLock(folder, () => {})
  assert.equal(await next.acquire(null), true)
  await next.release()
})

test('a process that is started while the one before it doesn’t end says so', async (t) => {
  const folder = surroundings(t).path('data')
  const now = performance.now.bind(performance)
  let passed = 0
  t.mock.method(performance, 'now', () => now() + passed)
  // Four answers use up the 120 seconds; the next round has no time left and fails without asking.
  const ending = new InstanceLock(folder, () => {
    passed += 30_000
    return false
  })
  assert.equal(await ending.acquire(null), true)
  await assert.rejects(new InstanceLock(folder, () => {}).acquire(null), { code: 'STILL_CLOSING' })
  await ending.release()
})
