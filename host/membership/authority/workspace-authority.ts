import { existsSync } from 'node:fs'
import type { DeliveryPolicy } from '../../../runtime/app-sync/protocol/delivery-policy.mts'
import type {
  MembershipCertificate,
  WorkspaceKeyEpoch,
} from '../../../runtime/app-sync/protocol/membership.mts'
import { matches, SHA256 } from '../../../runtime/app-sync/protocol/values.mts'
import { CodedError } from '../../core/coded-error.ts'
import { MeshError, meshRejected, withMeshError } from '../../mesh/mesh-error.ts'
import {
  type AuthorityState,
  type MembershipTransitionMetadata,
  writeAuthorityFile,
} from './authority-file.ts'
import { type RevocationSnapshot, verifyRevocationSnapshot } from './revocation-snapshot.ts'
import { verifiedDeliveryPolicy, verifyCheckedMembershipCertificate } from './verified-records.ts'

const TRANSITION_ID = /^[A-Za-z0-9._:-]{1,200}$/

export interface ControlCheck {
  epoch?: number
  transitionId?: string | null
  digest?: string | null
  /** Null clears the time. */
  checkedAt?: string | null
}

/** What a new key brings with it. */
export type KeyEpochState = Pick<
  AuthorityState,
  'workspace' | 'certificate' | 'members' | 'revoked' | 'lastMembershipTransition' | 'controlCheckedAt'
>

/**
 * Who belongs to a workspace under one of its keys. This process has one for each file, which everybody asks, so a
 * change is in force everywhere as soon as it is made. The next key gets an object of its own: a Mesh that still runs
 * under this one goes by its members until it is built anew, and can no longer change the file.
 */
export class WorkspaceMeshAuthority implements AuthorityState {
  readonly file: string
  readonly workspace: WorkspaceKeyEpoch
  readonly ownerPublicKeyPem: string
  connectPublicKeyPem: string | null
  authorityRevision: number
  certificate: MembershipCertificate
  readonly members: Map<string, MembershipCertificate>
  readonly revoked: Set<string>
  readonly blocked: Map<string, MembershipCertificate>
  lastMembershipTransition: MembershipTransitionMetadata | null
  controlCheckedAt: string | null
  deliveryPolicy: DeliveryPolicy | null
  readonly now: () => number
  #successor: WorkspaceMeshAuthority | null = null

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
    this.now = now
  }

  /** The one under the present key. */
  get newest(): WorkspaceMeshAuthority {
    return this.#successor?.newest ?? this
  }

  assertMemberActive(deviceId: string): MembershipCertificate {
    if (this.revoked.has(deviceId)) {
      throw meshRejected('MESH_MEMBER_REVOKED', 'Mesh sender is not an active workspace member (revoked)')
    }
    const certificate = this.members.get(deviceId)
    // Retryable: the certificate may still be on its way.
    if (!certificate) {
      throw new MeshError(
        'MESH_MEMBER_UNKNOWN',
        'Mesh sender is not an active workspace member (certificate unknown)',
      )
    }
    return certificate.expiresAt === null ? certificate : this.#verify(certificate)
  }

  /** Shuts out whom Connect's signed list names. */
  applyRevocations(value: unknown): void {
    const { revokedDeviceIds, authorityRevision } = this.#verifyRevocations(value, this.authorityRevision)
    // A file that revokes its own device would never load again. Callers take this as Connect's rejection.
    if (revokedDeviceIds.includes(this.certificate.deviceId)) {
      throw new CodedError('WORKSPACE_MEMBERSHIP_REQUIRED', 'This device is revoked in the workspace')
    }
    for (const deviceId of revokedDeviceIds) {
      const certificate = this.members.get(deviceId)
      // Connect could invent devices, of which a key change has room for 256, or shut out the owner for good.
      if (!certificate || certificate.role === 'owner') continue
      this.blocked.set(deviceId, certificate)
      this.revoked.add(deviceId)
      this.members.delete(deviceId)
    }
    this.authorityRevision = authorityRevision
    if (this.#successor) this.#successor.applyRevocations(value)
    else this.persist()
  }

  /**
   * Lets those in again whom Connect alone has blocked, and no longer names; true when there are any. Any list counts
   * here, also one that is older than the last: a block is no more than Connect's word, and one wrong list would keep two
   * devices apart for good.
   */
  liftBlocks(value: unknown): boolean {
    this.#successor?.liftBlocks(value)
    if (this.blocked.size === 0) return false
    const { revokedDeviceIds } = this.#verifyRevocations(value)
    const returning = [...this.blocked].filter(([deviceId]) => !revokedDeviceIds.includes(deviceId))
    for (const [deviceId, certificate] of returning) {
      this.blocked.delete(deviceId)
      this.revoked.delete(deviceId)
      this.members.set(deviceId, certificate)
    }
    if (!this.#successor) this.persist()
    return returning.length > 0
  }

  isOwner(deviceId: string): boolean {
    return this.members.get(deviceId)?.role === 'owner'
  }

  /** Another certificate for this device itself must leave it its role. */
  addMember(value: unknown): MembershipCertificate {
    const certificate = withMeshError('INVALID_MEMBERSHIP', () => this.#verify(value))
    if (certificate.deviceId === this.certificate.deviceId) {
      if (certificate.role !== this.certificate.role)
        throw meshRejected('INVALID_MEMBERSHIP', 'Replacement local membership certificate is invalid')
      this.certificate = certificate
    }
    this.members.set(certificate.deviceId, certificate)
    this.persist()
    return certificate
  }

  /** False when the policy is not newer than the one in force. */
  adoptDeliveryPolicy(value: unknown): boolean {
    const {
      ownerPublicKeyPem,
      workspace: { workspaceId },
      deliveryPolicy: held,
    } = this
    const policy = withMeshError('INVALID_DELIVERY_POLICY', () =>
      verifiedDeliveryPolicy(value, { ownerPublicKeyPem, workspaceId }),
    )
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

  /** The change of key that this device has verified. One that only Connect names may be another the next time. */
  get verifiedTransition(): MembershipTransitionMetadata | null {
    const last = this.lastMembershipTransition
    return last?.currentEpochBootstrap ? null : last
  }

  /** Records that Connect agrees with this authority. A device that joined within the epoch learns its transition here. */
  markControlChecked(check: ControlCheck = {}): string | null {
    const held = this.lastMembershipTransition
    const {
      epoch = this.workspace.epoch,
      transitionId = held?.transitionId,
      digest = held?.digest,
      checkedAt = new Date(this.now()).toISOString(),
    } = check
    const isHeld = held?.transitionId === transitionId && held?.digest === digest
    if (epoch !== this.workspace.epoch || (this.verifiedTransition && !isHeld)) {
      throw new Error('Connect control state does not match local authority')
    }
    if (!transitionId && !digest) this.lastMembershipTransition = null
    else if (!isHeld) {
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
    this.#write(this)
  }

  /** Begins the next epoch. The Connect key, its revision and the delivery policy outlast this one. */
  succeed(epoch: KeyEpochState): WorkspaceMeshAuthority {
    const next = new WorkspaceMeshAuthority(this.file, { ...this, ...epoch, blocked: new Map() }, this.now)
    this.#write(next)
    this.#successor = next
    return next
  }

  #write(state: AuthorityState): void {
    if (this.#successor) throw new Error('Cannot overwrite a newer workspace membership epoch')
    // The app was deleted or moved to the trash meanwhile, and a write would bring its folder back.
    if (!existsSync(this.file)) throw new Error('Workspace Mesh authority is missing')
    writeAuthorityFile(this.file, state)
  }

  #verifyRevocations(value: unknown, minimumRevision?: number): RevocationSnapshot {
    return verifyRevocationSnapshot(value, {
      connectPublicKeyPem: this.connectPublicKeyPem,
      workspaceId: this.workspace.workspaceId,
      now: this.now(),
      minimumRevision,
    })
  }

  #verify(certificate: unknown): MembershipCertificate {
    return verifyCheckedMembershipCertificate(certificate, {
      ownerPublicKeyPem: this.ownerPublicKeyPem,
      workspaceId: this.workspace.workspaceId,
      epoch: this.workspace.epoch,
      now: this.now(),
      revokedDeviceIds: this.revoked,
    })
  }
}
