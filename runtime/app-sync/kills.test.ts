/*
 * Plays random histories on three apps that write, exchange and compact records while their server
 * processes are killed. App holds one device's process, and runHistory picks the steps, the kills
 * and the final comparison from a seeded generator. At the end all apps must hold the same
 * records, among them every note whose creation was acknowledged. The processes live on from one
 * history to the next, each with a new folder.
 */
import assert from 'node:assert/strict'
import { type ChildProcess, fork } from 'node:child_process'
import { hash } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import {
  allRecords,
  catchUp,
  compact,
  importStep,
  type Json,
  sendSnapshot,
  status,
} from './testing/host-requests.ts'
import { type Random, randomFrom } from './testing/random.ts'
import { JOINING } from './testing/served-store.ts'

const HISTORIES = Number(process.env.KILL_HISTORIES ?? 3)

/** One device's app, in a process that is killed and started again. */
class App {
  readonly name: string
  readonly device: string
  readonly #root: string
  #directory = ''
  #server: ChildProcess | undefined
  url = ''

  constructor(name: string, root: string) {
    this.name = name
    this.device = hash('sha256', name)
    this.#root = root
  }

  /** A server that still runs goes on with the next history's store: starting one costs more than a history. */
  async serve(directory = this.#directory): Promise<void> {
    const { name } = this
    this.#directory = directory
    this.#server ??= fork(join(import.meta.dirname, 'testing/store-server.ts'), {
      execArgv: [],
      env: { NODE_COMPILE_CACHE: join(this.#root, 'compiled') },
    })
    // Sent on every call, also to a server that already runs. Its next message carries the address
    // at which the store is served.
    this.#server.send({ name, directory, environment: name === 'owner' ? {} : JOINING })
    const ended = new AbortController()
    const abort = () => ended.abort(new Error(`The app of ${name} did not start`))
    // A server that exits before it answers would leave the wait below without an end, so its exit
    // aborts the wait.
    this.#server.once('exit', abort)
    ;[this.url] = await once(this.#server, 'message', { signal: ended.signal })
    // Otherwise a process that serves many histories would gather one listener for each.
    this.#server.off('exit', abort)
  }

  async kill(): Promise<void> {
    // The signal is not delivered when the process has already ended. Waiting for its exit would
    // then never finish.
    if (this.#server?.kill('SIGKILL')) await once(this.#server, 'exit')
    this.#server = undefined
  }

  page(method: string, path: string, body?: object): Promise<Response> {
    return fetch(`${this.url}/api/quorlin/records/${path}`, { method, body: JSON.stringify(body) })
  }
}

async function bootstrap(from: App, to: App): Promise<void> {
  // A device takes a snapshot only once, so this can be called again after a kill cut an earlier
  // attempt short.
  if ((await status(to)).bootstrapInitialized) return
  const { id } = await sendSnapshot(from, to)
  assert.equal((await importStep(to, 'finalize', { snapshotId: id })).body.outcome, 'committed')
}

/** Tells how many kills there were. */
async function runHistory(random: Random, apps: [App, ...App[]]): Promise<number> {
  const [owner] = apps
  const one = () => apps[random(apps.length)] as App
  const acknowledged: string[] = []
  let kills = 0
  let written = 0

  async function write(app: App): Promise<void> {
    for (let count = 1 + random(4); count > 0; count--) {
      const id = `${written++}`
      // The number is used up even if the request fails, so no two notes share an id. Only a
      // successful answer makes a note one that must survive.
      if ((await app.page('POST', 'notes', { id })).ok) acknowledged.push(id)
      // All apps patch the same few fields of one record, which makes their changes meet.
      await app.page('PATCH', 'settings/main', { [`field ${random(3)}`]: id })
    }
  }

  async function receive(app: App): Promise<void> {
    // A joining device needs the owner's snapshot before it can catch up with the others.
    if (app !== owner) await bootstrap(owner, app)
    const from = one()
    if (from !== app) await catchUp(from, app)
  }

  // The host may compact more than a device that stays away has.
  const forget = async (app: App) => compact(app, (await status(random(2) > 0 ? app : one())).frontier)

  for (let step = 0; step < 14; step++) {
    const app = one()
    // Writing and receiving stand in the list twice, so each is drawn two times in five and
    // compaction once.
    const action = [write, write, receive, receive, forget][random(5)] as (app: App) => Promise<unknown>
    if (random(4) > 0) {
      await action(app)
      continue
    }
    // fetch rejects with a TypeError when its connection breaks; any other error fails the
    // history. The action may also succeed, as the victim can be another app.
    const cutOff = action(app).catch((error) => assert.ok(error instanceof TypeError, error))
    const victim = random(3) > 0 ? app : one()
    await Promise.all([cutOff, sleep(random(25)).then(() => victim.kill())])
    // The victim comes back with the same folder, since later steps expect every app to answer.
    await victim.serve()
    kills += 1
  }

  for (const app of apps.slice(1)) await bootstrap(owner, app)
  // One pass is enough: the owner comes first and gathers from both others, and each of those then
  // catches up with an owner that has everything.
  for (const to of apps) for (const from of apps) if (from !== to) await catchUp(from, to)
  const records: Json[] = await allRecords(owner)
  for (const app of apps.slice(1)) assert.deepEqual(await allRecords(app), records)
  const kept = new Set(records.map(({ id }) => id))
  assert.deepEqual(
    acknowledged.filter((id) => !kept.has(id)),
    [],
  )
  // The patches above touch only "field 0" to "field 2", so this value must have outlasted all of
  // them.
  assert.equal(records.find(({ id }) => id === 'main').document.writtenBy, 'owner')
  return kills
}

test('servers that are killed at any moment end with the same records, and with every acknowledged write', async (context) => {
  const root = mkdtempSync(join(tmpdir(), 'quorlin-kills-'))
  const apps = ['owner', 'second', 'third'].map((name) => new App(name, root)) as [App, ...App[]]
  context.after(async () => {
    // The processes must be gone before their folders are removed.
    await Promise.all(apps.map((app) => app.kill()))
    rmSync(root, { recursive: true, force: true })
  })
  const first = Number(process.env.SEED ?? 1)
  let kills = 0
  // With SEED=7 and three histories, the seeds 7, 8 and 9 are played.
  for (let seed = first; seed < first + HISTORIES; seed++) {
    try {
      await Promise.all(apps.map((app) => app.serve(join(root, `${seed}`, app.name))))
      kills += await runHistory(randomFrom(seed), apps)
    } catch (error) {
      throw new Error(`History ${seed} failed: run again with SEED=${seed}`, { cause: error })
    }
  }
  context.diagnostic(`seeds ${first} to ${first + HISTORIES - 1}, ${kills} kills`)
})
