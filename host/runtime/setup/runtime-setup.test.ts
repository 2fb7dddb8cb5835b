/*
 * Exercises setup, doctor and asset lookup against real files, with a shell script in place of the
 * sandbox helper. One signed application is built before the tests, and each installation is a
 * copy of it with its own data folder, so damage done in one case can't reach another. Tests steer
 * the helper through files in its home: `inspected` is its answer about the image, `fails-…` makes
 * a command fail, and `asked` records the commands. The lookups use the real platform, so they
 * need Linux on x64 or arm64.
 */
import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, mock, test } from 'node:test'
import { packAndSign } from '../../../platform/guest-image/signed-archive.ts'
import { writeSandboxPackages } from '../../../platform/sandbox/package.ts'
import { until } from '../../../tests/support/until.ts'
import type { RuntimeSetupStatus } from '../../core/records/runtime-records.ts'
import { resolveMicrosandboxAssets } from '../sandbox/sandbox-assets.ts'
import { runRuntimeDoctor } from './runtime-doctor.ts'
import { createRuntimeSetup, type RuntimeSetupOptions } from './runtime-setup.ts'
import { UnavailableExecutionBackend, unavailableRuntimeSetup } from './unavailable-runtime.ts'

// Short names: a long home would get an alias of its own outside of this folder.
const root = mkdtempSync(join(tmpdir(), 'setup-'))
/**
 * Numbers the folders, so that two installations never share one.
 */
let installations = 0
/**
 * Filled once in `before` and only copied afterwards. A test that changed it would change every
 * later installation.
 */
const pristine = join(root, 'application')
const arch = process.arch as 'x64' | 'arm64'
const platformSlug = arch === 'x64' ? 'linux-amd64' : 'linux-arm64'
const platformPackage = `sandbox/microsandbox-linux-${arch}-gnu`
const helperPath = `${platformPackage}/bin/msb`
const archivePath = `runtime/guest-image/.artifacts/guest-node24-1-${platformSlug}.oci.tar`

/** Answers as the sandbox's helper does, notes what it was asked, and fails where a file tells it to. */
const HELPER = `#!/bin/sh
echo "$1" >> "$MSB_HOME/asked"
test -e "$MSB_HOME/fails-$1" && { cat "$MSB_HOME/fails-$1" >&2; exit 1; }
case "$1" in
  image) cat "$MSB_HOME/inspected" ;;
  --version) echo "msb 0.7.8" ;;
esac
`

before(async () => {
  const layer = join(root, 'layer')
  writeFileSync(layer, 'layer')
  const digest = createHash('sha256').update('layer').digest('hex')
  // The layer is the plain text 'layer', hence 5 bytes, and with no compression the digest of the
  // stored and of the unpacked layer is the same.
  const described = { path: layer, bytes: 5, digest, diffId: digest }
  await packAndSign(described, arch, root, join(pristine, 'runtime/guest-image'))
  await writeSandboxPackages(join(pristine, 'sandbox'))
  // Comes after the packages because it replaces the helper they contain. Overwriting an existing
  // file keeps its mode, so the script stays executable.
  writeFileSync(join(pristine, helperPath), HELPER)
})
after(() => rmSync(root, { recursive: true, force: true }))

// Ten seconds after a preparation the helper is asked to clear old images away, which a slow test would notice.
mock.timers.enable({ apis: ['setTimeout'] })

/** A new installation of the application with a data folder of its own. */
function install() {
  const application = join(root, String(++installations))
  cpSync(pristine, application, { recursive: true })
  const runtimeRoot = join(application, 'data')
  const msbHome = join(runtimeRoot, 'home')
  // The first trusted root does not exist, so each setup that works also shows that the search
  // goes on to the next one.
  const options: RuntimeSetupOptions = {
    packaged: true,
    trustedRoots: [join(application, 'missing'), application],
    guestImageDir: join(application, 'runtime/guest-image'),
    runtimeRoot,
    msbHome,
    platformSlug,
  }
  const within = (path: string) => join(application, path)
  return { application, options, within, inHome: (name: string) => join(msbHome, name) }
}

/**
 * An installation whose helper already reports the right image, which is the state in which
 * nothing has to be loaded. Tests that want a failure change the files in the home afterwards.
 */
function setUp() {
  const installed = install()
  const setup = createRuntimeSetup(installed.options)
  const states: string[] = []
  // Listens from the start, so `states` holds the changes in the order in which they were
  // announced.
  setup.on('status', ({ state }: RuntimeSetupStatus) => states.push(state))
  mkdirSync(installed.options.msbHome, { recursive: true })
  // The script prints this file for `image`. With the manifest digest of the release in it, the
  // image counts as installed.
  writeFileSync(installed.inHome('inspected'), JSON.stringify({ digest: setup.release.manifestDigest }))
  // Reads the record anew at each call. It throws while the helper has not been asked anything,
  // because the file does not exist yet.
  const asked = () => readFileSync(installed.inHome('asked'), 'utf8').trim().split('\n')
  return { ...installed, setup, states, asked }
}

test('a sound computer becomes ready, and stays so at little cost', async () => {
  const { setup, states, asked } = setUp()
  // Before any preparation execution is refused, with the feature's name in the message and a
  // plain sentence for the person.
  assert.throws(() => setup.assertReady('Guest Bash'), {
    code: 'RUNTIME_UNAVAILABLE',
    message: 'Guest Bash is unavailable',
    userMessage: "Quorlin can't run apps right now.",
  })
  const { doctor } = await setup.prepare()
  assert.deepEqual(
    doctor?.checks.map(({ id, status }) => `${id} ${status}`),
    [
      'platform pass',
      'packaged-assets pass',
      'runtime-version pass',
      'runtime-storage pass',
      'virtualization pass',
      'helper-version pass',
      'native-doctor pass',
      'guest-image pass',
    ],
  )
  assert.equal(setup.assertReady(), true)
  assert.deepEqual(states, ['verifying', 'ready'])
  // Sorted, so the order of the three commands is not part of what is tested.
  assert.deepEqual(asked().sort(), ['--version', 'doctor', 'image'], 'an image that is there is not loaded')
  await setup.becomeReady()
  assert.equal(asked().length, 3, 'the next app needs neither a trial guest nor a look at the image')
  await setup.repairImage()
  // The first three entries belong to the preparation. A repair loads the image even though it is
  // there, and then looks at it again.
  assert.deepEqual(asked().slice(3), ['load', 'image'])
})

test('old images are removed after the start, also when the app and its folders are gone by then', async (t) => {
  const { options, within, asked } = setUp()
  const imageCacheDir = within('data/images')
  t.mock.timers.enable({ apis: ['setTimeout'] })
  // A second setup on the same installation, this time not packaged and with a cache folder, which
  // the test then takes away.
  await createRuntimeSetup({ ...options, packaged: false, imageCacheDir }).prepare()
  rmSync(imageCacheDir, { recursive: true })
  // The clock moves only by hand, so the folder is certainly gone before the ten seconds are over.
  t.mock.timers.tick(10_000)
  t.mock.timers.reset()
  // The `load` in the record is the sign that the delayed work has reached the helper.
  await until('the removal', () => asked().includes('load'))
  // The late work must not bring the deleted folder back.
  assert.equal(existsSync(imageCacheDir), false)
})

test('what fails is reported with what helps', async () => {
  // A file name is `fails-` plus the command, so `fails---version` breaks `--version`. The script
  // prints the content to stderr and exits with 1, which is how 'no space' gets into the message.
  // Failures of the image installation carry no remediation, those of the doctor do.
  const cases: [
    file: string,
    content: string,
    code: string,
    message: RegExp,
    remediation: string | undefined,
  ][] = [
    ['fails-load', 'no space', 'IMAGE_INSTALL_FAILED', /^no space$/, undefined],
    ['inspected', '{"digest":"sha256:0"}', 'IMAGE_INSTALL_FAILED', /signed manifest digest/, undefined],
    [
      'fails-doctor',
      'Missing: bubblewrap.',
      'DOCTOR_FAILED',
      /: Missing: bubblewrap\.$/,
      'repair-kvm-access',
    ],
    ['fails---version', 'broken', 'DOCTOR_FAILED', /version check: broken$/, 'replace-runtime'],
  ]
  for (const [file, content, code, message, remediation] of cases) {
    const { setup, inHome } = setUp()
    // Otherwise the image would be there already, and nobody would wait for its load.
    if (file === 'fails-load') rmSync(inHome('inspected'))
    writeFileSync(inHome(file), content)
    await assert.rejects(setup.becomeReady(), { code, message })
    const status = setup.status()
    // A failure leaves the setup 'degraded' and execution forbidden, and the status keeps the same
    // code as the rejection.
    assert.deepEqual([status.state, status.executionAllowed, status.error?.code], ['degraded', false, code])
    assert.equal(status.remediation?.code, remediation)
    if (file === 'inspected') continue
    // The next app that opens finds out whether that has helped.
    rmSync(inHome(file))
    // Written again because the case of `fails-load` removed it.
    writeFileSync(inHome('inspected'), JSON.stringify({ digest: setup.release.manifestDigest }))
    // The same setup is used again, so a remembered failure would show up here.
    await setup.becomeReady()
    assert.equal(setup.status().state, 'ready')
  }
})

test('a changed archive is refused, also after it was accepted', async () => {
  const { setup, within } = setUp()
  await setup.prepare()
  const archive = readFileSync(within(archivePath))
  // One flipped bit leaves the size as it was, so only the digest can give the change away.
  archive[600]! ^= 1
  writeFileSync(within(archivePath), archive)
  // The setup has accepted this archive once, and still the second preparation must notice the new
  // content.
  await assert.rejects(setup.prepare(), {
    code: 'RELEASE_CORRUPT',
    message: 'Bundled guest image digest does not match its signed release metadata',
  })
  assert.equal(setup.status().state, 'degraded')
})

test('a paused preparation can be taken up again', async () => {
  const { setup, states } = setUp()
  // The signal is aborted before the start. Stopping is not a failure, so the state stays
  // 'verifying' and does not become 'degraded'.
  await assert.rejects(setup.prepare({ signal: AbortSignal.abort() }), { name: 'AbortError' })
  assert.equal(setup.status().state, 'verifying')
  await setup.prepare()
  // The second preparation announces 'verifying' once more, which accounts for the repeated entry.
  assert.deepEqual(states, ['verifying', 'verifying', 'ready'])
})

test('an incomplete or foreign release never becomes a setup', () => {
  const { options, within } = install()
  const publicKey = 'runtime/guest-image/signing/release-public-key.pem'
  renameSync(within(publicKey), within('key'))
  assert.throws(() => createRuntimeSetup(options), {
    code: 'RELEASE_CORRUPT',
    message: 'Bundled runtime asset is missing: release-public-key.pem',
  })
  // Put back, so that the next refusal can't come from the missing key.
  renameSync(within('key'), within(publicKey))
  // Unlike the unpackaged setup that works above, this one names no `imageCacheDir`.
  assert.throws(() => createRuntimeSetup({ ...options, packaged: false }), { code: 'RUNTIME_PATH' })
})

test('only the files that the application ships are run', () => {
  const firmware = `${platformPackage}/lib/libkrunfw.so.5.6.1`
  // Swaps text inside one file of the installation and leaves the rest of it alone.
  const edit = (path: string, from: string, to: string) =>
    writeFileSync(path, readFileSync(path, 'utf8').replaceAll(from, to))
  // Each case holds the damage, the expected code and the message. Files that are absent give
  // ASSETS_MISSING, files that are present but wrong ASSETS_CORRUPT, and a path that leads out of
  // the package ASSETS_UNTRUSTED.
  const cases: [(within: (path: string) => string) => void, string, string][] = [
    [
      (within) => {
        // The link leads to the very same script, so its place is the only thing wrong with it.
        renameSync(within(helperPath), within('elsewhere'))
        symlinkSync(within('elsewhere'), within(helperPath))
      },
      'ASSETS_UNTRUSTED',
      'Microsandbox helper resolves outside its platform package',
    ],
    [
      (within) => chmodSync(within(helperPath), 0o644),
      'ASSETS_CORRUPT',
      'Packaged Microsandbox helper is not executable',
    ],
    [
      (within) => truncateSync(within(firmware)),
      'ASSETS_CORRUPT',
      'Microsandbox firmware library is empty or not a regular file',
    ],
    [
      (within) => edit(within(`${platformPackage}/package.json`), '0.7.8', '0.7.9'),
      'ASSETS_CORRUPT',
      'Microsandbox package version mismatch; expected 0.7.8',
    ],
    [
      (within) => rmSync(within(platformPackage), { recursive: true }),
      'ASSETS_MISSING',
      'Packaged Microsandbox SDK/platform assets are incomplete',
    ],
    [
      (within) => rmSync(within('sandbox'), { recursive: true }),
      'ASSETS_MISSING',
      'Packaged Microsandbox runtime assets were not found under the application root',
    ],
  ]
  for (const [damage, code, message] of cases) {
    // A fresh copy for each case, since the damage is not undone.
    const { application, within } = install()
    damage(within)
    assert.throws(() => resolveMicrosandboxAssets({ trustedRoots: [application] }), {
      code,
      message,
      userMessage: 'Quorlin needs to be reinstalled.',
    })
  }
  // `root` holds no `sandbox` folder of its own, so this code instead of ASSETS_MISSING shows that
  // the platform is judged before the files are looked for.
  assert.throws(() => resolveMicrosandboxAssets({ trustedRoots: [root], arch: 'ia32' }), {
    code: 'PLATFORM_UNSUPPORTED',
    userMessage: "Quorlin can't run apps on this computer.",
  })
})

test('the doctor names the worst it found and goes on where it can', async () => {
  const { options } = install()
  // No manifest exists under this path, so a run that gets as far as the image reports it as
  // missing.
  const base = {
    trustedRoots: options.trustedRoots,
    runtimeRoot: options.runtimeRoot,
    msbHome: options.msbHome,
    imageManifestPath: join(options.guestImageDir, 'manifests', 'none.json'),
  }
  // Gives the overall state first and then one entry for each failed check, in the order of the
  // run.
  const failures = async (changed: object) => {
    const report = await runRuntimeDoctor({ ...base, ...changed })
    const failed = report.checks.filter(({ status }) => status === 'fail')
    return [report.state, ...failed.map(({ id, remediation }) => `${id}: ${remediation?.code}`)]
  }
  // Answers both helper commands alike with status 0, so the native doctor passes whenever it is
  // asked.
  const answers = (stdout: string) => async () => ({ status: 0, stdout, stderr: '' })
  const noDevice = async () => ({ available: false, detail: 'none' })
  const device = { virtualizationProbe: async () => ({ available: true, detail: '' }) }

  // A single failure is listed, because the doctor ends at an unsupported platform.
  assert.deepEqual(await failures({ arch: 'ia32' }), ['unsupported', 'platform: unsupported-platform'])
  assert.deepEqual(await failures({ ...device, spawnImpl: answers('msb 0.7.8') }), [
    'image-missing',
    'guest-image: reinstall-runtime',
  ])
  // 1.5 * 1024 ** 2 blocks of 1024 bytes are 1.5 GiB, less than the 2 GiB asked for by default.
  const full = async () => ({ bavail: 1.5 * 1024 ** 2, bfree: 0, bsize: 1024 })
  // `0.7.80` contains the pinned 0.7.8 but is another version, which makes the state 'corrupt'.
  // That skips 'native-doctor', so it is absent from the list, while the image is still examined
  // and its milder state does not replace the worse one.
  assert.deepEqual(
    await failures({ spawnImpl: answers('0.7.80'), statfsImpl: full, virtualizationProbe: noDevice }),
    [
      'corrupt',
      'runtime-storage: free-disk-space',
      'virtualization: repair-kvm-access',
      'helper-version: replace-runtime',
      'guest-image: reinstall-runtime',
    ],
  )
})

test('without a usable runtime everything is refused and nothing hangs', async () => {
  const setup = unavailableRuntimeSetup(new Error('no image'), { developmentMode: true })
  // `prepare` resolves with the status instead of rejecting, so a caller that waits for it goes
  // on.
  assert.deepEqual(await setup.prepare(), setup.status())
  assert.equal(setup.status().canRetry, false)
  assert.throws(() => setup.assertReady('Preview'), { message: 'Preview is unavailable: no image' })
  const backend = new UnavailableExecutionBackend(setup.status())
  // Starting something is refused at once, by a throw and not by a rejected promise.
  assert.throws(() => backend.startCommand(), { code: 'EXECUTION_CONTRACT' })
  // Stopping and disposing still succeed, so a shutdown needs no special case for a missing
  // runtime.
  assert.equal(await backend.stopApp(), null)
  assert.equal((await backend.dispose()).kind, 'unavailable')
})
