/*
 * Tests that the store keeps what it has acknowledged when its process is killed and when its disk
 * is full, and that its files stay the same at rest. Started with the word "serve", the same file
 * runs as a server in a child process, which the tests reach over HTTP and kill; the other tests
 * open stores in their own process. Each test works in a temporary folder, and the disk tests
 * mount a small tmpfs inside it.
 */
import assert from 'node:assert/strict'
import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { hash } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, truncateSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { endOf, until } from '../../tests/support/until.ts'
import { createSyncBridge, serverOptions } from './bridge.mts'
import { insideOf, openSyncStore, type SyncStore } from './store.mts'
import { chunkOf, importStep, pin } from './testing/host-requests.ts'
import { serveStore } from './testing/served-store.ts'

/**
 * The first two entries are the Node binary and this file. Without a role, the tests are
 * registered instead.
 */
const [, , role, servedFolder] = process.argv

// The test starts this same file as the app's server, to kill it.
if (role === 'serve') serve(servedFolder as string)
else {
  test('every acknowledged write outlives kill -9', outlivesKills)
  test(
    'a full disk refuses writes and keeps all that was saved readable',
    onSmallDisk('4m', survivesFullDisk),
  )
  test(
    'a piece of a snapshot that a full disk cut off is taken later',
    onSmallDisk('24m', takesSnapshotLater),
  )
  test('while nothing is written, the files are the same whether the app runs or not', restsAlike)
}

function serve(directory: string): void {
  const server = createServer(serverOptions, createSyncBridge(openSyncStore({ directory, environment: {} })))
  // Port 0 lets the system choose a free one. The printed port tells startServer both where the
  // server listens and that it is ready.
  server.listen(0, '127.0.0.1', () => console.log((server.address() as AddressInfo).port))
}

/**
 * Wraps the work in a function that the test runner calls with its context. Tests that need no
 * context call it themselves with undefined.
 */
function withFolder<Context>(work: (folder: string, context: Context) => Promise<void>) {
  return async (context: Context) => {
    const folder = mkdtempSync(join(tmpdir(), 'quorlin-durability-'))
    try {
      await work(folder, context)
    } finally {
      rmSync(folder, { recursive: true, force: true })
    }
  }
}

async function startServer(directory: string): Promise<{ server: ChildProcess; url: string }> {
  const server = spawn(process.execPath, [import.meta.filename, 'serve', directory], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  // The first output is the port with a line break after it, hence the trim below.
  const [port] = await once(server.stdout as NonNullable<ChildProcess['stdout']>, 'data')
  return { server, url: `http://127.0.0.1:${String(port).trim()}/api/quorlin/records/notes` }
}

/**
 * Four rounds share one folder, so each later server must open what the kill before it left
 * behind. Three writers post without pause until the kill.
 */
function outlivesKills() {
  return withFolder(async (folder) => {
    const acknowledged = new Map<string, number>()
    for (let round = 0; round < 4; round++) {
      const { server, url } = await startServer(folder)
      // Listens before the kill, so that the exit cannot be missed.
      const ended = once(server, 'exit')
      let alive = true
      const write = async (writer: number) => {
        for (let count = 0; alive; count++) {
          // A request that the kill cuts off yields null. Its note may or may not be saved, so it
          // is not counted as acknowledged.
          const response = await fetch(url, {
            method: 'POST',
            body: JSON.stringify({ writer, count }),
          }).catch(() => null)
          const record = (await response?.json().catch(() => null)) as { id: string } | null
          if (record) acknowledged.set(record.id, count)
        }
      }
      const before = acknowledged.size
      const writers = [1, 2, 3].map(write)
      try {
        // Each round needs at least one new acknowledged write; the random pause then puts the
        // kill at a different point of the writing.
        await until('a write', () => acknowledged.size > before, { every: 1, signal: endOf(server) })
        await sleep(Math.random() * 250)
      } finally {
        server.kill('SIGKILL')
        alive = false
        // The writers must have stopped before the next round starts its own, and the old process
        // must be gone before another opens the folder.
        await Promise.all([ended, ...writers])
      }
    }
    const store = openSyncStore({ directory: folder, environment: {} })
    for (const [id, count] of acknowledged) assert.equal(store.get('notes', id)?.count, count)
    const { replica } = insideOf(store)
    const { seq } = replica.memory.history
    const rows = replica.database.all<{ seq: number }>('SELECT seq FROM history ORDER BY seq')
    // The history must have no gaps: with a seq of 5, the rows are 1, 2, 3, 4, 5.
    assert.deepEqual(
      rows.map((row) => row.seq),
      Array.from({ length: seq }, (_, index) => index + 1),
    )
    // Nothing but creations was sent, one operation each, so the counts agree only if every
    // operation was saved together with its note, acknowledged or not.
    assert.equal(store.list('notes').length, seq)
    store.close()
  })(undefined)
}

/**
 * Creates numbered notes until the disk is full and returns how many were saved. Any other error
 * fails the test.
 */
function fillUp(store: SyncStore): number {
  for (let saved = 0; ; saved++) {
    try {
      store.create('notes', { saved, text: 'z'.repeat(3_000) })
    } catch (error) {
      assert.equal((error as { code?: string }).code, 'DISK_FULL')
      return saved
    }
  }
}

function onSmallDisk(size: string, work: (disk: string, context: TestContext) => Promise<void>) {
  return withFolder(async (folder, context: TestContext) => {
    const disk = join(folder, 'disk')
    mkdirSync(disk)
    // Where the mount fails, the test is skipped rather than failed.
    if (spawnSync('mount', ['-t', 'tmpfs', '-o', `size=${size}`, 'quorlin-test', disk]).status !== 0) {
      return context.skip('mounting a small disk needs root')
    }
    try {
      await work(disk, context)
    } finally {
      // Must come before withFolder removes the folder. A lazy unmount works even while files on
      // the disk are still open.
      spawnSync('umount', ['--lazy', disk])
    }
  })
}

/** Not even one byte is left. */
function writeFiller(path: string): void {
  // Without a count, dd goes on until the disk refuses to take more, so its failure is expected
  // and not looked at.
  spawnSync('dd', ['if=/dev/zero', `of=${path}`, 'bs=512'])
}

async function survivesFullDisk(disk: string): Promise<void> {
  const directory = join(disk, 'store')
  let store = openSyncStore({ directory, environment: {} })
  const saved = fillUp(store)
  // Makes sure that the disk took a fair amount of data before it was full.
  assert.ok(saved > 50)
  // Each pass reopens the store on the full disk: all notes must still be listed in order, and not
  // even one more may be taken.
  for (let start = 0; start < 3; start++) {
    assert.deepEqual(
      store.list('notes').map((note) => note.saved),
      Array.from({ length: saved }, (_, index) => index),
    )
    store.close()
    // SQLite's shared-memory file is removed and its room filled up, so the store has to open
    // without space for a new one.
    rmSync(join(directory, 'store.sqlite-shm'), { force: true })
    // A reader might need a file of its own.
    writeFiller(join(disk, `filler-${start}`))
    store = openSyncStore({ directory, environment: {} })
    assert.equal(fillUp(store), 0)
  }
  // The store that was opened on the full disk must write again once there is room, without being
  // reopened.
  spawnSync('mount', ['-o', 'remount,size=16m', disk])
  store.create('notes', { saved })
  await until('the store to rest', () => isWithoutLog(directory))
  // A second store on the same folder must see the note that the first has just written.
  const script = openSyncStore({ directory, environment: {} })
  assert.equal(script.list('notes').length, saved + 1)
  script.close()
  store.close()
}

async function takesSnapshotLater(disk: string, context: TestContext): Promise<void> {
  // SQLite's log would go when the store rests, and make room.
  context.mock.timers.enable({ apis: ['setTimeout'] })
  await using source = await serveStore('source')
  await using target = await serveStore('target', { directory: join(disk, 'store') })
  const text = 'x'.repeat(100_000)
  for (let count = 0; count < 8; count++) source.store.create('notes', { text })
  const { body: manifest } = await pin(source)
  await importStep(target, 'begin', { manifest, mode: 'initial' })
  // SQLite's log has reached its full size now: the database itself can write on without more room.
  for (let count = 0; count < 60; count++) target.store.create('notes', { text })
  const filler = join(disk, 'filler')
  writeFiller(filler)
  // Gives back 100,000 bytes, the text of one note, while the snapshot holds eight.
  truncateSync(filler, statSync(filler).size - 100_000)
  const takeAll = async () => {
    const statuses: number[] = []
    for (const { index } of manifest.chunks) {
      const chunk = await chunkOf(source, manifest, index)
      statuses.push((await importStep(target, 'chunk', { chunk })).status)
    }
    return statuses
  }
  // Both pieces are refused with 507, Insufficient Storage. The same pieces must then be accepted
  // once the filler is gone, so a refusal may leave nothing that blocks another try.
  assert.deepEqual(await takeAll(), [507, 507])
  rmSync(filler)
  assert.deepEqual(await takeAll(), [200, 200])
  const { body } = await importStep(target, 'finalize', { snapshotId: manifest.id })
  assert.equal(body.outcome, 'committed')
}

/**
 * Maps file names to hashes of their content, so that comparing two results shows added, removed
 * and changed files alike.
 */
function digest(folder: string): Record<string, string> {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true })
  return Object.fromEntries(
    files
      .filter((file) => file.isFile())
      .map(({ parentPath, name }) => [name, hash('sha256', readFileSync(join(parentPath, name)))]),
  )
}

/** The header of the file tells of a log beside it. */
function isWithoutLog(folder: string): boolean {
  // In SQLite's file format the byte at offset 18 is the write version: 1 for a rollback journal,
  // 2 for a write-ahead log.
  return readFileSync(join(folder, 'store.sqlite'))[18] === 1
}

function isAtRest(folder: string): boolean {
  const names = readdirSync(folder).filter((name) => name.startsWith('store.sqlite'))
  // The database file must be the only one of its name, with no log, shared-memory file or journal
  // beside it.
  return names.length === 1 && isWithoutLog(folder)
}

function restsAlike() {
  return withFolder(async (folder) => {
    const { server, url } = await startServer(folder)
    const ended = once(server, 'exit')
    try {
      const created = await fetch(url, { method: 'POST', body: '{"text":"a"}' })
      const { id } = (await created.json()) as { id: string }
      await until('the store to rest', () => isAtRest(folder))
      const running = digest(folder)
      // Reading, and saving what is so already, leave no trace either.
      await (await fetch(url)).json()
      await (await fetch(`${url}/${id}`, { method: 'PATCH', body: '{"text":"a"}' })).json()
      assert.deepEqual(digest(folder), running)
      server.kill('SIGKILL')
      await ended
      // The kill leaves the server no chance to tidy up, so equal files show that nothing was
      // still to be done.
      assert.deepEqual(digest(folder), running)
      const again = openSyncStore({ directory: folder, environment: {} })
      assert.equal(again.list('notes').length, 1)
      again.close()
      // Opening, reading and closing the store must not change a byte either.
      assert.deepEqual(digest(folder), running)
    } finally {
      server.kill('SIGKILL')
    }
  })(undefined)
}
