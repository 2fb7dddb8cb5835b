import { userError } from '../core/coded-error.ts'
import type { MeshLifecycle } from './mesh-lifecycle.ts'
import { membersBehind, onlyAwaitsMembers } from './shared-recovery/generation-details.ts'
import type { SharingSession } from './sharing-session.ts'

/** Removes a device and moves the others to a new key. */
export async function removeSharingMember(session: SharingSession, meshes: MeshLifecycle, deviceId: string) {
  const { mesh, connect, record, openGenerationJobs, openApprovals } = session
  if (!mesh || !connect)
    throw userError('APP_NOT_RUNNING', 'Start the app before removing a workspace member')
  // A new key would shut out any other device that is still being brought in.
  const holdsUpOthers = (waitingFor: string[]) => waitingFor.some((peerId) => peerId !== deviceId)
  if (!openGenerationJobs.every((job) => onlyAwaitsMembers(job) && !holdsUpOthers(membersBehind(mesh)))) {
    throw userError('OPERATION_IN_PROGRESS', 'Finish shared Recovery before changing membership')
  }
  if (holdsUpOthers(openApprovals.map(({ peerId }) => peerId))) {
    throw userError(
      'OPERATION_IN_PROGRESS',
      'Finish the pending device approval transfer before changing membership',
    )
  }

  return meshes.withoutMesh('Workspace membership is changing', async () => {
    try {
      const { authority, ...result } = await connect.removeMember(record, deviceId)
      session.adopt(authority)
      return result
    } catch (error) {
      // The removal may have got as far as the new key.
      session.adopt(await connect.prepareWorkspace(record).catch(() => connect.localAuthority(record)))
      throw error
    }
  })
}
