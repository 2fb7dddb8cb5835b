/*
 * Drives a real AppKernel over a real WorkspaceRegistry in a temporary folder, with sessions that
 * are plain objects writing to a shared log. A test steers an opening through the app's name: an
 * entry in meanwhile runs while the app is being opened, and one in broken makes that opening
 * fail. What the kernel did is then read from the order of the log, the emitted events, the
 * one-time notice and the registry's lists. The join tests pass a connect service as well, first a
 * stub and then real sharing devices. The test that fills a disk mounts a tmpfs and therefore runs
 * only as root.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempDisposableSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { mock, test } from 'node:test'
import { onlyAsRoot } from '../../tests/support/only-as-root.ts'
import { CodedError } from '../core/coded-error.ts'
import type { SwitchNotice, WorkspaceRecord } from '../core/records/app-records.ts'
import { Device, memoryKeyring, SharingDevices } from '../membership/testing/sharing-devices.ts'
import type { RecoveryPointManifest } from '../recovery/points/point-manifest.ts'
import { AppKernel, type AppKernelOptions, type Session } from './app-kernel.ts'
import type { AppRecord } from './registry/app-record.ts'
import { WorkspaceRegistry, type WorkspaceRegistryOptions } from './registry/workspace-registry.ts'

// The kernel logs a line when shut-down is requested, which would clutter the test output. The
// mock stays in place for the whole file.
mock.method(console, 'log', () => {})

/** An AppKernel over a real registry and sessions that only remember what was done to them. */
function openKernel(
  options: Partial<AppKernelOptions<Session>> = {},
  { removeRuntimeData }: Pick<WorkspaceRegistryOptions, 'removeRuntimeData'> = {},
) {
  // The folder outlives this function. The returned object's Symbol.dispose removes it, so a test
  // holds the result with “using”.
  const folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-kernel-'))
  const templateDir = join(folder.path, 'template')
  mkdirSync(templateDir)
  writeFileSync(join(templateDir, 'package.json'), '{}')
  // A second call gives another registry over the same data folder, which is how a test sees what
  // the next start would find.
  const openRegistry = (more = {}) =>
    new WorkspaceRegistry({ globalRoot: join(folder.path, 'data'), templateDir, ...more })
  const registry = openRegistry({ removeRuntimeData })
  const log: string[] = []
  const broken = new Map<string, Error>()
  const notices = new Map<string, SwitchNotice>()
  const healthChecks: Record<string, () => Promise<unknown>> = {}
  /** What happens while an app is being opened. */
  const meanwhile: Record<string, () => unknown> = {}
  // Each method reads record.current.name at the time of the call, so a rename shows in later log
  // lines. The notice is looked up once, when the session is built, so a test has to set it before
  // the opening.
  const createSession = ({ record }: { record: AppRecord }): Session => ({
    record,
    notice: notices.get(record.current.name) ?? null,
    // The hook runs first, then the failure is thrown, and the log line comes last. So “open X”
    // stands in the log only for an opening that succeeded.
    initialize: async () => {
      await meanwhile[record.current.name]?.()
      const error = broken.get(record.current.name)
      if (error) throw error
      log.push(`open ${record.current.name}`)
    },
    healthCheck: async () => healthChecks[record.current.name]?.(),
    // True tells the kernel that the app need not be opened again after a deletion, so no extra
    // close and open lines get into the logs.
    takeNewRoom: async () => true,
    nameChanged: () => log.push(`share ${record.current.name}`),
    // The kernel also disposes a session whose initialize threw, so “close X” can appear without
    // an “open X” before it.
    dispose: async () => {
      log.push(`close ${record.current.name}`)
      return { errors: [] }
    },
  })
  const events: [string, unknown][] = []
  const kernel = new AppKernel({
    registry,
    createSession,
    emit: (name, payload) => events.push([name, payload]),
    // Written once for each transition that ends with a different session active, which makes
    // “reload” the mark of a finished switch. The options spread after it may replace this or any
    // of the entries above, the registry included.
    onSwitchEnd: () => log.push('reload'),
    ...options,
  })
  return {
    kernel,
    registry,
    openRegistry,
    log,
    broken,
    notices,
    healthChecks,
    meanwhile,
    events,
    sent: (name: string) => events.filter(([event]) => event === name).map(([, payload]) => payload),
    [Symbol.dispose]: () => folder.remove(),
  }
}

test('the first start makes an app that waits for onboarding', async () => {
  using app = openKernel()
  // The registry's list is empty, so nothing is tried and nothing fails. The kernel then creates
  // an app with pendingOnboarding set, which leaves onboardingCompletedAt null.
  assert.deepEqual(await app.kernel.openAtStartup(), [])
  const record = app.kernel.current()
  assert.equal(record?.name, 'Untitled app')
  assert.equal(record?.onboardingCompletedAt, null)
  assert.equal(app.kernel.takeNotice(), null)
})

test('what an opening has to tell is told at the start', async () => {
  using app = openKernel()
  await app.registry.create({ name: 'Without jq' })
  const notice = { tone: 'error', message: 'System package “jq” couldn’t be installed.' } as const
  app.notices.set('Without jq', notice)
  await app.kernel.openAtStartup()
  // The first call returns the session's own notice and clears it, so the second gets null.
  assert.deepEqual([app.kernel.takeNotice(), app.kernel.takeNotice()], [notice, null])
})

test('start-up skips what cannot open, and says so once, with the reason if there is one for the person', async () => {
  const told = 'Quorlin couldn’t open “Damaged”.'
  const cases: [Error, string][] = [
    [new Error('damaged'), told],
    [new CodedError('LOST', 'damaged', { userMessage: 'Put its file back.' }), `${told} Put its file back.`],
  ]
  for (const [error, message] of cases) {
    using app = openKernel()
    await app.registry.create({ name: 'Sound' })
    // The pause sets the two creation times apart, so that Damaged is listed ahead of Sound. In
    // the other order the start would open Sound and never try Damaged.
    await new Promise((resolve) => setTimeout(resolve, 2))
    await app.registry.create({ name: 'Damaged' })
    app.broken.set('Damaged', error)
    const failures = await app.kernel.openAtStartup()
    assert.deepEqual(
      failures.map(({ record }) => record.name),
      ['Damaged'],
    )
    assert.equal(app.kernel.current()?.name, 'Sound')
    // With a single failure the text names the app and adds the error's userMessage if it has one.
    // The plain Error's “damaged” is not shown to the person.
    assert.deepEqual(app.kernel.takeNotice(), { tone: 'error', message })
    assert.equal(app.kernel.takeNotice(), null)
  }
})

test('a start that another Connect service will end opens no other app', async () => {
  using app = openKernel()
  await app.registry.create({ name: 'Shared' })
  app.broken.set('Shared', new CodedError('CONNECT_IDENTITY_MISMATCH', 'another key'))
  // The start-up loop rethrows this code instead of collecting it, so control never reaches the
  // creation of an “Untitled app” after the loop.
  await assert.rejects(app.kernel.openAtStartup(), /another key/)
  assert.deepEqual(
    app.registry.list().map(({ name }) => name),
    ['Shared'],
  )
})

test('a start that can open nothing leaves no new app behind', async () => {
  using app = openKernel()
  await app.registry.create({ name: 'Plants' })
  // Plants fails in the loop, and then the app created in its place fails too. Both names have to
  // be broken for the start as a whole to reject.
  for (const name of ['Plants', 'Untitled app']) app.broken.set(name, new Error('no sandbox'))
  await assert.rejects(app.kernel.openAtStartup(), /no sandbox/)
  // Listing the Trash as well shows that the new app was deleted and not merely trashed, while
  // Plants is left alone.
  assert.deepEqual(
    app.registry.list({ includeTrash: true }).map(({ name }) => name),
    ['Plants'],
  )
})

test('a switch closes the old app first, and brings it back when the new one fails', async () => {
  using app = openKernel()
  const [first, second, bad] = [
    await app.registry.create({ name: 'First' }),
    await app.registry.create({ name: 'Second' }),
    await app.registry.create({ name: 'Bad' }),
  ]
  await app.kernel.openWorkspace(first.localWorkspaceId)
  // Opening the app that is already open returns early: it closes nothing, emits nothing and calls
  // no onSwitchEnd. That is why three calls give two “reload” lines and two transition events.
  await app.kernel.openWorkspace(first.localWorkspaceId)
  await app.kernel.openWorkspace(second.localWorkspaceId)
  assert.deepEqual(app.log, ['open First', 'reload', 'close First', 'open Second', 'reload'])
  assert.equal(app.sent('workspace-transition').length, 2)

  app.broken.set('Bad', new Error('secret detail'))
  // The error has no userMessage, so its text reaches the caller but not the notice. Second was
  // closed for the attempt and then opened again, which allows the message that the previous app
  // is back.
  await assert.rejects(app.kernel.openWorkspace(bad.localWorkspaceId), /secret detail/)
  assert.equal(app.kernel.current()?.name, 'Second')
  assert.deepEqual(app.kernel.takeNotice(), {
    tone: 'error',
    message: "That app couldn't be opened, so the previous app is back.",
  })

  // Now the error has words for the person, and these replace the general sentence even though the
  // previous app is back again.
  app.broken.set('Bad', new CodedError('RECOVERY_INCOMPLETE', 'x', { userMessage: 'Free some space.' }))
  await assert.rejects(app.kernel.openWorkspace(bad.localWorkspaceId))
  assert.equal(app.kernel.takeNotice()?.message, 'Free some space.')
})

test('another app’s archive becomes a shaped app, or leaves none when that cannot open', async () => {
  using app = openKernel()
  await app.kernel.createWorkspace({ name: 'Open' })
  // The kernel reads only workspace.name from the point here, because no
  // stagePrivateRecoveryImport is passed that would use the rest.
  const point = { workspace: { name: 'Plants' } } as RecoveryPointManifest
  const importArchive = () => app.kernel.importRecoveryPrivateCopy({ archiveRoot: '', point })

  app.broken.set('Plants — recovered', new Error('no file system'))
  await assert.rejects(importArchive(), /no file system/)
  // By now the kernel has opened “Open” again and then deleted the failed import, so the current
  // app is the one entry left, Trash included.
  assert.deepEqual(app.kernel.listWorkspaces({ includeTrash: true }), [app.kernel.current()])

  app.broken.clear()
  assert.partialDeepStrictEqual(await importArchive(), { name: 'Plants — recovered', sourceState: 'shaped' })
})

test('a full disk, on which the last opening can’t be noted, keeps no app from opening', async (t) => {
  using app = openKernel()
  const { localWorkspaceId } = await app.registry.create({ name: 'Plants' })
  // Opening notes its time through this method, after the session is initialized. The kernel
  // recognises the full disk and lets the opening stand.
  t.mock.method(app.registry, 'markOpened', () => {
    throw new CodedError('ENOSPC', 'no space left on device')
  })
  await app.kernel.openWorkspace(localWorkspaceId)
  assert.equal(app.kernel.current()?.name, 'Plants')
})

test(
  'on a full disk the open app can be moved to the Trash and deleted, which makes room again',
  onlyAsRoot,
  async (t) => {
    using folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-full-disk-'))
    // A file system of its own, 80 MB in size, can be filled to the end without touching the
    // machine's real disk.
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=80m', 'tmpfs', folder.path])
    try {
      const templateDir = join(folder.path, 'template')
      mkdirSync(templateDir)
      const registry = new WorkspaceRegistry({ globalRoot: join(folder.path, 'data'), templateDir })
      // The registry passed here takes the place of the one openKernel makes. So app.registry is
      // not the one in use in this test, and the checks go to registry.
      using app = openKernel({ registry })
      await registry.create({ name: 'Other' })
      const { localWorkspaceId } = await app.kernel.createWorkspace({ name: 'Large' })
      // The reserve must be on the disk before it is filled, since giving it up is what later lets
      // the trashing write.
      await registry.reserveRoom()
      const data = join(registry.get(localWorkspaceId).paths.sourceDir, 'data')
      // The buffer is 80 × 1,048,576 = 83,886,080 bytes, as large as the whole mount, which
      // already holds other files. The write must therefore run out of room, and what it wrote by
      // then keeps the disk full.
      assert.throws(() => writeFileSync(data, Buffer.alloc(80 * 2 ** 20)), { code: 'ENOSPC' })
      // Shows that the registry itself can't write any more, so the trashing below really depends
      // on the reserve.
      assert.throws(() => app.kernel.renameWorkspace(localWorkspaceId, 'Larger'), { code: 'ENOSPC' })

      // An app that is still open would take what it is given.
      const makeRoom = registry.makeRoomToTrash.bind(registry)
      // The original was bound before the mock replaced it, so the wrapper logs the call and then
      // does the real work without calling itself.
      t.mock.method(registry, 'makeRoomToTrash', () => {
        app.log.push('make room')
        makeRoom()
      })
      await app.kernel.trashWorkspace(localWorkspaceId)
      // The room is given up between the closing of Large and the opening of Other.
      assert.deepEqual(app.log.slice(-4), ['close Large', 'make room', 'open Other', 'reload'])
      assert.equal(existsSync(registry.paths.reservedRoomPath), false)
      await app.kernel.permanentlyDeleteWorkspace(localWorkspaceId)
      // Deleting the large file freed enough space for the registry to put the reserve back.
      assert.ok(existsSync(registry.paths.reservedRoomPath))
    } finally {
      // The kernel's own folder is disposed when the try block ends. The mount has to go before
      // the outer folder is removed, since a mount point can't be deleted.
      execFileSync('umount', [folder.path])
    }
  },
)

test('a target that cannot be opened costs the running app nothing', async (t) => {
  using app = openKernel()
  const [open, trashed] = [await app.registry.create({ name: 'Open' }), await app.registry.create()]
  await app.kernel.openWorkspace(open.localWorkspaceId)
  // Trashed through the registry, not the kernel, so that the log holds nothing but the opening of
  // “Open”.
  app.registry.trash(trashed.localWorkspaceId)
  await assert.rejects(app.kernel.openWorkspace(trashed.localWorkspaceId), {
    message: 'Cannot open a trashed workspace',
  })
  await assert.rejects(app.kernel.openWorkspace('0f9f7f3c-2222-4222-8222-222222222222'), {
    message: 'Unknown workspace',
  })
  const other = await app.registry.create()
  // The target is fine this time, but the check for room fails. It too comes before the running
  // app is closed.
  t.mock.method(app.registry, 'requireRoom', () => {
    throw new CodedError('ENOSPC', 'No space left')
  })
  await assert.rejects(app.kernel.openWorkspace(other.localWorkspaceId), { code: 'ENOSPC' })
  // Three refused switches have added no “close Open”, so the session was never touched.
  assert.deepEqual(app.log, ['open Open', 'reload'])
})

test('trashing the only app opens a new one first', async () => {
  using app = openKernel()
  const only = await app.registry.create({ name: 'Only' })
  await app.kernel.openWorkspace(only.localWorkspaceId)
  const record = await app.kernel.trashWorkspace(only.localWorkspaceId, { deletePermanently: true })
  // The returned record was taken between the trashing and the deletion, so it says “trash”
  // although the app is gone by now.
  assert.equal(record.lifecycle, 'trash')
  assert.equal(app.kernel.current()?.name, 'Untitled app')
  // An app made in place of a trashed one is created without pendingOnboarding, unlike the one of
  // a first start.
  assert.notEqual(app.kernel.current()?.onboardingCompletedAt, null)
  assert.equal(app.registry.list({ includeTrash: true }).length, 1)
})

test('renaming the open app reaches its session, the window and the list', async () => {
  using app = openKernel()
  const { localWorkspaceId } = await app.kernel.createWorkspace({ name: 'Before' })
  // The id is that of the open app, so the rename goes through its session's record, and the
  // session hears of it after the name has changed.
  app.kernel.renameWorkspace(localWorkspaceId, 'After')
  assert.equal(app.kernel.current()?.name, 'After')
  assert.deepEqual(app.sent('workspace-identity-changed').at(-1), {
    id: localWorkspaceId,
    name: 'After',
    canRename: true,
    onboardingComplete: false,
    sourceKind: 'managed',
  })
  assert.ok(app.log.includes('share After'))
})

test('an app that does not start is open all the same', async () => {
  using app = openKernel()
  app.healthChecks.Ill = async () => {
    throw new Error('port taken')
  }
  await app.kernel.createWorkspace({ name: 'Ill' })
  // The warm-up runs on after createWorkspace has returned, or may be over already, in which case
  // activeWarmup is null.
  await app.kernel.activeWarmup?.promise
  assert.equal(app.kernel.current()?.name, 'Ill')
})

test('a private copy has a name of at most 120 characters and fresh identities', async () => {
  using app = openKernel()
  // The suffix “ — recovered copy” has 17 characters, so the full name would have 137 and is cut
  // back to 120. Nothing of the suffix is left in this case.
  const { localWorkspaceId } = await app.kernel.createWorkspace({ name: 'n'.repeat(120) })
  const { paths } = app.registry.get(localWorkspaceId)
  const copy = await app.kernel.openRecoveryPrivateCopy({ sourceDir: paths.sourceDir })
  assert.equal(copy.name.length, 120)
  assert.equal(copy.privateCopyOf, localWorkspaceId)
  assert.deepEqual(app.kernel.takeNotice(), { tone: 'success', message: 'Private copy created' })
})

test('joining a shared app twice resumes it, a lost identity’s copy gives way, and a removed device stays out', async () => {
  const workspaceId = '0f9f7f3c-3333-4333-8333-333333333333'
  let access: 'active' | 'detached' = 'active'
  let identityLost = false
  const connect = {
    redeemCode: async () => ({ requestId: 'r1' }),
    joinStatus: async () => {
      throw new CodedError('JOIN_REQUEST_NOT_FOUND', 'gone')
    },
    // Whatever the request ID, the package is for the same workspace. So r1, r2 and r3 stand for
    // separate requests to join one shared app.
    consumeJoinPackage: async () => ({
      workspace: { workspaceId, epoch: 3, key: new Uint8Array(32) },
      membershipCertificate: { workspaceId },
      ownerPublicKeyPem: 'pem',
    }),
    workspaceAccess: () => ({ state: access }) as never,
    prepareWorkspace: async () => {
      if (identityLost)
        throw new CodedError('DEVICE_IDENTITY_LOST', 'Workspace membership does not authorize')
    },
    dispose: () => {},
  }
  using app = openKernel({ connect })
  // Opens an “Untitled app”, so that the first join is a switch away from a running app.
  await app.kernel.openAtStartup()
  await app.kernel.requestJoin('code')
  assert.equal(app.kernel.joinRequests().length, 1)
  const joined = (await app.kernel.joinWorkspace('r1')) as { switched: boolean; workspace: WorkspaceRecord }
  assert.equal(joined.workspace.name, 'Shared app')
  assert.deepEqual(app.kernel.joinRequests(), [])
  // The same request finds the record that was made for it, and that app is open already, hence
  // resumed without a switch. The workspace is blanked to keep the comparison to the flags.
  assert.deepEqual(
    { ...(await app.kernel.joinWorkspace('r1')), workspace: null },
    {
      joined: true,
      resumed: true,
      switched: false,
      workspace: null,
    },
  )
  // Moves away from the shared app, so its old copy is not the open one when it goes to the Trash.
  await app.kernel.createWorkspace({ name: 'Other' })
  identityLost = true
  assert.partialDeepStrictEqual(await app.kernel.joinWorkspace('r3'), { joined: true, switched: true })
  assert.equal(app.registry.get(joined.workspace.localWorkspaceId).lifecycle, 'trash')
  access = 'detached'
  // A request ID not used before is needed: r3 belongs to the new copy and would resume it before
  // the access is looked at.
  await assert.rejects(app.kernel.joinWorkspace('r2'), { code: 'WORKSPACE_DETACHED' })
})

test('a removed device that has then lost its identity joins again, and its old copy gives way', async () => {
  await using devices = await SharingDevices.start({ members: 1 })
  const { owner, service } = devices
  const removed = devices.member(0)
  await owner.connect.removeMember(owner.workspace, removed.deviceId)
  const { access } = await removed.connect.prepareWorkspaceForSession(removed.workspace)
  assert.equal(access.detached, true)
  await removed.connect.dispose()
  // Without its secret file the device has lost its identity, while its registry and the old copy
  // stay on the disk.
  rmSync(removed.identity.secretPath)

  const keyring = memoryKeyring(Buffer.from(removed.deviceId, 'hex'))
  // A new Device over the same root takes the part of the next start: it finds the old copy and
  // asks to join anew.
  const device = new Device(removed.root, { baseUrl: service.url, keyring })
  const { registry, connect, workspace: old } = device
  const requestId = await devices.requestJoin(device)
  await devices.approve(requestId)
  using app = openKernel({ registry, connect })
  assert.partialDeepStrictEqual(await app.kernel.joinWorkspace(requestId), { joined: true, switched: true })
  assert.equal(registry.get(old.localWorkspaceId).lifecycle, 'trash')
  // The kernel is never shut down here, so the service it was given has to be disposed by hand.
  await connect.dispose()
})

test('once quitting has begun, no other app is opened or made in the place of one that was cut off', async () => {
  using app = openKernel()
  for (const name of ['Other', 'Previous', 'Cut off']) await app.registry.create({ name })
  const known = app.registry.list().map(({ name }) => name)
  app.meanwhile[known[0]!] = () => {
    // Not awaited: the close is queued behind the very opening that runs this hook, and waiting
    // for it would never end.
    void app.kernel.shutdown()
    throw new Error('The guest ended while it started')
  }
  assert.deepEqual(await app.kernel.openAtStartup(), [])
  // The cut-off app was closed without having been opened, the two others were not tried, and the
  // list holds no new app.
  assert.deepEqual([app.log, app.registry.list().map(({ name }) => name)], [[`close ${known[0]}`], known])
})

test('what the person has asked for just before quitting holds at the next start', async () => {
  const point = { workspace: { name: 'Plants' } } as RecoveryPointManifest
  type Ask = (kernel: AppKernel, ids: { open: string; other: string }) => Promise<unknown>
  // Each case pairs a request with the apps expected at the next start, in order. The cut-off
  // switch still puts Other first, and the cut-off import stays in the list.
  const cases: [ask: Ask, listed: string[]][] = [
    [(kernel, { open }) => kernel.trashWorkspace(open), ['Other']],
    [(kernel, { open }) => kernel.trashWorkspace(open, { deletePermanently: true }), ['Other']],
    [(kernel, { other }) => kernel.openWorkspace(other), ['Other', 'Open']],
    [
      (kernel) => kernel.importRecoveryPrivateCopy({ archiveRoot: '', point }),
      ['Plants — recovered', 'Open', 'Other'],
    ],
  ]
  for (const [ask, listed] of cases) {
    using app = openKernel()
    const { localWorkspaceId: other } = await app.registry.create({ name: 'Other' })
    // Open is created last and opened, so it is listed ahead of Other. Other can come first only
    // because the switch to it was noted.
    const { localWorkspaceId: open } = await app.kernel.createWorkspace({ name: 'Open' })
    for (const name of ['Other', 'Plants — recovered']) {
      app.meanwhile[name] = () => {
        void app.kernel.shutdown()
        throw new Error('The guest ended while it started')
      }
    }
    // The two trashings succeed although quitting cuts off the app that was to follow. The switch
    // and the import reject, which does not matter here, as only the list counts.
    await ask(app.kernel, { open, other }).catch(() => {})
    await app.kernel.shutdown()
    assert.deepEqual(
      app.registry.list().map(({ name }) => name),
      listed,
    )
  }

  using app = openKernel()
  const { localWorkspaceId } = await app.kernel.createWorkspace({ name: 'Only' })
  // Quitting begins while this is still under way. The app is closed and trashed, but no app is
  // created in its place, so the list ends up empty.
  const trashed = app.kernel.trashWorkspace(localWorkspaceId)
  await app.kernel.shutdown()
  assert.equal((await trashed).lifecycle, 'trash')
  assert.deepEqual([app.registry.list(), app.log], [[], ['open Only', 'reload', 'close Only']])
})

/**
 * A wait that never ends becomes a failed test after 30 seconds instead of a run that hangs.
 */
const SOON = { timeout: 30_000 }

test('no switch and no quitting waits until the files of a deleted app are gone', SOON, async () => {
  // Never resolved, so removing the files of the deleted app stays unfinished for as long as the
  // test runs.
  const removal = Promise.withResolvers<void>()
  using app = openKernel({}, { removeRuntimeData: () => removal.promise })
  const other = await app.registry.create({ name: 'Other' })
  const { localWorkspaceId } = await app.kernel.createWorkspace({ name: 'Large' })
  // Awaiting this would hang on the removal. The kernel's queue is free again once the app is
  // trashed and marked for deletion.
  void app.kernel.trashWorkspace(localWorkspaceId, { deletePermanently: true })
  await app.kernel.openWorkspace(other.localWorkspaceId)
  await app.kernel.shutdown()
  const next = app.openRegistry()
  // The marked app is still on the disk for the next registry, which has no stalled removal and
  // can finish the work.
  assert.equal(readdirSync(next.paths.trashDir).length, 1)
  await next.finishDeletions()
  assert.deepEqual(readdirSync(next.paths.trashDir), [])
})

test('shut-down waits for a running switch, closes once and refuses what follows', async () => {
  using app = openKernel({
    auth: {
      dispose: () => {
        throw new Error('disk full')
      },
    },
  })
  // The arrow function returns undefined, so the opening does not wait for the shut-down that is
  // queued behind it.
  app.meanwhile.Last = () => void app.kernel.shutdown()
  await app.kernel.createWorkspace({ name: 'Last' })
  // The second call gets the promise of the first, so the session is closed once. The failing auth
  // stage is reported in errors and does not reject the shut-down.
  const { errors } = await app.kernel.shutdown()
  assert.deepEqual(
    errors.map(({ stage }) => stage),
    ['auth'],
  )
  assert.deepEqual(app.log, ['open Last', 'reload', 'close Last'])
  await assert.rejects(app.kernel.createWorkspace({ name: 'Late' }), { code: 'KERNEL_DISPOSED' })
})
