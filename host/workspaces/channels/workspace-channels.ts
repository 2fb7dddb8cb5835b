/*
 * Gathers the registration functions of the channel groups into one read-only list. The entries
 * share a signature, so a caller can walk the list and hand each one the same validated IPC,
 * kernel and context. A new group is reached through this list only once it is imported and added
 * to it.
 */
import type { ValidatedIpc } from '../../core/ipc/validated-ipc.ts'
import type { KernelContext } from '../kernel/kernel-context.ts'
import type { WorkspaceKernel } from '../kernel/workspace-kernel.ts'
import { registerAssistantChannels } from './assistant-channels.ts'
import { registerCheckpointChannels } from './checkpoint-channels.ts'
import { registerConnectionsIpc } from './connection-channels.ts'
import { registerDesignChannels } from './design-channels.ts'
import { registerFileChannels } from './file-channels.ts'
import { registerFolderChannels } from './folder-channels.ts'
import { registerInterfaceChannels } from './interface-channels.ts'
import { registerModelChannels } from './model-channels.ts'
import { registerRecoveryChannels } from './recovery-channels.ts'
import { registerRuntimeChannels } from './runtime-channels.ts'
import { registerShapeChannels } from './shape-channels.ts'

/**
 * The void result means that a caller gets nothing back from a group, such as a function that
 * would undo its registration.
 */
type ChannelGroup = (ipc: ValidatedIpc, kernel: WorkspaceKernel, context: KernelContext) => void

/** The channels that the open app answers. */
export const workspaceChannelGroups: readonly ChannelGroup[] = [
  registerRuntimeChannels,
  registerCheckpointChannels,
  registerRecoveryChannels,
  registerDesignChannels,
  registerAssistantChannels,
  registerModelChannels,
  registerInterfaceChannels,
  registerConnectionsIpc,
  registerFolderChannels,
  registerFileChannels,
  registerShapeChannels,
]
