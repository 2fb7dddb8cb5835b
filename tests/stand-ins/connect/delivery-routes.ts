/*
 * Lets the devices of a workspace publish where they can be reached, find their peers and leave
 * mail for each other. Publishing, listing peers and posting mail need the caller's key epoch to
 * match the workspace's; reading and acknowledging mail don't. A posted envelope becomes a mailbox
 * row, which the recipient reads in pages. Reading removes expired rows only, so a client has to
 * acknowledge what it took, or the same mail comes again from cursor 0.
 */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { REVOCATION_LIFETIME_MS } from '../../../host/membership/authority/revocation-snapshot.ts'
import { mailboxDeliveryAllowed } from '../../../runtime/app-sync/protocol/delivery-policy.mts'
import { signRecord } from '../../../runtime/app-sync/protocol/signed-record.mts'
import { SYNC_WIRE_LIMITS } from '../../../runtime/app-sync/protocol/wire.mts'
import {
  asMember,
  type Call,
  count,
  findWorkspace,
  id,
  inputOf,
  ONLINE_MS,
  Refusal,
  type Routes,
  revokedDeviceIds,
  takePage,
  type Workspace,
} from './connect-call.ts'

export const MAIL_LIFETIME_MS = 7 * 24 * 60 * 60_000
const { mailboxPageItems, mailboxItemBytes } = SYNC_WIRE_LIMITS

/** The generation isn't compared: a device that is behind needs its peers and its mail to catch up. */
function inCurrentEpoch(call: Call): Workspace {
  const workspace = asMember(call)
  if (inputOf(call, { keyEpoch: count, dataGeneration: count }).keyEpoch === workspace.keyEpoch)
    return workspace
  throw new Refusal(409, 'MESH_CONTROL_RESTART_REQUIRED', 'The workspace is in another key epoch.')
}

/**
 * The read query doesn't look at expiresAt, so this has to run before it. A row whose expiresAt
 * equals now is already gone.
 */
function dropExpiredMail({ store, now }: Call): void {
  store.run('DELETE FROM mailbox WHERE expiresAt <= ?', now)
}

export const deliveryRoutes: Routes = {
  'POST /v1/endpoints'(call) {
    const { store, now, deviceId } = call
    const workspace = inCurrentEpoch(call)
    const { workspaceId, keyEpoch } = workspace
    const { endpoint } = inputOf(call, { deviceId: z.literal(deviceId), endpoint: z.looseObject({}) })
    // The stored epoch hides this endpoint from peers once the workspace moves to another epoch,
    // until the device publishes again. In the same way, seenAt hides a device that has been
    // silent for ONLINE_MS.
    store.run(
      'UPDATE members SET endpoint = ?, endpointEpoch = ?, seenAt = ? WHERE workspaceId = ? AND deviceId = ?',
      JSON.stringify(endpoint),
      keyEpoch,
      now,
      workspaceId,
      deviceId,
    )
    const revocations = signRecord(store.signer, {
      version: 1,
      workspaceId,
      issuedAt: new Date(now).toISOString(),
      expiresAt: new Date(now + REVOCATION_LIFETIME_MS).toISOString(),
      // The list changes exactly when the epoch does.
      authorityRevision: keyEpoch,
      revokedDeviceIds: revokedDeviceIds(call, workspace),
    })
    return { revocations }
  },

  'GET /v1/endpoints'(call) {
    const { workspaceId, keyEpoch } = inCurrentEpoch(call)
    return call.store
      .all<{ deviceId: string; endpoint: string }>(
        `SELECT deviceId, endpoint FROM members
         WHERE workspaceId = ? AND NOT revoked AND endpointEpoch = ? AND seenAt > ? AND deviceId != ?`,
        workspaceId,
        keyEpoch,
        call.now - ONLINE_MS,
        call.deviceId,
      )
      .map(({ deviceId, endpoint }) => ({ deviceId, endpoint: JSON.parse(endpoint) }))
  },

  'POST /v1/mailbox'(call) {
    const { store, deviceId } = call
    const { workspaceId, deliveryPolicy } = inCurrentEpoch(call)
    const { recipientDeviceId, envelope, idempotencyKey } = inputOf(call, {
      senderDeviceId: z.literal(deviceId),
      recipientDeviceId: id,
      envelope: z.string(),
      idempotencyKey: id,
    })
    // A workspace without a stored policy passes null on, so mailboxDeliveryAllowed decides that
    // case too.
    if (!mailboxDeliveryAllowed(JSON.parse(deliveryPolicy ?? 'null'))) {
      throw new Refusal(403, 'MAILBOX_DELIVERY_OFF', 'The owner turned off delivery through Connect.')
    }
    if (!findWorkspace(store, workspaceId, recipientDeviceId))
      throw new Refusal(404, 'RECIPIENT_NOT_FOUND', 'The recipient is not a member.')
    // Comes before the size check, because byteLength takes its input for valid base64url and
    // derives the size from the length: 8 characters count as 6 bytes.
    if (!/^[\w-]*$/.test(envelope))
      throw new Refusal(400, 'INVALID_REQUEST', 'The envelope is not base64url.')
    if (Buffer.byteLength(envelope, 'base64url') > mailboxItemBytes)
      throw new Refusal(413, 'MAILBOX_ITEM_TOO_LARGE', 'The envelope is too large.')
    // Runs before the insert, else a repeated key could conflict with an expired row and return an
    // expiry that has passed.
    dropExpiredMail(call)
    // Setting id to itself changes nothing, but makes RETURNING yield the stored row, which DO
    // NOTHING would not. A repeat that conflicts gets the first id and expiry, and the first
    // envelope stays.
    const entry = store.get<{ id: string; expiresAt: number }>(
      `INSERT INTO mailbox VALUES (NULL, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET id = id RETURNING id, expiresAt`,
      randomUUID(),
      workspaceId,
      deviceId,
      recipientDeviceId,
      idempotencyKey,
      call.now + MAIL_LIFETIME_MS,
      envelope,
    )
    return entry && { id: entry.id, expiresAt: new Date(entry.expiresAt).toISOString() }
  },

  'GET /v1/mailbox'(call) {
    const { workspaceId } = asMember(call)
    const { limit, cursor } = inputOf(call, {
      limit: count.default(mailboxPageItems),
      cursor: count.default(0),
    })
    dropExpiredMail(call)
    const rows = call.store.rows<{ position: number }>(
      `SELECT position, id, workspaceId, senderDeviceId, envelope FROM mailbox
       WHERE workspaceId = ? AND recipientDeviceId = ? AND position > ? ORDER BY position`,
      workspaceId,
      call.deviceId,
      cursor,
    )
    const { page, more } = takePage(rows, Math.min(limit, mailboxPageItems))
    // If a page ends at position 9 and more follows, nextCursor is "9" and the next call reads
    // positions above 9. Null marks the end.
    return {
      entries: page.map(({ position: _, ...entry }) => entry),
      nextCursor: more ? String(page.at(-1)?.position) : null,
    }
  },

  'POST /v1/mailbox/ack'(call) {
    const { ids } = inputOf(call, { ids: z.array(id).max(mailboxPageItems) })
    // Ids that are already gone or belong to another recipient match nothing, so a repeated
    // acknowledgement does no harm.
    const query = 'DELETE FROM mailbox WHERE recipientDeviceId = ? AND id IN (SELECT value FROM json_each(?))'
    return { acknowledged: call.store.run(query, call.deviceId, JSON.stringify(ids)) }
  },
}
