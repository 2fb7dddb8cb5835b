/*
 * Builds the Mesh adapter for one workspace and ties it to the membership epoch found at mounting.
 * Before remote work, `assertCurrent` refreshes the control and refuses to go on once the epoch
 * has moved, so that the Mesh is mounted anew. Errors from that refresh and from applying
 * revocations both pass through `detachIfRejected`, which decides whether this device has lost its
 * access.
 */
import { mailboxDeliveryAllowed } from '../../../runtime/app-sync/protocol/delivery-policy.mts'
import { CodedError, errorMessage, hasErrorCode } from '../../core/coded-error.ts'
import type { WorkspaceAccessState } from '../../core/records/app-records.ts'
import type { WorkspaceEntry } from '../../workspaces/registry/workspace-registry.ts'
import { readDeliveryPolicy } from '../authority/authority-file.ts'
import type { WorkspaceMeshAuthority } from '../authority/workspace-authority.ts'
import { classifyConnectError } from './connect-errors.ts'
import { ConnectMeshAdapter } from './connect-mesh-adapter.ts'
import type { WorkspaceControl } from './workspace-control.ts'

export interface MeshCallbacks {
  onMembershipTransition?(authority: WorkspaceMeshAuthority): unknown
  onAccessRemoved?(access: WorkspaceAccessState): unknown
  currentGeneration?(): number
}

/** The adapter for a Mesh that starts now, in the epoch that the workspace's authority file holds. */
export function mountMesh(
  workspaces: WorkspaceControl,
  entry: WorkspaceEntry,
  callbacks: MeshCallbacks,
): ConnectMeshAdapter {
  const { client, identity, service, now } = workspaces
  const { workspaceId, paths } = entry
  const connectPublicKeyPem = service.signingKey
  const currentEpoch = () => workspaces.localAuthority(entry).workspace.epoch
  const mountedEpoch = currentEpoch()
  let observedEpoch = mountedEpoch

  // Always throws. `accessAfter` may write the lasting detachment record; the callback runs, and
  // the error becomes WORKSPACE_ACCESS_REMOVED, just when the access it returns is detached. An
  // owner who is rejected therefore gets the first error back.
  async function detachIfRejected(error: unknown): Promise<never> {
    if (classifyConnectError(error) !== 'rejected' && !hasErrorCode(error, 'WORKSPACE_ACCESS_REMOVED'))
      throw error
    const access = workspaces.accessAfter(entry, error)
    if (!access.detached) throw error
    await callbacks.onAccessRemoved?.(access)
    throw new CodedError('WORKSPACE_ACCESS_REMOVED', errorMessage(error))
  }

  async function assertCurrent() {
    const { authority, control } = await workspaces.refreshWorkspaceControl(entry).catch(detachIfRejected)
    const { epoch } = authority.workspace
    // Mounted in epoch 3 and now in 4, the first call reports the transition and throws below;
    // later calls in epoch 4 throw without reporting again. `observedEpoch` moves after the
    // callback, so a callback that fails is called again next time.
    if (epoch !== observedEpoch) {
      await callbacks.onMembershipTransition?.(authority)
      observedEpoch = epoch
    }
    if (epoch === mountedEpoch) return control
    throw new CodedError(
      'MESH_CONTROL_RESTART_REQUIRED',
      'Workspace membership epoch changed; restarting Mesh before remote synchronization',
    )
  }

  return new ConnectMeshAdapter({
    client,
    workspaceId,
    deviceId: identity.deviceId,
    connectPublicKeyPem,
    now,
    mailboxDelivery: () => mailboxDeliveryAllowed(readDeliveryPolicy(paths.meshAuthorityPath, workspaceId)),
    onRevocationSnapshot: (snapshot) =>
      Promise.try(() =>
        workspaces.localAuthority(entry, connectPublicKeyPem).applyRevocations(snapshot),
      ).catch(detachIfRejected),
    control: { currentEpoch, assertCurrent, currentGeneration: () => callbacks.currentGeneration?.() ?? 1 },
  })
}
