/*
 * Tests the Windows and macOS installers with scripted native parts, so it runs on any system.
 * Each fake writes to a log, and the order of its entries is what the tests compare. Time limits
 * are reached by ticking mocked timers rather than by waiting.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { DesktopApplication } from '../../../platform/desktop/desktop.ts'
import { surroundings } from '../../../platform/desktop/testing/test-surroundings.ts'
import { acceptanceConfig, hashOf } from '../testing/sample-release.ts'
import { chooseInstaller } from './choose-installer.ts'
import { installMacUpdate, type NativeUpdater } from './mac-updater.ts'
import type { WindowsInstallation } from './nsis-updater.ts'

const candidate = { file: 'update', expected: hashOf(Buffer.from('x')) }
/**
 * A promise that never settles, so only the deadline can end the wait.
 */
const never = () => new Promise<void>(() => {})

/**
 * Builds an installation that passes every check unless `resources` or `behaviour` replaces a
 * part. Both are spread last and so win over the defaults.
 */
function onWindows(context: TestContext, behaviour: Partial<WindowsInstallation>, resources = {}) {
  const config = acceptanceConfig(undefined, { platform: 'win32', publisherNames: ['Vesk'] })
  const place = surroundings(context)
  const files = { 'quorlin-installed': config.appId, 'app-update.yml': 'publisherName: [Vesk]', ...resources }
  for (const [name, text] of Object.entries(files)) place.write(name, text)
  const log: string[] = []
  const application = {
    name: config.productName,
    paths: { resources: place.folder },
    quit: () => void log.push('quit'),
  }
  const windows = {
    verifySignature: async () => null,
    startInstaller: async () => void log.push('started'),
    ...behaviour,
  }
  return {
    log,
    installer: chooseInstaller(config, application as DesktopApplication, { appImage: null, windows }),
  }
}

test('on Windows the application quits only once an installer of its publisher runs', async (context) => {
  const sound = onWindows(context, {})
  await sound.installer.install(candidate)
  assert.deepEqual(sound.log, ['started', 'quit'])

  context.mock.timers.enable({ apis: ['setTimeout'] })
  const cases: [Partial<WindowsInstallation>, object][] = [
    [
      { verifySignature: async () => 'Signed by another' },
      { message: 'Installer publisher verification failed' },
    ],
    [{ startInstaller: () => Promise.reject({ code: 'ENOENT' }) }, { code: 'QUORLIN_INSTALLER_MISSING' }],
    [{ startInstaller: never }, { message: 'Installer did not start' }],
  ]
  for (const [behaviour, failure] of cases) {
    const { installer, log } = onWindows(context, behaviour)
    // The expectation is attached before the clock moves, so the rejection already has a handler
    // when it comes.
    const refused = assert.rejects(installer.install(candidate), failure)
    // The signature is awaited first, and the start deadline begins only after that. Without this
    // turn the tick could pass before the timer exists. Only `setTimeout` is mocked, so
    // `setImmediate` still runs.
    await nextTurn()
    context.mock.timers.tick(30_000)
    await refused
    // Empty means that nothing quit. For the wrong signature it also shows that the default
    // `startInstaller`, which logs, was not reached.
    assert.deepEqual(log, [])
  }
})

test('an installation that is not the configured build gets no installer', (context) => {
  const cases: [object, RegExp][] = [
    [{ 'quorlin-installed': 'another' }, /Only installed NSIS builds/],
    [{ 'app-update.yml': '- a list' }, /Invalid packaged updater configuration/],
    [
      { 'app-update.yml': 'publisherName: [Vesk, Other]' },
      /publisher verification is missing or inconsistent/,
    ],
  ]
  // The throw comes from `chooseInstaller` while the fixture is being built, before there is an
  // installer to call.
  for (const [resources, failure] of cases) assert.throws(() => onWindows(context, {}, resources), failure)
})

test('on macOS the native updater installs only what it has taken in time', async ({ mock }) => {
  const log: string[] = []
  const native: NativeUpdater = {
    holdsDownload: false,
    takeDownload: async () => void log.push('taken'),
    quitAndInstall: () => log.push('install'),
    closeServer: () => log.push('closed'),
  }
  mock.timers.enable({ apis: ['setTimeout'] })
  // Nothing is awaited before the deadline is set up, so the tick can follow directly.
  const stalled = installMacUpdate({ ...native, takeDownload: never }, candidate)
  mock.timers.tick(120_000)
  await assert.rejects(stalled, /timed out/)
  await installMacUpdate(native, candidate)
  await installMacUpdate({ ...native, holdsDownload: true }, candidate)
  // The stalled run adds nothing. The second run gives the first three entries, and the third,
  // which already holds its download, skips "taken".
  assert.deepEqual(log, ['taken', 'install', 'closed', 'install', 'closed'])
})
