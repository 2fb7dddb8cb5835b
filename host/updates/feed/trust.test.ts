/*
 * Exercises the rules that stand between a feed and an installation: the build's configuration,
 * the reasons not to update, the feed names, the signed envelope and the release record. Sound
 * fixtures are built once and shared. Each refusal spreads a change over a sound value, so the
 * expected message tells which rule has spoken.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createSigningKey, releaseRecord, signRelease } from '../../../scripts/package/signed-feed.ts'
import { acceptanceConfig, hashOf, signingKey } from '../testing/sample-release.ts'
import { type RunningSystem, updateDisabledReason } from './disabled-reason.ts'
import { validateReleaseRecord } from './release-record.ts'
import { verifyUpdateEnvelope } from './signed-envelope.ts'
import { DISABLED_UPDATES, type EnabledUpdates, validateUpdateConfig } from './update-config.ts'
import { updateFeedName } from './update-targets.ts'

const config = acceptanceConfig(undefined, { arch: 'x64' })
/**
 * Spread as a whole, because the production profile accepts only this pair of appId and name; the
 * profile alone is refused below.
 */
const production = { profile: 'production', appId: 'tech.vesk.quorlin', productName: 'Quorlin' }
/**
 * Keeps x64 from the base, the one architecture listed for win32, and names a publisher because
 * Windows builds are refused without one.
 */
const windows: EnabledUpdates = {
  ...config,
  platform: 'win32',
  distribution: 'nsis',
  publisherNames: ['Vesk'],
}
/**
 * The base is x64, which darwin does not list, so the architecture has to change along with the
 * platform.
 */
const mac: EnabledUpdates = { ...config, platform: 'darwin', arch: 'arm64', distribution: 'mac' }
const artifact = { url: 'Quorlin.AppImage', ...hashOf(Buffer.from('release')) }
const record = releaseRecord(config, { version: '1.2.0', artifact })
/**
 * The running version equals the record's, which shows that the same version is no downgrade. The
 * system version carries a suffix and must still compare as lower than 6.2.0.
 */
const running = { currentVersion: '1.2.0', osVersion: '6.1.0-18-amd64' }

test('a configuration is refused with the first rule that it breaks', () => {
  // Strict equality on objects compares identity: validation hands back the very object that it
  // was given.
  for (const sound of [config, { ...config, ...production }, windows, mac])
    assert.equal(validateUpdateConfig(sound), sound)
  // A disabled configuration is answered before its other fields are looked at, so the unknown one
  // raises no error and is not kept.
  assert.deepEqual(validateUpdateConfig({ ...config, enabled: false, more: 1 }), DISABLED_UPDATES)
  // Where a change breaks several rules, the earliest check decides. With darwin, the x64
  // architecture is refused before the appimage distribution is reached; with win32, x64 fits, so
  // the distribution is what fails. The unknown field comes last because that check runs last.
  const cases: [object, string][] = [
    [{ schema: 2 }, 'Invalid update configuration'],
    [{ platform: 'darwin' }, 'Invalid update target'],
    [{ platform: 'win32' }, 'Invalid update distribution'],
    [{ productName: '../x' }, 'Invalid update application identity'],
    [{ productName: 'QUORLIN' }, 'Acceptance builds need a distinct application and Keychain identity'],
    [{ profile: 'production' }, 'Unexpected production identity'],
    [{ feedUrl: 'http://updates.example/' }, 'Invalid HTTPS update feed'],
    [{ feedUrl: 'https://updates.example/feed' }, 'Invalid HTTPS update feed'],
    [{ artifactOrigins: ['https://updates.example/'] }, 'Invalid artifact origin'],
    [{ artifactOrigins: ['https://other.example'] }, 'Feed origin must be approved'],
    [{ keys: {} }, 'Missing update trust keys'],
    [{ keys: { release: signingKey } }, 'Invalid public update key'],
    [{ ...production, keys: { FIXTURE: config.keys.release } }, 'Test keys are forbidden in production'],
    [{ ...windows, publisherNames: [' '] }, 'Windows updates require an expected publisher'],
    [{ fixtureCertificate: 'x' }, 'Fixture TLS is restricted to loopback acceptance builds'],
    [
      { ...acceptanceConfig('https://127.0.0.1:9'), fixtureCertificate: 'x' },
      'Invalid loopback fixture certificate',
    ],
    [{ more: 1 }, 'Unknown update configuration field'],
  ]
  for (const [change, message] of cases)
    assert.throws(() => validateUpdateConfig({ ...config, ...change }), { message })
})

test('an installation that does not update itself says why', () => {
  const system = {
    packaged: true,
    customRoot: false,
    platform: 'linux',
    arch: 'x64',
    osVersion: '6.1',
    environment: { APPIMAGE: '/q' },
  }
  // The unchanged system may update, so each refusal below comes from its own change.
  assert.equal(updateDisabledReason(config, system), null)
  assert.match(
    updateDisabledReason(DISABLED_UPDATES, system)!,
    /not enabled for this build.* quorlin\.example\.$/,
  )
  // The custom folder case empties the environment too, so its reason must win over the manual
  // update. The portable case runs on 10.0.22000, the Windows 11 threshold, to leave the
  // distribution as the thing refused.
  const cases: [EnabledUpdates, Partial<RunningSystem>, RegExp][] = [
    [config, { packaged: false }, /available in installed builds/],
    [config, { arch: 'arm64' }, /on this device/],
    [config, { customRoot: true, environment: {} }, /custom data folder/],
    [config, { environment: {} }, /manual update/],
    [config, { environment: { APPIMAGE: '/q', SNAP: '/snap' } }, /manual update/],
    [windows, { platform: 'win32', osVersion: '10.0.19041' }, /need Windows 11/],
    [{ ...windows, distribution: 'portable' }, { platform: 'win32', osVersion: '10.0.22000' }, /Portable/],
  ]
  for (const [build, change, reason] of cases)
    assert.match(updateDisabledReason(build, { ...system, ...change })!, reason)
})

test('each target and channel has a feed of its own', () => {
  // Of these four, the Linux arm64 build alone gets an architecture suffix: beta, then -linux,
  // then -arm64. The mac is arm64 too and stays latest-mac.
  const targets = [config, windows, mac, { ...config, arch: 'arm64', channel: 'beta' } as const]
  assert.deepEqual(targets.map(updateFeedName), ['latest-linux', 'latest', 'latest-mac', 'beta-linux-arm64'])
})

test('only an envelope that a configured key has signed, byte for byte, is opened', () => {
  const sound = signRelease(record, 'release', signingKey)
  // Fields that a case does not name stay from the sound envelope, so a replaced payload is still
  // paired with the old signature.
  const open = (change: object) =>
    verifyUpdateEnvelope(Buffer.from(JSON.stringify({ ...sound, ...change })), config, running)
  assert.deepEqual(open({}), record)
  // The first case is a complete envelope signed by a stranger under the known key name. The
  // second has a payload signed with the right key, but carries the signature of another. An
  // Ed25519 signature has 64 bytes, so 63 cannot match. Every plain object inherits a member
  // called constructor, so the key lookup must not accept inherited names.
  const cases: [object, string][] = [
    [signRelease(record, 'release', createSigningKey()), 'Invalid update signature'],
    [
      { payload: signRelease({ ...record, version: '9.0.0' }, 'release', signingKey).payload },
      'Invalid update signature',
    ],
    [{ payload: `${sound.payload}\n` }, 'Invalid update signature'],
    [{ signature: Buffer.alloc(63).toString('base64') }, 'Invalid update signature'],
    [{ keyId: 'constructor' }, 'Unknown update signing key'],
    [{ padding: 'x'.repeat(1024 * 1024) }, 'Update envelope is too large'],
  ]
  for (const [change, message] of cases) assert.throws(() => open(change), { message })
})

test('a release must be meant for this very build', () => {
  // Changes the embedded metadata and leaves the outer record alone; the next helper does the same
  // for its single file.
  const info = (change: object) => ({ updateInfo: { ...record.updateInfo, ...change } })
  const file = (change: object) => info({ files: [{ ...artifact, ...change }] })
  // An embedded 1.3.0 contradicts the outer 1.2.0 and is refused. A blockmap as large as its
  // artifact is too large. An address that starts with two slashes keeps https but brings its own
  // host, so it fails on the origin, whereas a query on the right host fails on the name.
  const cases: [object, string][] = [
    [{ channel: 'beta' }, 'Update release target/version mismatch'],
    [{ arch: 'arm64' }, 'Update release target/version mismatch'],
    [{ version: 'v1.3.0' }, 'Update release target/version mismatch'],
    [{ version: '1.3.0-beta.1' }, 'Prerelease in stable channel'],
    [{ version: '1.1.9' }, 'Application downgrade rejected'],
    [{ minimumOS: '6.2.0' }, 'Update requires a newer operating system'],
    [info({ version: '1.3.0' }), 'Invalid embedded update metadata'],
    [info({ packages: {} }), 'Invalid embedded update metadata'],
    [info({ script: 'x' }), 'Unexpected update metadata field'],
    [info({ stagingPercentage: 101 }), 'Invalid rollout percentage'],
    [info({ path: 'Other.AppImage', sha512: artifact.sha512 }), 'Legacy metadata mismatch'],
    [info({ files: [artifact, { ...artifact, url: './Quorlin.AppImage' }] }), 'Invalid artifact name'],
    [
      info({ files: [artifact, { ...artifact, url: 'Other.AppImage' }] }),
      'Release must select exactly one installation artifact',
    ],
    [file({ size: 0 }), 'Invalid artifact hash/size'],
    [file({ blockMapSize: artifact.size }), 'Invalid blockmap size'],
    [file({ url: '//other.example/Quorlin.AppImage' }), 'Unapproved update artifact URL'],
    [file({ url: 'https://ada@updates.example/Quorlin.AppImage' }), 'Unapproved update artifact URL'],
    [file({ url: 'Quorlin.AppImage?x' }), 'Invalid artifact name'],
  ]
  for (const [change, message] of cases)
    assert.throws(() => validateReleaseRecord({ ...record, ...change }, config, running), { message })

  const forMac = releaseRecord(mac, { version: '1.2.0', artifact: { ...artifact, url: 'Quorlin.zip' } })
  // Two installable files are refused above, yet this pair passes: on darwin the .zip is the one
  // installed, and the .dmg may lie beside it.
  forMac.updateInfo.files.push({ ...artifact, url: 'Quorlin.dmg' })
  // Without a third argument there is no running system to compare with, and the record is judged
  // against the configuration alone.
  assert.equal(validateReleaseRecord(forMac, mac), forMac)
  // The record states no minimum system, and for Windows that is refused even when no running
  // system is given.
  assert.throws(
    () => validateReleaseRecord(releaseRecord(windows, { version: '1.2.0', artifact }), windows),
    /Windows 11 or newer/,
  )
})
