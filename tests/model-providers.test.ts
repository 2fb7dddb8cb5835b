import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readdirSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { test } from 'node:test'
import { PROVIDER_IDS } from '../host/assistant/engines/engine-catalog.ts'
import { agentPaths } from '../host/assistant/models/agent-paths.ts'
import { EngineRegistry } from './stand-ins/engine/engine-registry.ts'
import { ScriptedEngine } from './stand-ins/engine/scripted-engine.ts'
import { ScriptedModel } from './stand-ins/model/scripted-model.ts'
import { enterClosedWorld, type Installation } from './support/closed-world.ts'
import { signalIfAlive } from './support/installation/processes.ts'
import { recordShownTexts } from './support/installation/shown-texts.ts'
import { pinnedEngine, pinnedEngineVariables } from './support/pinned-engines.ts'
import { until } from './support/until.ts'

const world = await enterClosedWorld()

/**
 * Each key is a distinctive word, so a hit in a process, a file or the output can only be a leak.
 */
const KEYS = { Codex: 'made-up-codex-key-7f3a', Claude: 'made-up-claude-key-91bc' }
const files = {
  'quorlin.json': JSON.stringify({ version: 2, app: { command: ['node', 'server.js'] } }),
  'server.js': `require('node:http').createServer((_, answer) => answer.end('Hello')).listen(process.env.PORT)`,
}

/**
 * The app's name matters: the first test looks for it to prove that its search through the files
 * works.
 */
async function install(options: Parameters<typeof world.install>[0] = {}): Promise<Installation> {
  const quorlin = await world.install(options)
  await quorlin.addApp({ name: 'Plants', files })
  return quorlin
}

/**
 * Opens the settings and returns a lookup for the provider cards. The lookup is bound to the page
 * it was made on, so it must be made again after a new start.
 */
async function openProviders({ page }: Installation) {
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  return (name: string) => {
    const card = page.getByRole('region', { name })
    return {
      card,
      // The exact name matters, because 'Connect' would otherwise match 'Disconnect' as well.
      press: (button: string) => card.getByRole('button', { name: button, exact: true }).click(),
      shows: (text: string) => card.getByText(text, { exact: true }).waitFor(),
    }
  }
}

/** The command lines of the world's processes that hold this word. */
function commandsWith(word: string): string[] {
  // The doubled w keeps ps from cutting long command lines, where a word past the cut would be
  // missed.
  const { stdout } = spawnSync('ps', ['-eww', '-o', 'args='], { encoding: 'utf8' })
  return stdout.split('\n').filter((line) => line.includes(word))
}

test('both engines are installed, get a key and list their models; all that outlasts a restart', async () => {
  await using registry = await EngineRegistry.start()
  await using model = await ScriptedModel.start()
  for (const { release, tarball } of PROVIDER_IDS.map(pinnedEngine)) registry.offer(release.package, tarball)
  await using quorlin = await install({
    environment: { ...registry.variables, QUORLIN_MODEL_URL: model.url },
  })
  const installed = join(agentPaths(quorlin.paths.globalRoot).engineDir, 'installed-clis')
  // Such names belong to installs under way: they are there after the kill and must be gone once
  // both installs have finished.
  const remains = () =>
    readdirSync(installed, { recursive: true }).filter((name) => name.includes('.install-'))

  await quorlin.start()
  // The stalled registry holds the download open, so the kill is sure to fall in the middle of an
  // install.
  registry.stalled = true
  await (await openProviders(quorlin))('Codex').press('Install')
  await quorlin.until('the download', () => registry.downloads > 0)
  await quorlin.kill()
  assert.notDeepEqual(remains(), [])
  registry.stalled = false

  const page = await quorlin.start()
  const provider = await openProviders(quorlin)
  // The last lines of a flow are shown for less than a second.
  const everShown = await recordShownTexts(page)
  for (const [name, key] of Object.entries(KEYS)) {
    const { card, press, shows } = provider(name)
    await shows('Not installed')
    await press('Install')
    // Fetching, unpacking and checking half a gigabyte takes minutes beside other tests.
    await card.getByRole('button', { name: 'Use an API key instead' }).click({ timeout: 15 * 60_000 })
    // The spaces must be trimmed before the key is saved: the model's first request is expected to
    // carry the key without them.
    await card.getByLabel(`${name} API key`).fill(` ${key} `)
    await press('Save key')
    await shows('Connected · API key')
  }
  assert.deepEqual(remains(), [])
  const shown = await everShown()
  for (const name of ['Codex', 'Claude Code']) {
    // The three texts must have been shown in this order with nothing but white space between
    // them.
    assert.match(
      shown,
      new RegExp(`Downloading ${name} .*\\s+Verifying ${name}…\\s+${name} installed for Quorlin`),
    )
  }
  await page.keyboard.press('Escape')

  const { models } = await quorlin.call('models')
  // The model must support reasoning, because its thinking level is set below.
  const chosen = models.findLast(({ provider, reasoning }) => provider === 'openai' && reasoning)!
  assert.ok(models.some(({ provider, reasoning }) => provider === 'anthropic' && reasoning))
  await page.getByRole('button', { name: /^Select model/ }).click()
  await page.getByLabel('Search models').fill(chosen.id)
  await page.getByRole('region', { name: 'Codex' }).getByText(chosen.name, { exact: true }).click()
  await page.getByRole('button', { name: `Select model, current ${chosen.name}` }).click()
  await page.getByRole('button', { name: /^Thinking/ }).click()
  await page.getByRole('button', { name: 'Low', exact: true }).click()
  // The button's name holds both the model and the level, so finding it again after the restart
  // shows that both were saved.
  const choice = { name: `Select model, current ${chosen.name}, thinking Low` }
  await page.getByRole('button', choice).waitFor()

  await quorlin.restart()
  await quorlin.page.getByRole('button', choice).waitFor()
  model.script({ text: 'Done' })
  // By the composer, which waits for the page's start-up: opening the conversation would end a running turn.
  await quorlin.page.getByRole('textbox', { name: 'Message' }).fill('Hello')
  await quorlin.page.getByRole('button', { name: 'Send', exact: true }).click()
  await quorlin.page.getByRole('log').getByText('Done', { exact: true }).waitFor()
  assert.equal(model.requests[0]?.apiKey, KEYS.Codex)

  // The engine still runs. The search covers the data root, the engines' homes, the journal and its export.
  const exporting = quorlin.call('diagnostics-export')
  ;(await quorlin.nextDialog()).choose(quorlin.surroundings.path('diagnostics.json'))
  await exporting
  // F takes the key as plain text and l prints only file names, so empty output means that no file
  // holds the key.
  const search = ['-rlF', '--devices=skip', '--exclude-dir=installed-clis', '--exclude-dir=microsandbox-home']
  const filesWith = (text: string) =>
    spawnSync('grep', [...search, text, quorlin.surroundings.folder], { encoding: 'utf8' }).stdout
  // A check on the search itself: if it could not find the app's name in the export, the empty
  // results below would prove nothing.
  assert.match(filesWith('Plants'), /diagnostics\.json/)
  for (const key of Object.values(KEYS)) {
    // Each grep has the key on its own command line, but spawnSync returns only after grep has
    // ended, so ps does not meet it.
    assert.deepEqual([commandsWith(key), filesWith(key)], [[], ''])
    assert.ok(!quorlin.output.includes(key))
  }
})

test('each real engine’s sign-in gets as far as its page and can be cancelled; no keyring, no key', async () => {
  await using quorlin = await install({ environment: pinnedEngineVariables(), keyring: false })
  await quorlin.start()
  const provider = await openProviders(quorlin)
  // The leading space finds the word at the start of an argument and not inside a path.
  const signIns = () => commandsWith(' login')
  // The engine forks to open the browser, and until its `exec` such a child has the engine's command line.
  const signInEnds = () => quorlin.until('the sign-in to end', () => signIns().length === 0)
  for (const [name, id, host] of [
    ['Codex', 'openai', 'auth.openai.com'],
    ['Claude', 'anthropic', 'claude.com'],
  ] as const) {
    const { card, press, shows } = provider(name)
    await press('Connect')
    assert.equal(new URL((await card.getByRole('link').getAttribute('href'))!).host, host)
    await assert.rejects(quorlin.call('auth-clear', { provider: id }), { code: 'OPERATION_IN_PROGRESS' })
    // The refused call must leave the running sign-in alone, so its link and its process are still
    // there.
    assert.equal(await card.getByRole('link').count(), 1)
    assert.notDeepEqual(signIns(), [])
    // Only this sign-in asks for a pasted code. Half a code must bring an explanation and leave
    // the field in place for another try.
    if (id === 'anthropic') {
      await card.getByPlaceholder('Paste the code').fill('half')
      await press('Continue')
      await shows('That was not the whole code. Copy all of it, then paste it again.')
      await card.getByPlaceholder('Paste the code').waitFor()
    }
    await press('Cancel')
    await shows('Use an API key instead')
    // Cancelling must end the engine's process too, not just change the card.
    await signInEnds()
  }
  await provider('Codex').press('Connect')
  await provider('Codex').card.getByRole('link').waitFor()
  // The reload takes away the page that showed the sign-in, and must end the process as Cancel
  // does.
  await quorlin.page.reload()
  await signInEnds()

  await using otherSignIn = createServer().listen(1455, '127.0.0.1')
  // The port must be held before the call, or the sign-in could still take it and begin.
  await once(otherSignIn, 'listening')
  await assert.rejects(quorlin.call('auth-login', { provider: 'openai' }), { code: 'CLI_LOGIN_BUSY' })

  const request = { provider: 'openai', key: KEYS.Codex }
  await assert.rejects(quorlin.call('auth-set-key', request), { code: 'KEYRING_UNAVAILABLE' })
  // Without a keyring the key must not end up in a file instead: the call fails and leaves nothing
  // behind.
  assert.equal(existsSync(agentPaths(quorlin.paths.globalRoot).apiKeysPath), false)
})

test('a sign-in with a pasted code outlasts a restart, also beside a hanging engine, until it is undone', async () => {
  await using quorlin = await install()
  const { folder } = quorlin.surroundings
  const codex = new ScriptedEngine(folder, 'openai')
  // The scripted login prints the address that the page opens, and takes the code that is pasted
  // below.
  const claude = new ScriptedEngine(folder, 'anthropic', {
    loginOutput: 'https://claude.ai/login\n',
    loginCode: '42',
  })
  const engines = { ...codex.variables, ...claude.variables }

  await quorlin.start(engines)
  let { card, press, shows } = (await openProviders(quorlin))('Claude')
  await press('Connect')
  await card.getByRole('link', { name: 'Open it again' }).click()
  assert.equal(await quorlin.nextOpenedAddress(), 'https://claude.ai/login')
  await card.getByPlaceholder('Paste the code').fill('42')
  await press('Continue')
  await shows('Connected')
  await quorlin.page.getByText(/^Models available/).waitFor()
  await quorlin.quit()

  // Counted before the start, so that this index picks the first new run: after 2 earlier runs,
  // entries 0 and 1 are old and entry 2 is the one awaited.
  const earlierRuns = codex.runs('app-server').length
  codex.follow({ hangsIn: 'session' })
  const page = await quorlin.start(engines)
  const { pid } = await until('the engine to hang', () => codex.runs('app-server')[earlierRuns])
  // The sign-in from the first start must still count, so the page may neither ask for a model to
  // be connected nor announce models as it did at the sign-in.
  const untrue = page.getByText(/Connect a model to begin|Models available/)
  // count() does not wait, and on a page that is still empty it would be 0 anyway. The app's own
  // text shows that the page is up, even beside the hanging engine.
  await quorlin.app.getByText('Hello').waitFor()
  assert.equal(await untrue.count(), 0)
  // The script is changed before the kill, so that a run started in place of the hanging one does
  // not hang too.
  codex.follow({})
  signalIfAlive(pid, 'SIGKILL')
  await page.getByRole('button', { name: /current Scripted 1/ }).waitFor()
  assert.equal(await untrue.count(), 0)

  ;({ press, shows } = (await openProviders(quorlin))('Claude'))
  // Awaited only after the dialog has been answered, since the click may not finish while the
  // dialog is open.
  const disconnecting = press('Disconnect')
  const question = await quorlin.nextDialog()
  assert.match(question.text, /Claude Code in your terminal isn't affected/)
  question.press('OK')
  await disconnecting
  await shows('Not connected')
})
