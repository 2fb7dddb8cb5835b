/*
 * Serves file copying through one copier, built at registration from the workspace id, an app
 * bridge lookup, the file dialog and the audit log.
 */
import type { ValidatedIpc } from '../../core/ipc/validated-ipc.ts'
import { createFileCopier } from '../file-copy.ts'
import type { KernelContext } from '../kernel/kernel-context.ts'
import type { WorkspaceKernel } from '../kernel/workspace-kernel.ts'

export function registerFileChannels(
  ipc: ValidatedIpc,
  { record, collaboration, life, audit }: WorkspaceKernel,
  { dialogs }: KernelContext,
): void {
  // The bridge is a function so that permission and URL are checked at each lookup, not frozen at
  // registration.
  const saveCopy = createFileCopier({
    localWorkspaceId: record.localWorkspaceId,
    // The bridge outlives a stopped app, since the Mesh goes on without it.
    getAppBridge: () => (life.runtimeAllowed && life.url ? collaboration.appBridge : null),
    chooseFileCopy: (name) => dialogs.chooseFileCopy(name),
    audit,
  })
  ipc.handle('file-save-copy', (_event, request) => saveCopy(request))
}
