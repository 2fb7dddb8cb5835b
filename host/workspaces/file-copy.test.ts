/*
 * Runs the copier against a real temporary folder and a bridge made of plain functions. `setUp`
 * returns an `app` object that the bridge and the chooser read at each call, so a test steers a
 * copy by changing that object before or during it. The tests cover a successful and a cancelled
 * copy, one refusal for each listed code with the folder left as it was, and the cleaning of
 * names.
 */
import assert from 'node:assert/strict'
import { hash, randomBytes } from 'node:crypto'
import { mkdtempDisposableSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { FileStatus } from '../mesh/app-bridge/sync-bridge-protocol.ts'
import { cleanSaveName, createFileCopier } from './file-copy.ts'

function setUp(t: TestContext, content = randomBytes(2.5 * 1024 ** 2)) {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'file-copy-'))
  t.after(folder.remove)
  const destination = join(folder.path, 'copy.bin')
  writeFileSync(destination, 'older')
  const bytes = content.length
  const reference = {
    kind: 'quorlin:file',
    hash: hash('sha256', content),
    bytes,
    name: 'a',
    mediaType: 'a/b',
  }
  const app = {
    content,
    running: true,
    status: { state: 'ready', bytes, referenced: true } as FileStatus,
    chosen: destination as string | null,
    // Runs inside `readFile` before the bytes are returned, so a case can stop the app in the
    // middle of a copy.
    afterRead: () => {},
  }
  const bridge = {
    fileStatus: async () => app.status,
    async readFile(_hash: string, first: number, last: number) {
      app.afterRead()
      // `last` is inclusive while `subarray` excludes its end, hence the + 1.
      return app.content.subarray(first, last + 1)
    },
  }
  const saveCopy = createFileCopier({
    localWorkspaceId: 'app',
    // The same object comes back while the app runs, because the copier compares bridges by
    // identity.
    getAppBridge: () => (app.running ? bridge : null),
    chooseFileCopy: async () => app.chosen,
    audit: () => null,
  })
  const request = { workspaceId: 'app', reference }
  return { app, request, save: () => saveCopy(request), destination, left: () => readdirSync(folder.path) }
}

test('a copy has the stored bytes, and only one is saved at a time', async (t) => {
  // `undefined` selects the random default. The empty buffer covers a file for which no chunk is
  // read at all.
  for (const content of [undefined, Buffer.alloc(0)]) {
    const { app, save, destination, left } = setUp(t, content)
    // Not awaited on purpose: `saveCopy` runs synchronously up to its first await, so the busy
    // flag is already set when the second call comes.
    const first = save()
    await assert.rejects(save(), { code: 'FILE_COPY_BUSY' })
    assert.deepEqual(await first, { saved: true })
    assert.ok(readFileSync(destination).equals(app.content))
    assert.deepEqual(left(), ['copy.bin'])
    // This third call also shows that the flag was released after the first copy.
    app.chosen = null
    assert.deepEqual(await save(), { cancelled: true })
  }
})

/**
 * Each entry changes the fixture after the reference was hashed, so zeroing the first 64 bytes
 * makes the content differ from its hash.
 */
const refusals: [string, (fixture: ReturnType<typeof setUp>) => unknown][] = [
  ['WORKSPACE_CHANGED', ({ request }) => Object.assign(request, { workspaceId: 'other' })],
  ['APP_NOT_RUNNING', ({ app }) => Object.assign(app, { running: false })],
  ['INVALID_FILE_REFERENCE', ({ request }) => Object.assign(request.reference, { path: '/etc' })],
  ['FILE_NOT_AVAILABLE', ({ app }) => Object.assign(app.status, { referenced: false })],
  ['FILE_COPY_MISMATCH', ({ app }) => app.content.fill(0, 0, 64)],
  ['FILE_COPY_STOPPED', ({ app }) => Object.assign(app, { afterRead: () => (app.running = false) })],
]
for (const [code, arrange] of refusals) {
  test(`${code} leaves the folder as it was`, async (t) => {
    const fixture = setUp(t)
    arrange(fixture)
    await assert.rejects(fixture.save(), { code })
    assert.deepEqual(fixture.left(), ['copy.bin'])
    assert.equal(readFileSync(fixture.destination, 'utf8'), 'older')
  })
}

test('the offered name is safe on every platform', () => {
  const names = {
    'aux.txt': '_aux.txt',
    'auxiliary.txt': 'auxiliary.txt',
    'report?.pdf. ': 'report_.pdf',
    '...': 'file',
    [`${'😀'.repeat(60)}.jpeg`]: `${'😀'.repeat(48)}.jpeg`,
  }
  // The emoji take 4 bytes each, so 48 of them and '.jpeg' make 197 bytes; a 49th would pass the
  // limit of 200.
  for (const [name, offered] of Object.entries(names)) assert.equal(cleanSaveName(name), offered)
})
