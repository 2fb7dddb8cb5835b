/*
 * Kills a separate owner process at moment 1, 2, 3 and so on of a removal, until one run exits
 * normally, and checks after each kill that a restarted owner reaches a consistent state. The
 * child is given the owner's root folder, so the restart picks up what it left on disk. The job
 * states found after the kills are gathered, and the last assertion shows that each expected one
 * was hit.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { test } from 'node:test'
import { listTransitionJobPaths, readMembershipTransitionJob } from '../authority/transition-jobs.ts'
import { transitionJobsFolder } from '../connect/control-refresh.ts'
import { type Device, SharingDevices } from '../testing/sharing-devices.ts'

const KILLED_REMOVAL = join(import.meta.dirname, '../testing/killed-removal.ts')

const openApp = (device: Device) => device.connect.prepareWorkspaceForSession(device.workspace)

test('an owner whose process is killed at any step of a removal finishes it after the next start', async () => {
  await using devices = await SharingDevices.start({ members: 1 })
  const { owner, service } = devices
  const jobStates = () =>
    listTransitionJobPaths(transitionJobsFolder(owner.workspace)).map(
      (path) => readMembershipTransitionJob(path)?.state,
    )
  const killedIn = new Set<string | undefined>()

  for (let moment = 1; ; moment++) {
    const removed = await devices.addMember()
    const { epoch } = owner.authority().workspace
    const words = [KILLED_REMOVAL, owner.root, service.url, removed.deviceId, String(moment)]
    const [status, signal] = await once(spawn(process.execPath, words, { stdio: 'inherit' }), 'exit')
    if (status === 0) break
    assert.equal(signal, 'SIGKILL')
    // Each earlier round ended with its jobs completed, so a state found here belongs to this
    // round's removal. Undefined means that the child died before it had written a job.
    const unfinished = jobStates().find((state) => state !== 'completed')
    killedIn.add(unfinished)

    await (await owner.restart()).initialize()
    assert.deepEqual((await owner.connect.processPendingRemovals()).failures, [], `moment ${moment}`)
    // Before its job is written, a removal has not begun.
    const expected = unfinished ? [epoch + 1, 'detached'] : [epoch, 'active']
    const { workspace } = owner.authority()
    assert.deepEqual([workspace.epoch, (await openApp(removed)).access.state], expected, `moment ${moment}`)
    for (const member of devices.members.filter(({ deviceId }) => !owner.authority().revoked.has(deviceId))) {
      assert.deepEqual((await openApp(member)).authority.workspace, workspace)
    }
    // The members have opened the app by now, so this second pass can complete a job that was
    // waiting for their acknowledgements.
    await owner.connect.processPendingRemovals()
    assert.ok(jobStates().every((state) => state === 'completed'))
  }
  assert.deepEqual(
    [...killedIn],
    [undefined, 'prepared', 'connect-committed', 'local-activated', 'awaiting-acks'],
  )
})
