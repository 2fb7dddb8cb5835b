/*
 * Drives the package service against scripted layers and a temporary ledger, without a guest or a
 * repository. appWithJq installs `jq` once, and each test then changes the declaration, the newest
 * version, the layers or the ledger and opens the service again. Results are read from three
 * places: what the service returns, what the ledger records and which packages and snapshots the
 * layers hold.
 */
import assert from 'node:assert/strict'
import { mkdtempDisposableSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { ScriptedLayers } from '../testing/scripted-layers.ts'
import { readSystemPackageLedger, writeSystemPackageLedger } from './package-ledger.ts'
import { createSystemPackageService, type SystemPackageServiceOptions } from './system-package-service.ts'

const repository = { url: 'http://debian.example/debian', signedBy: '/keyring.gpg' }

/** An app that declares `jq` and has it. */
async function appWithJq() {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-package-service-'))
  const ledgerPath = join(folder.path, 'system-packages.json')
  const layers = new ScriptedLayers()
  // Each reading of the clock is a millisecond later, so times are repeatable and the snapshot
  // names built from them differ.
  let clock = 0
  const app = {
    ledgerPath,
    layers,
    declared: ['jq'],
    newestVersion: '1.0',
    /** Whether the app starts on the packages that are there. */
    starts: (_installed: string[]) => true,
    // Acts as a restart of the host: the layers restart and a new service, with no proposals in
    // memory, opens the same ledger. The given options override the usual ones.
    open(options: Partial<SystemPackageServiceOptions> = {}) {
      layers.restart()
      return createSystemPackageService({
        ledgerPath,
        backend: layers.backend,
        imageManifestDigest: 'image',
        repositoryUrl: repository.url,
        signedBy: repository.signedBy,
        now: () => new Date(clock++),
        // The declaration and the newest version are read at each call, so a test can change them
        // on a service that is already open.
        loadConfig: async () => ({
          systemPackages: app.declared.map((name) => ({ name, reason: 'Needed' })),
        }),
        inspectPackagePlan: async (requests) => ({
          repository,
          resolved: requests.map((request) => ({
            ...request,
            version: app.newestVersion,
            installedBytes: 0,
          })),
          estimatedDiskBytes: 0,
          simulationSummary: [],
        }),
        restartAndHealthCheck: async () => assert.ok(app.starts(layers.installed), 'The app does not start'),
        ...options,
      })
    },
    [Symbol.dispose]: folder.remove,
  }
  // Every test thus begins with `jq=1.0`, one applied approval and a committed snapshot.
  await app.open().applyDeclared()
  return app
}

type App = Awaited<ReturnType<typeof appWithJq>>

/** The ledger goes on naming the old place. */
function moveDataFolder({ ledgerPath }: App): void {
  const ledger = readSystemPackageLedger(ledgerPath)
  // The file name at the end stays the same; only the folders before it no longer match.
  ledger.currentSnapshot!.path = join('/earlier/snapshots', ledger.currentSnapshot!.path)
  writeSystemPackageLedger(ledgerPath, ledger)
}

test('the ledger pins the versions while its layer can be had; otherwise the packages are installed again', async () => {
  // Each case holds a name, the change, the image digest at the next open and the package
  // expected. As the newest version is 2.0 by then, `jq=1.0` can only come from the old layer and
  // `jq=2.0` only from a new installation.
  const cases: [string, (app: App) => unknown, string, string][] = [
    ['nothing has changed', () => {}, 'image', 'jq=1.0'],
    ['a moved data folder', moveDataFolder, 'image', 'jq=1.0'],
    ['a new guest image', () => {}, 'newer image', 'jq=2.0'],
    ['a lost or foreign snapshot', ({ layers }) => layers.stored.clear(), 'image', 'jq=2.0'],
    ['a damaged snapshot', ({ layers }) => layers.damaged.add(layers.activePath!), 'image', 'jq=2.0'],
  ]
  for (const [name, change, imageManifestDigest, expected] of cases) {
    using app = await appWithJq()
    app.newestVersion = '2.0'
    change(app)
    const service = app.open({ imageManifestDigest })
    const { restored, reapplied } = await service.reconcile()
    assert.deepEqual([restored, reapplied], [expected === 'jq=1.0', expected === 'jq=2.0'], name)
    // Only the unchanged result has a `changed` key, so this shows that reconcile left nothing to
    // install.
    assert.ok('changed' in (await service.applyDeclared()), name)
    // One snapshot must remain, so the rollback copy of a reinstallation has been cleared away as
    // well.
    assert.deepEqual([app.layers.installed, app.layers.stored.size], [[expected], 1], name)
  }
})

test('packages whose layer a new guest image can’t use are missing until they are installed again', async () => {
  using app = await appWithJq()
  assert.deepEqual(await app.open().missing(), [])
  // With no way to inspect, the installation fails and the ledger goes on listing `jq`, yet
  // missing() must not count it, as its layer belongs to another image.
  const inspectPackagePlan = () => Promise.reject(new Error('The repository can’t be reached'))
  const service = app.open({ imageManifestDigest: 'newer image', inspectPackagePlan })
  await assert.rejects(service.applyDeclared())
  assert.deepEqual(await service.missing(), ['jq'])
})

test('a failed change leaves the old layer and a failed record, and piles up no snapshots', async () => {
  // The cases fail at different points: the health check on the new layer alone, the health check
  // after the rollback too, the version check after installing, and the maintenance lease itself.
  const cases: [(app: App) => unknown, RegExp][] = [
    [(app) => (app.starts = (installed) => installed.length === 1), /The app does not start/],
    [(app) => (app.starts = () => false), /the previous system layer could not be resumed/],
    [
      ({ layers }) => (layers.install = () => ['jq=1.0', 'bc=0.9']),
      /Installed version verification failed for bc/,
    ],
    [({ layers }) => (layers.busyWith = 'app-data capture'), /busy with app-data capture/],
  ]
  for (const [spoil, message] of cases) {
    using app = await appWithJq()
    const service = app.open()
    await service.reconcile()
    const before = service.ledger()
    app.declared = ['jq', 'bc']
    spoil(app)
    await assert.rejects(service.applyDeclared(), message)
    // The second attempt has the same proposal id, so it overwrites the failed record. That is why
    // two approvals are expected below and not three.
    await assert.rejects(service.applyDeclared(), message)
    const { approvals, packages, currentSnapshot } = service.ledger()
    assert.deepEqual(
      Object.values(approvals).map(({ status }) => status),
      ['applied', 'failed'],
    )
    assert.deepEqual([packages, currentSnapshot], [before.packages, before.currentSnapshot])
    assert.deepEqual(app.layers.installed, ['jq=1.0'])
    assert.ok(app.layers.stored.has(currentSnapshot!.path) && app.layers.stored.size <= 2)
  }
})

test('a change that was cut off is marked at the next open, which has the committed layer', async () => {
  using app = await appWithJq()
  app.declared = ['jq', 'bc']
  const checking = Promise.withResolvers<void>()
  // The health check never settles, which leaves the change stuck after the installation and
  // before the commit, with its record still at `applying`. The promise tells the test when that
  // point is reached.
  void app.open({ restartAndHealthCheck: () => new Promise(() => checking.resolve()) }).applyDeclared()
  await checking.promise
  const service = app.open()
  assert.equal((await service.reconcile()).interrupted, 1)
  // New approvals are added at the end of the object, so the last one belongs to the change that
  // was cut off.
  assert.equal(Object.values(service.ledger().approvals).at(-1)?.status, 'interrupted')
  assert.deepEqual([app.layers.installed, app.layers.stored.size], [['jq=1.0'], 1])
})

test('a ledger that a restore put in place is followed', async () => {
  using app = await appWithJq()
  const service = app.open()
  await service.reconcile()
  const earlier = service.ledger()
  app.declared = ['bc']
  await service.applyDeclared()
  // The file is replaced beneath a service that stays open and has just applied `bc`. It can only
  // get back to `jq` by reading the ledger again.
  writeSystemPackageLedger(app.ledgerPath, earlier)
  app.declared = ['jq']
  await service.applyDeclared()
  assert.deepEqual(app.layers.installed, ['jq=1.0'])
})

test('only what was inspected, asked for and signed is applied', async () => {
  using app = await appWithJq()
  const service = app.open()
  const ledger = service.ledger()
  const proposal = await service.inspect()
  // An id that inspect() never gave out is refused.
  await assert.rejects(service.apply('0'.repeat(64)), /missing or stale/)
  // The new version changes the id that a second inspection yields, so the earlier proposal no
  // longer matches.
  app.newestVersion = '2.0'
  await assert.rejects(service.apply(proposal.id), /changed before approval/)
  // A version has to begin with a letter or a digit, so this one fails the pattern in checkPlan.
  app.newestVersion = '--allow-unauthenticated'
  await assert.rejects(service.inspect(), /invalid resolution/)
  app.newestVersion = '2.0'
  // The plan still names `/keyring.gpg` while this service expects another key file.
  await assert.rejects(
    app.open({ signedBy: '/other.gpg' }).inspect(),
    /did not use the pinned signed repository/,
  )
  app.declared = ['-oDPkg::Pre-Invoke']
  await assert.rejects(service.inspect(), /declaration is invalid/)
  // The ledger is first written when a proposal is applied, so refusals before that leave no trace
  // in it.
  assert.deepEqual(service.ledger(), ledger)
})

test('quitting ends the inspection of a repository that never answers, and no other begins', async () => {
  using app = await appWithJq()
  app.declared = ['bc']
  const quitting = new AbortController()
  const asked = Promise.withResolvers<void>()
  const ended = Promise.withResolvers<{ status: string }>()
  const silentCommand = {
    result: ended.promise,
    logs: { text: () => 'ended' },
    // Cancelling is the only thing that settles the command, so the test would hang if the abort
    // didn't reach it.
    cancel: () => ended.resolve({ status: 'canceled' }),
  }
  const startCommand = () => {
    asked.resolve()
    return silentCommand as never
  }
  // The explicit undefined overrides the scripted inspector, so the service builds its own apt
  // inspector around this command and signal.
  const service = app.open({
    backend: { ...app.layers.backend, startCommand },
    inspectPackagePlan: undefined,
    signal: quitting.signal,
  })
  // The expectation is attached before the abort, so the rejection is never left unhandled. Its
  // text is what the canceled command has on stderr.
  const refused = assert.rejects(service.applyDeclared(), /ended/)
  await asked.promise
  quitting.abort()
  await refused
  // The signal is already aborted, so the inspector throws before it starts a command.
  await assert.rejects(service.applyDeclared(), { name: 'AbortError' })
})
