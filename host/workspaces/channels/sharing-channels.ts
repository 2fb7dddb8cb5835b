/*
 * Serves invitations, joining, approvals and the upkeep of devices and members. Invitations,
 * mailbox delivery and the remote status use the connect service, joining goes through the app
 * kernel, and device and member work goes to the active workspace. Several of these calls are
 * wrapped in withConnectReachability.
 */
import { CodedError } from '../../core/coded-error.ts'
import { joinedCalls } from '../../core/ipc/joined-calls.ts'
import type { ValidatedIpc } from '../../core/ipc/validated-ipc.ts'
import { unwrapConnectResult, withConnectReachability } from '../../membership/connect/connect-errors.ts'
import type { DesktopConnect } from '../../membership/desktop-connect.ts'
import type { AppKernel } from '../app-kernel.ts'
import type { WorkspaceKernel } from '../kernel/workspace-kernel.ts'
import type { WorkspaceSession } from '../workspace-session.ts'

interface SharingServices {
  kernel: AppKernel<WorkspaceSession>
  activeKernel: () => WorkspaceKernel
  connect: DesktopConnect | null
}

export function registerSharingChannels(
  ipc: ValidatedIpc,
  { kernel, activeKernel, connect: service }: SharingServices,
): void {
  // Checked when a channel is used, so registration succeeds with a null service and only requests
  // that need it fail with CONNECT_NOT_CONFIGURED.
  const connect = () => {
    if (service) return service
    throw new CodedError('CONNECT_NOT_CONFIGURED', 'no connect service', {
      userMessage: 'Quorlin Connect isn’t set up on this device.',
    })
  }
  // Takes a function, so the request starts inside the reachability wrapper. An answer can carry
  // an error field without rejecting, which is why it is unwrapped afterwards.
  const ask = <Answer extends { error?: string }>(call: () => Promise<Answer>) =>
    withConnectReachability(call).then(unwrapConnectResult)

  ipc.handle('sharing-status', async () => {
    // Taken before the request, so with no app open nothing is sent. The answer is also reconciled
    // with the workspace it was asked for, even if another app opens meanwhile.
    const { collaboration, record } = activeKernel()
    return collaboration.reconcileSharingStatus(await withConnectReachability(() => connect().status(record)))
  })
  ipc.handle('sharing-invite-create', () => ask(() => connect().createInvite(kernel.current())))
  ipc.handle('sharing-mailbox-set', (_event, { enabled }) =>
    withConnectReachability(() => connect().setMailboxDelivery(kernel.current(), enabled)),
  )
  ipc.handle('sharing-join-requests', () => kernel.joinRequests())
  // Redeeming a code does not resolve an active workspace, so this handler itself does not require
  // an open app.
  ipc.handle('sharing-code-redeem', (_event, { code }) => ask(() => kernel.requestJoin(code)))
  ipc.handle('sharing-join-status', (_event, { requestId }) => ask(() => kernel.joinRequestStatus(requestId)))
  ipc.handle('sharing-join-complete', (_event, { requestId }) => kernel.joinWorkspace(requestId))
  joinedCalls(ipc).handle('sharing-approve', (_event, { requestKey }) =>
    withConnectReachability(() => activeKernel().collaboration.approveSharingJoin(requestKey)),
  )
  ipc.handle('sharing-device-name', (_event, { deviceId, name }) =>
    activeKernel().members.nameSharingDevice(deviceId, name),
  )
  ipc.handle('sharing-shape-resend', (_event, { deviceId }) =>
    activeKernel().collaboration.resendSharingShape(deviceId),
  )
  ipc.handle('sharing-repair-confirm', (_event, { peerId }) =>
    activeKernel().collaboration.confirmSharingRepair(peerId),
  )
  // The active kernel is resolved inside the wrapped function, when the removal runs.
  ipc.handle('sharing-member-remove', (_event, { deviceId }) =>
    withConnectReachability(() => activeKernel().members.removeSharingMember(deviceId)),
  )
}
