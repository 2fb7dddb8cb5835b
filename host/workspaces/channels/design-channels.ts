import type { WorkspaceKernel } from '../kernel/workspace-kernel.ts'

export function registerDesignChannels(kernel: WorkspaceKernel): void {
  const { designPacks } = kernel
  const { ipc } = kernel.options
  ipc.handle('design-packs-catalog', () => designPacks.catalog())
  ipc.handle('design-pack-initialize', (_event, { id }) => designPacks.initializeSelection(id))
  ipc.handle('design-pack-rollback', (_event, { checkpointId }) => designPacks.rollback(checkpointId))
}
