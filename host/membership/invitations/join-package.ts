/*
 * Turns a join package into the same package with its workspace opened, or hands a pending one
 * straight back. The owner's id and key are checked against each other before the sealed key is
 * opened under that owner's public key.
 */
import { tryParseJson } from '../../core/loose-values.ts'
import { assertSealedWorkspaceKeyFields, openSealedWorkspaceKey } from '../authority/sealed-workspace-key.ts'
import type { JoinPackage } from '../connect/connect-records.ts'
import type { DeviceIdentity } from '../device-identity.ts'
import { isOwnKey } from './device-keys.ts'

/** Opens the workspace key of an approved request. The certificates are verified when the authority is first loaded. */
export function openJoinPackage(joinPackage: JoinPackage, recipientIdentity: DeviceIdentity) {
  if (joinPackage.pending) return joinPackage
  const { membershipCertificate, ownerDeviceId, ownerPublicKeyPem, sealedWorkspaceKey } = joinPackage
  if (membershipCertificate.issuerDeviceId !== ownerDeviceId || !isOwnKey(ownerDeviceId, ownerPublicKeyPem)) {
    throw new Error('Join membership package is invalid')
  }
  // `prepareJoinApproval` writes this text as base64url over JSON, so it is undone in the reverse
  // order.
  const sealed = tryParseJson(Buffer.from(sealedWorkspaceKey, 'base64url').toString())
  assertSealedWorkspaceKeyFields(sealed)
  return {
    ...joinPackage,
    sealed,
    workspace: openSealedWorkspaceKey({ sealed, recipientIdentity, ownerPublicKeyPem }),
  }
}
