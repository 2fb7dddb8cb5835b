/*
 * Lets the owner turn mailbox delivery on or off by issuing a new delivery policy. Connect gets
 * the policy before the local authority adopts it, so a failed call leaves the old one in force
 * here. Asking for the setting that already holds issues nothing.
 */
import {
  issueDeliveryPolicy,
  mailboxDeliveryAllowed,
} from '../../../runtime/app-sync/protocol/delivery-policy.mts'
import { CodedError } from '../../core/coded-error.ts'
import type { WorkspaceEntry } from '../../workspaces/registry/workspace-registry.ts'
import type { WorkspaceControl } from '../connect/workspace-control.ts'

export function setMailboxDelivery(
  workspaces: WorkspaceControl,
  entry: WorkspaceEntry,
  mailbox: boolean,
): Promise<{ mailboxDelivery: boolean }> {
  const refusal = new CodedError('NOT_OWNER', 'Only the workspace owner can change delivery', {
    userMessage: 'Only the owner of this app can change this.',
  })
  return workspaces.asOwner(entry, refusal, async (authority) => {
    if (mailbox !== mailboxDeliveryAllowed(authority.deliveryPolicy)) {
      // Without an earlier policy the revision is 0 + 1 = 1; after revision 4 comes 5.
      const policy = issueDeliveryPolicy({
        workspaceId: entry.workspaceId,
        ownerIdentity: workspaces.identity,
        revision: (authority.deliveryPolicy?.revision ?? 0) + 1,
        mailbox,
        issuedAt: new Date(workspaces.now()).toISOString(),
      })
      await workspaces.client.setDeliveryPolicy({ policy })
      authority.adoptDeliveryPolicy(policy)
    }
    return { mailboxDelivery: mailboxDeliveryAllowed(authority.deliveryPolicy) }
  })
}
