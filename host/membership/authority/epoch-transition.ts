/*
 * Moves a workspace from one key epoch to the next when a device is removed. On the owner's device
 * it derives a new key, issues certificates to the devices that stay, seals the key to each of
 * them but the owner, and signs the result as a transition. A device that receives one verifies it
 * against its present authority, finds its own certificate, obtains the new key and gets back a
 * succeeding authority. The owner's key is derived from the transition's ID, so the two must stay
 * together.
 */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import {
  createWorkspaceKeyEpoch,
  type DevicePublicKeys,
  type WorkspaceKeyEpoch,
} from '../../../runtime/app-sync/protocol/membership.mts'
import {
  assertIdentifier,
  MAX_MEMBERS,
  MEMBERSHIP_TRANSITION_VERSION,
  type MembershipTransition,
  normalizeRevoked,
  transitionBody,
  verifyMembershipTransition,
} from '../../../runtime/app-sync/protocol/membership-transition.mts'
import { signRecord } from '../../../runtime/app-sync/protocol/signed-record.mts'
import { canonicalSha256 } from '../../core/canonical-json.ts'
import { type DeviceIdentity, parsePublicKey } from '../device-identity.ts'
import { openSealedWorkspaceKey, sealWorkspaceKey } from './sealed-workspace-key.ts'
import { assertMembershipCertificateFields, issueCheckedMembershipCertificate } from './verified-records.ts'
import type { WorkspaceMeshAuthority } from './workspace-authority.ts'
import { verifyWorkspaceRoster } from './workspace-roster.ts'

interface ActiveDevice {
  deviceId: string
  publicKeyPem: string
  keyAgreementPublicKeyPem: string | null
}

/**
 * Checks types only. What the values mean, and how they fit the present epoch, is left to
 * verifyMembershipTransition.
 */
const transitionFields = z.object({
  version: z.number(),
  kind: z.string(),
  transitionId: z.string(),
  workspaceId: z.string(),
  ownerDeviceId: z.string(),
  removedDeviceId: z.string(),
  priorEpoch: z.number(),
  newEpoch: z.number(),
  revokedDeviceIds: z.array(z.string()),
  members: z.array(z.unknown()),
  packageDigests: z.record(z.string(), z.string()),
  createdAt: z.string(),
  digest: z.string(),
  signature: z.string(),
  packages: z.record(z.string(), z.unknown()),
})

export function assertMembershipTransitionFields(value: unknown): asserts value is MembershipTransition {
  const result = transitionFields.safeParse(value)
  if (!result.success) throw new Error('Membership transition fields are invalid')
  for (const member of result.data.members) assertMembershipCertificateFields(member)
}

/**
 * Indexes the devices by ID and refuses the whole list if one entry is unusable. A device without
 * a key agreement key couldn't be sent the new workspace key, so it must stop the transition here
 * and not be left out unnoticed.
 */
export function activeMemberMetadata(entries: readonly ActiveDevice[]): Map<string, DevicePublicKeys> {
  const devices = new Map<string, DevicePublicKeys>()
  for (const { deviceId, publicKeyPem, keyAgreementPublicKeyPem } of entries) {
    assertIdentifier(deviceId, 'Active member device ID')
    if (devices.has(deviceId)) throw new Error('Active member metadata is duplicated')
    if (!publicKeyPem || !keyAgreementPublicKeyPem)
      throw new Error(`Active member ${deviceId} lacks valid public keys`)
    if (!parsePublicKey(keyAgreementPublicKeyPem, 'x25519'))
      throw new Error(`Active member ${deviceId} lacks a valid X25519 key`)
    devices.set(deviceId, { deviceId, publicKeyPem, keyAgreementPublicKeyPem })
  }
  return devices
}

/**
 * The key of the epoch that a transition begins. Its owner can make it again when it has lost the disk that held it.
 * `null` for a transition from a time when these keys were random, which its id tells.
 */
export function ownerEpochKey(
  owner: DeviceIdentity,
  {
    workspaceId,
    newEpoch: epoch,
    transitionId,
  }: Pick<MembershipTransition, 'workspaceId' | 'newEpoch' | 'transitionId'>,
): WorkspaceKeyEpoch | null {
  // Works out the last twelve digits again from the start of the ID. They agree only if this owner
  // marked the ID; a plain random one fails and gives null, because its key can't be derived.
  if (markedTransitionId(owner, transitionId) !== transitionId) return null
  // Workspace, epoch and transition all go into the label, so the same three give the same key
  // again, and a second attempt at the same epoch, with another ID, gets a different one.
  const key = owner.deriveSecret(`workspace-key:${workspaceId}:${epoch}:${transitionId}`)
  return createWorkspaceKeyEpoch({ workspaceId, epoch, key })
}

/** An id with the same start whose last twelve digits only this owner can work out. */
function markedTransitionId(owner: DeviceIdentity, id: string = randomUUID()): string {
  // The first 24 characters of a UUID are its first four groups with their hyphens. The twelve hex
  // digits that follow replace its last group, so the result keeps the length and layout of a
  // UUID.
  const start = id.slice(0, 24)
  return start + owner.deriveSecret(`transition-id:${start}`).toString('hex').slice(0, 12)
}

/** The owner's move to a new key that is sealed to every active device but the removed one. */
export function createMembershipTransition({
  authority,
  ownerIdentity,
  activeDevices,
  removedDeviceId,
  revoked = authority.revoked,
  now = Date.now,
}: {
  authority: WorkspaceMeshAuthority
  ownerIdentity: DeviceIdentity
  activeDevices: readonly ActiveDevice[]
  removedDeviceId: string
  /** Those that get no new key. */
  revoked?: ReadonlySet<string>
  now?: () => number
}): { workspace: WorkspaceKeyEpoch; transition: MembershipTransition } {
  const ownerDeviceId = ownerIdentity.deviceId
  if (authority.certificate.role !== 'owner' || authority.certificate.deviceId !== ownerDeviceId) {
    throw new Error('Only the active workspace owner can create a membership transition')
  }
  assertIdentifier(removedDeviceId, 'Removed device ID')
  if (removedDeviceId === ownerDeviceId) throw new Error('The workspace owner cannot remove itself')
  // Every listed device is checked, the removed one included, before any is dropped.
  const devices = activeMemberMetadata(activeDevices)
  // The removed device may already be gone from the active list, so it is also looked for among
  // the members and the revoked. An ID found in none of them is refused.
  const isKnown = [devices, authority.members, authority.revoked].some((known) => known.has(removedDeviceId))
  if (!devices.has(ownerDeviceId) || !isKnown) {
    throw new Error('Membership transition requires current Connect member metadata')
  }
  // Dropped before certificates are issued and keys sealed, so none of these gets either. The
  // limit below counts only those that remain.
  for (const deviceId of [removedDeviceId, ...revoked]) devices.delete(deviceId)
  if (devices.size > MAX_MEMBERS) throw new Error('Membership transition active roster is invalid')

  const { workspaceId, epoch: priorEpoch } = authority.workspace
  const transitionId = markedTransitionId(ownerIdentity)
  // The epoch goes up by exactly one, as from 4 to 5. The ID was marked just above, so the null
  // for unmarked IDs isn't expected here.
  const workspace = ownerEpochKey(ownerIdentity, { workspaceId, newEpoch: priorEpoch + 1, transitionId })
  if (!workspace) throw new Error('Membership transition key is unavailable')
  const createdAt = new Date(now()).toISOString()
  // Sorted by ID so that the order of the incoming list doesn't affect the signed body. IDs are
  // unique by now, so the comparison needs no case for equals.
  const members = [...devices.values()]
    .sort((left, right) => (left.deviceId < right.deviceId ? -1 : 1))
    .map((device) => {
      const role = device.deviceId === ownerDeviceId ? 'owner' : 'member'
      return issueCheckedMembershipCertificate({
        workspace,
        ownerIdentity,
        device,
        role,
        issuedAt: createdAt,
      })
    })
  // The owner needs no package, since ownerEpochKey can derive the key from the transition.
  const sealedKeys = members
    .filter(({ deviceId }) => deviceId !== ownerDeviceId)
    .map((recipient) => sealWorkspaceKey({ workspace, ownerIdentity, recipient }))
  // Signature and digest are both made over this body. The sealed packages stay outside it and are
  // bound to it by their hashes in `packageDigests`, so a replaced package no longer matches what
  // the owner signed.
  const body = transitionBody({
    version: MEMBERSHIP_TRANSITION_VERSION,
    kind: 'membership-epoch',
    transitionId,
    workspaceId,
    ownerDeviceId,
    removedDeviceId,
    priorEpoch,
    newEpoch: workspace.epoch,
    revokedDeviceIds: normalizeRevoked([...revoked, removedDeviceId], removedDeviceId),
    members,
    packageDigests: Object.fromEntries(
      sealedKeys.map((key) => [key.recipientDeviceId, canonicalSha256(key)]),
    ),
    createdAt,
  })
  const packages = Object.fromEntries(sealedKeys.map((key) => [key.recipientDeviceId, key]))
  return {
    workspace,
    transition: { ...signRecord(ownerIdentity, body), digest: canonicalSha256(body), packages },
  }
}

/**
 * The digest is compared as well as the ID, so another body under the same ID doesn't count as
 * already applied.
 */
export function holdsTransition(
  authority: WorkspaceMeshAuthority,
  transition: MembershipTransition,
): boolean {
  const last = authority.lastMembershipTransition
  return (
    authority.workspace.epoch === transition.newEpoch &&
    last?.transitionId === transition.transitionId &&
    last.digest === transition.digest
  )
}

/** Moves a device's authority into the transition's epoch. Applying one twice is harmless. */
export function applyMembershipTransition({
  authority,
  transition: offered,
  identity,
  ownerWorkspace,
  now = authority.now(),
}: {
  authority: WorkspaceMeshAuthority
  transition: MembershipTransition
  identity: DeviceIdentity
  /** The new key, on the owner's device: no package is sealed to the owner. */
  ownerWorkspace?: WorkspaceKeyEpoch | null
  now?: number
}): WorkspaceMeshAuthority {
  // Must come before verification. Once a move from 4 to 5 is applied, the authority stands at 5,
  // and the same transition would be checked against an expected prior epoch of 5 and not 4.
  if (holdsTransition(authority, offered)) return authority
  const {
    ownerPublicKeyPem,
    workspace: { workspaceId, epoch },
  } = authority
  // The present epoch is the expected prior one, so transitions have to be applied one after
  // another without a gap.
  const transition = verifyMembershipTransition(offered, {
    ownerPublicKeyPem,
    expectedWorkspaceId: workspaceId,
    expectedPriorEpoch: epoch,
    now,
  })
  assertMembershipTransitionFields(transition)
  const {
    transitionId,
    digest,
    priorEpoch,
    newEpoch,
    removedDeviceId,
    createdAt,
    members,
    revokedDeviceIds,
  } = transition
  // The certificates list those who stay. A device that isn't among them gets an error here,
  // before its authority is changed.
  const certificate = members.find(({ deviceId }) => deviceId === identity.deviceId)
  if (!certificate) throw new Error('Membership transition removed this device')

  const workspace =
    transition.ownerDeviceId === identity.deviceId
      ? ownerWorkspace
      : openSealedWorkspaceKey({
          sealed: transition.packages[identity.deviceId],
          recipientIdentity: identity,
          ownerPublicKeyPem,
        })
  // A missing workspace fails the first comparison, so this also catches an owner whose caller
  // passed no key. The key must be 32 bytes, the size AES-256 takes.
  if (workspace?.workspaceId !== workspaceId || workspace.epoch !== newEpoch || workspace.key.length !== 32) {
    throw new Error('Owner membership transition key is unavailable')
  }
  // The transition's list replaces the present one and isn't merged with it. It is also kept in
  // the metadata below, where devicesOnlyBlocked reads it to tell the owner's removals from
  // Connect's blocks.
  const revoked = new Set(revokedDeviceIds)
  return authority.succeed({
    ...verifyWorkspaceRoster({
      ...{ workspace, ownerPublicKeyPem, certificate, members, revoked, now },
      localDeviceId: identity.deviceId,
    }),
    ...{ workspace, revoked },
    lastMembershipTransition: {
      ...{ transitionId, digest, priorEpoch, newEpoch, removedDeviceId, createdAt },
      revokedDeviceIds: [...revokedDeviceIds],
    },
    controlCheckedAt: new Date(now).toISOString(),
  })
}
