/*
 * Runs the registry on real folders and compares its answers with what is on disk. Each test makes
 * its own data root with a small template, and calls `open` again on that root to play a restart
 * of the program. The later tests break things on purpose: a folder moved by hand, a killed
 * process, a full disk, a power cut. Those that mount a file system are wrapped in `onlyAsRoot`.
 */
import assert from 'node:assert/strict'
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import fs, {
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempDisposableSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { fileURLToPath } from 'node:url'
import { onlyAsRoot } from '../../../tests/support/only-as-root.ts'
import { cutPowerAfter } from '../../../tests/support/power-cut.ts'
import { userError } from '../../core/coded-error.ts'
import {
  type WorkspaceEntry,
  WorkspaceRegistry,
  type WorkspaceRegistryOptions,
} from './workspace-registry.ts'

/**
 * Makes a template with one nested, executable file, and names a data folder that doesn't exist
 * yet, so the first `open` has to create it. Held with `using`, the folder goes away at the end of
 * the test, also when an assertion fails.
 */
function dataRoot() {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-registry-'))
  const templateDir = join(folder.path, 'template')
  mkdirSync(join(templateDir, 'src'), { recursive: true })
  writeFileSync(join(templateDir, 'package.json'), '{}')
  writeFileSync(join(templateDir, 'src', 'main.js'), 'export {}', { mode: 0o755 })
  const globalRoot = join(folder.path, 'data')
  return {
    globalRoot,
    templateDir,
    // Each call gives a new registry over the same folder, which therefore knows only what an
    // earlier one has written.
    open: (options: Partial<WorkspaceRegistryOptions> = {}) =>
      new WorkspaceRegistry({ globalRoot, templateDir, ...options }),
    [Symbol.dispose]: () => folder.remove(),
  }
}

const modeOf = (path: string) => statSync(path).mode & 0o777

test('a new root holds an empty registry, and a new app its own copy of the template', async () => {
  using root = dataRoot()
  const registry = root.open()
  const { registryPath, workspacesDir } = registry.paths
  // Nothing but opening has happened yet, so opening alone writes the empty list.
  assert.deepEqual(JSON.parse(readFileSync(registryPath, 'utf8')), {
    version: 2,
    workspaces: [],
    joinRequests: [],
  })
  assert.deepEqual([registryPath, root.globalRoot, workspacesDir].map(modeOf), [0o600, 0o700, 0o700])

  const app = await registry.create({ name: ' Plants ', pendingOnboarding: true })
  assert.equal(app.name, 'Plants')
  assert.equal(app.onboardingCompletedAt, null)
  // The template's file had this mode, so the copy keeps the executable bit.
  assert.equal(modeOf(join(app.paths.sourceDir, 'src', 'main.js')), 0o755)
  assert.equal(modeOf(app.paths.metadataPath), 0o600)
  assert.equal(modeOf(app.paths.workspaceRoot), 0o700)
})

test('the list is ordered by last use and leaves the trash out', async () => {
  using root = dataRoot()
  let minute = 0
  // The clock moves on a minute each time it is read, so no two times are equal and the order is
  // certain.
  const registry = root.open({ now: () => new Date(Date.UTC(2026, 0, 1, 0, minute++)) })
  const [old, unopened, gone] = [
    await registry.create({ name: 'Old' }),
    await registry.create({ name: 'Unopened' }),
    await registry.create({ name: 'Gone' }),
  ]
  registry.markOpened(old.localWorkspaceId)
  registry.trash(gone.localWorkspaceId)
  const names = (options?: { includeTrash: boolean }) => registry.list(options).map(({ name }) => name)
  assert.deepEqual(names(), ['Old', 'Unopened'])
  // `Gone` and `Unopened` were both never opened. `Gone` was made and changed later, and so comes
  // first of the two.
  assert.deepEqual(names({ includeTrash: true }), ['Old', 'Gone', 'Unopened'])
  assert.equal(unopened.lastOpenedAt, null)
})

test('the app opened last comes first, also when another was opened while the clock was ahead', async () => {
  using root = dataRoot()
  let year = 2031
  const registry = root.open({ now: () => new Date(Date.UTC(year, 0)) })
  const [ahead, last] = [await registry.create({ name: 'Ahead' }), await registry.create({ name: 'Last' })]
  registry.markOpened(ahead.localWorkspaceId)
  // The clock falls back four years, so the plain time of the second opening would sort below the
  // first.
  year = 2027
  registry.markOpened(last.localWorkspaceId)
  assert.deepEqual(
    registry.list().map(({ name }) => name),
    ['Last', 'Ahead'],
  )
  // A clock that is right again counts as soon as it can.
  registry.markOpened(ahead.localWorkspaceId)
  year = 2032
  // 2032 lies after the times stored under the wrong clock, so the real time is stored as it is,
  // with nothing added to keep the order.
  assert.equal(registry.markOpened(last.localWorkspaceId).lastOpenedAt, '2032-01-01T00:00:00.000Z')
})

test('a shared app that comes back from the trash while it is joined again stays the only one', async () => {
  using root = dataRoot()
  const registry = root.open()
  const workspaceId = '0f9f7f3c-1111-4111-8111-111111111111'
  // `workspaceId` is the id that all who share the app have in common. Each joining gets a
  // `localWorkspaceId` of its own, so two local apps could hold the same shared one.
  const join = () =>
    registry.createJoined({ workspaceId, authority: { key: 'k', certificate: { workspaceId } } })
  const left = await join()
  registry.trash(left.localWorkspaceId)
  // Not awaited on purpose: the restore runs while the joining is still under way. A check at the
  // start of the joining alone would let both through.
  const joining = join()
  registry.restore(left.localWorkspaceId)
  await assert.rejects(joining, { code: 'WORKSPACE_EXISTS' })
  assert.deepEqual(
    registry.list({ includeTrash: true }).map(({ localWorkspaceId }) => localWorkspaceId),
    [left.localWorkspaceId],
  )
  // The folder listing also shows that the refused joining left no half-filled folder and no mark
  // behind.
  assert.deepEqual(readdirSync(registry.paths.workspacesDir), [left.localWorkspaceId])
})

test('refusals name what is wrong and change nothing', async () => {
  using root = dataRoot()
  const registry = root.open()
  const app = await registry.create({ name: 'App' })
  const id = app.localWorkspaceId
  const workspaceId = '0f9f7f3c-1111-4111-8111-111111111111'
  const join = () =>
    registry.createJoined({ workspaceId, authority: { key: 'k', certificate: { workspaceId } } })
  // Joined, put in the trash and joined again. That sets up two refusals at once: a third joining,
  // and the return of the first one from the trash.
  const left = await join()
  registry.trash(left.localWorkspaceId)
  const joined = await join()
  const before = readFileSync(registry.paths.registryPath, 'utf8')
  const tooLong = 'workspace name must contain 1-120 visible characters'
  // 121 letters are one more than a name may have, and blanks and a tab trim to nothing. Both get
  // the same message.
  const cases: [string, string, () => unknown][] = [
    ['INVALID_INPUT', tooLong, () => registry.create({ name: 'x'.repeat(121) })],
    ['INVALID_INPUT', tooLong, () => registry.rename(id, ' \t ')],
    ['UNKNOWN_WORKSPACE', 'Unknown workspace', () => registry.get('0f9f7f3c-2222-4222-8222-222222222222')],
    ['INVALID_INPUT', 'local workspace ID must be an opaque UUID', () => registry.get('../trash')],
    ['WORKSPACE_LIFECYCLE', 'Workspace is not trash', () => registry.restore(id)],
    [
      'WORKSPACE_LIFECYCLE',
      'Only trashed workspaces can be permanently deleted',
      () => registry.permanentlyDelete(id),
    ],
    [
      'NOT_OWNER',
      'Only the owner of this shared app can rename it.',
      () => registry.rename(joined.localWorkspaceId, 'Mine'),
    ],
    ['WORKSPACE_EXISTS', 'This shared workspace already exists locally', join],
    [
      'WORKSPACE_EXISTS',
      'This shared workspace already exists locally',
      () => registry.restore(left.localWorkspaceId),
    ],
  ]
  // The async wrapper turns a direct throw into a rejection, so methods that throw and methods
  // that return a promise fit in one table.
  for (const [code, message, act] of cases) await assert.rejects(async () => act(), { code, message })
  // Compares the text of the file, so even a rewrite that changed only a time would be noticed.
  assert.equal(readFileSync(registry.paths.registryPath, 'utf8'), before)
})

test('a list of apps that a newer version has written is left as it is, and asks for that version', async () => {
  using root = dataRoot()
  const { registryPath } = root.open().paths
  // This has no `workspaces` list either. The version must be judged before the shape, or the
  // person would be told of a broken file instead of an update.
  const newer = JSON.stringify({ version: 3, apps: {} })
  writeFileSync(registryPath, newer)
  const message = 'Your apps were last used with a newer Quorlin. Update Quorlin to open them.'
  assert.throws(() => root.open(), { code: 'NEWER_VERSION_NEEDED', userMessage: message })
  assert.equal(readFileSync(registryPath, 'utf8'), newer)
})

test('names and their revisions follow the owner', async () => {
  using root = dataRoot()
  const registry = root.open()
  const { localWorkspaceId: id } = await registry.create({ name: 'App' })
  // Giving the name it already has is no change, so the revision stays at 0.
  assert.equal(registry.rename(id, 'App').nameRevision, 0)
  const { nameRevision: revision } = registry.rename(id, 'Better')
  // A lower revision is ignored, an equal one is adopted, and a higher one with the same name
  // still counts.
  assert.deepEqual(
    [
      registry.adoptSharedName(id, { name: 'Older', revision: revision - 1 }).name,
      registry.adoptSharedName(id, { name: 'Other', revision }).name,
      registry.adoptSharedName(id, { name: 'Other', revision: revision + 5 }).name,
    ],
    ['Better', 'Other', 'Other'],
  )
  // The last call changed no name, yet its revision was kept. Otherwise an older name with a
  // revision in between could win later.
  assert.equal(registry.get(id).nameRevision, revision + 5)

  // Device keys are 64 hex digits, so the number is padded: 7 becomes 63 zeros and a 7.
  const device = (n: number) => n.toString(16).padStart(64, '0')
  // Exactly as many as may be named. The next new device is refused, while one already in the list
  // can still be renamed.
  const names = Object.fromEntries(Array.from({ length: 1000 }, (_, n) => [device(n), `Device ${n}`]))
  registry.adoptSharedDeviceNames(id, { names, revision: 1 })
  assert.throws(() => registry.nameDevice(id, device(1000), 'One more'), {
    message: 'Too many devices are named',
  })
  const { deviceNames, deviceNamesRevision } = registry.nameDevice(id, device(7), 'Kitchen')
  assert.equal(deviceNames[device(7)], 'Kitchen')
  // A blank name takes the device out of the list. The revision rises all the same, so that the
  // removal counts as a change.
  assert(registry.nameDevice(id, device(7), ' ').deviceNamesRevision > deviceNamesRevision)
  assert.equal(device(7) in registry.get(id).deviceNames, false)
})

test('names that an owner gives after it was put back to a backup count as newer than those it has lost', async () => {
  using root = dataRoot()
  let minute = 0
  const registry = root.open({ now: () => new Date(Date.UTC(2026, 0, 1, 0, minute++)) })
  const { localWorkspaceId: id } = await registry.create({ name: 'App' })
  const { registryPath } = registry.paths
  const backup = readFileSync(registryPath)
  const nameAll = (name: string) => {
    const { deviceNamesRevision } = registry.nameDevice(id, 'a'.repeat(64), name)
    return [registry.rename(id, name).nameRevision, deviceNamesRevision] as const
  }
  // Were revisions counted up by one, these two rounds would give 1 and 2. After the backup is put
  // back, the next would be 1 again, and others would take the new name for an old one.
  nameAll('Lost')
  const lost = nameAll('Lost too')
  // The backup was read before any naming, so the record loses both rounds here.
  writeFileSync(registryPath, backup)
  const [app, devices] = nameAll('New')
  assert(app > lost[0] && devices > lost[1])
})

test('an app that cannot be filled leaves neither folder nor record', async () => {
  using root = dataRoot()
  const registry = root.open()
  // Fails while the new app is being filled, when its folder has been started but no record may
  // stay.
  const fail = () => {
    throw new Error('no room')
  }
  await assert.rejects(registry.create({ prepare: fail }), /no room/)
  await assert.rejects(registry.create({ designPackId: 'theme.base' }), {
    message: 'Selected design pack requires the generated-app starter',
  })
  assert.deepEqual(registry.list(), [])
  // Asks a new registry as well, since the first could give the right answer without the disk
  // agreeing.
  assert.deepEqual(root.open().list(), [])
})

test('a private copy keeps links as they are, and what folders permit', async () => {
  using root = dataRoot()
  const registry = root.open()
  const original = await registry.create()
  // The target is relative, so in a copy the same link leads to the copy's own `package.json`.
  symlinkSync('package.json', join(original.paths.sourceDir, 'link'))
  mkdirSync(join(original.paths.sourceDir, 'private'), { mode: 0o700 })
  const copy = await registry.createPrivateCopy({ sourceDir: original.paths.sourceDir })
  assert.equal(copy.sourceState, 'shaped')
  assert.equal(modeOf(join(copy.paths.sourceDir, 'private')), 0o700)
  // Changes the original only. A link that had been rewritten to point at the original would now
  // read the changed text.
  writeFileSync(join(original.paths.sourceDir, 'package.json'), '{"changed":true}')
  assert.equal(readFileSync(join(copy.paths.sourceDir, 'link'), 'utf8'), '{}')
  // The source itself is a link here, and what it leads to is a file, not a directory.
  await assert.rejects(registry.createPrivateCopy({ sourceDir: join(original.paths.sourceDir, 'link') }), {
    message: 'Private copy source must be a regular directory',
  })
})

test('an imported app and its private copy keep files whose names are no UTF-8', async () => {
  using root = dataRoot()
  const registry = root.open()
  // In Latin-1 the `é` is the single byte E9, which is not valid UTF-8 before a dot. As a string
  // the path would lose that byte, so it is put together as a buffer.
  const latin = Buffer.from('/caf\xe9.txt', 'latin1')
  const oddFile = ({ paths }: WorkspaceEntry) => Buffer.concat([Buffer.from(paths.sourceDir), latin])
  // Written in `prepare`, so the odd name has to survive both the creation and the copy that
  // follows.
  const imported = await registry.create({ prepare: (entry) => writeFileSync(oddFile(entry), 'Water') })
  const copy = await registry.createPrivateCopy({ sourceDir: imported.paths.sourceDir })
  assert.equal(readFileSync(oddFile(copy), 'utf8'), 'Water')
})

test('a folder left at the wrong place by a crash goes back where the registry says', async () => {
  using root = dataRoot()
  const registry = root.open()
  const [active, trashed] = [await registry.create(), await registry.create()]
  registry.trash(trashed.localWorkspaceId)
  const { workspacesDir, trashDir } = registry.paths
  // Swaps the two folders while the list stays as it was, which is what a process leaves that
  // ended between a move and the writing of the list.
  renameSync(active.paths.workspaceRoot, join(trashDir, active.localWorkspaceId))
  renameSync(join(trashDir, trashed.localWorkspaceId), join(workspacesDir, trashed.localWorkspaceId))

  const reopened = root.open()
  assert.equal(reopened.list({ includeTrash: true }).length, 2)
  for (const app of [active, trashed]) {
    // The paths follow from the lifecycle in the record, so the folder is found only if it was
    // moved back to that place.
    assert.ok(existsSync(reopened.get(app.localWorkspaceId).paths.sourceDir))
  }
})

test('a list that only can’t be read now is not called incompatible', ({ mock }) => {
  using root = dataRoot()
  const registry = root.open()
  const denied = Object.assign(new Error("EACCES: permission denied, open '/registry'"), { code: 'EACCES' })
  const read = mock.method(fs, 'readFileSync', () => {
    throw denied
  })
  // The mock replaces a property of the default export. This call carries it over to the named
  // exports, which is how other modules import `readFileSync`.
  syncBuiltinESMExports()
  try {
    // Expects the system's own error with its code, not one about the content of the list.
    assert.throws(() => registry.list(), denied)
  } finally {
    read.mock.restore()
    // Needed a second time, or the named export would go on throwing in the tests that follow.
    syncBuiltinESMExports()
  }
})

test('a folder removed by hand is named, and an empty one in its place lets the other apps open', async () => {
  using root = dataRoot()
  const registry = root.open()
  const app = await registry.create({ name: 'Lost' })
  // Moved out of both the apps and the trash, so opening can't find it at the other place and put
  // it back.
  renameSync(app.paths.workspaceRoot, join(root.globalRoot, 'elsewhere'))
  assert.throws(() => root.open(), {
    code: 'WORKSPACE_STORAGE_MISSING',
    message: 'Workspace storage is missing: Lost',
    cause: userError('FOLDER_MISSING', `There is no folder ${app.paths.workspaceRoot}`),
  })
  // An empty folder is enough for opening, which asks whether the app's folder is there and not
  // what it holds.
  mkdirSync(app.paths.workspaceRoot)
  assert.equal(root.open().list().length, 1)
})

test('deleting counts the bytes, removes the sandbox data, and what fails waits for the next start', async () => {
  using root = dataRoot()
  const removed: string[] = []
  // Fails on the first call and succeeds on the second, like a sandbox that is still busy when the
  // app is deleted.
  const removeRuntimeData = async (id: string) => {
    removed.push(id)
    if (removed.length === 1) throw new Error('busy')
  }
  const registry = root.open({ removeRuntimeData })
  const app = await registry.create()
  const data = join(app.paths.sourceDir, 'data')
  writeFileSync(data, Buffer.alloc(10_000_000))
  // A second name for the same 10 MB. Counted twice, the rounded result below would be 2 instead
  // of 1.
  linkSync(data, `${data} by another name`)
  // With no permissions at all, this folder can't be listed by an ordinary user. It must stop
  // neither the count nor the removal.
  mkdirSync(join(app.paths.sourceDir, 'locked by the app'), { mode: 0 })
  registry.trash(app.localWorkspaceId)
  // Resolves although the removal of the sandbox data fails. The app is deleted, and only the
  // cleaning up is left over.
  const { deletedBytes } = await registry.permanentlyDelete(app.localWorkspaceId)
  assert.equal(Math.round(deletedBytes / 10_000_000), 1)
  const doomed = join(registry.paths.trashDir, `.deleted-${app.localWorkspaceId}`)
  assert.ok(existsSync(doomed))

  // Another registry, as after a restart, finds the waiting folder by its name and tries again.
  await root.open({ removeRuntimeData }).finishDeletions()
  assert.equal(existsSync(doomed), false)
  assert.deepEqual(removed, [app.localWorkspaceId, app.localWorkspaceId])
})

test('a process killed at any moment leaves a registry that opens, with every listed app whole', async () => {
  using root = dataRoot()
  // The environment can raise the rounds and the files for a longer search. More files make each
  // copy last longer, so a kill more often lands in the middle of one.
  const rounds = Number(process.env.QUORLIN_CRASH_ROUNDS ?? 12)
  const files = Number(process.env.QUORLIN_CRASH_FILES ?? 300)
  for (let index = 0; index < files; index++) writeFileSync(join(root.templateDir, `file-${index}`), 'x')
  // Made before any kill, so it has to come through every round.
  const keeper = await root.open().create({ name: 'Keeper' })
  const worker = fileURLToPath(new URL('../testing/registry-crash-worker.ts', import.meta.url))

  for (let round = 0; round < rounds; round++) {
    const child = spawn(process.execPath, [worker, root.globalRoot, root.templateDir], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    // Waits for the worker's first output, so the random delay of up to 150 ms isn't spent on its
    // start.
    await once(child.stdout, 'data')
    await new Promise((resolve) => setTimeout(resolve, Math.random() * 150))
    // SIGKILL can't be caught, so the worker gets no chance to tidy up.
    child.kill('SIGKILL')
    // Until the worker is gone it could still write to the root that is opened next.
    await once(child, 'exit')

    const registry = root.open()
    for (const record of registry.list({ includeTrash: true })) {
      const { paths } = registry.get(record.localWorkspaceId)
      // With 300 files this is `file-299`. A folder that was listed before its copy was done could
      // lack it.
      assert.ok(existsSync(join(paths.sourceDir, `file-${files - 1}`)), `${record.name} is whole`)
    }
    assert.ok(existsSync(keeper.paths.sourceDir))
  }
  const registry = root.open()
  await registry.finishDeletions()
  const listed = registry.list({ includeTrash: true }).length
  const folders = [registry.paths.workspacesDir, registry.paths.trashDir].flatMap((path) => readdirSync(path))
  // Marks and folders waiting for removal would also be counted here, so equal numbers mean that
  // each kill's remains were cleared away.
  assert.equal(folders.length, listed)
})

test('a thousand apps are listed in a few milliseconds', async () => {
  using root = dataRoot()
  const registry = root.open()
  const { paths: _, ...record } = await registry.create()
  const workspaces = Array.from({ length: 1000 }, (_, index) => {
    // The index fills the last group in hex, so 999 ends in `0000000003e7` and each id is a valid
    // one.
    const localWorkspaceId = `0f9f7f3c-1111-4111-8111-${index.toString(16).padStart(12, '0')}`
    mkdirSync(join(registry.paths.workspacesDir, localWorkspaceId))
    return { ...record, localWorkspaceId }
  })
  // Written by hand, since creating a thousand apps would copy the template a thousand times.
  // `joinRequests` is left out and takes its default.
  writeFileSync(registry.paths.registryPath, JSON.stringify({ version: 2, workspaces }))
  assert.equal(registry.list().length, 1000)
  // Measures the processor time of this thread instead of the time that passes, so other work on
  // the machine matters less.
  const start = process.threadCpuUsage()
  for (let run = 0; run < 10; run++) registry.list()
  const { user, system } = process.threadCpuUsage(start)
  // From microseconds to milliseconds, and then for one of the ten runs: 200,000 in all makes 20
  // ms each.
  const each = (user + system) / 1000 / 10
  assert.ok(each < 50, `took ${each.toFixed(1)} ms`)
})

test(
  'on a full disk only the deletion of an app succeeds, and no change is half done',
  onlyAsRoot,
  async () => {
    using root = dataRoot()
    mkdirSync(root.globalRoot)
    // A file system of 1 MiB in memory, which is quickly filled without touching the real disk.
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=1m', 'tmpfs', root.globalRoot])
    try {
      // The deletion gets no further than a kill right after its beginning lets it.
      const removeRuntimeData = () => Promise.reject(new Error('killed'))
      const registry = root.open({ removeRuntimeData })
      // Both are made while there is still room: one to try changes on, and one in the trash to
      // delete.
      const [kept, trashed] = [await registry.create(), await registry.create()]
      registry.trash(trashed.localWorkspaceId)
      const before = registry.list({ includeTrash: true })
      const filler = join(root.globalRoot, 'filler')
      // The write fails, but what fitted stays in the file and takes up the rest of the room.
      assert.throws(() => writeFileSync(filler, Buffer.alloc(2 ** 20)), { code: 'ENOSPC' })
      const changes = [
        () => registry.create(),
        () => registry.rename(kept.localWorkspaceId, 'Other'),
        () => registry.trash(kept.localWorkspaceId),
        () => registry.restore(trashed.localWorkspaceId),
      ]
      // Each of these has to write something new, and has to report the full disk instead of
      // stopping half way.
      for (const change of changes) await assert.rejects(async () => change(), { code: 'ENOSPC' })
      assert.throws(() => registry.requireRoom(), { code: 'ENOSPC' })
      // A new registry reads the folders and the list from disk, so a folder moved without its
      // record would show up here.
      assert.deepEqual(root.open().list({ includeTrash: true }), before)
      await registry.permanentlyDelete(trashed.localWorkspaceId)
      const left = before.filter((record) => record.localWorkspaceId === kept.localWorkspaceId)
      // Opened without the failing `removeRuntimeData`, so this one can carry the deletion to its
      // end.
      const next = root.open()
      assert.deepEqual(next.list({ includeTrash: true }), left)
      await next.finishDeletions()
      assert.deepEqual(readdirSync(next.paths.trashDir), [])
      assert.deepEqual(root.open().list({ includeTrash: true }), left)
    } finally {
      // Runs before `root` is disposed of, because a folder that is still mounted can't be
      // removed.
      execFileSync('umount', [root.globalRoot])
    }
  },
)

test('a power cut right after its creation leaves an app whole', onlyAsRoot, async () => {
  using root = dataRoot()
  mkdirSync(root.globalRoot)
  // `using` lets go in reverse order, so what this call returned is disposed of before the folder
  // of `root` is removed.
  using _left = await cutPowerAfter(root.globalRoot, () => root.open().create())
  const registry = root.open()
  const { paths } = registry.get(registry.list()[0]!.localWorkspaceId)
  // Reads the content and not just the name: after a power cut a file can be listed and still be
  // empty, if its data had not reached the disk.
  assert.equal(readFileSync(join(paths.sourceDir, 'src', 'main.js'), 'utf8'), 'export {}')
})
