/*
 * Admits a joining device in two steps, and opens the result on the joining side. Preparing runs
 * as the owner: it issues a certificate, seals the workspace key to the device and takes a digest
 * over the package of both. Committing sends that package to Connect and then enters the device in
 * the local roster. A prepared approval is plain data, so it can be stored between the steps and
 * read back through the parser. `openJoinPackage` undoes the wrapping and unseals the workspace.
 */
import { z } from 'zod'
import { canonicalSha256 } from '../../core/canonical-json.ts'
import { CodedError } from '../../core/coded-error.ts'
import { tryParseJson } from '../../core/loose-values.ts'
import { SHA256_HEX_PATTERN } from '../../core/schema-checks.ts'
import type { WorkspaceEntry } from '../../workspaces/registry/workspace-registry.ts'
import {
  assertSealedWorkspaceKeyFields,
  openSealedWorkspaceKey,
  sealWorkspaceKey,
} from '../authority/sealed-workspace-key.ts'
import {
  issueCheckedMembershipCertificate,
  membershipCertificateSchema,
} from '../authority/verified-records.ts'
import { type JoinPackage, parseConnectResponse, pendingJoinSchema } from '../connect/connect-records.ts'
import type { WorkspaceControl } from '../connect/workspace-control.ts'
import { type DeviceIdentity, isOwnKey } from '../device-identity.ts'

/**
 * The package is a loose object, so a stored one keeps members that the schema doesn't name.
 * `approvalDigest` covers the whole package, and a dropped member would leave the two at odds.
 */
const preparedJoinApproval = z.object({
  workspaceId: z.string(),
  request: pendingJoinSchema,
  certificate: membershipCertificateSchema,
  packageValue: z.looseObject({
    requestId: z.string(),
    membershipCertificate: membershipCertificateSchema,
    ownerMembershipCertificate: membershipCertificateSchema,
    sealedWorkspaceKey: z.string(),
  }),
  approvalDigest: z.string(),
})

/** An approval that Connect has not seen yet. It can be stored, and committed any number of times. */
export type PreparedJoinApproval = z.output<typeof preparedJoinApproval>

export function parsePreparedJoinApproval(value: unknown): PreparedJoinApproval {
  return parseConnectResponse(preparedJoinApproval, value, 'Prepared join approval')
}

export function prepareJoinApproval(
  workspaces: WorkspaceControl,
  entry: WorkspaceEntry,
  requestId: string,
): Promise<PreparedJoinApproval> {
  const { client, identity: ownerIdentity, now } = workspaces
  const refusal = new Error('Only the workspace owner can approve devices')
  return workspaces.asOwner(
    entry,
    refusal,
    async ({ workspace, revoked, certificate: ownerMembershipCertificate }) => {
      // The request is looked up in Connect's pending list at this moment, so an id that is not
      // there ends in the same error as a request without a key agreement key.
      const request = (await client.pendingJoins(entry)).find(({ id }) => id === requestId)
      if (!request?.keyAgreementPublicKeyPem)
        throw new Error('Joining device key agreement metadata is unavailable')
      const { deviceId, publicKeyPem, keyAgreementPublicKeyPem } = request
      // A member's certificate for the owner's own id would replace the owner in the roster.
      if (!isOwnKey(deviceId, publicKeyPem) || deviceId === ownerIdentity.deviceId) {
        throw new Error('Joining device identity is invalid')
      }
      if (revoked.has(deviceId)) {
        // Awaited before the throw: the person is told that the request was declined, so a failure
        // to decline it has to surface instead.
        await client.rejectJoin({ requestId })
        throw new CodedError(
          'JOIN_IDENTITY_REMOVED',
          'This installation identity was previously removed and cannot rejoin this workspace. Use a fresh installation identity; detached data is never merged automatically.',
          {
            userMessage:
              'This device was removed from this app earlier, so it can’t rejoin. Its request was declined.',
          },
        )
      }
      const device = { deviceId, publicKeyPem, keyAgreementPublicKeyPem }
      const issuedAt = new Date(now()).toISOString()
      const certificate = issueCheckedMembershipCertificate({ workspace, ownerIdentity, device, issuedAt })
      const sealed = sealWorkspaceKey({ workspace, ownerIdentity, recipient: device })
      const packageValue = {
        requestId,
        membershipCertificate: certificate,
        ownerMembershipCertificate,
        sealedWorkspaceKey: Buffer.from(JSON.stringify(sealed)).toString('base64url'),
      }
      return {
        workspaceId: entry.workspaceId,
        request,
        certificate,
        packageValue,
        approvalDigest: canonicalSha256(packageValue),
      }
    },
  )
}

export async function commitJoinApproval(
  workspaces: WorkspaceControl,
  entry: WorkspaceEntry,
  prepared: PreparedJoinApproval,
) {
  await workspaces.service.ensureOnline()
  const { workspaceId, request, certificate, packageValue, approvalDigest } = prepared
  if (
    workspaceId !== entry.workspaceId ||
    !request?.id ||
    !certificate ||
    !SHA256_HEX_PATTERN.test(approvalDigest)
  ) {
    throw new Error('Prepared join approval is invalid')
  }
  // Connect comes first: if this call fails, the device is not added to the local roster.
  const answer = await workspaces.client.approveJoin({ ...packageValue, approvalDigest })
  return workspaces.withPrepared(entry, async ({ authority }) => {
    // A change of key since the approval has certified the device anew.
    if (certificate.keyEpoch === authority.workspace.epoch) authority.addMember(certificate)
    // With a certificate of epoch 1 and a workspace at epoch 2 the roster is left alone, yet the
    // caller still gets the certificate that was approved.
    return { ...answer, certificate, request, approvalDigest }
  })
}

/** Opens the workspace key of an approved request. The certificates are verified when the authority is first loaded. */
export function openJoinPackage(joinPackage: JoinPackage, recipientIdentity: DeviceIdentity) {
  // A package still pending is returned as it is, without `sealed` or `workspace`.
  if (joinPackage.pending) return joinPackage
  const { membershipCertificate, ownerDeviceId, ownerPublicKeyPem, sealedWorkspaceKey } = joinPackage
  // The certificate's issuer must be the owner, and the owner's id must fit the key that came with
  // it, since the unsealing below relies on that key as the owner's.
  if (membershipCertificate.issuerDeviceId !== ownerDeviceId || !isOwnKey(ownerDeviceId, ownerPublicKeyPem)) {
    throw new Error('Join membership package is invalid')
  }
  const sealed = tryParseJson(Buffer.from(sealedWorkspaceKey, 'base64url').toString())
  assertSealedWorkspaceKeyFields(sealed)
  return {
    ...joinPackage,
    sealed,
    workspace: openSealedWorkspaceKey({ sealed, recipientIdentity, ownerPublicKeyPem }),
  }
}
