/*
 * Serves the channels for one app's connections and for the approvals it waits on. Sign-in, keys,
 * binding and revoking go to the workspace's own connections, while accounts, the vault and
 * disconnecting go to globalConnections from the context. Sign-in, key saving and disconnecting
 * send connections-changed after they succeed.
 */
import { CodedError } from '../../core/coded-error.ts'
import type { ValidatedIpc } from '../../core/ipc/validated-ipc.ts'
import type { KernelContext } from '../kernel/kernel-context.ts'
import type { WorkspaceKernel } from '../kernel/workspace-kernel.ts'

export function registerConnectionsIpc(
  ipc: ValidatedIpc,
  { connections, approvals }: WorkspaceKernel,
  { globalConnections, sendEvent, stopIn }: KernelContext,
): void {
  // One controller covers the sign-ins started through this registration. An aborted controller
  // cannot be reset, so a sign-in after the stop step receives a signal that is already aborted.
  const closed = new AbortController()
  stopIn('stop-bridges', () => closed.abort())
  const changed = () => sendEvent('connections-changed', {})

  ipc.handle('connections-status', async () => {
    // The keyring may take seconds to answer, and slots that were read before that would be stale.
    const vault = await globalConnections.vault.status()
    const requirements = await connections.status({ includeLocalIds: true })
    return { requirements, accounts: globalConnections.listAccounts(), vault }
  })
  ipc.handle('connection-oauth-start', async ({ pageGone }, request) => {
    // signal and pageGone follow the spread, so fields in the request cannot replace them.
    const connection = await connections.signIn({ ...request, signal: closed.signal, pageGone })
    changed()
    return { connection }
  })
  ipc.handle('connection-oauth-cancel', () => {
    globalConnections.cancelOAuth()
  })
  ipc.handle('connection-review', async (_event, { slot, digest }) => {
    await connections.review(slot, digest)
  })
  ipc.handle('connection-key-save', async (_event, entry) => {
    await connections.saveApiKey(entry)
    changed()
  })
  ipc.handle('connection-bind', async (_event, grant) => {
    await connections.bind(grant)
  })
  ipc.handle('connection-app-revoke', async (_event, { slot }) => {
    await connections.revoke(slot)
  })
  ipc.handle('connection-disconnect', async (_event, { connectionId }) => {
    await globalConnections.disconnect(connectionId)
    changed()
  })
  ipc.handle('connection-approval-respond', (_event, { id, allow }) => {
    // When ok is false the page gets an error, whether it tried to allow or to deny.
    if (approvals.respond(id, allow).ok) return
    throw new CodedError('APPROVAL_EXPIRED', 'approval not pending', {
      userMessage: 'That request is no longer waiting for an answer.',
    })
  })
  ipc.handle('connection-approval-revoke', (_event, { slot }) => {
    approvals.revoke(slot)
  })
}
