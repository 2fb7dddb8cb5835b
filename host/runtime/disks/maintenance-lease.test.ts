/*
 * Runs maintenance on an app's guest: capturing its state disk, restoring an image, running
 * commands as root, and taking or activating system snapshots. Work goes through withMaintenance,
 * which lends a lease to a callback, and the tests then look at the guest from outside to see what
 * remained. Apart from the tests that open a guest of another size, they share one app and its
 * /state folder, so each writes the note it needs first. The test with the killed process closes
 * that app and opens it again for the one after it.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { after, before, test } from 'node:test'
import { testAsOrdinaryUser } from '../../../platform/sandbox/testing/test-as-ordinary-user.ts'
import { type AppInGuest, openAppInGuest } from '../testing/app-in-guest.ts'
import type { MaintenanceLease } from './maintenance-lease.ts'

const MIB = 1024 ** 2
/**
 * Sixty-four hex digits, the length of a SHA-256. Image descriptions carry it, and the last test
 * writes it into a snapshot's record to make a digest mismatch.
 */
const rawSha256 = 'a'.repeat(64)
const dataRoot = mkdtempSync(join(tmpdir(), 'quorlin-lease-'))
const localWorkspaceId = crypto.randomUUID()
/**
 * Calling this again reuses the same data root and workspace id, which is how a reopened app finds
 * its earlier data.
 */
const open = () => openAppInGuest({ dataRoot, localWorkspaceId, quotas: { volumesMib: { state: 512 } } })

let app: AppInGuest
before(async () => {
  app = await open()
})
// Wrapped in a function so that it closes whichever app is current at the end, not the one from
// the start.
after(() => app[Symbol.asyncDispose]())

const note = () => app.shell('cat /state/note')

/** An image whose note says "captured", while the guest's own says "newer". */
async function captureAndMoveOn() {
  // Each call writes to this same path, so an image from an earlier call does not outlast the next
  // one.
  const path = join(dataRoot, 'image.raw')
  await app.shell('printf captured > /state/note')
  const { logicalBytes } = await app.backend.withMaintenance('app-data capture', (lease) =>
    lease.captureTo(path),
  )
  // Has to wait until the maintenance is over, since ordinary work is refused while the lease is
  // held.
  await app.shell('printf newer > /state/note')
  return { path, image: { logicalBytes, rawSha256 } }
}

test('a capture costs the data on the disk, changes none of it, and the guest runs again', async () => {
  await using large = await openAppInGuest({ quotas: { volumesMib: { state: 2048 } } })
  const { backend, life } = large
  // Random data has no empty blocks to skip and does not compress, so a capture cannot store it in
  // less than 10 MiB.
  await large.shell('umask 077; mkdir /state/private; head -c 10M /dev/urandom > /state/private/data')
  const digest = await backend.readStateContentDigest()

  await life.start()
  // The stored size varies and is checked by range below, and the capture method is set aside;
  // what remains must match field for field, so a new field in the result fails here.
  const {
    storedBytes,
    captureMethod: _,
    ...full
  } = await backend.withMaintenance('app-data capture', (lease) =>
    lease.captureTo(join(dataRoot, 'full.raw')),
  )
  assert.deepEqual(full, {
    logicalBytes: 2048 * MIB,
    volumeName: backend.guestLayout.names.state,
    diskFormat: 'raw',
    filesystem: 'ext4',
    contentSha256: digest,
    missingFiles: 0,
  })
  // The disk is 2048 MiB, so staying below 32 MiB shows that empty space was not stored.
  assert.ok(storedBytes >= 10 * MIB && storedBytes < 32 * MIB, `${storedBytes} bytes are stored`)
  // The guest is ready again, but the app that was started before the capture stays stopped.
  assert.deepEqual([backend.backendState, life.status().state], ['ready', 'stopped'])
  assert.equal(await backend.readStateContentDigest(), digest)

  // With the app's life closed, the same capture leaves the backend stopped instead of ready.
  life.close()
  await backend.withMaintenance('app-data capture', (lease) => lease.captureTo(join(dataRoot, 'last.raw')))
  assert.equal(backend.backendState, 'stopped')
})

test('the content digest notices every kind of change', async () => {
  const digests = new Set<string>()
  // Each step changes one kind of thing: a new file, its content at equal length, its mode, its
  // name, a link, the link's target, and last a name that is not valid UTF-8.
  const changes = [
    'echo a > f',
    'echo b > f',
    'chmod 600 f',
    'mv f g',
    'ln -s x l',
    'ln -sf y l',
    "touch $'\\xff'",
  ]
  for (const change of changes) {
    await app.shell(`cd /state && ${change}`)
    digests.add(await app.backend.readStateContentDigest())
  }
  // A change that the digest missed would repeat an earlier value and leave the set smaller than
  // the list.
  assert.equal(digests.size, changes.length)
})

test('a maintenance has the guest to itself, except while it verifies, and a leaked lease can do nothing', async () => {
  const { backend } = app
  // Sleeps far longer than the test needs, so its end inside the callback comes from the
  // maintenance canceling it.
  const running = backend.startCommand(['sleep', '600'])
  await running.started
  const leaked = await backend.withMaintenance('app-data capture', async (lease) => {
    assert.equal((await running.result).status, 'canceled')
    // A second maintenance is refused at once, not queued; waiting here would deadlock, because
    // the first cannot end before this callback returns.
    await assert.rejects(
      backend.withMaintenance('app-data restore', () => {}),
      { message: 'Secure runtime is busy with app-data capture' },
    )
    await assert.rejects(backend.readStateContentDigest(), /busy and cannot inspect managed state/)
    await assert.rejects(app.shell('true'), /cannot start work/)
    await assert.rejects(backend.files.readGuestFile('server.mjs'))
    // Ordinary work is admitted only while the callback of verify runs; the same kind of command
    // is refused again right after.
    assert.equal(await lease.verify(() => app.shell('printf admitted')), 'admitted')
    await assert.rejects(app.shell('true'), /cannot start work/)
    // A command that exits with 3 is a result, not an error. The output shows user id 0 and the
    // root folder as the working folder.
    assert.deepEqual(await lease.rootExec(['sh', '-c', 'id -u; pwd >&2; exit 3']), {
      status: 'failed',
      exitCode: 3,
      stdout: '0\n',
      stderr: '/\n',
    })
    // Running out of time, unlike a failing exit code, rejects the call.
    await assert.rejects(lease.rootExec(['sleep', '600'], { timeoutMs: 1 }), { code: 'execTimeout' })
    return lease
  })
  // The lease object outlives its maintenance here, and its commands must fail by then, while
  // releasing it once more is harmless.
  await assert.rejects(leaked.rootExec(['true']), { message: 'Secure runtime app-data capture has ended' })
  await leaked.release()
})

test('a restore counts only when it is committed', async () => {
  const { path, image } = await captureAndMoveOn()
  // Each ending follows one restore of the "captured" image over "newer". Leaving without a commit
  // counts as a rollback, a second restore still rolls back to the data from before the first, and
  // a rollback after the commit changes nothing. The commit comes last because it replaces the
  // note that the other cases expect.
  const endings: [string, (lease: MaintenanceLease) => Promise<unknown>, string][] = [
    ['rolled back', (lease) => lease.rollback(), 'newer'],
    ['left open', async () => {}, 'newer'],
    [
      'made twice, then rolled back',
      (lease) => lease.restoreFrom(path, image).then(() => lease.rollback()),
      'newer',
    ],
    ['committed', (lease) => lease.commit().then(() => lease.rollback()), 'captured'],
  ]
  for (const [name, end, expected] of endings) {
    await app.backend.withMaintenance('app-data restore', async (lease) => {
      await lease.restoreFrom(path, image)
      // The restored data is already visible before the ending, so a later "newer" proves that it
      // was really taken back.
      assert.equal(await lease.verify(note), 'captured', name)
      await end(lease)
    })
    assert.equal(await note(), expected, name)
    // Whatever the ending, no extra copy of the disk may stay beside the current one.
    const volume = join(process.env.QUORLIN_MSB_HOME!, 'volumes', app.backend.guestLayout.names.state)
    assert.deepEqual(
      readdirSync(volume).filter((file) => file.startsWith('disk.raw.')),
      [],
      name,
    )
  }
})

test('an image of the wrong size, or one that does not boot, leaves the previous data in a running guest', async () => {
  await app.shell('printf previous > /state/note')
  const path = join(dataRoot, 'noise.raw')
  writeFileSync(path, 'no file system')
  // Extends the short text to 64 MiB. A description of 1 MiB then has the wrong size, while one of
  // 64 MiB fits but holds no file system to boot from.
  truncateSync(path, 64 * MIB)
  for (const logicalBytes of [MIB, 64 * MIB]) {
    await assert.rejects(
      app.backend.withMaintenance('app-data restore', (lease) =>
        lease.restoreFrom(path, { logicalBytes, rawSha256 }),
      ),
    )
    // The failed restore must bring the guest back up by itself, not just keep the old data.
    assert.equal(app.backend.backendState, 'ready')
    assert.equal(await note(), 'previous')
  }
})

test('an image from a computer with disks of another size is restored as it is', async () => {
  const path = join(dataRoot, 'larger.raw')
  // This disk has 640 MiB and the shared app's has 512, so the image does not match the quota of
  // the app that receives it.
  await using other = await openAppInGuest({ quotas: { volumesMib: { state: 640 } } })
  await other.shell('printf foreign > /state/note')
  const { logicalBytes } = await other.backend.withMaintenance('app-data capture', (lease) =>
    lease.captureTo(path),
  )
  // Captured before the foreign image goes in, so the second round checks the way back from the
  // larger disk to the app's own size.
  const own = await captureAndMoveOn()
  for (const [source, image, expected] of [
    [path, { logicalBytes, rawSha256 }, 'foreign'],
    [own.path, own.image, 'captured'],
  ] as const) {
    await app.backend.withMaintenance('app-data restore', (lease) =>
      lease.restoreFrom(source, image).then(() => lease.commit()),
    )
    assert.equal(await note(), expected)
  }
})

test('a process that is killed before its commit leaves the previous data', async () => {
  const { path } = await captureAndMoveOn()
  // Closed first, because the worker process opens the same data root and workspace.
  await app.close()
  const worker = join(import.meta.dirname, '../testing/restore-crash-worker.ts')
  const child = spawn(process.execPath, [worker, dataRoot, localWorkspaceId, path], { stdio: 'inherit' })
  const [, signal] = await once(child, 'exit')
  // Reopened before the assertions, so that the next test has a guest even if one of them fails.
  app = await open()
  assert.equal(signal, 'SIGKILL')
  assert.equal(await note(), 'newer')
})

test('a snapshot keeps what root changed, and only a sound one of this app and image is activated', async () => {
  const { backend } = app
  // The file lies outside /state, so it follows the system snapshots and not the app's data.
  // Either branch prints a word, so an absent tool does not make the command fail.
  const hasTool = () => app.shell('test -e /opt/tool && printf yes || printf no')
  const { plain, changed } = await backend.withMaintenance('system package maintenance', async (lease) => {
    // Covers a capital letter, a path that climbs out of the folder, and a name of 97 characters.
    for (const name of ['Upper', '../up', 'x'.repeat(97)])
      await assert.rejects(lease.snapshot(name), /name is invalid/)
    // Taken before the tool exists and again after, so the two snapshots differ in that one file.
    const plain = await lease.snapshot('plain')
    await lease.rootExec(['touch', '/opt/tool'])
    const changed = await lease.snapshot('changed')
    await lease.activate(changed.path)
    return { plain, changed }
  })
  // The stop makes the next command bring the guest up anew, which shows that the activated
  // snapshot is what it starts from.
  await backend.stopProject()
  assert.equal(await hasTool(), 'yes')

  await backend.withMaintenance('system package maintenance', (lease) => lease.rollbackTo(plain.path))
  assert.equal(await hasTool(), 'no')

  const activate = (path: string) =>
    backend.withMaintenance('system package maintenance', (lease) => lease.activate(path))
  // An existing folder that is no snapshot, the folder that holds the snapshots, and a path that
  // does not exist are all refused with the same message.
  for (const path of [dataRoot, dirname(plain.path), `${plain.path}-lost`]) {
    await assert.rejects(activate(path), { message: 'System snapshot is unavailable' })
  }
  const recordPath = join(changed.path, 'snapshot.json')
  const record = JSON.parse(readFileSync(recordPath, 'utf8'))
  // Changes only the image digest. The second write below starts from the original record again,
  // so each refusal has a single cause.
  writeFileSync(
    recordPath,
    JSON.stringify({ ...record, image: { ...record.image, digest: `sha256:${rawSha256}` } }),
  )
  await assert.rejects(activate(changed.path), /does not pin the expected guest image/)
  writeFileSync(recordPath, JSON.stringify({ ...record, digest: rawSha256 }))
  await assert.rejects(activate(changed.path), { message: 'System snapshot integrity failed: mismatch' })

  // The record of this snapshot is still damaged from the step above, so the rollback fails; the
  // status must report that, and the guest must go on with the system it had.
  await assert.rejects(
    backend.withMaintenance('system package maintenance', (lease) => lease.rollbackTo(changed.path)),
  )
  assert.match(
    (await backend.status()).error ?? '',
    /^Secure runtime system package maintenance rollback failed/,
  )
  assert.equal(await hasTool(), 'no')

  // Found by its last path part, so a path recorded under another folder still leads to the
  // snapshot.
  assert.equal(backend.systemSnapshots.find('/moved/since/plain'), plain.path)
  mkdirSync(join(dirname(plain.path), 'cut-off.part'))
  // Null names nothing to keep, yet "plain" survives: it is the one the guest was last rolled back
  // to. The other snapshot and the unfinished ".part" folder go.
  await backend.systemSnapshots.removeAllBut(null)
  assert.deepEqual(readdirSync(dirname(plain.path)), ['plain'])
})

testAsOrdinaryUser(import.meta.filename)
