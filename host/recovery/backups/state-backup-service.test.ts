/*
 * Drives the backup service through its public methods, with a disk backend kept in a file inside
 * a temporary folder. The opener wires a service to a hand-moved clock and to a set of named
 * backup IDs that the service reads as its protected ones. Tests then change the disk's data,
 * damage files under the backups folder or report other free space, and check results, error codes
 * and what is left on disk. Backups stay only while their ID is in that set, so a test that wants
 * clean-up to remove one must take its ID out first.
 */
import assert from 'node:assert/strict'
import { readdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { acquireFileLock } from '../../core/files/file-lock.ts'
import { sha256 } from '../stored-values.ts'
import { FileDiskBackend } from '../testing/file-disk-backend.ts'
import { APP_ID, temporaryFolder } from '../testing/recoverable-app.ts'
import type { StateBackupKind } from './backup-metadata.ts'
import { createStateBackupService, type StateBackupServiceOptions } from './state-backup-service.ts'

const GIB = 2 ** 30
const HOUR = 3_600_000

/**
 * Passing the root of an earlier call opens a second service over the same disk file, backups and
 * lock path, as if the app had been started again with other options. The options are spread last,
 * so a test can replace any default given here.
 */
function openService(
  t: TestContext,
  options: Partial<StateBackupServiceOptions> = {},
  root = temporaryFolder(t),
) {
  const disk = new FileDiskBackend(join(root, 'disk.raw'))
  const backupsDir = join(root, 'backups')
  // Months count from zero, so this is 1 July 2026. Time moves only when `backUp` adds hours,
  // which gives successive backups distinct, rising dates.
  const clock = { time: Date.UTC(2026, 6, 1) }
  const named = new Set<string>()
  const service = createStateBackupService({
    instanceId: APP_ID,
    backupsDir,
    backend: disk,
    imageManifestDigest: 'sha256:image',
    runtimeVersion: 'runtime@1',
    maintenanceLockPath: join(root, 'lock'),
    hostFreeBytes: () => 100 * GIB,
    // Copies the set at each call, so a test's later changes to `named` count from the next time
    // the service asks.
    protectedBackupIds: () => [...named],
    now: () => new Date(clock.time),
    ...options,
  })
  // Chunks are stored under the hash of their content, below a folder named by its first two
  // digits. Hashing the whole data works here because the test strings are small enough to be one
  // chunk each.
  const chunkOf = (data: string) =>
    join(backupsDir, '.content-v3/chunks', sha256(data).slice(0, 2), `${sha256(data)}.deflate`)
  return {
    ...{ root, disk, service, backupsDir, chunkOf },
    /** The backups that points name. */
    named,
    // The ID is added to `named` only after the backup has been made, so a rejected call leaves
    // the set as it was.
    async backUp(data: string, kind: StateBackupKind = 'manual', hoursLater = 1) {
      clock.time += hoursLater * HOUR
      disk.data = data
      const { id } = (await service.createBackup({ kind })).backup!
      named.add(id)
      return id
    },
    ids: async () => (await service.inventory()).map(({ id }) => id),
    folderOf: (id: string) => join(backupsDir, readdirSync(backupsDir).find((name) => name.endsWith(id))!),
    // Counts the two-digit folders, not the chunk files. This equals the number of chunks while no
    // two hashes begin alike, and a result of 0 needs emptied folders to be removed as well.
    chunkCount: () => readdirSync(join(backupsDir, '.content-v3/chunks')).length,
    /** Makes the data's chunk count as this large, without using the space. */
    weigh: (data: string, bytes: number) => truncateSync(chunkOf(data), bytes),
  }
}

test('an automatic backup of unchanged data does not stop the guest', async (t) => {
  const { service, disk, backUp } = openService(t)
  const id = await backUp('one')
  const again = await service.createBackup()
  // The count of maintenances is still 1, from the first backup: the second call found the data
  // unchanged and handed back the existing backup.
  assert.deepEqual([again.unchanged, again.backup?.id, disk.maintenances.length], [true, id, 1])
})

test('a backup of any kind goes with the last point that names it, and takes its chunks along', async (t) => {
  const { service, backUp, ids, folderOf, named, chunkCount } = openService(t)
  const kept = await backUp('kept', 'automatic')
  for (const kind of ['manual', 'automatic', 'pre-operation'] as const) await backUp(kind, kind)
  const damaged = await backUp('damaged')
  writeFileSync(join(folderOf(damaged), 'metadata.json'), '{}')
  named.delete(kept)
  // Noted before the set is cleared: three kinds and the damaged one make 4. Only the first backup
  // is then named again, so one backup and one chunk must remain, and the damaged folder must go
  // too.
  const others = [...named]
  named.clear()
  named.add(kept)
  await service.garbageCollect()
  assert.deepEqual([others.length, await ids(), await service.damagedIds(), chunkCount()], [4, [kept], [], 1])
})

test('a backup that does not fit into the quota fails and leaves nothing', async (t) => {
  const { service, backUp, ids, weigh, chunkCount, backupsDir } = openService(t)
  const id = await backUp('one')
  // One byte below the lower bound is refused, while exactly 1 GiB on the next line is accepted.
  await assert.rejects(service.setQuotaBytes(GIB - 1), /between 1 GiB and 1 PiB/)
  assert.equal((await service.setQuotaBytes(GIB)).protectionState, 'active')
  // The one stored chunk now counts as 1 GiB, which fills the quota of 1073741824 bytes, so
  // whatever a second backup adds goes over it.
  weigh('one', GIB)
  await assert.rejects(backUp('too much'), {
    message: /^State backup quota exceeded \(\d+ of 1073741824 stored bytes\)$/,
    userMessage: /Increase the storage limit/,
  })
  // The two entries in the backups folder are `.content-v3` and the folder of the first backup. A
  // third would be a remnant of the failed one.
  assert.deepEqual([await ids(), chunkCount(), readdirSync(backupsDir).length], [[id], 1, 2])
  // The app need not stop to learn the same again.
  await assert.rejects(service.assertRoom(), { code: 'RECOVERY_LIMIT_REACHED' })
  await service.setQuotaBytes(2 * GIB)
  await service.assertRoom()
})

test('below the reserve of free space no disk is copied, and a backup that reaches it is not kept', async (t) => {
  // Starts at 1 GiB, under the default reserve of 2 GiB.
  let free = GIB
  const { service, disk, backUp, chunkCount } = openService(t, {
    hostFreeBytes: () => free,
    // Lets the free space fall while a backup is being made, after the disk has been copied, so
    // that the second check of the reserve is the one that fails.
    onStatus: ({ phase }) => {
      if (phase === 'finalizing') free = GIB
    },
  })
  // In the first round 1 GiB is free, so the backup is refused with 0 maintenances. The second
  // starts with 3 GiB, copies the disk once, and falls to 1 GiB at `finalizing`, so it is rejected
  // after 1 maintenance. Neither round may leave a chunk behind.
  for (const copies of [0, 1]) {
    await assert.rejects(backUp('one'), /Automatic Recovery paused to preserve host free space/)
    const { count, protectionState } = await service.status()
    assert.deepEqual([count, protectionState, chunkCount()], [0, 'paused', 0])
    assert.equal(disk.maintenances.length, copies)
    free = 3 * GIB
  }
  // It would take 2 GiB again, so the app need not stop before other files have gone.
  await assert.rejects(service.assertRoom(), { code: 'RECOVERY_DISK_LOW' })
  // Taking 2 GiB from 4 GiB leaves exactly the reserve, which is enough. From 3 GiB it would have
  // left 1 GiB.
  free = 4 * GIB
  await service.assertRoom()
})

test('a restore that would not fit on the disk is refused beforehand', async (t) => {
  let free = 100 * GIB
  const { service, backUp } = openService(t, { hostFreeBytes: () => free })
  const ids = [await backUp('one'), await backUp('four')]
  await service.assertRoomToRestore(ids)
  // The second backup's data is 4 bytes long and can't fit into 3, so the whole request is refused
  // even if the first would fit.
  free = 3
  await assert.rejects(service.assertRoomToRestore(ids), { code: 'RECOVERY_RESTORE_TOO_LARGE' })
})

test('a damaged backup keeps its chunks, and stops all clean-up while it is in use and can not name them', async (t) => {
  const { service, backUp, folderOf, named, chunkCount } = openService(t)
  const id = await backUp('one')
  // Spoils the metadata alone. The backup counts as damaged, but its chunks can still be told, so
  // clean-up goes on and keeps them.
  writeFileSync(join(folderOf(id), 'metadata.json'), '{}')
  assert.deepEqual(await service.damagedIds(), [id])
  assert.deepEqual([(await service.garbageCollect()).protectionState, chunkCount()], ['active', 1])

  // Now the backup can no longer tell which chunks it needs. Removing any chunk might take one of
  // its own, so clean-up pauses and new backups are deferred as long as a point names it.
  rmSync(join(folderOf(id), 'complete.json'))
  assert.deepEqual([(await service.garbageCollect()).protectionState, chunkCount()], ['paused', 1])
  assert.partialDeepStrictEqual(await service.createBackup(), { deferred: true, reason: 'cleanup-deferred' })
  // With no point naming it, the damaged backup may go, and its chunk with it.
  named.clear()
  assert.deepEqual([(await service.garbageCollect()).protectionState, chunkCount()], ['active', 0])
})

test('while another app holds the host-wide lock, captures are deferred and restores refused', async (t) => {
  const { service, backUp, root } = openService(t)
  const id = await backUp('one')
  // Takes the very file that `openService` passes as `maintenanceLockPath`, which is how another
  // app on the host would hold it.
  const lock = acquireFileLock(join(root, 'lock'))
  const deferral = { deferred: true, reason: 'global-maintenance' }
  assert.partialDeepStrictEqual(await service.createBackup({ kind: 'manual' }), deferral)
  await assert.rejects(service.restore(id), { code: 'GLOBAL_MAINTENANCE_BUSY', retryable: true })
  lock.release()
  assert.equal((await service.verify(id)).id, id)
})

test('a restore commits only after its check, and says so when the way back fails too', async (t) => {
  // With `target` the check fails for the restored disk but passes once the old one is back, so
  // the first error comes through unchanged. With `both` the rollback's check fails as well, and
  // the message changes.
  let failing: 'none' | 'target' | 'both' = 'target'
  const { service, disk, backUp } = openService(t, {
    restartAndHealthCheck({ rollback }) {
      if (failing === 'both' || (failing === 'target' && !rollback)) throw new Error('unhealthy')
    },
  })
  const id = await backUp('then')
  disk.data = 'now'
  await assert.rejects(service.restore(id), { message: 'unhealthy' })
  failing = 'both'
  await assert.rejects(service.restore(id), /previous app data could not be resumed/)
  // Even when the app could not be resumed, the disk holds the previous data again.
  assert.equal(disk.data, 'now')
  failing = 'none'
  const { recoveryBackup } = await service.restore(id)
  // The restore first backed up the data it replaced, so the recovery backup carries the hash of
  // `now`.
  assert.deepEqual([disk.data, recoveryBackup?.rawSha256], ['then', sha256('now')])
})

test('the runtime version decides what can be restored, the guest image does not', async (t) => {
  const { backUp, root } = openService(t)
  const id = await backUp('one')
  await openService(t, { imageManifestDigest: 'sha256:rebuilt' }, root).service.restore(id)
  const newer = openService(t, { runtimeVersion: 'runtime@2' }, root)
  await assert.rejects(newer.service.restore(id), { code: 'RECOVERY_POINT_INCOMPATIBLE' })
  // The incompatible runtime is noticed before the disk is touched, so no maintenance was started.
  assert.deepEqual(newer.disk.maintenances, [])
})

test('an export is imported by its own app alone, and replaces a damaged copy there', async (t) => {
  const { service, backUp, folderOf, chunkOf, root } = openService(t)
  const id = await backUp('one')
  const exported = join(root, 'exported')
  await service.exportBackup(id, exported)
  const stranger = openService(t, { instanceId: crypto.randomUUID() }).service
  await assert.rejects(stranger.importBackup(exported), /identity does not match this instance/)

  rmSync(join(folderOf(id), 'complete.json'))
  // The backup was made as `manual` but comes back as `pre-operation`: it keeps its ID, not its
  // kind.
  assert.partialDeepStrictEqual(await service.importBackup(exported), { id, kind: 'pre-operation' })
  assert.deepEqual(await service.damagedIds(), [])

  // Once the chunk is missing, once it is present with wrong content. An import that only looked
  // whether the chunk file exists would leave the second case broken.
  for (const damage of [rmSync, (path: string) => writeFileSync(path, 'rotten')]) {
    damage(chunkOf('one'))
    await assert.rejects(service.verify(id))
    await service.importBackup(exported)
    assert.equal((await service.verify(id)).id, id)
  }

  // The new content is as long as the old, so only a comparison of content can notice it. The
  // fresh service has the same app ID, which gets it past the identity check.
  writeFileSync(join(exported, 'state.raw'), 'two')
  const fresh = openService(t)
  await assert.rejects(fresh.service.importBackup(exported), /Imported state backup integrity failed/)
  assert.equal(fresh.chunkCount(), 0)
})

test('disposal cancels the running capture, refuses the rest and leaves nothing', async (t) => {
  const disposals: Promise<void>[] = []
  const { service, backUp, backupsDir } = openService(t, {
    // Disposes of the service from inside its own status callback, while the first capture is in
    // its `resuming` phase and the second is still waiting in the queue.
    onStatus: ({ phase }) => phase === 'resuming' && disposals.push(service.dispose()),
  })
  await Promise.all([
    assert.rejects(backUp('one'), { name: 'AbortError' }),
    assert.rejects(backUp('one'), /State backup service is disposed/),
  ])
  // Disposal still cleans up after the queue has closed, so the folder is read only when that is
  // done.
  await Promise.all(disposals)
  assert.deepEqual(readdirSync(backupsDir), ['.content-v3'])
})
