/*
 * Maps the host folder channels onto hostFolders, with the access mode fixed by the channel name,
 * so the page cannot pass a mode of its own.
 */
import type { ValidatedIpc } from '../../core/ipc/validated-ipc.ts'
import type { WorkspaceKernel } from '../kernel/workspace-kernel.ts'

export function registerFolderChannels(
  ipc: ValidatedIpc,
  { hostFolders, folderAccess }: WorkspaceKernel,
): void {
  ipc.handle('host-folders-list', () => hostFolders.list())
  ipc.handle('host-folder-add-readonly', () => hostFolders.add('read'))
  ipc.handle('host-folder-add-readwrite', () => hostFolders.add('write'))
  ipc.handle('host-folder-revoke', (_event, { id }) => hostFolders.revoke(id))
  ipc.handle('host-folder-access-cancel', () => {
    // Without a folderAccess service, cancelling does nothing.
    folderAccess?.cancel()
  })
}
