/*
 * Checks the configuration of an app from the raw value to the finished URLs: defaults, normal
 * forms, the wording and place of each fault, and the reading of the file. Tests of values call
 * the normalizer directly, mostly through faultsOf, which turns a refusal into a list of lines.
 * Tests of files write into a temporary folder of their own and call the loader, whose errors must
 * name the file without giving away the content of another one.
 */
import assert from 'node:assert/strict'
import { linkSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import {
  appRuntimeUrls,
  DEFAULT_APP_RUNTIME_CONFIG,
  guestCwdToProjectPath,
  loadAppRuntimeConfig,
  normalizeAppRuntimeConfig,
  parseCommandArgv,
} from './app-runtime-config.ts'

/**
 * Gives the issue lines of a refused value, or an empty list if it is accepted. The shape of the
 * error is checked on the way, so a wrong code or heading fails the calling test.
 */
function faultsOf(value: unknown): string[] {
  try {
    normalizeAppRuntimeConfig(value)
    return []
  } catch (error) {
    const { code, message, userMessage } = error as { code: string; message: string; userMessage: string }
    assert.equal(code, 'INVALID_CONFIG')
    // The two texts agree here because the label is the bare file name; with a full path,
    // userMessage would keep only its last part.
    assert.equal(userMessage, message)
    const [first, ...issues] = message.split('\n')
    assert.equal(first, 'quorlin.json is invalid:')
    return issues
  }
}

test('an empty object gets every default', () => {
  assert.deepEqual(normalizeAppRuntimeConfig({}), {
    version: 2,
    app: {
      command: ['npm', 'run', 'dev'],
      cwd: '/workspace',
      guestPort: 3000,
      previewPath: '/',
      healthPath: '/',
      readyTimeoutMs: 30_000,
      healthIntervalMs: 250,
      healthRequestTimeoutMs: 1000,
      stopTimeoutMs: 5000,
      env: {},
    },
    packageManager: { manager: 'npm', install: 'install' },
    systemPackages: [],
    maintenanceScripts: {},
    sync: null,
    connections: {},
    configPath: 'quorlin.json',
    exists: true,
  })
  // The defaults are one shared object. Freezing only the outermost level would leave this array
  // open to change by whoever holds it.
  assert.ok(Object.isFrozen(DEFAULT_APP_RUNTIME_CONFIG.app.command))
})

test('values are stored in their normal form', () => {
  const config = normalizeAppRuntimeConfig({
    app: { cwd: '/workspace/web/../api/', previewPath: '/a b/./c?x=1#top', env: { AUTHOR: 'Ada' } },
    packageManager: { manager: 'pnpm' },
    systemPackages: ['ffmpeg:amd64', { name: 'git', reason: ' History ' }],
    maintenanceScripts: { tidy: { command: ['node', ''] } },
  })
  // "web/.." cancels out, and the trailing slash survives normalizing.
  assert.equal(config.app.cwd, '/workspace/api/')
  // The blank is encoded and "./" disappears, while query and fragment stay as written.
  assert.equal(config.app.previewPath, '/a%20b/c?x=1#top')
  assert.deepEqual(config.app.env, { AUTHOR: 'Ada' })
  // No install mode was given, so the first one listed for pnpm is filled in.
  assert.deepEqual(config.packageManager, { manager: 'pnpm', install: 'frozen' })
  assert.deepEqual(config.systemPackages, [
    { name: 'ffmpeg:amd64', reason: 'Required by the generated app' },
    { name: 'git', reason: 'History' },
  ])
  // An empty argument is kept as long as it is not the program itself.
  assert.deepEqual(config.maintenanceScripts, {
    tidy: { command: ['node', ''], cwd: '/workspace', timeoutMs: 60_000 },
  })
})

test('a fault is told with its place', () => {
  const reserved = 'is reserved or secret-bearing; declare a connection for credentials instead'
  const argv = 'must be a non-empty argv array; shell command strings are not supported'
  // This applyPath lies outside the prefix, which is the fault of the first sync case. The second
  // case replaces it with an encoded climb: "%2e%2e" is not seen as ".." in the raw text, but the
  // URL parser folds it and leaves "/.well-known/x".
  const sync = { protocol: 1, eventsPath: '/.well-known/quorlin-sync/v1/events', applyPath: '/apply' }
  const cases: [unknown, string][] = [
    [{ version: 1 }, 'version: version must be 2; v1 is not supported'],
    [{ version: 3 }, 'version: version must be 2; a higher one needs a newer Quorlin'],
    [{ extra: 1 }, 'value: Unrecognized key: "extra"'],
    [{ app: { extra: 1 } }, 'app: Unrecognized key: "extra"'],
    [{ app: { command: 'npm run dev' } }, `app.command: ${argv}`],
    [{ app: { command: [''] } }, 'app.command.0: must be a non-empty string without NUL bytes'],
    [{ app: { command: ['a', 'b\0'] } }, 'app.command.1: must be a string without NUL bytes'],
    [{ app: { cwd: 'web' } }, 'app.cwd: must be an absolute Linux guest path'],
    [{ app: { cwd: '/workspace/../etc' } }, 'app.cwd: must stay within /workspace'],
    [{ app: { cwd: '/workspaces' } }, 'app.cwd: must stay within /workspace'],
    [{ app: { guestPort: 0 } }, 'app.guestPort: must be an integer from 1 to 65535'],
    [{ app: { guestPort: '3000' } }, 'app.guestPort: must be an integer from 1 to 65535'],
    [{ app: { previewPath: '//other.example' } }, 'app.previewPath: must be an origin-relative URL path'],
    [{ app: { healthPath: '/a/../b' } }, 'app.healthPath: cannot contain traversal'],
    [{ app: { env: [] } }, 'app.env: must be an object of ordinary string values'],
    [{ app: { env: { '1A': 'x' } } }, 'app.env.1A: is not a valid variable name'],
    [{ app: { env: { GITHUB_TOKEN: 'x' } } }, `app.env.GITHUB_TOKEN: ${reserved}`],
    [{ app: { env: { NEXT_AUTH_URL: 'x' } } }, `app.env.NEXT_AUTH_URL: ${reserved}`],
    [{ app: { env: { QUORLIN_MODE: 'x' } } }, `app.env.QUORLIN_MODE: ${reserved}`],
    [{ app: { env: { A: 1 } } }, 'app.env.A: must be a string without NUL bytes'],
    [{ app: { env: { A: `sk-${'a1'.repeat(8)}` } } }, 'app.env.A: appears to contain a secret value'],
    // biome-ignore lint/suspicious/noTemplateCurlyInString: the reference is the fault
    [{ app: { env: { A: 'x${B}' } } }, 'app.env.A: cannot interpolate host or secret environment values'],
    [{ packageManager: { manager: 'bun' } }, 'packageManager.manager: manager must be npm, pnpm, or yarn'],
    [{ packageManager: { install: 'frozen' } }, 'packageManager.install: is invalid for npm'],
    [{ systemPackages: ['Git'] }, 'systemPackages.0.name: is an invalid Debian package name'],
    [{ systemPackages: [{ name: 'git' }] }, 'systemPackages.0: must be a package name or request object'],
    [
      { systemPackages: [{ name: 'git', reason: ' ' }] },
      'systemPackages.0.reason: must explain the requirement without secrets',
    ],
    [{ systemPackages: ['git', 'git'] }, 'systemPackages: cannot contain duplicates'],
    [
      { systemPackages: Array.from({ length: 51 }, (_, index) => `p${index}`) },
      'systemPackages: must be an array of at most 50 Debian package requests',
    ],
    [{ sync }, 'sync.applyPath: must use the internal sync prefix'],
    [
      { sync: { ...sync, applyPath: '/.well-known/quorlin-sync/v1/%2e%2e/%2e%2e/x' } },
      'sync.applyPath: must use the internal sync prefix',
    ],
    [
      { maintenanceScripts: { Tidy: { command: ['a'] } } },
      'maintenanceScripts.Tidy: must be a name of lower-case letters, digits, "-" and "_"',
    ],
    [{ connections: [] }, 'connections: must be an object with at most 16 connection slots'],
    [
      {
        connections: Object.fromEntries(
          Array.from({ length: 17 }, (_, index) => [
            `slot${index}`,
            { provider: 'google-drive', operations: ['files.get'], reason: 'Read' },
          ]),
        ),
      },
      'connections: must be an object with at most 16 connection slots',
    ],
    [
      { connections: Object.fromEntries(Array.from({ length: 2000 }, (_, index) => [`slot${index}`, {}])) },
      'value: must hold at most 2000 values',
    ],
  ]
  // Comparing with a list of one also catches a second message for the same value. The last case
  // shows why that matters: the config, its connections object and 2000 slots make 2002 values, so
  // it is stopped by the count before the slots are judged one by one.
  for (const [value, fault] of cases) assert.deepEqual(faultsOf(value), [fault])
})

// Both units repeat the beginning of something a pattern may look for and never finish it. A
// pattern that read on to the end from each beginning would need time that grows with the square
// of the length, here 200,000 and 400,000 characters.
test('a long value is judged in linear time', () => {
  // Processor time of this thread, so that other work on the machine does not count.
  const start = process.threadCpuUsage()
  for (const unit of ['${', '-eyJ'])
    assert.deepEqual(faultsOf({ app: { env: { A: unit.repeat(100_000) } } }), [])
  // The figure is in microseconds, so the limit is five seconds.
  assert.ok(process.threadCpuUsage(start).user < 5e6)
})

test('all faults are told at once', () => {
  const faults = faultsOf({
    version: 3,
    app: { cwd: 'x', env: { 'A-B': '', PATH: '' } },
    maintenanceScripts: { tidy: {} },
    connections: { drive: { provider: 'google-drive' }, Drive: {} },
  })
  // Each fault is cut at its first colon, so only the places and their order are compared. "Drive"
  // appears once, for its name: the fields its empty declaration lacks are not told as well.
  assert.deepEqual(
    faults.map((fault) => fault.split(':')[0]),
    [
      'version',
      'app.cwd',
      'app.env.A-B',
      'app.env.PATH',
      'maintenanceScripts.tidy.command',
      'connections.drive.operations',
      'connections.drive.reason',
      'connections.Drive',
    ],
  )
})

/**
 * The folder is removed after the test even if it failed, so nothing carries over into another
 * test.
 */
function appFolder(context: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'app-config-'))
  context.after(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

test('an absent file means the defaults', async (context) => {
  const folder = appFolder(context)
  const config = await loadAppRuntimeConfig(folder)
  assert.equal(config.exists, false)
  // The path is reported although nothing is there, so a caller can say where the file would
  // belong.
  assert.equal(config.configPath, join(folder, 'quorlin.json'))
  // A name with a slash is refused as a wrong call, not as a missing file.
  await assert.rejects(loadAppRuntimeConfig(folder, { fileName: '../quorlin.json' }), {
    message: 'runtime config fileName must be a file name, not a path',
  })
})

test('a file that is not JSON is named to the person', async (context) => {
  const folder = appFolder(context)
  // Decoding as UTF-8 keeps the byte order mark, and JSON.parse does not accept it, so even "{}"
  // behind it is refused.
  writeFileSync(join(folder, 'quorlin.json'), '\ufeff{}')
  await assert.rejects(loadAppRuntimeConfig(folder), {
    code: 'INVALID_CONFIG',
    userMessage: 'quorlin.json is not valid JSON',
  })
})

test('a link brings nothing of another file into the error', async (context) => {
  const folder = appFolder(context)
  const secret = join(folder, 'elsewhere')
  const file = join(folder, 'quorlin.json')
  writeFileSync(secret, 'hunter2')
  // A hard link has no mark of its own as a symbolic link has, so refusing one kind does not cover
  // the other.
  for (const link of [symlinkSync, linkSync]) {
    link(secret, file)
    await assert.rejects(loadAppRuntimeConfig(folder), (error: Error) => {
      assert.match(error.message, /^Could not read .*quorlin\.json: /)
      // The text is not JSON, and the parser's error could quote it. Stack and cause are searched
      // too, since they can end up in a log along with the message.
      assert.doesNotMatch(JSON.stringify([error.message, error.stack, error.cause]), /hunter2/)
      return true
    })
    // This removes only the link. The name must be free for the next round, and the file behind it
    // is still needed.
    rmSync(file)
  }
})

test('commands and folders of others are judged by the same rules', () => {
  assert.deepEqual(parseCommandArgv(['ls', '']), ['ls', ''])
  // The label given by the caller opens the message, and a fault of the whole value is placed at
  // "value".
  assert.throws(() => parseCommandArgv([], 'Workspace command'), {
    message: /^Workspace command is invalid:\nvalue: must be a non-empty argv array/,
  })
  // The workspace itself becomes ".", and a trailing slash is kept.
  assert.deepEqual(['/workspace', '/workspace/web/', '/workspace/a/b'].map(guestCwdToProjectPath), [
    '.',
    'web/',
    'a/b',
  ])
})

test('the app is reached on loopback only', () => {
  const config = normalizeAppRuntimeConfig({ app: { healthPath: '/ok?deep' } })
  // With or without brackets, the address must come out with exactly one pair.
  for (const host of ['::1', '[::1]']) {
    assert.deepEqual(appRuntimeUrls(config, { host, port: 4100 }), {
      previewUrl: 'http://[::1]:4100/',
      healthUrl: 'http://[::1]:4100/ok?deep',
    })
  }
  // A name is refused even if it usually leads to this machine; an address is required.
  assert.throws(() => appRuntimeUrls(config, { host: 'localhost', port: 1 }), {
    message: 'App runtime host must be loopback, received localhost',
  })
  assert.throws(() => appRuntimeUrls(config, { port: 65_536 }), {
    message: 'App runtime port must be an integer from 1 to 65535',
  })
})
