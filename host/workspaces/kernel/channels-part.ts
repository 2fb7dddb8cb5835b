import { registerCheckpointChannels } from './checkpoint-channels.ts'
import { registerDesignChannels } from './design-channels.ts'
import { registerInterfaceChannels } from './interface-channels.ts'
import { registerRuntimeChannels } from './runtime-channels.ts'
import type { WorkspaceKernel } from './workspace-kernel.ts'

export function channelsPart(kernel: WorkspaceKernel): void {
  registerRuntimeChannels(kernel)
  registerCheckpointChannels(kernel)
  registerDesignChannels(kernel)
  registerInterfaceChannels(kernel)
}
