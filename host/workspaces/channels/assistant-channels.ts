/*
 * Connects one workspace's assistant to the prompt, agent and conversation channels. Creating,
 * renaming and deleting a conversation pass through a wrapper that sends an event after success,
 * while reads go straight to the assistant.
 */
import type { ValidatedIpc } from '../../core/ipc/validated-ipc.ts'
import type { KernelContext } from '../kernel/kernel-context.ts'
import type { WorkspaceKernel } from '../kernel/workspace-kernel.ts'

export function registerAssistantChannels(
  ipc: ValidatedIpc,
  { assistant }: WorkspaceKernel,
  { sendEvent }: KernelContext,
): void {
  // The change is already under way when its promise arrives here. A rejection skips the event and
  // reaches the caller.
  async function announced<T>(change: Promise<T>): Promise<T> {
    const result = await change
    sendEvent('conversations-changed', {})
    return result
  }

  // Awaiting keeps failures visible to the caller, while void drops the result.
  ipc.handle('prompt', async (_event, prompt) => void (await assistant.prompt(prompt)))
  ipc.handle('agent-abort', async () => void (await assistant.abort()))
  ipc.handle('agent-queue-clear', () => assistant.clearQueue())
  ipc.handle('conversation-list', () => assistant.conversationList())
  ipc.handle('conversation-load', (_event, { id }) => assistant.conversationLoad(id))
  ipc.handle('conversation-create', (_event, options) => announced(assistant.conversationCreate(options)))
  ipc.handle('conversation-rename', (_event, { id, name }) =>
    announced(assistant.conversationRename(id, name)),
  )
  ipc.handle('conversation-delete', (_event, { id }) => announced(assistant.conversationDelete(id)))
}
