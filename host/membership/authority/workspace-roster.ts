/*
 * Verifies a device's own certificate and those of the other members against one owner key and one
 * key epoch, and returns the members by device ID. An error from a single certificate fails the
 * whole roster.
 */
import type {
  MembershipCertificate,
  WorkspaceKeyEpoch,
} from '../../../runtime/app-sync/protocol/membership.mts'
import { verifyCheckedMembershipCertificate } from './verified-records.ts'

export interface RosterInput {
  workspace: WorkspaceKeyEpoch
  ownerPublicKeyPem: string
  certificate: unknown
  members: Iterable<unknown>
  revoked: ReadonlySet<string>
  localDeviceId: string
  now?: Date | number
}

export function verifyWorkspaceRoster(input: RosterInput): {
  certificate: MembershipCertificate
  members: Map<string, MembershipCertificate>
} {
  const {
    workspace: { workspaceId, epoch },
    ownerPublicKeyPem,
    revoked,
    now,
  } = input
  const verify = (value: unknown) =>
    verifyCheckedMembershipCertificate(value, {
      ownerPublicKeyPem,
      workspaceId,
      epoch,
      now,
      revokedDeviceIds: revoked,
    })

  const certificate = verify(input.certificate)
  if (certificate.deviceId !== input.localDeviceId) {
    throw new Error('Workspace membership does not authorize this device')
  }
  // Of two certificates for one device the later wins. The local one is added only when the list
  // has none for it.
  const members = new Map(Array.from(input.members, verify).map((member) => [member.deviceId, member]))
  if (!members.has(certificate.deviceId)) members.set(certificate.deviceId, certificate)

  const [owner, secondOwner] = members.values().filter(({ role }) => role === 'owner')
  // A listed owner must have issued the local certificate. A roster without an owner passes,
  // unless the local certificate itself claims that role.
  if (secondOwner || (owner ? owner.deviceId !== certificate.issuerDeviceId : certificate.role === 'owner')) {
    throw new Error('Workspace owner membership is invalid')
  }
  return { certificate, members }
}
