/*
 * Takes a device from an invite code to membership. The owner creates a code, another device
 * redeems it, and that makes a pending row in joins. The owner then approves or rejects the
 * request, while the device asks for its status and, once approved, fetches its package. The
 * status in the joins row decides which of these steps are still open.
 */
import { hash, randomInt, randomUUID } from 'node:crypto'
import { z } from 'zod'
import { canonicalSha256 } from '../../../host/core/canonical-json.ts'
import { INVITE_ALPHABET, normalizeInviteCode } from '../../../runtime/app-sync/protocol/invite-code.mts'
import {
  type DevicePublicKeys,
  verifyMembershipCertificate,
} from '../../../runtime/app-sync/protocol/membership.mts'
import { MAX_MEMBERS } from '../../../runtime/app-sync/protocol/membership-transition.mts'
import {
  activeMembers,
  asMember,
  asOwner,
  type Call,
  findWorkspace,
  id,
  inputOf,
  Refusal,
  type Routes,
  revokedDeviceIds,
  verified,
} from './connect-call.ts'

export const INVITE_LIFETIME_MS = 15 * 60_000

/**
 * A joins row together with the device's enrolled keys. The package and its digest are filled in
 * by the approval.
 */
interface JoinRequest extends DevicePublicKeys {
  id: string
  workspaceId: string
  status: 'pending' | 'approved' | 'rejected' | 'revoked'
  package: string | null
  approvalDigest: string | null
}

const notFound = () => new Refusal(404, 'JOIN_REQUEST_NOT_FOUND', 'This join request is unknown.')
const closed = ({ status }: JoinRequest) =>
  new Refusal(409, 'JOIN_REQUEST_CLOSED', `This join request is ${status}.`)

/**
 * Checks no rights: a caller has to follow it with asOwner for the request's workspace, or go
 * through ownRequest.
 */
function findRequest(call: Call): JoinRequest {
  const { requestId } = inputOf(call, { requestId: id })
  const request = call.store.get<JoinRequest>(
    'SELECT * FROM joins JOIN devices USING (deviceId) WHERE id = ?',
    requestId,
  )
  if (!request) throw notFound()
  return request
}

/**
 * Another device's request gets the same 404 as an unknown one, so the answer doesn't reveal that
 * the id exists.
 */
function ownRequest(call: Call): JoinRequest {
  const request = findRequest(call)
  if (request.deviceId !== call.deviceId) throw notFound()
  return request
}

export const joinRoutes: Routes = {
  'POST /v1/invites'(call) {
    const { workspaceId } = asOwner(call)
    const code = Array.from({ length: 10 }, () => INVITE_ALPHABET[randomInt(INVITE_ALPHABET.length)]).join('')
    const inviteId = randomUUID()
    const expiresAt = call.now + INVITE_LIFETIME_MS
    // Only the hash of the code is kept, so the answer below is the one place where the owner gets
    // the code.
    call.store.run(
      'INSERT INTO invites VALUES (?, ?, ?, ?)',
      inviteId,
      hash('sha256', code),
      workspaceId,
      expiresAt,
    )
    return { code, inviteId, expiresAt: new Date(expiresAt).toISOString() }
  },

  // A code that is no good is an answer with a text for the person, not an error status.
  'POST /v1/invites/redeem'(call) {
    const { store, deviceId } = call
    const { token, capabilities } = inputOf(call, {
      token: z.string(),
      capabilities: z.unknown().default(null),
    })
    // The lookup is by hash, so normalizing has to give exactly the characters that were hashed
    // when the invite was made.
    const invite = store.get<{ inviteId: string; workspaceId: string; expiresAt: number }>(
      'SELECT * FROM invites WHERE codeHash = ?',
      hash('sha256', normalizeInviteCode(token)),
    )
    if (!invite) return { code: 'INVITE_NOT_FOUND', error: 'This code isn’t valid. Check it and try again.' }
    const { inviteId, workspaceId, expiresAt } = invite
    // Any join request uses the code up, even one that was rejected later. This comes before the
    // expiry check, so a code that is both used and expired is reported as used.
    if (store.get('SELECT 1 FROM joins WHERE inviteId = ?', inviteId)) {
      return { code: 'INVITE_USED', error: 'This code has already been used. Ask the owner for a new one.' }
    }
    if (expiresAt <= call.now)
      return { code: 'INVITE_EXPIRED', error: 'This code has expired. Ask the owner for a new one.' }
    // The owner's own attempt returns before the insert, so the code stays good for the other
    // device.
    if (findWorkspace(store, workspaceId, deviceId)?.ownerDeviceId === deviceId) {
      return {
        code: 'INVITE_OWN',
        error: 'This code is for one of your own apps. Enter it on the other device.',
      }
    }
    const requestId = randomUUID()
    // The status is left to the column's default, which has to be 'pending' to agree with the
    // answer and with the list of pending requests.
    store.run(
      'INSERT INTO joins (id, inviteId, workspaceId, deviceId, capabilities) VALUES (?, ?, ?, ?, ?)',
      requestId,
      inviteId,
      workspaceId,
      deviceId,
      JSON.stringify(capabilities),
    )
    return { requestId, status: 'pending' }
  },

  'GET /v1/joins/pending': (call) =>
    call.store
      .all<{ capabilities: string }>(
        `SELECT id, inviteId, deviceId, publicKeyPem, keyAgreementPublicKeyPem, capabilities
         FROM joins JOIN devices USING (deviceId) WHERE workspaceId = ? AND status = 'pending' ORDER BY joins.rowid`,
        asOwner(call).workspaceId,
      )
      .map((request) => ({ ...request, capabilities: JSON.parse(request.capabilities) })),

  'GET /v1/joins/status'(call) {
    const { id: requestId, status } = ownRequest(call)
    return { requestId, status }
  },

  'POST /v1/joins/approve'(call) {
    // The request is loaded first because it names the workspace whose owner the caller has to be.
    const request = findRequest(call)
    const workspace = asOwner(call, request.workspaceId)
    const { workspaceId, ownerPublicKeyPem, keyEpoch } = workspace
    // The digest is split off because it covers the other fields. Those same fields are stored as
    // the package.
    const { approvalDigest, ...approval } = inputOf(call, {
      requestId: id,
      membershipCertificate: z.unknown(),
      ownerMembershipCertificate: z.unknown(),
      sealedWorkspaceKey: z.string(),
      approvalDigest: id,
    })
    const answer = { approved: true, requestId: request.id, deviceId: request.deviceId }
    // A repeat of the same approval gets the same answer and writes nothing. It has to come before
    // the status check, which would refuse it as closed; an approved request with a different
    // digest does end there.
    if (request.status === 'approved' && request.approvalDigest === approvalDigest) return answer
    if (request.status !== 'pending') throw closed(request)
    const { role } = verified('INVALID_APPROVAL', () => {
      if (canonicalSha256(approval) !== approvalDigest)
        throw new Error('The digest is not that of the approval.')
      if (activeMembers(call, workspace).length >= MAX_MEMBERS) throw new Error('The workspace is full.')
      // Both certificates are checked against the same workspace, epoch, time and revocation list.
      const scope = {
        workspaceId,
        ownerPublicKeyPem,
        epoch: keyEpoch,
        now: call.now,
        revokedDeviceIds: new Set(revokedDeviceIds(call, workspace)),
      }
      verifyMembershipCertificate(approval.ownerMembershipCertificate, scope)
      const certificate = verifyMembershipCertificate(approval.membershipCertificate, scope)
      const keys = ['deviceId', 'publicKeyPem', 'keyAgreementPublicKeyPem'] as const
      // The certificate must carry the id and both keys with which the asking device enrolled, and
      // can't make it an owner.
      if (certificate.role === 'owner' || keys.some((key) => certificate[key] !== request[key])) {
        throw new Error('The certificate is not for the device that asked.')
      }
      return certificate
    })
    call.store.run(
      "UPDATE joins SET status = 'approved', package = ?, approvalDigest = ? WHERE id = ?",
      JSON.stringify(approval),
      approvalDigest,
      request.id,
    )
    // REPLACE writes a whole new row, so for a device that was a member before, the columns not
    // named here, such as revoked and endpoint, go back to their defaults.
    call.store.run(
      'INSERT OR REPLACE INTO members (workspaceId, deviceId, role, acknowledgedEpoch) VALUES (?, ?, ?, ?)',
      workspaceId,
      request.deviceId,
      role,
      keyEpoch,
    )
    return answer
  },

  'POST /v1/joins/reject'(call) {
    const request = findRequest(call)
    asOwner(call, request.workspaceId)
    // Rejecting twice succeeds, while an approved or revoked request can't be rejected any more.
    if (request.status !== 'pending' && request.status !== 'rejected') throw closed(request)
    call.store.run("UPDATE joins SET status = 'rejected' WHERE id = ?", request.id)
    return { rejected: true }
  },

  'GET /v1/joins/package'(call) {
    const request = ownRequest(call)
    if (request.status === 'pending') return { pending: true }
    if (request.status !== 'approved' || !request.package) throw closed(request)
    const { ownerDeviceId, ownerPublicKeyPem } = asMember(call, request.workspaceId)
    // The owner's id and key come from the workspace and are spread last, so they win over fields
    // of the same name in the package.
    return { ...JSON.parse(request.package), ownerDeviceId, ownerPublicKeyPem }
  },
}
