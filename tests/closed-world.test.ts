/*
 * Tests the closed world that other tests build on. The first test covers its network: served
 * names answer over HTTPS, and unknown names and outside addresses fail. The second runs two
 * installations side by side, one with the template app and one with an app that has its own
 * server and dependency, and takes the latter through a kill, a new start and a crash.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { enterClosedWorld } from './support/closed-world.ts'

const world = await enterClosedWorld({ installations: 2 })

test('a stand-in is reached by its name over HTTPS, and nothing else is reached', async () => {
  // `using` gives the name up when this test ends, before the next test serves it again.
  using news = world.serve('news.example', (request, response) => response.end(`news at ${request.url}`))
  assert.equal(await (await fetch(`${news.url}/today`)).text(), 'news at /today')
  // A fetch that succeeds yields the response as a string, which matches neither code and so fails
  // the assertion. The network error itself lies in `cause`, since fetch wraps it.
  const failure = (url: string) => fetch(url).then(String, (error) => error.cause.code)
  assert.equal(await failure('https://other.example'), 'ENOTFOUND')
  assert.equal(await failure('https://192.0.2.1'), 'ENETUNREACH')
})

test('two installations run at once: the template app is live, and a host fetches a page', async () => {
  world.serve('news.example', (_, response) => response.end('Today’s news'))
  world.registry.publish({ name: 'greeting', version: '1.0.0' }, { 'index.js': 'module.exports = "Hello"' })
  const fetchOnStart = `data:text/javascript,fetch("https://news.example").then((a) => a.text()).then(console.log)`
  await using first = await world.install({
    environment: { NODE_OPTIONS: `--import=${encodeURI(fetchOnStart)}` },
  })
  await using second = await world.install()
  await first.addApp({ name: 'Plants' })
  await second.addApp({
    files: {
      'quorlin.json': JSON.stringify({ version: 2, app: { command: ['node', 'server.js'] } }),
      'package.json': JSON.stringify({ dependencies: { greeting: '^1.0.0' } }),
      'server.js': `require('node:http')
        .createServer((_, answer) => answer.end(require('greeting'))).listen(process.env.PORT)`,
    },
  })
  // Only downloads after this point count, so the list below shows what the two starts fetched.
  const asked = world.registry.requests.length
  await Promise.all([first.start(), second.start()])

  await first.appIsLive()
  await first.app.locator('#root > *').first().waitFor()
  await first.until('the news', () => first.output.includes('Today’s news'))

  await second.app.getByText('Hello').waitFor()
  const downloads = world.registry.requests.slice(asked).filter((path) => path.endsWith('.tgz'))
  assert.deepEqual(downloads, ['/greeting/-/greeting-1.0.0.tgz'], 'the template was installed beforehand')
  // After kill() the test has to call start() itself; after crash() it doesn't, and waits for the
  // installation to come back on its own.
  await second.kill()
  await assert.rejects(second.appIsLive(), /Quorlin has ended/)
  await second.start()
  await second.app.getByText('Hello').waitFor()
  await second.crash()
  await second.cameBack()
  await second.appIsLive()
})
