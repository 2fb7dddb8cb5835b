/*
 * Runs folder remounts against an app in a real guest and checks both what the guest may do with
 * the mount and which state the app ends in. The steps form one sequence, and each starts from the
 * state and the files that the step before it left.
 */
import assert from 'node:assert/strict'
import { mkdtempDisposableSync, realpathSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { testAsOrdinaryUser } from '../../../platform/sandbox/testing/test-as-ordinary-user.ts'
import { openAppInGuest } from '../testing/app-in-guest.ts'
import { guestPathOf } from './grant-record.ts'
import { createFolderRemount } from './remount-folders.ts'

test('after a change of folders the app runs if it ran, unless the person has stopped it', async () => {
  await using app = await openAppInGuest()
  // The temporary folder can itself lie behind a symbolic link, as on macOS, so its real path is
  // taken first.
  using folder = mkdtempDisposableSync(join(realpathSync(tmpdir()), 'quorlin-granted-'))
  const { life, runtime } = app
  const id = crypto.randomUUID()
  const mount = {
    id,
    hostPath: folder.path,
    guestPath: guestPathOf(id),
    mode: 'write' as const,
    platformAccessRef: null,
  }
  const remount = createFolderRemount(life, runtime)
  // Collects losses over all steps, so the final comparison with one id also shows that no earlier
  // remount reported any.
  const lost: string[] = []
  const onLost = (id: string) => lost.push(id)
  const add = () => remount([mount], { reason: 'grant-added', onLost })
  const revoke = () => remount([], { reason: 'grant-revoked', onLost })
  const settledState = async () => {
    await life.settled()
    return life.state.name
  }

  await add()
  assert.equal(await settledState(), 'stopped')
  await app.shell(`touch ${mount.guestPath}/written`)

  // The same folder comes back as read-only. The file written a moment ago gives `rm` something to
  // fail on.
  await remount([{ ...mount, mode: 'read' }], { reason: 'grant-added', onLost })
  await assert.rejects(app.shell(`rm ${mount.guestPath}/written`), /Read-only file system/)

  await life.start()
  // The second remount is asked for while the first is still under way; the app ran before both,
  // so it has to run after them.
  await Promise.all([add(), revoke()])
  assert.equal(await settledState(), 'live')

  // The person's stop arrives during a remount, which must not start the app again.
  await Promise.all([add(), life.stop()])
  assert.equal(await settledState(), 'stopped')

  // With the host folder gone and the guest down, the next start has to boot without the mount: it
  // succeeds, reports the id as lost and drops the grant.
  folder.remove()
  await app.backend.stopProject()
  assert.equal((await life.start()).state, 'live')
  assert.deepEqual([lost, app.backend.folderGrants], [[id], []])
})

testAsOrdinaryUser(import.meta.filename)
