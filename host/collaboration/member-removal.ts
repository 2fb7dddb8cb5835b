import { untilAborted } from '../core/async/until-aborted.ts'
import { userError } from '../core/coded-error.ts'
import type { MeshLifecycle } from './mesh-lifecycle.ts'
import { onlyAwaitsMembers } from './shared-recovery/generation-details.ts'
import type { SharedRecoveryJobs } from './shared-recovery/shared-recovery-jobs.ts'
import type { SharingSession } from './sharing-session.ts'

/**
 * Removes a device and moves the others to a new key. It waits for no other device, and needs no Mesh: what a member
 * that is away misses by the new key, the owner sends again once that member has said which version it runs.
 */
export async function removeSharingMember(
  session: SharingSession,
  { meshes, generations }: { meshes: MeshLifecycle; generations: SharedRecoveryJobs },
  deviceId: string,
) {
  const { connect, record } = session
  if (!connect) throw userError('SHARING_UNAVAILABLE', 'Sharing is unavailable')
  if (!generations.openJobs().every(onlyAwaitsMembers)) {
    throw userError('OPERATION_IN_PROGRESS', 'Finish shared Recovery before changing membership')
  }

  // What the closing of the app cuts off goes on at its next opening.
  const { signal } = session.patience
  return meshes.withoutMesh('Workspace membership is changing', async () => {
    try {
      return await untilAborted(connect.removeMember(record, deviceId), signal)
    } catch (error) {
      // The removal may have got as far as the new key. If Connect can't tell now, the next refresh learns it.
      await untilAborted(connect.prepareWorkspace(record), signal).catch(() => {})
      throw error
    }
  })
}
