/*
 * Drives an installed app from outside, through its windows, the keyboard, dialogs and the page's
 * bridge, and judges it by exit codes, output and files. The tests share one installation and run
 * in order: the first starts it, quits and starts it again, and the later ones rely on the page
 * that it leaves running.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { existsSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { bridgeMethods, channels, shellEvents } from '../host/core/ipc/channels.ts'
import { enterClosedWorld } from './support/closed-world.ts'
import { DIST } from './support/world/places.ts'

const world = await enterClosedWorld()
const quorlin = await world.install()

/**
 * The anchors keep "Plants" from matching a longer title such as "Plants 2". The name is read as a
 * regular expression.
 */
const windowNamed = (name: string) =>
  quorlin.until(`the window "${name}"`, () =>
    quorlin.xdotool('search', '--onlyvisible', '--name', `^${name}$`),
  )

test('a new person gets an app that runs, names it by keyboard, and finds it again', async () => {
  const page = await quorlin.start()
  const window = await windowNamed('Untitled app')
  // The mask drops the file type bits, which leaves the permissions: the folder is open to its
  // owner alone.
  assert.equal(statSync(quorlin.paths.globalRoot).mode & 0o777, 0o700)
  const address = await quorlin.appIsLive()
  assert.match(await (await fetch(address)).text(), /<title>blank canvas<\/title>/)

  await page.locator('input:focus').waitFor()
  // Selects the old name first, so that the typing replaces it instead of adding to it.
  await quorlin.xdotool('windowfocus', '--sync', window, 'key', '--window', '0', 'ctrl+a')
  await quorlin.xdotool('type', '--window', '0', 'Plants\n')
  await windowNamed('Plants')

  // The exit event gives code and signal: 0 and null mean that the second start ended by itself.
  assert.deepEqual(await once(quorlin.launch(), 'exit'), [0, null], 'a second start gives way to the first')
  await windowNamed('Plants')

  assert.equal(await quorlin.quit(), 0)
  assert.equal(quorlin.output.match(/\[workspace-shutdown\] \S+ finished/g)?.length, 12)
  await assert.rejects(fetch(address))

  await quorlin.start()
  await windowNamed('Plants')
  await quorlin.appIsLive()
})

test('the page reaches the desktop’s dialogs and the person’s own browser', async () => {
  const file = quorlin.surroundings.path('diagnostics.json')
  // Not awaited yet, since the export goes on only once its dialog is answered below.
  const exported = quorlin.call('diagnostics-export')
  const save = await quorlin.nextDialog()
  assert.equal(save.kind, 'save-file')
  save.choose(file)
  await exported
  assert.ok(existsSync(file))

  const confirmed = quorlin.page.evaluate('confirm("Water <all> & more?")')
  const question = await quorlin.nextDialog()
  assert.equal(question.text, 'Water <all> & more?')
  question.press('Cancel')
  assert.equal(await confirmed, false)

  await quorlin.page.evaluate('void window.open("https://help.example/")')
  assert.equal(await quorlin.nextOpenedAddress(), 'https://help.example/')
})

test('every channel has its handler, and every event a sender', async () => {
  // No schema takes a number, so nothing is done; a channel without a handler gives no such answer.
  const answers = await quorlin.page.evaluate(async (methods) => {
    const bridge = Reflect.get(globalThis, 'quorlin')
    // A rejection becomes its text, so a failing method appears beside its channel instead of
    // ending the whole Promise.all.
    const ask = (method: string) => bridge[method](0).then(({ code }: { code: string }) => code, String)
    return Promise.all(methods.map(async ([method, channel]) => [channel, await ask(method)]))
  }, Object.entries(bridgeMethods.invoke))
  assert.deepEqual(
    answers,
    channels.map((channel) => [channel, 'INVALID_REQUEST']),
  )

  // The bundle holds only what the start-up can reach.
  const bundle = readFileSync(join(DIST, 'host', 'application-start.mjs'), 'utf8')
  // Finds an event by its literal name, as in emit?.('name'; a name passed in a variable would
  // count as unsent.
  const isSent = (event: string) =>
    new RegExp(`(?:Event|emit)(?:\\?\\.)?\\(\\s*["'\`]${event}["'\`]`).test(bundle)
  assert.deepEqual(
    shellEvents.filter((event) => !isSent(event)),
    [],
  )
})
