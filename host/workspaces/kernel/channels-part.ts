/*
 * Registers the workspace's groups of channels on the kernel. `workspaceParts` puts this part
 * last, so the parts before it have already run when the channels are registered.
 */
import { registerCheckpointChannels } from '../channels/checkpoint-channels.ts'
import { registerDesignChannels } from '../channels/design-channels.ts'
import { registerInterfaceChannels } from '../channels/interface-channels.ts'
import { registerRuntimeChannels } from '../channels/runtime-channels.ts'
import type { WorkspaceKernel } from './workspace-kernel.ts'

export function channelsPart(kernel: WorkspaceKernel): void {
  registerRuntimeChannels(kernel)
  registerCheckpointChannels(kernel)
  registerDesignChannels(kernel)
  registerInterfaceChannels(kernel)
}
