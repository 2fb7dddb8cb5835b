/*
 * Runs the real start-up against a scripted desktop and scripted services, and checks what a
 * person or the page would notice: pages loaded, boxes shown, exit codes and records.
 * `startScripted` begins a start and gives back its host while the start may still be running;
 * `startWithApps` builds on it with an app that is open from the outset. Since the start goes on
 * by itself, the tests wait with `until` for a page or an exit before they compare. The last two
 * tests leave this path and call `launch` and `prepareDataRoot` directly.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { existsSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, type TestContext, test } from 'node:test'
import { until } from '../../../tests/support/until.ts'
import { CodedError, userError } from '../../core/coded-error.ts'
import type { DiagnosticRecord } from '../../core/records/diagnostic-record.ts'
import { redactText } from '../../core/redaction.ts'
import { globalPaths } from '../../workspaces/paths.ts'
import type { Apps, Host, Observation } from '../host.ts'
import { ScriptedDesktop } from '../testing/scripted-desktop.ts'
import { scriptedServices } from '../testing/scripted-services.ts'
import { createAppDataRemoval } from './app-data-removal.ts'
import { launch, prepareDataRoot } from './launch.ts'
import { locate } from './locations.ts'
import type { Services } from './services.ts'
import { start } from './start.ts'

const folder = mkdtempSync(join(tmpdir(), 'start-'))
const hosts: Host[] = []
// The starts leave real watchdog processes behind. They are disarmed first, so that none acts on a
// test that ends or on the folder that goes away.
after(() => {
  for (const host of hosts) host.watchdog.disarm()
  rmSync(folder, { recursive: true, force: true })
})

/** What the start-up writes for whoever started it, kept out of the output of the tests. */
function consoleErrors({ mock }: TestContext): () => string {
  const written = mock.method(console, 'error', () => {}).mock
  // Keeps the first line of each call's first argument, which drops the stack trace. It is a
  // function because the calls come later than this line.
  return () => written.calls.map((call) => String(call.arguments[0]).split('\n')[0]).join('\n')
}

/** Starts with the services that `give` makes. Returns the host that they get, and the end of the start. */
async function startScripted(
  scripted: ScriptedDesktop,
  give: (host: Host) => Partial<Services>,
  dataRoot = mkdtempSync(join(folder, 'root-')),
): Promise<{ host: Host; ended: Promise<void> }> {
  // `main.mjs` gives the layout of an installed application, but nothing is built in the temporary
  // folder. The watchdog therefore comes from the source.
  const locations = {
    ...locate(join(folder, 'host', 'main.mjs')),
    watchdogModule: join(import.meta.dirname, '..', 'watchdog', 'main-watchdog.ts'),
  }
  // Resolved from within `buildServices`, so a test gets the host before the start has ended.
  // `ended` travels inside an object, because an async function would wait for a promise that it
  // returned bare.
  const { promise, resolve } = Promise.withResolvers<Host>()
  const ended = start(
    { desktop: scripted.desktop, locations, dataRoot },
    {
      buildServices(host) {
        // Noted before `give` runs: a test may let `give` throw, and that host's watchdog has to
        // be disarmed too.
        hosts.push(host)
        resolve(host)
        return scriptedServices(give(host))
      },
    },
  )
  return { host: await promise, ended }
}

/** An open app that writes down what it is told. */
function scriptedApps(errors: { stage: string; error: unknown }[] = []) {
  const records: Observation[] = []
  const log: string[] = []
  const apps: Apps = {
    open: {
      id: 'notes',
      name: 'Notes',
      url: 'http://127.0.0.1:4000/',
      // Puts the number asked for into the record's id, so that a test can see how many the host
      // wanted.
      recentDiagnostics: (count) => [{ id: count } as DiagnosticRecord],
      exportDiagnostics: () => assert.fail('Nothing here reports a bug'),
      record: (observation) => records.push(observation),
      toggleZen: () => log.push('zen'),
    },
    busy: false,
    // `log` keeps the order of calls, which is how the tests tell a quit (`blocked`, then
    // `shutdown`) from a failed start (`shutdown` alone).
    blockWork: () => log.push('blocked'),
    shutdown: async () => {
      // The given errors are returned, not thrown: a clean-up that fails in part still resolves.
      log.push('shutdown')
      return { errors }
    },
  }
  return { apps, records, log }
}

async function startWithApps(errors?: { stage: string; error: unknown }[]) {
  const scripted = new ScriptedDesktop()
  const { apps, ...seen } = scriptedApps(errors)
  const { host } = await startScripted(scripted, ({ window }) => ({
    apps,
    // Stands in for a real opening, which names the window after the app.
    openLastApp: async () => window.setTitle(apps.open?.name),
  }))
  // Once a page is loaded, the tests may use its address and call channels in its name.
  await until('the page', () => scripted.loaded.length > 0)
  return { scripted, host, ...seen }
}

test('the shell page alone may call', async () => {
  const { scripted, host, records } = await startWithApps()
  const [shellPage] = scripted.loaded as [string]
  assert.equal(shellPage, `file://${folder}/shell/dist/index.html`)
  assert.equal(scripted.title, 'Notes')
  // The id is 5 because the host asked for five recent records.
  assert.deepEqual(scripted.events, [{ name: 'diag', payload: { id: 5 } }])
  assert.equal(scripted.switches.get('password-store'), 'gnome-libsecret')

  const answer = (await scripted.call('app-update-status')) as { value: { state: string } }
  assert.equal(answer.value.state, 'disabled')
  // Being the main frame and having the right address are both required. The first frame has just
  // the address, the second just the position.
  for (const frame of [
    { url: shellPage, isMainFrame: false },
    { url: 'https://site.example/', isMainFrame: true },
  ]) {
    // The refusal is thrown by the call itself, unlike a handler's failure below, which the caller
    // gets as an answer.
    assert.throws(() => scripted.call('app-update-status', undefined, frame), { code: 'UNTRUSTED_FRAME' })
  }
  // The rejection doesn't reach `call`, or the next line would throw. It goes to the open app's
  // records, with the channel's name in front.
  host.pausableIpc.handle('workspace-url', () => Promise.reject(new Error('no url')))
  await scripted.call('workspace-url')
  assert.equal(records.at(-1)?.message, 'workspace-url failed: no url')
})

test('the page hears once that the watchdog had to step in', async () => {
  const scripted = new ScriptedDesktop()
  const dataRoot = mkdtempSync(join(folder, 'root-'))
  const marker = {
    version: 1,
    recoveredAt: '2027-01-01T00:00:00.000Z',
    reason: 'parent-exited',
    heartbeatTimeoutMs: 20_000,
    relaunchAttempt: 1,
  }
  // Has to lie there before the start, which reads and consumes it.
  writeFileSync(join(dataRoot, 'main-watchdog-recovery.json'), JSON.stringify(marker))
  await startScripted(scripted, () => ({}), dataRoot)
  await until('the page', () => scripted.loaded.length === 2)
  // The first question takes the marker and the second finds null, so a page that loads again
  // doesn't tell the person twice.
  assert.deepEqual(
    [await scripted.call('host-recovery-status'), await scripted.call('host-recovery-status')],
    [
      { ok: true, value: marker },
      { ok: true, value: null },
    ],
  )
})

test('the window keeps its page and the previewed app where they belong', async () => {
  const { scripted, host, records, log } = await startWithApps()
  const shell = { url: scripted.loaded[0]!, isMainFrame: true }
  // Has the address of the open app and is no main frame, which makes it the preview.
  const preview = { url: 'http://127.0.0.1:4000/', isMainFrame: false }
  const navigate = (url: string, isMainFrame: boolean) => scripted.navigationGuard({ url, isMainFrame })

  // Of three refused windows one leads to the person's browser: the web address asked for by the
  // shell. The `file:` address is dropped, and the preview's wish is recorded as blocked.
  scripted.tell('newWindowRefused', { url: 'https://docs.example/', opener: shell })
  scripted.tell('newWindowRefused', { url: 'file:///etc/passwd', opener: shell })
  scripted.tell('newWindowRefused', { url: 'https://evil.example/', opener: preview })
  // The window stays on its own page. Another web address is refused there but opened outside,
  // which is why `opened` has two entries.
  assert.deepEqual([navigate(shell.url, true), navigate('https://site.example/', true)], [true, false])
  assert.deepEqual(scripted.opened, ['https://docs.example/', 'https://site.example/'])

  // The preview may move within its app's origin, here port 4000, and not to another host.
  assert.deepEqual(
    [navigate('http://127.0.0.1:4000/a', false), navigate('https://x.example/a', false)],
    [true, false],
  )
  // What can't be parsed as an address is refused as well, and recorded as `invalid-url`.
  assert.equal(navigate('nonsense', false), false)
  assert.equal(await scripted.requestGuard('http://127.0.0.1:9/'), false)
  scripted.tell('download', 'https://x.example/file')
  // The records name the origin alone: `/a` and `/file` are gone, so paths don't end up in the
  // journal.
  assert.deepEqual(
    records.map(({ message }) => message),
    [
      'Blocked preview popup',
      'Blocked preview navigation to https://x.example',
      'Blocked preview navigation to invalid-url',
      'Blocked browser request to http://127.0.0.1:9',
      'Blocked browser download from https://x.example',
    ],
  )

  const zen = scripted.windowOptions?.keys?.[0]
  // Three presses in a row, the last one the repeat of a held key, switch once.
  zen?.pressed({ repeat: false })
  zen?.pressed({ repeat: false })
  zen?.pressed({ repeat: true })
  assert.deepEqual(log, ['zen'])

  // The window is put out of use in three ways at once, and a second start has to undo enough of
  // them for `inUse` to hold again.
  Object.assign(scripted.windowState, { focused: false, visible: false, minimised: true })
  assert.equal(host.window.inUse, false)
  scripted.tell('secondInstance')
  await until('the window', () => host.window.inUse)

  // A name becomes a title of one line: the line break turns into a space, a name with nothing
  // printable counts as missing, and 130 characters are cut to 120.
  const titles: [name: string | undefined, title: string][] = [
    ['Line\nbreak', 'Line break'],
    [undefined, 'Untitled app'],
    ['\u0000', 'Untitled app'],
    ['x'.repeat(130), 'x'.repeat(120)],
  ]
  for (const [name, title] of titles) {
    host.sendEvent('workspace-identity-changed', { name } as never)
    assert.equal(scripted.title, title)
  }
})

test('what a deleted app’s page has stored goes with it', async () => {
  const { scripted, host } = await startWithApps()
  // Two apps with remembered ports, so that the test also shows what must stay: 20003 belongs to
  // the other app and isn't forgotten.
  const apps = { notes: [20_001, 20_002], plants: [20_003] }
  writeFileSync(globalPaths(host.dataRoot).appPortsPath, JSON.stringify({ version: 1, apps }))
  await createAppDataRemoval(host)('notes')
  assert.deepEqual(scripted.forgotten, ['http://127.0.0.1:20001', 'http://127.0.0.1:20002'])
})

test('closing the window shuts the open app down once; meanwhile only some channels answer', async () => {
  const { scripted, host, log } = await startWithApps()
  host.pausableIpc.handle('workspace-list', () => [])
  // Listens before the window closes, since an exit that came earlier would be missed and the wait
  // below would not end.
  const worker = once(host.watchdog.child, 'exit')
  scripted.closeWindow()
  // A paused channel answers with a code instead of throwing. The update channel isn't pausable,
  // so it still works during the shutdown.
  assert.equal(((await scripted.call('workspace-list')) as { code: string }).code, 'PAUSED')
  assert.equal(((await scripted.call('app-update-status')) as { ok: boolean }).ok, true)
  await until('the exit', () => scripted.exits.length > 0)
  assert.deepEqual([log, scripted.exits], [['blocked', 'shutdown'], [0]])
  // Late events still come from services that are winding down; sending one after the window has
  // closed must not throw.
  host.sendEvent('reload-app', {})
  // The watchdog ended by itself, with code 0 and no signal, and left no marker, so the next start
  // has no recovery to tell of.
  assert.deepEqual(await worker, [0, null])
  assert.equal(existsSync(join(host.dataRoot, 'main-watchdog-recovery.json')), false)
})

test('after a failed clean-up the person chooses what is left', async (context) => {
  const written = consoleErrors(context)
  const failure = [{ stage: 'stop-app', error: new Error('stuck') }]
  const open = await startWithApps(failure)
  // This quit leaves the window there, so keeping the app open is still a choice. Without a
  // scripted answer nothing exits; answer 0, the first button, restarts.
  await open.host.lifecycle.quit()
  assert.deepEqual(open.scripted.boxes[0]?.buttons, ['Restart Quorlin', 'Keep open'])
  assert.deepEqual(open.scripted.exits, [])
  open.scripted.answers = [0]
  await open.host.lifecycle.quit()
  assert.deepEqual([open.scripted.relaunches, open.scripted.exits], [1, [0]])

  // Here the window is gone and there is nothing to keep open. The second button becomes a way
  // out, and the exit code 1 tells of the failed clean-up.
  const closed = await startWithApps(failure)
  closed.scripted.closeWindow()
  await until('the exit', () => closed.scripted.exits.length > 0)
  assert.deepEqual(closed.scripted.boxes[0]?.buttons, ['Restart Quorlin', 'Quit anyway'])
  assert.deepEqual(closed.scripted.exits, [1])
  // Three lines: two from the quits of the first start and one from the closed window. The third
  // start below comes after this check.
  assert.match(written(), /^(\[shutdown\] CodedError: Workspace cleanup failed\s*){3}$/)

  const mute = await startWithApps(failure)
  // If even the box fails, the application must still end and not hang without a window.
  mute.scripted.desktop.dialogs.messageBox = () => Promise.reject(new Error('no dialogs here'))
  mute.scripted.closeWindow()
  await until('the exit', () => mute.scripted.exits.length > 0)
  assert.deepEqual(mute.scripted.exits, [1])
})

test('a failing step ends the start with a message, and the watchdog stays out of it', async (context) => {
  const written = consoleErrors(context)
  const scripted = new ScriptedDesktop()
  // The error is thrown while the services are being built, after `buildServices` has handed out
  // the host, so the test can still look at its watchdog.
  const { host } = await startScripted(scripted, () => {
    throw new Error('no registry')
  })
  await until('the exit', () => scripted.exits.length > 0)
  assert.deepEqual(scripted.exits, [1])
  assert.equal(scripted.boxes[0]?.message, 'Quorlin couldn’t start.')
  assert.deepEqual(scripted.boxes[0]?.buttons, ['Quit'])
  // False means disarmed. An armed watchdog would take exit code 1 for a crash and start the
  // application again.
  assert.equal(host.watchdog.heartbeat(), false)
  assert.equal(written(), 'Error: no registry')
})

test('the box of a failed start gives the reason, when there is one for people', async (context) => {
  consoleErrors(context)
  // Pairs an error with the paragraphs that it adds to the box. A plain `Error` adds none, as its
  // text isn't meant for people. A user error adds its own text and that of its cause, with advice
  // for the missing folder. A known code gets a fixed sentence in place of the error's message.
  const cases: [Error, string[]][] = [
    [new Error('no registry'), []],
    [
      userError('WORKSPACE_STORAGE_MISSING', 'Workspace storage is missing: Notes', {
        cause: userError('FOLDER_MISSING', 'There is no folder /home/ann/notes'),
      }),
      [
        'Workspace storage is missing: Notes',
        'There is no folder /home/ann/notes',
        'Put it back, or make an empty folder there to go on without that app.',
      ],
    ],
    [
      userError('INVALID_FILE', 'Refused: Bearer abcdef0123456789'),
      [redactText('Refused: Bearer abcdef0123456789')],
    ],
    [new CodedError('BROWSER_FAILED', 'Chromium ended'), ['Chromium could not be started.']],
    [new CodedError('NO_BROWSER', 'No Chromium'), ['Chromium could not be started: it is not installed.']],
  ]
  for (const [error, reason] of cases) {
    const scripted = new ScriptedDesktop()
    await startScripted(scripted, () => ({ openLastApp: () => Promise.reject(error) }))
    await until('the exit', () => scripted.exits.length > 0)
    // Paragraphs are separated by blank lines. The general advice comes first, whatever the error,
    // and the reason follows.
    assert.deepEqual(scripted.boxes[0]?.detail?.split('\n\n'), [
      'Quit and open Quorlin again. If this keeps happening, check for an update.',
      ...reason,
    ])
  }
})

test('a start that fails after an app was opened closes that app', async (context) => {
  const written = consoleErrors(context)
  const failing = async () => {
    throw new Error('not today')
  }
  // Both steps are tried, each on a fresh desktop, since either can fail when an app is already
  // open.
  for (const failure of [{ installSkills: failing }, { contactConnect: failing }]) {
    const scripted = new ScriptedDesktop()
    const { apps, log } = scriptedApps()
    await startScripted(scripted, () => ({ apps, ...failure }))
    await until('the exit', () => scripted.exits.length > 0)
    // No `blocked` in the log: a failed start shuts the apps down directly and doesn't go through
    // the quit. The window is hidden before the exit.
    assert.deepEqual([log, scripted.exits, scripted.windowState.visible], [['shutdown'], [1], false])
  }
  // One line for each of the two rounds, so a failure isn't reported twice.
  assert.equal(written(), 'Error: not today\nError: not today')
})

test('the window comes after the app, whose page it shows at once', async () => {
  const scripted = new ScriptedDesktop()
  const { apps } = scriptedApps()
  await startScripted(scripted, ({ window }) => ({
    apps,
    // Runs during the opening. If a window existed already, the assertion would reject the
    // opening, and the start would fail.
    openLastApp: async () => assert.equal(window.exists, false),
  }))
  await until('the page', () => scripted.loaded.length > 0)
  // The first page loaded is the shell itself, with no start-up page before it.
  assert.match(scripted.loaded[0]!, /^file:/)
})

test('an app that takes long to open holds no window back', async () => {
  const scripted = new ScriptedDesktop()
  // Left pending to play a slow app; the test decides when the opening ends.
  const opened = Promise.withResolvers<void>()
  const begun: string[] = []
  const { host } = await startScripted(scripted, () => ({
    openLastApp: () => opened.promise,
    installSkills: async () => void begun.push('skills'),
    contactConnect: async () => void begun.push('Connect'),
  }))
  await until('the start-up page', () => scripted.loaded.length === 1)
  assert.match(scripted.loaded[0]!, /^data:/)
  // The other work doesn't wait for the app either: both have begun while `opened` is still
  // pending.
  assert.deepEqual(begun, ['skills', 'Connect'])
  // The step's name appears by loading the start-up page anew, which is the second load. The
  // third, after `opened` resolves, is the shell.
  host.window.sendShellEvent('workspace-transition', { state: 'switching', step: 'Installing ffmpeg…' })
  assert.match(decodeURIComponent(scripted.loaded[1]!), /^data:.*Installing ffmpeg…/s)
  opened.resolve()
  await until('the page', () => scripted.loaded.length === 3)
})

test('a quit while the app still opens waits for it, and opens no window', async () => {
  const scripted = new ScriptedDesktop()
  const { apps, log } = scriptedApps()
  // The opening ends when the shutdown has begun. If the quit waited for the opening before it
  // called `shutdown`, both would wait for ever and the test would fail.
  const shut = Promise.withResolvers<void>()
  const shutdown = async () => {
    shut.resolve()
    return apps.shutdown()
  }
  const { ended } = await startScripted(scripted, () => ({
    apps: { ...apps, shutdown },
    async openLastApp() {
      scripted.desktop.application.quit()
      await shut.promise
    },
    // Fails the test if the sequence goes on to its next work after the quit.
    installSkills: () => assert.fail('Nothing begins any more'),
  }))
  // The start itself must end without an error, because a quit is no failure.
  await ended
  await until('the exit', () => scripted.exits.length > 0)
  assert.deepEqual([log, scripted.exits], [['blocked', 'shutdown'], [0]])
  // Null options show that no window was ever made, and no box troubled the person who had just
  // quit.
  assert.deepEqual([scripted.windowOptions, scripted.boxes], [null, []])
})

test('a crashed browser shuts the open app down and leaves the watchdog armed', async () => {
  const { scripted, host, log } = await startWithApps()
  scripted.closeWindow({ crashed: true })
  await until('the exit', () => scripted.exits.length > 0)
  assert.deepEqual([log, scripted.exits, scripted.boxes], [['blocked', 'shutdown'], [1], []])
  // Still armed, unlike after a failed start: here the exit with code 1 is a real crash, which the
  // watchdog is there for.
  assert.equal(host.watchdog.heartbeat(), true)
})

test('a window closed while the application starts is a quit, not a failure', async (context) => {
  const written = consoleErrors(context)
  const scripted = new ScriptedDesktop()
  await startScripted(scripted, () => ({
    async openLastApp() {
      // Closes the window only when it is there, and then fails as an opening does whose window
      // has gone.
      await until('the start-up page', () => scripted.loaded.length === 1)
      scripted.closeWindow()
      throw new Error('The window was closed')
    },
  }))
  await until('the exit', () => scripted.exits.length > 0)
  // The quit wins over the error that follows it: exit code 0, no box and no further page. The
  // error is still written to the console.
  assert.deepEqual([scripted.exits, scripted.boxes, scripted.loaded.length], [[0], [], 1])
  assert.equal(written(), 'Error: The window was closed')
})

test('a disk that is full already is named as such', async (context) => {
  consoleErrors(context)
  // `launch` reads the environment of the process, so the folder is given there. The test after
  // this one passes environments of its own and isn't touched by it.
  process.env.QUORLIN_DATA_DIR = join(folder, 'full')
  const scripted = new ScriptedDesktop()
  scripted.desktop.application.requestSingleInstanceLock = async () => {
    throw Object.assign(new Error('database or disk is full'), { code: 'ERR_SQLITE_ERROR', errcode: 13 })
  }
  // Loading the application must not begin, because the lock comes first and has failed.
  await launch(scripted.desktop, locate(join(folder, 'host', 'main.mjs')), () => assert.fail('Too early'))
  assert.equal(scripted.boxes[0]?.message, 'The disk is full. Free up some space and try again.')
  assert.deepEqual(scripted.exits, [1])
})

test('the data root comes from the environment or the platform, and is private', () => {
  const application = { name: 'Quorlin', paths: { applicationData: join(folder, 'data') } }
  // A blank variable counts as not given, and a development run uses the fixed name `quorlin`.
  // With both variables set `QUORLIN_DATA_DIR` wins, and its path is resolved: `x/../c/` becomes
  // `c`. The last column is `1` where the folder isn't the usual one.
  const cases: [given: NodeJS.ProcessEnv, packaged: boolean, root: string, custom: string][] = [
    [{}, true, join(folder, 'data', 'Quorlin'), '0'],
    [{ QUORLIN_DATA_DIR: ' ' }, false, join(folder, 'data', 'quorlin'), '0'],
    [{ QUORLIN_GLOBAL_ROOT: join(folder, 'b') }, true, join(folder, 'b'), '1'],
    [{ QUORLIN_DATA_DIR: `${folder}/x/../c/`, QUORLIN_GLOBAL_ROOT: '/b' }, true, join(folder, 'c'), '1'],
  ]
  for (const [environment, packaged, root, custom] of cases) {
    assert.equal(prepareDataRoot({ ...application, packaged } as never, environment), root)
    // The mask leaves the permission bits and drops those for the file type. 0o700 gives access to
    // the owner alone.
    assert.equal(statSync(root).mode & 0o777, 0o700)
    // The environment object is changed in place; child processes learn the folder from it.
    assert.deepEqual([environment.QUORLIN_GLOBAL_ROOT, environment.QUORLIN_CUSTOM_DATA_ROOT], [root, custom])
  }
})
