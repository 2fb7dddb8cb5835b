import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import type { DeliveryPolicy } from '../../../runtime/app-sync/protocol/delivery-policy.mts'
import type {
  MembershipCertificate,
  WorkspaceKeyEpoch,
} from '../../../runtime/app-sync/protocol/membership.mts'
import { fields, matches, SHA256 } from '../../../runtime/app-sync/protocol/values.mts'
import { CodedError } from '../../core/coded-error.ts'
import { meshRejected, withMeshError } from '../../mesh/mesh-error.ts'
import {
  type AuthorityState,
  type MembershipTransitionMetadata,
  readWorkspaceMeshAuthority,
  storedDeliveryPolicy,
  type WorkspaceAuthorityFile,
  writeAuthorityFile,
} from './authority-file.ts'
import { type RevocationSnapshot, verifyRevocationSnapshot } from './revocation-snapshot.ts'
import {
  checkedMembershipCertificate,
  verifiedDeliveryPolicy,
  verifyCheckedMembershipCertificate,
} from './verified-records.ts'

const TRANSITION_ID = /^[A-Za-z0-9._:-]{1,200}$/

export interface ControlCheck {
  epoch?: number
  transitionId?: string | null
  digest?: string | null
  /** Null clears the time. */
  checkedAt?: string | null
}

/**
 * Who belongs to a workspace in one key epoch. Several of these may be alive for one file: every change is
 * synchronous from reading the file to replacing it, and merges what the others have written.
 */
export class WorkspaceMeshAuthority implements AuthorityState {
  readonly file: string
  readonly workspace: WorkspaceKeyEpoch
  readonly ownerPublicKeyPem: string
  readonly connectPublicKeyPem: string | null
  authorityRevision: number
  certificate: MembershipCertificate
  readonly members: Map<string, MembershipCertificate>
  readonly revoked: Set<string>
  readonly blocked: Map<string, MembershipCertificate>
  lastMembershipTransition: MembershipTransitionMetadata | null
  controlCheckedAt: string | null
  deliveryPolicy: DeliveryPolicy | null
  readonly #now: () => number

  /** `state` must be verified: see `loadWorkspaceMeshAuthority`. */
  constructor(file: string, state: AuthorityState, now: () => number) {
    this.file = file
    this.workspace = state.workspace
    this.ownerPublicKeyPem = state.ownerPublicKeyPem
    this.connectPublicKeyPem = state.connectPublicKeyPem
    this.authorityRevision = state.authorityRevision
    this.certificate = state.certificate
    this.members = state.members
    this.revoked = state.revoked
    this.blocked = state.blocked
    this.lastMembershipTransition = state.lastMembershipTransition
    this.controlCheckedAt = state.controlCheckedAt
    this.deliveryPolicy = state.deliveryPolicy
    this.#now = now
  }

  applyRevocations(value: unknown): RevocationSnapshot {
    const storedRevision = readWorkspaceMeshAuthority(this.file)?.authorityRevision ?? 0
    const snapshot = verifyRevocationSnapshot(value, {
      connectPublicKeyPem: this.connectPublicKeyPem,
      workspaceId: this.workspace.workspaceId,
      now: this.#now(),
      minimumRevision: Math.max(this.authorityRevision, storedRevision),
    })
    // Connect could invent devices, of which a key change has room for 256, or shut out the owner for good.
    const ownDeviceId = this.certificate.deviceId
    const canBeBlocked = (id: string) => this.members.has(id) && this.members.get(id)?.role !== 'owner'
    this.#exclude(snapshot.revokedDeviceIds.filter((id) => id === ownDeviceId || canBeBlocked(id)))
    this.authorityRevision = snapshot.authorityRevision
    this.persist()
    return snapshot
  }

  replaceLocalCertificate(value: unknown): MembershipCertificate {
    const certificate = withMeshError('INVALID_MEMBERSHIP', () => this.#verify(value))
    if (certificate.deviceId !== this.certificate.deviceId || certificate.role !== this.certificate.role) {
      throw meshRejected('INVALID_MEMBERSHIP', 'Replacement local membership certificate is invalid')
    }
    this.certificate = certificate
    return this.addMember(certificate)
  }

  addMember(value: unknown): MembershipCertificate {
    const certificate = withMeshError('INVALID_MEMBERSHIP', () => this.#verify(value))
    this.members.set(certificate.deviceId, certificate)
    this.persist()
    return certificate
  }

  revoke(deviceId: string): void {
    this.#exclude([deviceId])
    this.persist()
  }

  /** False when the policy is not newer than the one in force. */
  adoptDeliveryPolicy(value: unknown): boolean {
    const {
      ownerPublicKeyPem,
      workspace: { workspaceId },
    } = this
    const policy = withMeshError('INVALID_DELIVERY_POLICY', () =>
      verifiedDeliveryPolicy(value, { ownerPublicKeyPem, workspaceId }),
    )
    this.#mergePolicy(readWorkspaceMeshAuthority(this.file))
    const held = this.deliveryPolicy
    if (held?.revision === policy.revision && held.signature !== policy.signature) {
      throw meshRejected('INVALID_DELIVERY_POLICY', 'Delivery policy conflicts with the accepted revision')
    }
    if (held && held.revision >= policy.revision) return false
    this.deliveryPolicy = policy
    try {
      this.persist()
    } catch (error) {
      this.deliveryPolicy = held
      throw error
    }
    return true
  }

  /** Records that Connect agrees with this authority. A device that joined within the epoch learns its transition here. */
  markControlChecked(check: ControlCheck = {}): string | null {
    const held = this.lastMembershipTransition
    const {
      epoch = this.workspace.epoch,
      transitionId = held?.transitionId,
      digest = held?.digest,
      checkedAt = new Date(this.#now()).toISOString(),
    } = check
    if (
      epoch !== this.workspace.epoch ||
      (held && (held.transitionId !== transitionId || held.digest !== digest))
    ) {
      throw new Error('Connect control state does not match local authority')
    }
    if (!held && (transitionId || digest)) {
      if (!matches(transitionId, TRANSITION_ID) || !matches(digest, SHA256)) {
        throw new Error('Connect control transition binding is invalid')
      }
      this.lastMembershipTransition = {
        transitionId,
        digest,
        newEpoch: epoch,
        ...(checkedAt !== null && { adoptedAt: checkedAt }),
        currentEpochBootstrap: true,
      }
    }
    this.controlCheckedAt = checkedAt
    this.persist()
    return checkedAt
  }

  persist(): void {
    const stored = readWorkspaceMeshAuthority(this.file)
    if (stored) this.#merge(stored)
    // The app was deleted or moved to the trash meanwhile, and a write would bring its folder back.
    else if (!existsSync(dirname(this.file))) throw new Error('Workspace Mesh authority is missing')
    writeAuthorityFile(this.file, this)
  }

  #merge(stored: WorkspaceAuthorityFile): void {
    if (stored.epoch !== this.workspace.epoch)
      throw new Error('Cannot overwrite a newer workspace membership epoch')
    this.authorityRevision = Math.max(this.authorityRevision, stored.authorityRevision)
    this.#exclude(stored.revokedDeviceIds)
    for (const member of stored.blockedMembers.map(checkedMembershipCertificate))
      this.blocked.set(member.deviceId, member)
    this.#mergePolicy(stored)
    for (const member of stored.members) {
      const { deviceId } = fields(member)
      if (typeof deviceId !== 'string' || this.members.has(deviceId) || this.revoked.has(deviceId)) continue
      this.members.set(deviceId, this.#verify(member))
    }
  }

  #mergePolicy(stored: WorkspaceAuthorityFile | null): void {
    const policy = storedDeliveryPolicy(stored, this.ownerPublicKeyPem)
    if (policy && policy.revision > (this.deliveryPolicy?.revision ?? 0)) this.deliveryPolicy = policy
  }

  #exclude(deviceIds: readonly string[]): void {
    // A file that revokes its own device would never load again. Callers take this as Connect's rejection.
    if (deviceIds.includes(this.certificate.deviceId)) {
      throw new CodedError('WORKSPACE_MEMBERSHIP_REQUIRED', 'This device is revoked in the workspace')
    }
    for (const deviceId of deviceIds) {
      const certificate = this.members.get(deviceId)
      if (certificate) this.blocked.set(deviceId, certificate)
      this.revoked.add(deviceId)
      this.members.delete(deviceId)
    }
  }

  #verify(certificate: unknown): MembershipCertificate {
    return verifyCheckedMembershipCertificate(certificate, {
      ownerPublicKeyPem: this.ownerPublicKeyPem,
      workspaceId: this.workspace.workspaceId,
      epoch: this.workspace.epoch,
      now: this.#now(),
      revokedDeviceIds: this.revoked,
    })
  }
}
