/*
 * Runs the packages' step of an opening against a real guest and real repositories. `reopen`
 * closes the previous app, opens it again on the same data with another list of packages, and
 * returns what the step reported, announced and ran. The ledger and its layer persist between
 * openings, so each test builds on what the earlier ones have installed and they can't be
 * reordered.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { after, test } from 'node:test'
import { inspect } from 'node:util'
import { testAsOrdinaryUser } from '../../../platform/sandbox/testing/test-as-ordinary-user.ts'
import type { SendShellEvent } from '../../core/ipc/channels.ts'
import { type AppInGuest, openAppInGuest, SMALL_APP } from '../../runtime/testing/app-in-guest.ts'
import type { Audit } from '../diagnostics/audit.ts'
import { buildSystemPackages } from './packages-part.ts'

// One app through several openings, with Debian's real packages: the tests follow each other.
const dataRoot = mkdtempSync(join(tmpdir(), 'quorlin-packages-'))
/**
 * A fixed id together with the fixed data root makes each opening find the same app again.
 */
const localWorkspaceId = crypto.randomUUID()
/**
 * Debian calls Node's `x64` `amd64`; `arm64` has the same name in both.
 */
const ARCHITECTURE = process.arch === 'x64' ? 'amd64' : process.arch
/**
 * One plain name and one with its architecture, so that both ways of declaring a package are
 * covered.
 */
const DECLARED = ['jq', `libc6:${ARCHITECTURE}`]

let app: AppInGuest | undefined
// `reopen` closes the app before each new one, so only the last is left to dispose of here.
after(() => app?.[Symbol.asyncDispose]())

async function reopen(systemPackages: string[], files: Record<string, string> = {}) {
  // The old guest has to be gone before another opens on the same data.
  await app?.close()
  const config = JSON.stringify({ ...JSON.parse(SMALL_APP['quorlin.json']), systemPackages })
  app = await openAppInGuest({
    dataRoot,
    localWorkspaceId,
    files: { ...SMALL_APP, 'quorlin.json': config, ...files },
    quotas: { volumesMib: { tmp: 128 } },
  })
  const failures: string[] = []
  const reports: unknown[] = []
  // Keeps each report for a failing assertion to print, but counts as failures only those of the
  // opening's own step.
  const audit: Audit = (_subsystem, operation, message, detail) => {
    reports.push([message, detail])
    if (operation === 'system_packages_open') failures.push(message)
    return null
  }
  const needs = { runtime: app.runtime, audit }
  const steps: unknown[] = []
  const sendEvent: SendShellEvent = (_, payload) => steps.push(Reflect.get(Object(payload), 'step'))
  // The builder gives null for another backend; the assertion holds because this app runs in a
  // guest.
  const packages = buildSystemPackages({ ...app, sendEvent }, needs)!
  // The spy passes calls through and is set after the app has opened, so it sees only the commands
  // from here on.
  const startCommand = test.mock.method(app.backend, 'startCommand')
  const notice = await packages.settle(app.life)
  // The first word of a command is its program, which is enough to tell whether apt was run.
  const programs = startCommand.mock.calls.map(({ arguments: [argv] }) => argv[0]!)
  const ledger = packages.ledger()
  return {
    app,
    failures,
    reports,
    steps,
    notice,
    ledger,
    askedApt: programs.some((program) => program.includes('apt')),
  }
}

const statusesOf = (approvals: Record<string, { status: string }>) =>
  Object.values(approvals).map(({ status }) => status)

test('declared packages are installed at the opening, into one small layer', async () => {
  const { app, failures, steps, ledger } = await reopen(DECLARED)
  // Both packages are announced in a single step, since the pending names are joined into one
  // sentence.
  assert.deepEqual([failures, steps], [[], [`Installing jq and libc6:${ARCHITECTURE}…`]])
  assert.equal(await app.shell(`echo '{"a":7}' | jq .a`), '7\n')
  assert.deepEqual(
    ledger.packages.map(({ name }) => name),
    DECLARED,
  )
  const snapshots = dirname(ledger.currentSnapshot!.path)
  // Counts the folders beside the current snapshot: two packages have made one layer, not one
  // each.
  assert.equal(readdirSync(snapshots).length, 1)
  const { sizeBytes } = JSON.parse(readFileSync(join(ledger.currentSnapshot!.path, 'snapshot.json'), 'utf8'))
  assert.ok(sizeBytes < 60e6, `the layer takes ${sizeBytes} bytes`)
})

test('the next opening has them without apt, also when the code is broken', async () => {
  const sound = await reopen(DECLARED)
  // No step is announced because nothing is pending any more.
  assert.deepEqual([sound.failures, sound.steps, sound.askedApt], [[], [], false])
  assert.equal((await sound.app.life.start()).state, 'live')
  assert.match(await sound.app.shell('jq --version'), /^jq-/)

  // The app's server now throws at its start, while the declared packages stay the same. That
  // costs one reported failure but neither a new install nor the layer.
  const broken = await reopen(DECLARED, { 'server.mjs': 'throw new Error("broken")' })
  assert.deepEqual([broken.failures.length, broken.askedApt], [1, false])
  assert.match(await broken.app.shell('jq --version'), /^jq-/)
})

test('a package that is unknown or fails to install leaves the old layer', async () => {
  const unknown = await reopen([...DECLARED, 'quorlin-has-no-such-package'])
  assert.match(
    unknown.failures.join(),
    /No signed repository candidate is available for quorlin-has-no-such-package/,
  )
  // The single approval is from the first opening: an unknown package fails before it gets one of
  // its own.
  assert.deepEqual(statusesOf(unknown.ledger.approvals), ['applied'])
  assert.equal(
    unknown.notice?.message,
    'System package “quorlin-has-no-such-package” couldn’t be installed. Debian has no package “quorlin-has-no-such-package”.',
  )

  // It replaces a package of the image, and an install may remove nothing.
  const failing = await reopen([...DECLARED, 'libelogind0'])
  assert.match(failing.failures.join(), /remove is disabled/)
  // This package does exist, so its attempt is recorded as a second approval, which then fails.
  assert.deepEqual(statusesOf(failing.ledger.approvals), ['applied', 'failed'])
  // The ledger still points at the very snapshot that it had before the attempt.
  assert.deepEqual(failing.ledger.currentSnapshot, unknown.ledger.currentSnapshot)
  assert.match(await failing.app.shell('jq --version'), /^jq-/)
})

/**
 * For root the comparison is false, so the test runs. For another user `skip` becomes the text,
 * which Node's runner shows as the reason.
 */
const onceIsEnough = { skip: process.getuid?.() !== 0 && 'only root’s run downloads a compiler' }

test('an app whose own install needs a compiler gets the compiler first', onceIsEnough, async () => {
  // The dependency's install script calls `cc`, so the app's own install can succeed only once the
  // compiler's layer is in place.
  const { app, failures, reports, ledger } = await reopen(['jq', 'build-essential'], {
    'package.json': JSON.stringify({ dependencies: { native: 'file:native' } }),
    'native/package.json': JSON.stringify({
      name: 'native',
      version: '1.0.0',
      scripts: { install: 'cc -o tool tool.c' },
    }),
    'native/tool.c': '#include <stdio.h>\nint main(void) { puts("compiled"); }\n',
  })
  // What apt or the app's install has said is only in the reports.
  assert.deepEqual(failures, [], inspect(reports, { depth: 4 }))
  assert.equal(await app.shell('node_modules/native/tool'), 'compiled\n')
  // The new layer has taken the old one's place, and no second folder stays behind.
  assert.equal(readdirSync(dirname(ledger.currentSnapshot!.path)).length, 1)
})

testAsOrdinaryUser(import.meta.filename)
