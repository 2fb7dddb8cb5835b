import type { WorkspaceEntry } from '../../workspaces/registry/workspace-registry.ts'
import type { WorkspaceMeshAuthority } from '../authority/workspace-authority.ts'
import type { WorkspaceControl } from '../connect/workspace-control.ts'

/** Runs `task` on the workspace's chain with the prepared authority. Any device but the owner gets `refusal`. */
export async function asOwner<T>(
  workspaces: WorkspaceControl,
  entry: WorkspaceEntry,
  refusal: Error,
  task: (authority: WorkspaceMeshAuthority) => Promise<T>,
): Promise<T> {
  if (workspaces.localAuthority(entry).certificate.role !== 'owner') throw refusal
  await workspaces.service.ensureOnline()
  return workspaces.withPrepared(entry, ({ authority }) => task(authority))
}
