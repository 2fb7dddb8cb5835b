/*
 * Drives the app kernel through the channel calls that the window makes, with a scripted runtime
 * in the place of the sandbox. openHost joins registry, router, connections and kernel on a
 * temporary folder, and gives the tests a way to call, to read the events and to read an export.
 * The tests switch apps, damage files, simulate a full disk or make a start fail, then check
 * answers, events and files. Each test has a host of its own, which ends with the test; the list
 * of printed lines is shared by them all.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempDisposableSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { mock, test } from 'node:test'
import { readTree } from '../../../tests/support/read-tree.ts'
import { until } from '../../../tests/support/until.ts'
import { writeTree } from '../../../tests/support/write-tree.ts'
import { createTestModelService } from '../../assistant/models/testing/test-model-service.ts'
import { createTestConnectionsService } from '../../connections/testing/test-service.ts'
import type { Channel, ChannelArgument, ChannelResults } from '../../core/ipc/channels.ts'
import type { IpcResult } from '../../core/ipc/ipc-result.ts'
import { createValidatedIpc, type MainIpc } from '../../core/ipc/validated-ipc.ts'
import { loadDeviceIdentity } from '../../membership/device-identity.ts'
import { noteCutOffImport } from '../../recovery/archive/cut-off-import.ts'
import { createGuestLayout } from '../../runtime/policy/guest-layout.ts'
import { RuntimeService, type RuntimeServiceOptions } from '../../runtime/runtime-service.ts'
import { remediationFor } from '../../runtime/setup/runtime-remediation.ts'
import { unavailableRuntimeSetup } from '../../runtime/setup/unavailable-runtime.ts'
import { SourceWork } from '../../runtime/source/source-work.ts'
import { ScriptedBackend } from '../../runtime/testing/scripted-backend.ts'
import { AppKernel } from '../app-kernel.ts'
import { registerWorkspaceIpc } from '../channels/app-channels.ts'
import { WorkspaceIpcRouter } from '../channels/ipc-router.ts'
import { WorkspaceRegistry } from '../registry/workspace-registry.ts'
import { WorkspaceSession } from '../workspace-session.ts'
import { guestAppEnvironment } from './guest-environment.ts'
import { SHUTDOWN_STAGES } from './shutdown-plan.ts'
import type { KernelParts } from './workspace-kernel.ts'

/**
 * Collects what is logged to the console, as the shut-down prints a line for each stage. Lines of
 * earlier steps stay in it until a test empties it.
 */
const printed: string[] = []
mock.method(console, 'log', (line: string) => printed.push(line))

/** In the place of the sandbox: commands begin and wait, and nothing of an app ever runs. */
async function buildScriptedRuntime(
  { paths, stopIn }: Parameters<KernelParts['buildRuntime']>[0],
  { journal, life }: Parameters<KernelParts['buildRuntime']>[1],
  options: Partial<RuntimeServiceOptions> = {},
) {
  const sourceWork = new SourceWork()
  // The options are spread last, so a test can replace any of these members or add one, as
  // fullDisk adds a runtimeSetup.
  const runtime = new RuntimeService({
    paths,
    life,
    journal,
    sourceWork,
    backend: new ScriptedBackend(),
    ...options,
  })
  // The plan runs by stage, so workloads end before the source work whichever of these two lines
  // comes first.
  stopIn('stop-app', () => runtime.disposeWorkloads())
  stopIn('flush-state', () => sourceWork.dispose())
  return { runtime, sourceWork }
}

/** All of the host that stands behind the window's calls about apps, with a scripted runtime. */
function openHost(buildRuntime: KernelParts['buildRuntime'] = buildScriptedRuntime) {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-workspace-'))
  const registry = new WorkspaceRegistry({
    globalRoot: folder.path,
    templateDir: join(import.meta.dirname, '../../../workspace-template'),
  })
  // Handlers by channel name. Registration fills the map, and call takes them from it as if a page
  // had asked.
  const handlers = new Map<string, Parameters<MainIpc['handle']>[1]>()
  const ipc = createValidatedIpc({ handle: (channel, handler) => handlers.set(channel, handler) })
  const router = new WorkspaceIpcRouter(ipc)
  // Grows as long as the host lives, which is why tests look for the last event of a name.
  const events: { name: string; payload: unknown }[] = []
  const sendEvent = (name: string, payload: unknown) => events.push({ name, payload })
  const connections = createTestConnectionsService(folder.path)
  const deviceIdentity = loadDeviceIdentity({ secretPath: registry.paths.deviceIdentityPath })
  const kernel = new AppKernel<WorkspaceSession>({
    registry,
    connections,
    emit: sendEvent,
    createSession: ({ record, paths }) =>
      new WorkspaceSession({
        ...{ record, paths, registry, ipcRouter: router },
        kernelOptions: {
          application: { packaged: true, version: '1', frameworkVersion: '', engineVersion: '' },
          ...{ projectRoot: '', compiledRoot: '', resourcesPath: '', sendEvent, deviceIdentity },
          modelService: createTestModelService(folder.path),
          globalConnections: connections,
          // These three throw when called, because no test here is meant to open a window or to
          // make or import a private copy.
          createOffscreenWindow: () => assert.fail('No window opens here'),
          pageWorkers: () => null,
          openRecoveryPrivateCopy: () => assert.fail('No copy is made here'),
          importRecoveryPrivateCopy: () => assert.fail('No archive is imported here'),
          dialogs: {
            // Fixed answers in the place of dialogs. Nothing is chosen but the file for the
            // diagnostics export, which exported reads; a restore is confirmed and a private copy
            // is not.
            chooseFolder: async () => null,
            chooseFileCopy: async () => null,
            chooseRecoveryExport: async () => null,
            chooseRecoveryImport: async () => null,
            confirmRecoveryRestore: async () => true,
            confirmRecoveryPrivateCopy: async () => false,
            chooseDiagnosticsExport: async () => join(folder.path, 'export.json'),
          },
        },
        parts: { buildRuntime },
      }),
    // The router lets go of the old app as a switch begins and takes up the new one once it is
    // active. Calls about the app in between are refused with WORKSPACE_SWITCHING.
    onSwitchBegin: () => router.deactivate(),
    onSessionActivated: (session) => router.activate(session.ipcRegistrar),
  })
  registerWorkspaceIpc(ipc, kernel, null)
  return {
    kernel,
    registry,
    events,
    // Needs a 'diagnostics-export' call beforehand; without one there is no file and the read
    // throws.
    exported: () => JSON.parse(readFileSync(join(folder.path, 'export.json'), 'utf8')),
    // An unregistered channel ends in a TypeError, as the assertion lets undefined be called.
    // Nothing keeps the controller, so the page never counts as gone.
    call: <C extends Channel>(channel: C, argument?: ChannelArgument<C>) =>
      handlers.get(channel)!({ frameUrl: '', pageGone: new AbortController().signal }, argument) as Promise<
        IpcResult<ChannelResults[C]>
      >,
    // The kernel goes first, because its services may still use files in the folder. If the
    // shut-down throws, the folder stays.
    async [Symbol.asyncDispose]() {
      await kernel.shutdown()
      folder.remove()
    },
  }
}

test('a switch ends the old app in twelve stages, and meanwhile no call reaches an app', async () => {
  await using host = openHost()
  // Made in the registry alone, so it isn't opened; the app that the next call creates is the one
  // that the switch has to end.
  const other = await host.registry.create({ name: 'Other' })
  await host.call('workspace-create', { name: 'First' })
  assert.deepEqual(await host.call('set-zen', true), { ok: true, value: { zen: true } })
  let meanwhile: IpcResult<unknown> | undefined
  // Runs in the middle of the old app's shut-down, so its call falls between the two apps.
  host.kernel.activeSession!.context.stopIn('stop-app', async () => {
    meanwhile = await host.call('ui-state')
  })
  // Drops what was printed so far, so that only the stages of this switch are compared.
  printed.length = 0
  const { localWorkspaceId } = other
  assert.equal((await host.call('workspace-open', { localWorkspaceId })).ok, true)
  // Gives the code only for a refused call. If the call was accepted or never made, the left side
  // is false and the comparison fails.
  assert.equal(meanwhile?.ok === false && meanwhile.code, 'WORKSPACE_SWITCHING')
  // Takes 'stop-app' out of '[workspace-shutdown] stop-app finished in 12 ms'. A line of another
  // form yields an empty list, which flatMap drops.
  const stages = printed.flatMap(
    (line) => /^\[workspace-shutdown\] (\S+) finished in \d+ ms$/.exec(line)?.[1] ?? [],
  )
  // Compares the order as well as the names, so a stage that is missing, doubled or early fails
  // here.
  assert.deepEqual(stages, SHUTDOWN_STAGES)
  assert.deepEqual(host.events.findLast(({ name }) => name === 'workspace-transition')?.payload, {
    state: 'switching',
  })
  // Zen was turned on in the first app, so false shows that the other one answers, from its own
  // settings.
  assert.deepEqual(await host.call('ui-state'), { ok: true, value: { zen: false } })
})

test('zen mode ends although that can’t be saved', async () => {
  await using host = openHost()
  await host.call('workspace-create', { name: 'Full' })
  await host.call('set-zen', true)
  const { configPath } = host.kernel.activeSession!.context.paths
  // A folder takes the place of the settings file, so the save fails as it would on a full disk.
  rmSync(configPath)
  mkdirSync(configPath)
  // The call reports the failed save, while the state and the event below show that zen has ended,
  // because both change before the save is tried.
  assert.equal((await host.call('set-zen', false)).ok, false)
  assert.deepEqual(await host.call('ui-state'), { ok: true, value: { zen: false } })
  assert.deepEqual(host.events.findLast(({ name }) => name === 'zen-changed')?.payload, { zen: false })
})

test('settings that no service could use keep an app closed, and the previous one comes back', async () => {
  await using host = openHost()
  const damaged = await host.registry.create({ name: 'Damaged' })
  const { paths } = host.registry.get(damaged.localWorkspaceId)
  // Readable JSON with an unknown level. It isn't set aside as corrupt, but fails the schema check
  // while the app is being opened.
  writeFileSync(paths.configPath, JSON.stringify({ settings: { thinkingLevel: 'immense' } }))
  await host.call('workspace-create', { name: 'Sound' })
  const answer = await host.call('workspace-open', { localWorkspaceId: damaged.localWorkspaceId })
  assert.equal(answer.ok, false)
  // The failed opening must bring back the app that was open before, not leave the window without
  // one.
  assert.equal(host.kernel.current()?.name, 'Sound')
  const message = "That app couldn't be opened, so the previous app is back."
  assert.deepEqual(await host.call('workspace-switch-notice'), {
    ok: true,
    value: { tone: 'error', message },
  })
  // The notice is handed out once: the second time there is none.
  assert.deepEqual(await host.call('workspace-switch-notice'), { ok: true, value: null })
})

test('an app opens with a damaged settings file and a damaged journal, and tells of both', async () => {
  await using host = openHost()
  const { localWorkspaceId } = await host.registry.create({ name: 'Scratched' })
  const { paths } = host.registry.get(localWorkspaceId)
  // JSON that breaks off, so it can't be parsed; the journal's file gets 8192 letters, which are
  // no database.
  writeFileSync(paths.configPath, '{"settings": {')
  writeFileSync(paths.diagnosticsDbPath, 'x'.repeat(8192))
  assert.equal((await host.call('workspace-open', { localWorkspaceId })).ok, true)
  // Looks in both folders for names that end in '.corrupt-' and digits. The result follows the
  // order of the folders.
  const aside = [paths.workspaceRoot, paths.runtimeCacheDir].flatMap((folder) =>
    readdirSync(folder).filter((name) => /\.corrupt-\d+$/.test(name)),
  )
  assert.equal(aside.length, 2)
  const told = host.events
    .filter(({ name }) => name === 'diag')
    .map(({ payload }) => (payload as { message: string }).message)
  assert.equal(told.length, 2)
  // The messages came in the reverse order of the folders: the first name is sought in told[1],
  // the second in told[0].
  assert.ok(aside.every((name, index) => told[1 - index]?.includes(name)))
})

test('a setting that is saved after its app was closed does not keep the app in the trash', async () => {
  await using host = openHost()
  await host.call('workspace-create', { name: 'First' })
  // Held from before the app goes to the trash, so this is the store of a closed app.
  const { config, record } = host.kernel.activeSession!.kernel
  const { localWorkspaceId } = record
  assert.equal((await host.call('workspace-trash', { localWorkspaceId })).ok, true)
  // As when the person chooses a folder in a dialog that has outlived its app.
  assert.throws(() => config.saveSettings({}), { code: 'SESSION_DISPOSED' })
  // A late save must leave nothing behind that would stop the app from coming back.
  assert.equal((await host.call('workspace-restore', { localWorkspaceId })).ok, true)
})

/** There is no guest, but Recovery. */
const fullDisk = () => ({
  runtimeSetup: unavailableRuntimeSetup(new Error('full'), {
    remediation: remediationFor('disk-space', null),
  }),
})

test('on a disk without room for apps, what a killed restore has left goes first, and points can be deleted', async () => {
  const lefts: unknown[] = []
  // Set once the app's id is known. The builder reads it only when the app is opened, so it has to
  // be filled before that call.
  let disk = ''
  await using host = openHost((context, needs) => {
    // Recorded at the moment the runtime is built, which proves that the clean-up ran earlier and
    // not just at some time during the opening.
    lefts.push([readTree(disk), readdirSync(context.paths.stateBackupsDir)])
    return buildScriptedRuntime(context, needs, fullDisk())
  })
  const { localWorkspaceId } = await host.registry.create({ name: 'Photos' })
  const { paths } = host.registry.get(localWorkspaceId)
  const { names } = createGuestLayout(localWorkspaceId)
  disk = join(host.registry.paths.microsandboxHome, 'volumes', names.state)
  const id = crypto.randomUUID()
  // A restore that broke off while pending: the disk already has the restored content, and the
  // previous one waits under a name with the transaction's id. The opening must put 'previous'
  // back and remove the other two files.
  writeTree(disk, {
    'disk.raw': 'restored',
    [`disk.raw.rollback-${id}`]: 'previous',
    'disk.raw.transaction.json': JSON.stringify({ version: 1, id, phase: 'pending' }),
  })
  writeTree(paths.stateBackupsDir, { '.restore-image.raw': 'restored' })
  // A folder named by an id, with an empty file 'complete' in it, is enough to be listed as a
  // point.
  writeTree(paths.recoveryDir, { [`${id}/complete`]: '' })

  await host.call('workspace-open', { localWorkspaceId })
  // One entry also means that the runtime was built once. The empty list shows that the leftover
  // restore image is gone too.
  assert.deepEqual(lefts, [[{ 'disk.raw': 'previous' }, []]])
  const status = await host.call('recovery-status')
  // Without a guest nothing can be captured or restored, yet deleting has to stay possible, since
  // that is what makes room.
  assert.partialDeepStrictEqual(status, {
    value: { points: [{ id }], capabilities: { delete: true, create: false, restore: false } },
  })
  assert.deepEqual(await host.call('recovery-delete', { id }), { ok: true, value: { deleted: id } })
})

test('an opening tells of an import that closing the app has cut off', async () => {
  await using host = openHost((context, needs) => buildScriptedRuntime(context, needs, fullDisk()))
  const { localWorkspaceId, paths } = await host.registry.create()
  // The note holds a whole path, of which the message shows only the last part.
  noteCutOffImport(paths.recoveryDir, '/home/plants.quorlin-recovery')
  await host.call('workspace-open', { localWorkspaceId })
  const message =
    '“plants.quorlin-recovery” wasn’t imported, because the app was closed meanwhile. Import it again.'
  assert.deepEqual(await host.call('workspace-switch-notice'), {
    ok: true,
    value: { tone: 'error', message },
  })
})

test('an app that found the disk full runs once the files of a deleted one are gone', async (t) => {
  // Read anew at each build of a runtime, so the change to an empty object below lets the next
  // opening find a working one.
  let runtime: Partial<RuntimeServiceOptions> = fullDisk()
  await using host = openHost((context, needs) => buildScriptedRuntime(context, needs, runtime))
  const large = [await host.registry.create({ name: 'Large' }), await host.registry.create({ name: 'Huge' })]
  for (const { localWorkspaceId } of large) host.registry.trash(localWorkspaceId)
  // Takes from the end of the list: the first call deletes 'Huge', the second 'Large'.
  const deleteOne = () => host.call('workspace-delete', { localWorkspaceId: large.pop()!.localWorkspaceId })

  await host.call('workspace-create', { name: 'Small' })
  const opened = host.kernel.activeSession
  runtime = {}
  await deleteOne()
  // Opening again makes a new session, so another object tells that it has happened. While there
  // is no session the condition is falsy and the wait goes on.
  const session = await until('the app to open again', () => {
    const { activeSession } = host.kernel
    return activeSession !== opened && activeSession
  })
  assert.equal(session.record.current.name, 'Small')

  const { life, runtime: service } = session.kernel
  // The second half: the app is open, but its start fails as on a disk that refuses writes.
  const start = t.mock.method(service, 'startServer', () =>
    Promise.reject(new Error('Read-only file system')),
  )
  // Does nothing, so that a restart gets past the packages and fails at the start.
  t.mock.method(service, 'installPackages', async () => {})
  await assert.rejects(life.restart())
  // A start would succeed from here on, but the test doesn't ask for one; the deletion has to
  // bring it about.
  start.mock.mockImplementation(async () => 'http://127.0.0.1:1/')
  await deleteOne()
  await until('the app to start again', () => life.url)
})

test('a start that fails because the guest’s disks refuse writes makes room for a new guest', async (t) => {
  await using host = openHost()
  await host.call('workspace-create', { name: 'Photos' })
  const { runtime } = host.kernel.activeSession!.kernel
  // Without a replacement the mock still calls the real method and merely counts.
  const stop = t.mock.method(runtime.backend, 'stopProject')
  // Each cause comes with the count of stops expected after it. The mock outlives the rounds, so
  // this is a running total: the syntax error leaves it at 0, and the read-only disk raises it to
  // 1.
  for (const [message, stops] of [
    ['app.js: SyntaxError', 0],
    ["rm: cannot remove 'a': Read-only file system", 1],
  ] as const) {
    // An install that fails has the reason as its cause.
    const failure = new Error('Your app’s dependencies could not be installed.', {
      cause: new Error(message),
    })
    t.mock.method(runtime.appRuntime, 'start', () => Promise.reject(failure))
    // Both failures carry the same code, so only the count of stops tells them apart.
    await assert.rejects(runtime.startServer(new AbortController().signal), { code: 'APP_START_FAILED' })
    assert.equal(stop.mock.callCount(), stops)
  }
})

test('a restore that fails to reach the app on this computer doesn’t blame Quorlin Connect', async (t) => {
  await using host = openHost((context, needs) => buildScriptedRuntime(context, needs, fullDisk()))
  await host.call('workspace-create', { name: 'Photos' })
  // The form in which Node's fetch reports a lost connection: a TypeError with the reason as its
  // cause. The person must get the general message for it.
  const failure = new TypeError('fetch failed', { cause: new Error('other side closed') })
  t.mock.method(host.kernel.activeSession!.kernel.recovery!, 'restore', () => Promise.reject(failure))
  const answer = await host.call('recovery-restore', { id: 'point' })
  assert.partialDeepStrictEqual(answer, { message: 'Something went wrong. Please try again.' })
})

test('a Recovery point is saved or restored once, though a page that was loaded anew asks for it again meanwhile', async (t) => {
  await using host = openHost((context, needs) => buildScriptedRuntime(context, needs, fullDisk()))
  await host.call('workspace-create', { name: 'Photos' })
  const { recovery } = host.kernel.activeSession!.kernel
  for (const [channel, argument, method] of [
    ['recovery-create', undefined, 'capture'],
    ['recovery-restore', { id: 'point' }, 'restore'],
  ] as const) {
    // Keeps the first piece of work unfinished until both calls have been made, so the second one
    // meets it under way.
    const done = Promise.withResolvers<{ id: string }>()
    const work = t.mock.method(recovery!, method, () => done.promise)
    const answers = [host.call(channel, argument), host.call(channel, argument)]
    // The calls reach the method only after some asynchronous steps, so the work is resolved once
    // it has been seen to begin.
    await until('the work', () => work.mock.callCount() > 0)
    done.resolve({ id: 'point' })
    const [first, second] = await Promise.all(answers)
    assert.partialDeepStrictEqual(first, { ok: true })
    // The second caller gets the result of the first, not an error about being busy.
    assert.deepEqual(second, first)
    // Each round mocks another method, so the count starts from 0. The channel is the message of a
    // failure and names the round.
    assert.equal(work.mock.callCount(), 1, channel)
  }
})

test('sharing connects to an app that is ready, but not to one that a health check of the opening has started', async () => {
  const connect = mock.fn()
  await using host = openHost((context, needs) => {
    // Replaced before the runtime is built, so a connection made during the opening would be
    // counted as well.
    needs.collaboration.connectAppBridge = connect
    // Reports the app as ready while it is still being opened, as a health check might. That must
    // not connect.
    needs.life.onReady()
    return buildScriptedRuntime(context, needs)
  })
  await host.call('workspace-create', { name: 'First' })
  assert.equal(connect.mock.callCount(), 0)
  // The same report once the app is open does connect, and takes the count from 0 to 1.
  host.kernel.activeSession!.kernel.life.onReady()
  assert.equal(connect.mock.callCount(), 1)
})

test('the open app answers for its name, its designs and its diagnostics', async () => {
  await using host = openHost()
  // The registry is empty at this point, yet an app is open afterwards, on which the calls below
  // rely.
  await host.kernel.openAtStartup()
  const named = await host.call('workspace-identity-complete-onboarding', { name: 'Garden diary' })
  assert.equal(named.ok && named.value.onboardingComplete, true)
  assert.deepEqual(
    host.events.findLast(({ name }) => name === 'workspace-identity-changed')?.payload,
    named.ok && named.value,
  )
  assert.equal(host.registry.list()[0]?.name, 'Garden diary')

  const designs = await host.call('design-packs-catalog')
  // The number of packs in the catalogue, so adding or removing one means changing it here.
  assert.equal(designs.ok && designs.value.packs.length, 11)

  const report = {
    kind: 'runtime',
    level: 'error',
    message: 'Uncaught Error: Oops',
    line: 4,
    column: 2,
  } as const
  await host.call('diag-report', report)
  assert.deepEqual(await host.call('diagnostics-export'), { ok: true, value: { exported: true } })
  const { format, metadata, events } = host.exported()
  assert.equal(format, 'quorlin-diagnostics')
  assert.equal(metadata.workspace.name, 'Garden diary')
  // Sought by its message, as the export may hold other events too.
  const kept = events.find(({ message }: { message: string }) => message === report.message)
  // The line is reported at the top level of the report, but kept under detail.
  assert.equal(kept.detail.line, 4)
})

test('an app learns who it is from its environment, and only while data is awaited that it must wait', async () => {
  await using host = openHost()
  await host.kernel.openAtStartup()
  const { runtimeSyncIdentity, syncBridgeToken } = host.kernel.activeSession!.kernel.collaboration
  // Builds the environment twice from the same input, apart from whether the collaboration starts
  // empty.
  const environment = (awaited: boolean) =>
    guestAppEnvironment({
      ...{ workspaceId: 'w', deviceId: 'd', appSyncRuntimeRoot: '/r', connectionsBridgeToken: 't' },
      collaboration: { runtimeSyncIdentity, syncBridgeToken, startsEmpty: awaited },
    })
  // The replica's id is the real device id of the host, while the device id is the 'd' passed in,
  // so a mix-up of the two would show.
  const alone = {
    QUORLIN_WORKSPACE_ID: 'w',
    QUORLIN_DEVICE_ID: 'd',
    QUORLIN_REPLICA_INCARNATION_ID: host.kernel.activeSession!.context.deviceIdentity.deviceId,
    QUORLIN_DATA_GENERATION: '1',
    QUORLIN_SYNC_BRIDGE_TOKEN: syncBridgeToken,
    QUORLIN_CONNECTIONS_BRIDGE_TOKEN: 't',
    QUORLIN_APP_SYNC_RUNTIME_ROOT: '/r',
  }
  // A strict comparison of all keys: when no data is awaited, the bootstrap variable has to be
  // absent, not merely empty.
  assert.deepEqual(environment(false), alone)
  assert.deepEqual(environment(true), { ...alone, QUORLIN_SYNC_BOOTSTRAP: 'initial-snapshot' })
})
