/*
 * Drives the recovery service through captures, restores, retention, exports and imports on real
 * temporary folders. Most tests get an app from `openApp`, alter it with `change` and compare
 * `stateOf` with what it was, while `leftovers()` has to be empty once the work has ended, well or
 * badly. Hooks note their names in `calls` and fail on demand through `failing`, which lets a test
 * break a restore at a chosen step. `await using` closes an app even when an assertion throws;
 * where a test closes one by hand, it goes on to open the same root again.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { readTree } from '../../tests/support/read-tree.ts'
import { writeTree } from '../../tests/support/write-tree.ts'
import { environmentFaultOf } from '../core/environment-fault.ts'
import { AppLife } from '../runtime/app-life.ts'
import { WorkspaceSwitchingError } from '../workspaces/app-kernel.ts'
import { createAppHooks } from './app-hooks.ts'
import { finishPrivateRecoveryImport, stagePrivateRecoveryImport } from './archive/private-import.ts'
import { forgeArchive, type OpenedArchive } from './testing/forged-archive.ts'
import {
  APP_ID,
  openRecoverableApp,
  type RecoverableApp,
  type RecoverableAppOptions,
  temporaryFolder,
} from './testing/recoverable-app.ts'

const SOURCE = { 'server.mjs': 'first', 'src/page.tsx': 'page' }
const LOCAL = { '.env': 'A=1', 'api/.env.example': 'A=', '.git/HEAD': 'main' }
const PASSWORD = 'secret'

/** An app with some source and data. `calls` has the hooks that ran; `failing` names those that fail. */
async function openApp(t: TestContext, options: RecoverableAppOptions = {}) {
  const root = temporaryFolder(t)
  const calls: string[] = []
  // Holds functions instead of flags, so a hook can fail depending on the data at the moment it
  // runs.
  const failing = new Map<string, () => boolean>()
  const names = ['quiesce', 'beforeActivate', 'afterActivate', 'healthCheck', 'afterRestore']
  const hook = (name: string) => () => {
    // Noted before the failure, so a hook that throws appears in `calls` as well.
    calls.push(name)
    if (failing.get(name)?.()) throw new Error(`${name} failed`)
  }
  const hooks = Object.fromEntries(names.map((name) => [name, hook(name)]))
  // The options come last, so a test can put its own hooks in place of the recording ones.
  const app: RecoverableApp = await openRecoverableApp(root, { hooks, ...options })
  writeTree(app.paths.sourceDir, { ...SOURCE, ...LOCAL })
  app.disk.data = 'first data'
  return { ...app, root, calls, failing }
}

/**
 * Edits a source file, adds one and alters a secret, because a restore has to treat the three
 * differently: put back, remove and leave alone. The state returned is what a rollback must bring
 * back.
 */
function change({ paths, disk }: RecoverableApp) {
  writeTree(paths.sourceDir, { 'server.mjs': 'second', 'later.txt': '', '.env': 'A=2' })
  disk.data = 'second data'
  return { source: readTree(paths.sourceDir), data: disk.data }
}

const stateOf = ({ paths, disk }: RecoverableApp) => ({ source: readTree(paths.sourceDir), data: disk.data })
const kindsOf = async ({ recovery }: RecoverableApp) => (await recovery.list()).map(({ kind }) => kind)

test('a point holds the source without secrets and caches, and an automatic one shares unchanged data', async (t) => {
  await using app = await openApp(t)
  // `LOCAL` has secrets and history already; these add build output and nested packages. None of
  // it may reach the point, which has to equal `SOURCE`.
  writeTree(app.paths.sourceDir, { 'dist/a': '', 'src/node_modules/b': '', 'src/.env.local': '' })
  // A link in the source makes a capture fail, but this one lies in a folder that is left out and
  // must do no harm.
  symlinkSync('b', join(app.paths.sourceDir, 'src/node_modules/link'))
  const [manual, daily] = await Promise.all([
    app.recovery.capture(),
    app.recovery.capture({ kind: 'automatic' }),
  ])
  assert.deepEqual(readTree(join(app.paths.recoveryDir, manual.id, 'source')), SOURCE)
  assert.deepEqual(await app.recovery.verify(manual.id), manual)
  // The same state in both points shows that the second one saved no data of its own.
  assert.deepEqual(daily.state, manual.state)
  assert.deepEqual(app.calls, ['quiesce', 'quiesce'])
  assert.partialDeepStrictEqual(await app.recovery.status(), {
    protection: { state: 'active', lastSuccessfulAt: daily.createdAt },
    points: [
      { id: daily.id, tier: 'daily', ownerCreated: false, missingFiles: 0 },
      { id: manual.id, ownerCreated: true },
    ],
  })
})

test('a further point takes only what has changed, and serves for a restore and an archive as well', async (t) => {
  await using app = await openApp(t)
  const first = await app.recovery.capture()
  writeTree(app.paths.sourceDir, { 'server.mjs': 'second' })
  const second = await app.recovery.capture()
  const fileOf = ({ id }: { id: string }, path: string) =>
    statSync(join(app.paths.recoveryDir, id, 'source', path)).ino
  // Equal inode numbers mean that both points have the same file on the disk, not two copies of
  // it.
  const isShared = (path: string) => fileOf(first, path) === fileOf(second, path)
  // In the order of `SOURCE`: `server.mjs` was rewritten in between, `src/page.tsx` was not.
  assert.deepEqual(Object.keys(SOURCE).map(isShared), [false, true])
  await app.recovery.export(second.id, join(app.root, 'archive'), PASSWORD)
  await app.recovery.restore(first.id)
  // The app needs a file of its own. Were it linked to the point, an edit in the app would change
  // the point too.
  assert.equal(statSync(join(app.paths.sourceDir, 'src/page.tsx')).nlink, 1)
  // Deleting one point removes just its own link to the shared file, so the other still has to
  // verify.
  await app.recovery.delete(first.id)
  await app.recovery.verify(second.id)
})

test('a link or a pipe in the source fails the capture at once', async (t) => {
  await using app = await openApp(t)
  const odd = join(app.paths.sourceDir, 'src/odd')
  const cases: [() => unknown, RegExp][] = [
    [() => symlinkSync('/etc', odd), /cannot contain links/],
    [() => linkSync(app.disk.diskPath, odd), /cannot contain links/],
    [() => execFileSync('mkfifo', [odd]), /regular files only/],
  ]
  for (const [make, message] of cases) {
    make()
    await assert.rejects(app.recovery.capture(), { message, userMessage: /“src\/odd”/ })
    // `splice(0)` also empties the list for the next case. The capture got no further than its
    // first hook and left no partial point behind.
    assert.deepEqual([app.calls.splice(0), readdirSync(app.paths.recoveryDir)], [['quiesce'], []])
    rmSync(odd)
  }
})

test('a daily point that failed shows until one is saved', async (t) => {
  await using app = await openApp(t)
  const failure = async () => (await app.recovery.status()).protection.lastFailure
  symlinkSync('/etc', join(app.paths.sourceDir, 'odd'))
  await assert.rejects(app.recovery.capture({ kind: 'automatic' }))
  assert.match((await failure())?.reason ?? '', /“odd”/)
  rmSync(join(app.paths.sourceDir, 'odd'))
  // A manual point clears the failure too, although it was a daily one that failed.
  await app.recovery.capture()
  assert.equal(await failure(), null)
})

test('a restore replaces source, data, preferences and ledger, and nothing else', async (t) => {
  await using app = await openApp(t)
  const { configPath, systemPackagesPath } = app.paths
  writeFileSync(configPath, JSON.stringify({ settings: { thinkingLevel: 'low', other: 1 } }))
  const { id } = await app.recovery.capture()
  change(app)
  // Differs from the point in every way that matters: one preference has changed, `zen` is new,
  // `other` is a setting that points don't cover, and the folder grants came later.
  const config = {
    settings: { thinkingLevel: 'high', zen: true, other: 2 },
    hostFolders: { grants: { a: {} } },
  }
  writeFileSync(configPath, JSON.stringify(config))
  writeFileSync(systemPackagesPath, '{"packages":["ffmpeg"]}')
  // Forgets the hooks of the capture, so that the order checked below is that of the restore
  // alone.
  app.calls.length = 0

  await app.recovery.restore(id)
  // `later.txt` is gone again, while `.env` keeps its newer value, since a point has no secrets to
  // put back.
  assert.deepEqual(stateOf(app), { source: { ...SOURCE, ...LOCAL, '.env': 'A=2' }, data: 'first data' })
  // `thinkingLevel` is back at low and `zen` is removed, as it was not set at the capture. `other`
  // stays at 2, and so do the grants.
  assert.deepEqual(JSON.parse(readFileSync(configPath, 'utf8')), {
    ...config,
    settings: { thinkingLevel: 'low', other: 2 },
  })
  assert.equal(readFileSync(systemPackagesPath, 'utf8'), '{}\n')
  assert.deepEqual(app.calls, ['quiesce', 'beforeActivate', 'afterActivate', 'healthCheck', 'afterRestore'])
  // The newest is listed first: the restore saved a safety point of its own before it changed
  // anything.
  assert.deepEqual([await kindsOf(app), app.leftovers()], [['pre-destructive', 'manual'], []])
})

test('a point without any source or a readable list of packages is restored as it is', async (t) => {
  await using app = await openApp(t)
  // JSON that breaks off, which must stop neither the capture nor the restore.
  writeFileSync(app.paths.systemPackagesPath, '{"version":')
  // Empties the folder but leaves it in place, so the point's source is empty and not missing.
  for (const name of readdirSync(app.paths.sourceDir)) {
    rmSync(join(app.paths.sourceDir, name), { recursive: true })
  }
  const { id } = await app.recovery.capture()
  writeTree(app.paths.sourceDir, SOURCE)
  await app.recovery.restore(id)
  // The files written after the capture must go. An empty source is a valid result here, not a
  // sign of a swap that stopped halfway.
  assert.deepEqual([readTree(app.paths.sourceDir), app.leftovers()], [{}, []])
})

test('a target that does not start is rolled back, also to an app that did not start either', async (t) => {
  await using app = await openApp(t)
  const { id } = await app.recovery.capture()
  const before = change(app)
  // The first check fails just while the restored data is in place, so the app passes it again
  // after the rollback. The second fails for the old app too, and the rollback must count as done
  // all the same.
  for (const isBroken of [() => app.disk.data === 'first data', () => true]) {
    app.failing.set('healthCheck', isBroken)
    await assert.rejects(app.recovery.restore(id), {
      message: 'Recovery restore failed and was rolled back: healthCheck failed',
      userMessage: /back as it was before/,
    })
    assert.deepEqual([stateOf(app), app.leftovers()], [before, []])
  }
})

test('when the way back fails too, nothing starts or changes until the next opening has finished it', async (t) => {
  const app = await openApp(t)
  const { id } = await app.recovery.capture()
  const before = change(app)
  // The failed check sends the restore back. `beforeActivate` then throws as well, because it
  // finds the restored data in place, and so the way back is cut off.
  app.failing.set('healthCheck', () => true)
  app.failing.set('beforeActivate', () => app.disk.data === 'first data')
  await assert.rejects(app.recovery.restore(id), { userMessage: /Your safety point is retained/ })
  assert.throws(() => app.recovery.assertRuntimeStartAllowed(), /before starting it/)
  await assert.rejects(app.recovery.capture(), /before making changes/)
  await app[Symbol.asyncDispose]()

  // Without room for a guest it has to wait, and whoever makes room may delete other points for it.
  const full = await openRecoverableApp(app.root, { canRunApps: false })
  assert.deepEqual(await full.recovery.delete(id), { deleted: id })
  await full[Symbol.asyncDispose]()

  // Opened without the failing hooks, so the rollback can now run to its end.
  await using reopened = await openRecoverableApp(app.root)
  assert.deepEqual([stateOf(reopened), reopened.leftovers()], [before, []])
})

test('restoring the oldest safety point keeps it through the retention of the new one', async (t) => {
  await using app = await openApp(t, { retention: { 'pre-destructive': 1 } })
  const { id } = await app.recovery.capture({ kind: 'pre-destructive' })
  change(app)
  // The safety point taken here makes two where one may stay. The older is the very point being
  // restored, so retention has to spare it until its data is back.
  await app.recovery.restore(id)
  assert.equal(app.disk.data, 'first data')
  await app.recovery.capture({ kind: 'pre-destructive' })
  // With no restore under way the limit of one holds again.
  assert.deepEqual(await kindsOf(app), ['pre-destructive'])
})

test('once a clock that was ahead is right again, the last safety points stay, and earlier ones go', async (t) => {
  let time = Date.UTC(2030, 0)
  await using app = await openApp(t, {
    retention: { 'pre-destructive': 2 },
    // Each reading is a millisecond after the last, so no two points share a time.
    now: () => new Date(time++),
  })
  const capture = async () => (await app.recovery.capture({ kind: 'pre-destructive' })).id
  for (const _ of [1, 2]) await capture()
  // The two points so far are dated 2030, and the next two 2026. Keeping the two latest dates
  // would drop the new points, so the order of capture has to decide.
  time = Date.UTC(2026, 0)
  const last = [await capture(), await capture()]
  // The list starts with the newest, hence the reversal to compare it with the order of capture.
  assert.deepEqual((await app.recovery.list()).map(({ id }) => id).reverse(), last)
})

test('a damaged point is listed as such, can be deleted and not restored, and costs no other its chunks', async (t) => {
  await using app = await openApp(t)
  const { recovery, paths } = app
  const sound = await recovery.capture()
  // Finds the folder of a backup by the end of its name, and in it the file whose loss makes the
  // data count as damaged.
  const backupFile = (backupId = '') =>
    join(
      paths.stateBackupsDir,
      readdirSync(paths.stateBackupsDir).find((name) => name.endsWith(backupId))!,
      'complete.json',
    )
  for (const damaged of ['manifest', 'data']) {
    // Repeats the sound point's text to about 100,000 characters. Deleting this point must leave
    // what the sound one needs, which the restore after the loop proves.
    app.disk.data = `${damaged} ${'first data'.repeat(10_000)}`
    const point = await recovery.capture({ kind: 'automatic' })
    // A sound automatic point can't be deleted by hand. Once it is damaged, the same call has to
    // succeed.
    await assert.rejects(recovery.delete(point.id), /managed by retention/)
    const manifestPath = join(paths.recoveryDir, point.id, 'manifest.json')
    // The file stays valid JSON, so parsing alone would not reveal this damage.
    if (damaged === 'manifest') writeFileSync(manifestPath, JSON.stringify(point))
    else rmSync(backupFile(point.state?.backupId))

    const listed = (await recovery.status()).points.find(({ id }) => id === point.id)
    assert.match(listed?.damaged ?? '', damaged === 'data' ? /app data is damaged/ : /point is damaged/)
    await assert.rejects(recovery.restore(point.id), { code: 'RECOVERY_POINT_DAMAGED' })
    await recovery.delete(point.id)
    assert.deepEqual(await kindsOf(app), ['manual'])
  }
  await recovery.restore(sound.id)
  assert.equal(app.disk.data, 'first data')

  // Spoils one source file and leaves the manifest as it was, so the fault shows when the contents
  // are compared.
  writeFileSync(join(paths.recoveryDir, sound.id, 'source/server.mjs'), 'rotten')
  await assert.rejects(recovery.restore(sound.id), {
    message: 'Recovery source integrity failed: server.mjs',
  })
  await assert.rejects(recovery.delete('../source'), /Recovery point identity is invalid/)
})

test('saved data that the disk has damaged is whole again in the next point, also in one before a restore', async (t) => {
  await using app = await openApp(t)
  const chunks = join(app.paths.stateBackupsDir, '.content-v3/chunks')
  const damageData = (damage: (chunk: string) => void) => {
    const files = readdirSync(chunks, { recursive: true }).map((name) => join(chunks, String(name)))
    for (const file of files) if (file.endsWith('.deflate')) damage(file)
  }
  const manual = await app.recovery.capture()
  // Zeros of the same length, so the size of a chunk gives nothing away.
  damageData((chunk) => writeFileSync(chunk, Buffer.alloc(statSync(chunk).size)))
  // The app still has the same data, so the safety point taken first saves it anew and mends the
  // chunks that this restore then reads.
  await app.recovery.restore(manual.id)

  // This time the chunks are missing altogether, and the daily capture has to write them again
  // instead of relying on the earlier save.
  damageData((chunk) => rmSync(chunk))
  const daily = await app.recovery.capture({ kind: 'automatic' })
  app.disk.data = 'second data'
  await app.recovery.restore(daily.id)
  assert.equal(app.disk.data, 'first data')
})

test('a member may only set the limit, and a shared app is never restored in place', async (t) => {
  // Echoes the id, which shows that the restore was handed over to it.
  const sharedRestoreCoordinator = async ({ id }: { id: string }) => ({ everywhere: id })
  await using app = await openApp(t, {
    role: () => 'member',
    isShared: () => true,
    sharedRestoreCoordinator,
  })
  const { capabilities, storage } = await app.recovery.setStorageLimit(3 * 2 ** 30)
  // No capability is true for a member, yet the limit of 3 GiB, or 3,221,225,472 bytes, was
  // accepted.
  assert.deepEqual([Object.values(capabilities).includes(true), storage.limitBytes], [false, 3 * 2 ** 30])
  // No point has this id, so the hand-over must come before any search for the point.
  assert.deepEqual(await app.recovery.restore('any'), { everywhere: 'any' })
  await assert.rejects(app.recovery.capture(), /Sync identity is missing/)
  // Neither the shared restore nor the refused capture may have stopped the app.
  assert.deepEqual(app.calls, [])
})

test('a point that a restore for everyone may still need is kept, and the person learns until when', async (t) => {
  const needed: string[] = []
  // The function returns the live array, so the later push and pop take effect without opening the
  // app again.
  await using app = await openApp(t, { protectedPointIds: () => needed })
  const { id } = await app.recovery.capture()
  needed.push(id)
  await assert.rejects(app.recovery.delete(id), {
    message: 'This Recovery point is in use by an unfinished shared restore',
    userMessage: /30 days after that restore/,
  })
  needed.pop()
  assert.deepEqual(await app.recovery.delete(id), { deleted: id })
})

test('a point from before the app was shared is refused with that reason', async (t) => {
  let shared = false
  await using app = await openApp(t, { isShared: () => shared })
  const { id } = await app.recovery.capture()
  shared = true
  await assert.rejects(app.recovery.verifyGenerationPoint(id, { deviceId: 'device', parentGeneration: 1 }), {
    userMessage: /before the app was shared/,
  })
})

test('a stop lets the running capture finish and refuses the one behind it', async (t) => {
  await using app = await openApp(t)
  // Calls `stop` in the middle of the first capture, while the second is waiting. The negation
  // turns its result into false, so the hook itself doesn't fail.
  app.failing.set('quiesce', () => !app.recovery.stop())
  await Promise.all([
    app.recovery.capture(),
    assert.rejects(app.recovery.capture(), { code: 'RECOVERY_STOPPED' }),
  ])
  assert.deepEqual([await kindsOf(app), app.recovery.busy], [['manual'], false])
})

/**
 * Puts the real app hooks over a given `AppLife`, in place of the recording ones. Starting the
 * server fails the test unless `app` brings its own `startServer`.
 */
function openOverLife(t: TestContext, life: AppLife, app: Partial<Parameters<AppLife['attach']>[0]>) {
  life.attach({
    installPackages: async () => {},
    startServer: () => assert.fail('The app was started'),
    stopAll: async () => {},
    processStatus: () => ({}),
    outputTail: () => '',
    ...app,
  })
  // The cast to `never` lets this one function fill places with different return types.
  const nothing = async () => undefined as never
  const hooks = createAppHooks({
    life,
    runtime: { invalidateDependencies: nothing, backend: { stopProject: nothing } },
    getAssistant: () => null,
    applyDeclaredPackages: nothing,
    onPreferencesRestored: nothing,
  })
  return openRecoverableApp(temporaryFolder(t), { hooks })
}

test('an app that is closed while its restored version starts keeps the restore', async (t) => {
  const life = new AppLife()
  await using app = await openOverLife(t, life, {
    async installPackages() {
      // The app closes while the restored version is being set up. Were that taken for a failed
      // start, a rollback would bring the second data back.
      life.close()
    },
  })
  app.disk.data = 'first data'
  const { id } = await app.recovery.capture()
  change(app)
  await app.recovery.restore(id)
  assert.deepEqual([app.disk.data, app.leftovers()], ['first data', []])
})

test('closing the app ends its daily point at once, and finishes one that the person asked for', async (t) => {
  for (const [kind, isKept] of [
    ['automatic', false],
    ['manual', true],
  ] as const) {
    const life = new AppLife()
    // Stopping the app is the first that a capture does.
    await using app = await openOverLife(t, life, { stopAll: async () => life.close() })
    // Settled instead of awaited, because one kind is expected to fail and the other to succeed.
    const [outcome] = await Promise.allSettled([app.recovery.capture({ kind })])
    assert.equal(outcome.status, isKept ? 'fulfilled' : 'rejected', kind)
    assert.deepEqual([(await app.recovery.list()).length, app.leftovers()], [isKept ? 1 : 0, []])
  }
})

/**
 * An export works from a saved point, not from the live app, so the capture comes first.
 */
async function exportOne(app: RecoverableApp & { root: string }) {
  const archive = join(app.root, 'archive')
  const point = await app.recovery.capture()
  await app.recovery.export(point.id, archive, PASSWORD)
  return { archive, point }
}

test('an archive brings a point back after it and its data are gone', async (t) => {
  await using first = await openApp(t)
  const { archive, point } = await exportOne(first)
  await using app = await openApp(t)
  change(app)
  const imported = await app.recovery.import(archive, PASSWORD)
  // The imported point gets a new id, but keeps the time at which the original was captured.
  assert.ok('id' in imported && imported.id !== point.id)
  assert.partialDeepStrictEqual(imported, { reason: 'imported-archive', createdAt: point.createdAt })
  await app.recovery.restore(imported.id)
  assert.deepEqual([app.disk.data, first.leftovers(), app.leftovers()], ['first data', [], []])
})

test('an export says which file an archive can’t hold, and when the place can’t', async (t) => {
  await using app = await openApp(t)
  const { id } = await app.recovery.capture()
  await assert.rejects(app.recovery.export(id, app.paths.sourceDir, PASSWORD), {
    userMessage: /Choose another folder or drive/,
  })
  // On Linux and macOS a backslash is an ordinary character, so this is one file with an odd name.
  // On Windows it would separate folders.
  writeTree(app.paths.sourceDir, { 'src\\page.tsx': '' })
  const windowsName = await app.recovery.capture()
  await assert.rejects(app.recovery.export(windowsName.id, join(app.root, 'archive'), PASSWORD), {
    userMessage: /“src\\page\.tsx”.* rename it/,
  })
  // Neither failure may leave a partial archive at the place chosen.
  assert.deepEqual([readdirSync(app.root).includes('archive'), app.leftovers()], [false, []])
})

test('an export leaves the running app its room on the disk, and takes it where no app can run', async (t) => {
  let free = [2 ** 30]
  // Hands out the readings in turn and then repeats the last one.
  const hostFreeBytes = () => (free.length > 1 ? free.shift()! : free[0]!)
  const root = temporaryFolder(t)
  // The round that refuses goes first: the archive written by the other stays in the shared root
  // and would spoil its check.
  for (const canRunApps of [true, false]) {
    await using app = await openRecoverableApp(root, { canRunApps, backups: { hostFreeBytes } })
    app.disk.data = 'data'
    const { id } = await app.recovery.capture()
    // The first course has 256 MiB throughout. The second starts with 512 MiB and has 128 MiB from
    // the second reading on, so the room shrinks during the work.
    for (const course of [[2 ** 28], [2 ** 29, 2 ** 27]]) {
      free = course
      const exporting = app.recovery.export(id, join(root, 'archive'), PASSWORD)
      if (canRunApps)
        await assert.rejects(exporting, (error) => environmentFaultOf(error)?.kind === 'full-disk')
      else await exporting
      assert.deepEqual([existsSync(join(root, 'archive')), app.leftovers()], [!canRunApps, []])
    }
    // Gives the next round room for its capture again.
    free = [2 ** 30]
  }
})

test('closing the app ends an import at once, and the next opening tells of it', async (t) => {
  const app = await openApp(t)
  const { archive, point } = await exportOne(app)
  // Stops from the import's own progress report, so the import is certainly under way by then.
  const stopOnce = () => void app.recovery.stop()
  await assert.rejects(app.recovery.import(archive, PASSWORD, { onProgress: stopOnce }), {
    code: 'RECOVERY_STOPPED',
  })
  await app[Symbol.asyncDispose]()

  const importPrivateCopy = () => Promise.reject(new WorkspaceSwitchingError())
  // The new id makes the archive that of another app, so the import goes through
  // `importPrivateCopy` and meets the closing there.
  await using other = await openApp(t, { id: crypto.randomUUID(), importPrivateCopy })
  await assert.rejects(other.recovery.import(archive, PASSWORD), { code: 'WORKSPACE_SWITCHING' })

  await using reopened = await openRecoverableApp(app.root)
  assert.deepEqual(
    (await reopened.recovery.list()).map(({ id }) => id),
    [point.id],
  )
  const message = '“archive” wasn’t imported, because the app was closed meanwhile. Import it again.'
  for (const { recovery, leftovers } of [reopened, other]) {
    // A notice is handed out once; the second call returns null.
    assert.deepEqual([recovery.takeNotice(), recovery.takeNotice()], [{ tone: 'error', message }, null])
    assert.deepEqual(leftovers(), [])
  }
})

test('an archive that would fill the disk is refused while it unpacks, and leaves nothing', async (t) => {
  await using first = await openApp(t)
  const { archive } = await exportOne(first)
  let asked = 0
  // The first reading just meets the reserve of one byte, and each later one is zero.
  await using app = await openApp(t, {
    backups: { hostFreeReserveBytes: 1, hostFreeBytes: () => (asked++ ? 0 : 1) },
  })
  // Opening the app may have used up the good reading, so the count starts over for the import.
  asked = 0
  await assert.rejects(app.recovery.import(archive, PASSWORD), { code: 'RECOVERY_DISK_LOW' })
  // More than one reading shows that the import got past the first and was refused on the way.
  assert.deepEqual([asked > 1, app.leftovers(), await app.recovery.list()], [true, [], []])
})

test('a script is still executable after an export, an import and a restore', async (t) => {
  await using first = await openApp(t)
  writeTree(first.paths.sourceDir, { 'bin/start': '#!/bin/sh' })
  chmodSync(join(first.paths.sourceDir, 'bin/start'), 0o755)
  const { archive } = await exportOne(first)
  await using app = await openApp(t)
  const imported = await app.recovery.import(archive, PASSWORD)
  assert.ok('id' in imported)
  await app.recovery.restore(imported.id)
  // Tests the owner's execute bit. `server.mjs` has to come out without it, or setting it on every
  // file would pass as well.
  const isExecutable = (path: string) => (statSync(join(app.paths.sourceDir, path)).mode & 0o100) !== 0
  assert.deepEqual(['bin/start', 'server.mjs'].map(isExecutable), [true, false])
})

test('an archive whose point does not verify is never listed, in this app or as another', async (t) => {
  await using app = await openApp(t)
  // Fails the test if a bad archive gets as far as making a private copy.
  await using other = await openApp(t, { id: crypto.randomUUID(), importPrivateCopy: () => assert.fail() })
  const { archive } = await exportOne(app)
  // Each entry pairs a change to the opened archive with the fault it must raise. The path that
  // climbs out of the source counts as failed integrity, and `truncateSync` lengthens the last
  // file here, to 5,000,000 bytes, to exceed the size allowed.
  const forgeries: [(opened: OpenedArchive) => unknown, string][] = [
    [
      ({ point }) => writeFileSync(join(point, 'source/server.mjs'), 'other'),
      'source integrity check failed',
    ],
    [
      ({ manifest }) => Object.assign(manifest.source.files[0]!, { path: '../../../../config.json' }),
      'source integrity check failed',
    ],
    [
      ({ point }) => writeFileSync(join(point, 'preferences.json'), '{}'),
      'preferences integrity check failed',
    ],
    [
      ({ point }) => truncateSync(join(point, 'system-packages.json'), 5_000_000),
      'systemPackages file is too large',
    ],
  ]
  for (const [forge, fault] of forgeries) {
    const forged = await forgeArchive(archive, PASSWORD, forge)
    // Both ways in are tried: the app that the point came from, and one with another id.
    for (const { recovery, leftovers } of [app, other]) {
      const message = `Recovery ${fault}`
      await assert.rejects(recovery.import(forged, PASSWORD), { message, code: 'RECOVERY_ARCHIVE_DAMAGED' })
      assert.deepEqual(leftovers(), [])
    }
  }
  assert.deepEqual([await kindsOf(app), await kindsOf(other)], [['manual'], []])
})

test('another app’s archive fills a new app, whose data is tried again at each opening until it is prepared', async (t) => {
  await using original = await openApp(t)
  const exported = await exportOne(original)
  // Adds a version history to the archive, which the new app must not take over: its source has to
  // equal `SOURCE` below.
  const archive = await forgeArchive(exported.archive, PASSWORD, ({ point }) => {
    mkdirSync(join(point, 'source/.git'))
    writeFileSync(join(point, 'source/.git/config'), 'a stranger’s hooks')
  })
  await using created = await openApp(t, { id: crypto.randomUUID() })
  const { paths, workspace, sourceWork, disk } = created
  disk.data = 'empty'
  // `open` is the app in which the person imports, and `created` is the new one to be filled. The
  // callback stages the archive in the folders of `created`.
  await using open = await openApp(t, {
    id: crypto.randomUUID(),
    async importPrivateCopy({ archiveRoot, point }) {
      await stagePrivateRecoveryImport({ paths, ...workspace }, archiveRoot, point, sourceWork)
      return { name: point.workspace.name }
    },
  })
  assert.deepEqual(await open.recovery.import(archive, PASSWORD), { privateCopy: { name: 'Plants' } })
  assert.deepEqual([readTree(paths.sourceDir), await kindsOf(open), open.leftovers()], [SOURCE, [], []])

  const identity = { deviceId: 'device', replicaIncarnationId: 'replica', expectedDataGeneration: 1 }
  const finish = (status: string, stderr = 'locked') => {
    // Takes the place of the run that prepares the data. It checks that the archive's data is in
    // place by then, and that both the new and the original workspace id are passed on.
    const run = async (argv: string[]) => {
      const expected = { ...identity, workspaceId: workspace.workspaceId, sourceWorkspaceId: APP_ID }
      assert.deepEqual([JSON.parse(argv.at(-1)!), disk.data], [expected, 'first data'])
      return { status, stderr }
    }
    // `bind` keeps `this` for a method that is handed over by itself.
    const backend = { run, withMaintenance: disk.withMaintenance.bind(disk) }
    return finishPrivateRecoveryImport({ paths, workspace, sourceWork, identity, backend })
  }
  await assert.rejects(finish('failed'), {
    code: 'RECOVERY_DATA_UNUSABLE',
    message: 'Private Recovery data preparation failed: locked',
  })
  // The same failed status, but this code in the error output means that the data needs a newer
  // version, not that it is unusable.
  const tooNew = finish('failed', "SyncStoreError: … { code: 'STORE_TOO_NEW' }")
  await assert.rejects(tooNew, { code: 'RECOVERY_NEEDS_UPDATE' })
  // Both failed attempts have put the former data back, so the next one starts from the same
  // state.
  assert.equal(disk.data, 'empty')
  // The calls run from left to right. After the success nothing is left to prepare, so the last
  // one returns false instead of failing on its bad status.
  assert.deepEqual(
    [await finish('succeeded'), disk.data, await finish('failed')],
    [true, 'first data', false],
  )
  assert.equal(existsSync(join(paths.workspaceRoot, 'private-recovery-import')), false)
})
