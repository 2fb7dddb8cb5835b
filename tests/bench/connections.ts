/*
 * Measures what it costs an app in a guest to call a connected service through the host's bridge.
 * The app runs a small server that makes the calls and answers with their duration, while this
 * process holds the service, the test device with the key, and the bridge. Idle processor time is
 * taken first without and then with the bridge, followed by single calls and large bodies.
 */
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { get } from 'node:https'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { setTimeout as sleep } from 'node:timers/promises'
import { ConnectionsRuntimeBridge } from '../../host/connections/bridge/runtime-bridge.ts'
import { keySlot, openTestDevice } from '../../host/connections/testing/test-device.ts'
import { createBridgeToken } from '../../host/core/bridge-token.ts'
import { openAppInGuest, SMALL_APP } from '../../host/runtime/testing/app-in-guest.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { inOwnProcess } from './own-process.ts'
import { median, milliseconds, watchLoop } from './timing.ts'

/**
 * Padded to 419 characters and repeated 10,000 times, it fills the echoes body with 4,190,000
 * bytes, about 4 MiB. The other two bodies don't contain it.
 */
const KEY = 'a-key-as-long-as-its-marker'
const MIB = 1024 * 1024
const IDLE_SECONDS = 5
const MODULES = join(import.meta.dirname, '../../workspace-template/quorlin/connections')

/** Encoded ahead: the service shares the event loop whose blocks are measured. */
const BODIES: Record<string, Buffer> = {
  '/small': Buffer.from('{}'),
  '/large': Buffer.alloc(MIB, 'x'),
  '/echoes': Buffer.from(KEY.padEnd(419, 'x').repeat(10_000)),
}

/** `/<calls at once>/<path>` answers with the milliseconds that the calls took, as the app sees it. */
const server = (token: string) => `
  import { createServer } from 'node:http'
  import { createConnectionBridge, createConnections } from './index.mjs'
  const bridge = createConnectionBridge('${token}')
  const connections = createConnections(bridge)
  createServer(async (request, response) => {
    if (bridge.handle(request, response)) return
    const [, length, path] = request.url.split('/')
    const start = performance.now()
    await Promise.all(Array.from({ length }, async () => (await connections.fetch('plants', path)).arrayBuffer()))
    response.end(String(performance.now() - start))
  }).listen(process.env.PORT, process.env.HOST)
`

export function connections(): string {
  return inOwnProcess(import.meta.filename)
}

async function measure(): Promise<string> {
  const world = await enterClosedWorld()
  using api = world.serve('api.example', (request, response) => response.end(BODIES[request.url ?? '']))
  using device = openTestDevice()
  const facade = device.openApp({ plants: keySlot([api.url]) })
  await facade.connectKey('plants', KEY)
  // The guest's server and the bridge below must hold the same token, so it is made once and
  // written into the server's source.
  const token = createBridgeToken()
  // Put beside server.mjs, which imports index.mjs by a relative path.
  const modules = ['index.mjs', 'bridge.mjs'].map((name) => [name, readFileSync(join(MODULES, name), 'utf8')])
  const files = { ...SMALL_APP, ...Object.fromEntries(modules), 'server.mjs': server(token) }
  await using app = await openAppInGuest({ files })
  await app.life.start()
  const baseUrl = app.life.status().url!

  // Counts the processor time of this whole process, with the service and the device in it. Only
  // the difference between two such figures tells of the bridge. The usage comes in microseconds,
  // hence the division.
  async function idleMilliseconds(): Promise<number> {
    const before = process.cpuUsage()
    await sleep(IDLE_SECONDS * 1000)
    const { user, system } = process.cpuUsage(before)
    return (user + system) / 1000
  }
  // Without an agent, each request opens a connection of its own. The body is read to its end, as
  // the app does too.
  const directly = async () => buffer((await once(get(`${api.url}/small`, { agent: false }), 'response'))[0])
  const fromApp = async (route: string) => Number(await (await fetch(new URL(route, baseUrl))).text())

  const withoutBridge = await idleMilliseconds()
  const bridge = new ConnectionsRuntimeBridge({ baseUrl, token, facade, onError: console.error })
  bridge.start()
  // One call goes through before the idle time is taken, so that the bridge is known to work by
  // then and its first call isn't counted.
  await fromApp('/1/small')
  const withBridge = await idleMilliseconds()
  const direct: number[] = []
  const bridged: number[] = []
  // Direct and bridged calls take turns, so that a change in the machine's load meets both. The
  // difference of their medians is the cost of the bridge.
  for (let round = 0; round < 100; round++) {
    direct.push(await milliseconds(directly))
    bridged.push(await fromApp('/1/small'))
  }
  // Begins only now, which keeps blocks from the start of the guest and the single calls out of
  // the figure.
  const longestBlock = watchLoop()
  // The two awaits run one after the other, so the sixteen large bodies and the echoes don't slow
  // each other.
  const [many, echoes] = [await fromApp('/16/large'), await fromApp('/1/echoes')]
  bridge.stop()
  const ms = (value: number) => `${value.toFixed(1)} ms`
  return [
    `connection call: ${ms(median(bridged) - median(direct))} more than the ${ms(median(direct))} of a direct request on a new connection`,
    `connection bodies: ${ms(many)} for 16 calls of 1 MiB at once, ${ms(echoes)} for 4 MiB with 10,000 echoes; longest block ${longestBlock()} ms`,
    `idle connections bridge: ${ms(withBridge)} of processor time in ${IDLE_SECONDS} s, ${ms(withoutBridge)} without it`,
  ].join('\n')
}

if (import.meta.main) {
  console.log(await measure())
  process.exit(0)
}
