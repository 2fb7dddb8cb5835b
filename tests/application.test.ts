import assert from 'node:assert/strict'
import { once } from 'node:events'
import { statSync } from 'node:fs'
import { after, before, test } from 'node:test'
import { RunningApplication, until } from './support/running-application.ts'

let quorlin: RunningApplication

before(async () => {
  quorlin = await RunningApplication.open()
})
after(() => quorlin.close())

test('a new person gets an app that runs, names it by keyboard, and finds it again', async () => {
  const first = quorlin.start()
  const window = await until('the window', () => quorlin.windowNamed('Untitled app'))
  assert.equal(statSync(quorlin.root).mode & 0o777, 0o700)
  assert.match(await until('the app’s page', () => quorlin.appPage()), /<title>blank canvas<\/title>/)

  await until('the app to have its name', async () => {
    quorlin.xdotool('windowfocus', window, 'key', '--window', '0', 'ctrl+a')
    quorlin.xdotool('type', '--window', '0', 'Plants')
    quorlin.xdotool('key', '--window', '0', 'Return')
    await new Promise((resolve) => setTimeout(resolve, 1500))
    return quorlin.apps()[0]?.name === 'Plants'
  })
  await until('the title to follow', () => quorlin.windowNamed('Plants'))

  const second = quorlin.start()
  assert.deepEqual(await once(second, 'exit'), [0, null])
  assert.equal(first.exitCode, null)

  first.kill('SIGTERM')
  assert.deepEqual(await once(first, 'exit'), [0, null])
  const stages = [...first.output().matchAll(/\[workspace-shutdown\] (\S+) finished/g)].map(
    ([, stage]) => stage,
  )
  assert.equal(stages.length, 12)
  assert.equal(await quorlin.appPage(), null)

  quorlin.start()
  await until('the same app', () => quorlin.windowNamed('Plants'))
  await until('its page', () => quorlin.appPage())
})
