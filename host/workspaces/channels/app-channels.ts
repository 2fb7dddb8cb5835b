/*
 * Binds the workspace-level IPC channels to the app kernel, which needs no open session to list,
 * create, open, rename, trash, restore or delete. The access-status channel differs: it resolves
 * the active session's kernel when it is called. That same resolver is handed to the sharing
 * channels, together with the connect service, which may be null.
 */
import { CodedError } from '../../core/coded-error.ts'
import type { ValidatedIpc } from '../../core/ipc/validated-ipc.ts'
import type { DesktopConnect } from '../../membership/desktop-connect.ts'
import type { AppKernel } from '../app-kernel.ts'
import type { WorkspaceSession } from '../workspace-session.ts'
import { registerSharingChannels } from './sharing-channels.ts'

/** The channels that answer whichever app is open, and while none is. */
export function registerWorkspaceIpc(
  ipc: ValidatedIpc,
  kernel: AppKernel<WorkspaceSession>,
  connect: DesktopConnect | null,
): void {
  // Looks the session up on each call instead of at registration, so handlers follow a switch to
  // another app. Keeping the returned kernel across a switch would address the previous app. With
  // no session it throws NO_WORKSPACE_OPEN.
  const activeKernel = () => {
    const session = kernel.activeSession
    if (session) return session.kernel
    throw new CodedError('NO_WORKSPACE_OPEN', 'no active session', { userMessage: 'Open an app first.' })
  }

  ipc.handle('workspace-list', (_event, options) => kernel.listWorkspaces(options))
  ipc.handle('workspace-create', (_event, options) => kernel.createWorkspace(options))
  ipc.handle('workspace-open', (_event, { localWorkspaceId }) => kernel.openWorkspace(localWorkspaceId))
  ipc.handle('workspace-rename', (_event, { localWorkspaceId, name }) =>
    kernel.renameWorkspace(localWorkspaceId, name),
  )
  ipc.handle('workspace-trash', (_event, { localWorkspaceId, deletePermanently }) =>
    kernel.trashWorkspace(localWorkspaceId, { deletePermanently }),
  )
  ipc.handle('workspace-restore', (_event, { localWorkspaceId }) => kernel.restoreWorkspace(localWorkspaceId))
  ipc.handle('workspace-delete', (_event, { localWorkspaceId }) =>
    kernel.permanentlyDeleteWorkspace(localWorkspaceId),
  )
  ipc.handle('workspace-access-status', () => activeKernel().collaboration.workspaceAccessStatus())
  ipc.handle('workspace-switch-notice', () => kernel.takeNotice())
  registerSharingChannels(ipc, { kernel, activeKernel, connect })
}
