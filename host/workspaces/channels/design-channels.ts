/*
 * Passes the design pack channels straight to designPacks, adding no checks or events of its own;
 * rolling back takes a checkpoint id, where the other changes take an id from the request.
 */
import type { ValidatedIpc } from '../../core/ipc/validated-ipc.ts'
import type { WorkspaceKernel } from '../kernel/workspace-kernel.ts'

export function registerDesignChannels(ipc: ValidatedIpc, { designPacks }: WorkspaceKernel): void {
  ipc.handle('design-packs-catalog', () => designPacks.catalog())
  ipc.handle('design-pack-initialize', (_event, { id }) => designPacks.initializeSelection(id))
  ipc.handle('design-pack-transition', (_event, { id }) => designPacks.transition(id))
  ipc.handle('design-pack-rollback', (_event, { checkpointId }) => designPacks.rollback(checkpointId))
}
