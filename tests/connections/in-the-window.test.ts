import assert from 'node:assert/strict'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { test } from 'node:test'
import { filesHolding } from '../../host/connections/testing/files-holding.ts'
import { driveSlot, keySlot } from '../../host/connections/testing/test-device.ts'
import { ChatWindow } from '../chat/chat-window.ts'
import { OAuthBroker } from '../stand-ins/broker/oauth-broker.ts'
import { serveEcho } from '../stand-ins/echo/echo-service.ts'
import { GoogleDrive } from '../stand-ins/google-drive/google-drive.ts'
import { SignInServer } from '../stand-ins/sign-in-server/sign-in-server.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { openHeadlessBrowser } from '../support/headless-browser.ts'
import { PATIENCE_MS } from '../support/until.ts'

const world = await enterClosedWorld()

/**
 * Other literals below depend on this value: the account label ends in its last four characters,
 * 4711, and the search in the guest looks for "plant-key".
 */
const KEY = 'unmistakable-plant-key-4711'

/**
 * The model's turn writes this as api.mjs. The Drive route passes the id from `files.create` on to
 * `files.get`, so its answer shows that both calls reached the same file.
 */
const ROUTES = `
import { connections } from './quorlin/connections/runtime.mjs'

export const routes = {
  'GET /api/health': () => ({ status: 'ready' }),
  'GET /api/plants': () => connections.fetch('plants', '/v1/fern'),
  'GET /api/club': () => connections.fetch('club', '/api/whoami'),
  'GET /api/drive': async () => {
    const { id } = await connections.invoke('drive', 'files.create', { name: 'Notes', content: 'Water weekly' })
    return connections.invoke('drive', 'files.get', { fileId: id })
  },
}`

async function signInWithBrowser(address: string): Promise<void> {
  await using opened = await openHeadlessBrowser()
  const page = await opened.browser.newPage({ ignoreHTTPSErrors: true })
  page.setDefaultTimeout(PATIENCE_MS)
  await page.goto(address)
  await page.locator('[name=login]').fill('ada')
  await page.locator('[name=password]').fill('any')
  await page.getByRole('button', { name: 'Sign-in' }).click()
  await page.getByRole('button', { name: 'Continue' }).click()
  // Leaving the function disposes the browser, so it has to wait for this closing page; otherwise
  // the last step of the sign-in could be cut off.
  await page.getByText('You can close this window and return to Quorlin.').waitFor()
}

test('an app gets outside accounts, from the turn that asks for them to their removal', async (t) => {
  // `using` disposes in reverse order, so the chat window closes first, while the services it
  // talks to are still there.
  using api = serveEcho(world, 'api.example')
  using club = new SignInServer(world, 'club.example')
  using drive = new GoogleDrive(world)
  using broker = new OAuthBroker(world, drive.tokens)
  await using chat = await ChatWindow.open(world, 'anthropic', { name: 'Plants' })
  const { quorlin, model, paths } = chat

  const row = (name: string) => quorlin.page.getByRole('listitem', { name })
  // The name is exact because Playwright otherwise accepts a button whose name merely contains the
  // text.
  const button = (rowName: string, name: string) => row(rowName).getByRole('button', { name, exact: true })
  const shows = (rowName: string, text: string) =>
    row(rowName).getByRole('paragraph').getByText(text).waitFor()
  // The live address is asked for at every call, so a restarted app is found even when it listens
  // on another port.
  const ask = async (route: string) =>
    (await (await fetch(new URL(`/api/${route}`, await quorlin.appIsLive()))).json()) as Record<
      string,
      string
    >
  // Reads the tool result that the newest model request carries, so it is meaningful only after
  // the turn has handed that result back.
  const lastResult = () => model.requests.at(-1)!.results.at(-1)!.text
  async function openTab(): Promise<void> {
    await quorlin.page.getByRole('button', { name: 'Settings', exact: true }).click()
    await quorlin.page.getByRole('tab', { name: 'Connections' }).click()
  }

  await t.test('a turn that adds slots brings one notice, which leads to the tab', async () => {
    // The current settings are read and spread into the new file, so the turn adds `connections`
    // and keeps the rest.
    const config = JSON.parse(readFileSync(join(paths.sourceDir, 'quorlin.json'), 'utf8'))
    const plants = keySlot([api.url], { header: 'X-Key', prefix: '' })
    const connections = { plants, club: club.declaration, drive: driveSlot() }
    model.script(
      { tool: 'write', args: { path: 'quorlin.json', content: JSON.stringify({ ...config, connections }) } },
      { tool: 'write', args: { path: 'api.mjs', content: ROUTES } },
      { text: 'Done' },
    )
    await chat.ask('Use my accounts')
    await quorlin.page.getByText('3 integrations are ready to activate').waitFor()
    // The routes already run at this point, but no slot has been activated, so the app gets an
    // error that it can show to the person.
    assert.equal((await ask('plants')).error, 'Connect plants in Settings → Connections first')
    await chat.button('Review and activate').click()
    await shows('Plantbook', 'Review what this app may reach')
    // With the empty prefix, nothing stands between the header's name and the hidden key.
    await row('Plantbook').getByText('X-Key: …').waitFor()
  })

  await t.test('a key reaches the service from the guest, until it is revoked', async () => {
    await button('Plantbook', 'Allow').click()
    await row('Plantbook').getByLabel('API key for Plantbook').fill(KEY)
    // Its page may have said that the service is not connected.
    const loadedAgain = quorlin.page.waitForEvent('framenavigated')
    // The wait for the navigation is set up before this click, because one that had already
    // happened would be missed.
    await button('Plantbook', 'Save key').click()
    await shows('Plantbook', 'Plantbook key ••••4711')
    await loadedAgain
    // The service echoes the headers it got. The app sees the redacted form, while the check of
    // `api.seen` below proves that the real key was sent.
    assert.partialDeepStrictEqual(await ask('plants'), {
      url: '/v1/fern',
      headers: { 'x-key': '[redacted-credential]' },
    })
    assert.equal(api.seen.at(-1)?.headers['x-key'], KEY)
    await button('Plantbook', 'Revoke app').click()
    await shows('Plantbook', 'Account access is not granted to this app')
    assert.match((await ask('plants')).error!, /^Connect plants/)
    // Revoking took away this app's access but not the saved key, so the account can be used again
    // without typing the key.
    await button('Plantbook', 'Use account').click()
    await shows('Plantbook', 'Plantbook key ••••4711')
  })

  await t.test('a sign-in in a real browser connects a custom slot', async () => {
    await button('Garden Club', 'Allow').click()
    await button('Garden Club', 'Add account').click()
    await signInWithBrowser(await quorlin.nextOpenedAddress())
    await shows('Garden Club', 'ada@example.org')
    assert.deepEqual(await ask('club'), { account: 'ada', authorization: '[redacted-credential]' })
  })

  await t.test('Google Drive is signed in to through the broker', async () => {
    await button('Google Drive', 'Add account').click()
    broker.decide(await quorlin.nextOpenedAddress(), 'bea')
    await shows('Google Drive', 'bea@example.org')
    assert.equal((await ask('drive')).content, 'Water weekly')
    // Settings have to be out of the way before the next subtest works in the chat.
    await quorlin.page.keyboard.press('Escape')
  })

  await t.test('the agent’s requests wait for the person, once in each chat', async () => {
    const request = { tool: 'connection_request', args: { connection: 'plants', url: '/v1/agent' } }
    // Forgets the app's own calls, so the counts of 0 and 2 below are of the agent's requests
    // alone.
    api.seen.length = 0
    // Two equal requests in one turn: a single "Allow for this chat" has to answer both.
    model.script(request, request, { text: 'Done' })
    await chat.send('Try it')
    await chat.button('Allow for this chat').waitFor()
    // While the question is open, nothing may have reached the service.
    assert.equal(api.seen.length, 0)
    // The agent waits for the answer, so a page that is loaded again must ask too.
    await quorlin.page.reload()
    await chat.listen()
    await chat.button('Allow for this chat').click()
    await chat.done()
    assert.match(lastResult(), /^HTTP 200\n.*\[redacted-credential\]/)

    await chat.newChat()
    model.script(request, { text: 'Done' })
    await chat.send('Try it again')
    await chat.button('Deny').click()
    await chat.done()
    assert.match(lastResult(), /did not allow Plantbook/)
    // Both requests of the first chat arrived, and the one denied in the second chat added none.
    // The permission did not carry over to the new chat.
    assert.equal(api.seen.length, 2)
    assert.equal(await chat.button('Review and activate').count(), 0)
    // An answer to a question that is not open is refused, even when it says yes.
    const late = quorlin.call('connection-approval-respond', { id: 'answered', allow: true })
    await assert.rejects(late, { code: 'APPROVAL_EXPIRED' })
  })

  await t.test('a program that takes a stopped app’s port is not asked for calls', async () => {
    // The port has to be read while the app is live, since the stranger takes it after the stop.
    const { port } = new URL(await quorlin.appIsLive())
    await quorlin.call('app-runtime-stop')
    const asked: string[] = []
    const stranger = createServer((request, response) => {
      if (request.url?.includes('quorlin-connections')) asked.push(request.url)
      response.end()
    })
    // `t` belongs to the outer test, so the stranger keeps the port until all the subtests are
    // over. Closing its connections keeps idle ones from holding the process open.
    t.after(() => stranger.close().closeAllConnections())
    // The stranger listens before the app starts again, so the old port is certainly taken by
    // then.
    await once(stranger.listen(Number(port), '127.0.0.1'), 'listening')
    await quorlin.call('app-runtime-start')
    assert.equal((await ask('plants')).url, '/v1/fern')
    assert.deepEqual(asked, [])
  })

  await t.test(
    'no credential is in the guest, a file, an export, the output or what the model read',
    async () => {
      // The brackets keep the patterns from matching their own text where the command itself is
      // stored. A hit prints a file name first, so output that begins with "Searched" means that
      // nothing was found.
      const command =
        "grep -rlsa -e 'plant-ke[y]' -e 'ya29[.]' /proc/[0-9]*/environ /state /tmp; echo Searched"
      model.script({ tool: 'bash', args: { command } }, { text: 'Done' })
      await chat.ask('Look for it')
      assert.match(lastResult(), /^Searched/)
      // Not awaited yet, because the export waits for the file dialog that is answered below.
      const exported = quorlin.call('diagnostics-export')
      const exportPath = join(quorlin.paths.globalRoot, 'export.json')
      ;(await quorlin.nextDialog()).choose(exportPath)
      await exported
      // Shows that the export does hold the agent's requests, so finding no secret in it means
      // something. It lies under `globalRoot` and is searched with the other files.
      assert.match(readFileSync(exportPath, 'utf8'), /connection_request/)
      // Quitting first lets the search and the captured output include what the app writes on its
      // way out.
      await quorlin.quit()
      const secrets = [KEY, ...club.tokens, ...drive.tokens.access.keys(), ...drive.tokens.refresh.keys()]
      assert.deepEqual(filesHolding(quorlin.paths.globalRoot, ...secrets), [])
      const heard = quorlin.output + JSON.stringify(model.requests)
      assert.deepEqual(
        secrets.filter((secret) => heard.includes(secret)),
        [],
      )
    },
  )

  await t.test('with the keyring locked nothing can be added, but all can be taken away', async () => {
    // The app has quit in the previous subtest, so it starts with a keyring that is already
    // locked.
    await quorlin.keyring.lock()
    await chat.start()
    await openTab()
    await quorlin.page.getByText('Secure credential storage is unavailable').waitFor()
    await button('Plantbook', 'Revoke app').click()
    assert.equal(await row('Plantbook').getByLabel('API key for Plantbook').isDisabled(), true)
    const { requirements } = await quorlin.call('connections-status')
    // The digest is the current one, so the refusal has to come from the keyring and not from an
    // outdated review. The direct call goes past the disabled field.
    const entry = { slot: 'plants', digest: requirements[0]!.reviewDigest!, key: 'another-key' }
    await assert.rejects(quorlin.call('connection-key-save', entry), { code: 'KEYRING_UNAVAILABLE' })

    // This list belongs to the device, so it still holds the Plantbook key after the app has lost
    // its access.
    const accounts = quorlin.page.getByRole('region', { name: 'Accounts on this device' })
    for (const hasText of ['Plantbook key', 'ada@example.org', 'bea@example.org']) {
      const account = accounts.getByRole('listitem').filter({ hasText })
      await account.getByRole('button', { name: 'Disconnect' }).click()
      // The rows move when one goes, and a click in that moment would be lost.
      await account.waitFor({ state: 'detached' })
    }
    await accounts.getByText('No accounts or keys are saved on this device.').waitFor()
    assert.equal(await button('Google Drive', 'Add account').isDisabled(), true)
  })
})
