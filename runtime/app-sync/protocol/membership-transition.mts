/*
 * Verifies the signed record that moves a workspace to its next key epoch without one of its
 * devices. `transitionBody` picks out the signed members, and those are checked for scope, epoch,
 * time and revocations before the roster is verified. The roster then yields the recipients,
 * against which the sealed keys are matched. The digest and the owner's signature over the whole
 * body come last, and only then is a frozen copy returned. Lists have to arrive sorted and without
 * duplicates, because they are compared position by position.
 */
import { hash } from 'node:crypto'
import { stableStringify } from './canonical.mts'
import {
  type DevicePublicKeys,
  type MembershipCertificate,
  verifyMembershipCertificate,
} from './membership.mts'
import { verifiedRecord } from './signed-record.mts'
import { fields, IDENTIFIER, isPlainObject, isSafeInteger, matches, timestampMs } from './values.mts'

export const MEMBERSHIP_TRANSITION_VERSION = 1
export const MAX_MEMBERS = 256

const CLOCK_SKEW_MS = 300_000

/** A new workspace key, sealed to one device. */
export type SealedWorkspaceKey = {
  version: 1
  workspaceId: string
  keyEpoch: number
  recipientDeviceId: string
  ownerDeviceId: string
  algorithm: string
  ephemeralPublicKeyPem: string
  iv: string
  tag: string
  ciphertext: string
  signature: string
}

type MembershipTransitionBody = {
  version: typeof MEMBERSHIP_TRANSITION_VERSION
  kind: 'membership-epoch'
  transitionId: string
  workspaceId: string
  ownerDeviceId: string
  removedDeviceId: string
  priorEpoch: number
  newEpoch: number
  /** Every revoked device of the workspace, the removed one included. */
  revokedDeviceIds: readonly string[]
  members: readonly MembershipCertificate[]
  /** Binds each recipient's sealed key to the signature. */
  packageDigests: Readonly<Record<string, string>>
  createdAt: string
}

/** The owner's record of a workspace's move to a new key without one of its devices. */
export type MembershipTransition = Readonly<
  MembershipTransitionBody & {
    digest: string
    signature: string
    packages: Readonly<Record<string, SealedWorkspaceKey>>
  }
>

type RegisteredDevices =
  ReadonlyMap<string, Partial<DevicePublicKeys>> | Readonly<Record<string, Partial<DevicePublicKeys>>>

function refuse(reason: string): never {
  throw new Error(`Membership transition ${reason}`)
}

/**
 * The result is lowercase hex, the default of `hash`.
 */
export function sha256(text: string): string {
  return hash('sha256', text)
}

export function assertIdentifier(value: unknown, label: string): asserts value is string {
  if (!matches(value, IDENTIFIER)) throw new Error(`${label} is invalid`)
}

export function normalizeRevoked(ids: unknown, removedDeviceId: string): string[] {
  // The limit applies to the list as given, before duplicates are removed.
  if (!Array.isArray(ids) || ids.length > MAX_MEMBERS) refuse('revocation set is invalid')
  for (const id of ids) assertIdentifier(id, 'Revoked device ID')
  // The default sort goes by UTF-16 code units, as do the other sorts here. A locale-aware order
  // in one place would make valid lists fail `sameList`.
  const revoked = [...new Set<string>(ids)].sort()
  if (!revoked.includes(removedDeviceId)) refuse('does not revoke its target')
  return revoked
}

/** The members that the owner signs. */
export function transitionBody(value: unknown): MembershipTransitionBody {
  // Members are named one by one, so anything else in the input stays out of the digest, the
  // signature and the result. The packages are left out as well and are covered through
  // `packageDigests`.
  const source = fields(value) as MembershipTransitionBody
  return {
    version: source.version,
    kind: source.kind,
    transitionId: source.transitionId,
    workspaceId: source.workspaceId,
    ownerDeviceId: source.ownerDeviceId,
    removedDeviceId: source.removedDeviceId,
    priorEpoch: source.priorEpoch,
    newEpoch: source.newEpoch,
    revokedDeviceIds: source.revokedDeviceIds,
    members: source.members,
    packageDigests: source.packageDigests,
    createdAt: source.createdAt,
  }
}

export function verifyMembershipTransition(
  transition: unknown,
  {
    ownerPublicKeyPem,
    expectedWorkspaceId,
    expectedPriorEpoch,
    registeredDevices,
    now = new Date(),
  }: {
    ownerPublicKeyPem: string
    expectedWorkspaceId?: string | null
    expectedPriorEpoch?: number | null
    registeredDevices?: RegisteredDevices | null
    now?: Date | number
  },
): MembershipTransition {
  if (!isPlainObject(transition)) refuse('is invalid')
  const body = transitionBody(transition)
  if (body.version !== MEMBERSHIP_TRANSITION_VERSION || body.kind !== 'membership-epoch') {
    refuse('version is invalid')
  }
  assertIdentifier(body.transitionId, 'Membership transition ID')
  assertIdentifier(body.workspaceId, 'Membership transition workspace ID')
  assertIdentifier(body.ownerDeviceId, 'Membership transition owner ID')
  assertIdentifier(body.removedDeviceId, 'Membership transition target ID')
  if (body.ownerDeviceId === body.removedDeviceId) refuse('cannot remove the owner')
  // Without an expected workspace the value is compared with itself, which always holds. The
  // expected epoch below works in the same way.
  if (body.workspaceId !== (expectedWorkspaceId ?? body.workspaceId)) refuse('workspace scope is invalid')
  // The epoch advances by exactly one: from 3 only to 4, never to 5.
  if (
    !isSafeInteger(body.priorEpoch, 1) ||
    body.newEpoch !== body.priorEpoch + 1 ||
    body.priorEpoch !== (expectedPriorEpoch ?? body.priorEpoch)
  ) {
    refuse('epoch is invalid')
  }
  // The record may be dated up to five minutes ahead of `now`, and there is no limit on its age.
  // The negation also refuses a time that comes out as NaN.
  if (!(timestampMs(body.createdAt) <= Number(now) + CLOCK_SKEW_MS)) refuse('time is invalid')
  const revokedDeviceIds = normalizeRevoked(body.revokedDeviceIds, body.removedDeviceId)
  // The normalized copy is compared with the signed list: ['b', 'a'] and ['a', 'a'] are both
  // refused, so a given set has a single signed form.
  if (!sameList(body.revokedDeviceIds, revokedDeviceIds)) refuse('revocation set must be sorted and unique')

  const members = verifiedRoster(body, { ownerPublicKeyPem, registeredDevices, now })
  // The owner gets no package. Filtering keeps the roster's sorted order, which `checkedPackages`
  // depends on.
  const recipients = members.map(({ deviceId }) => deviceId).filter((id) => id !== body.ownerDeviceId)
  const packages = checkedPackages(transition.packages, body, recipients)

  if (transition.digest !== sha256(stableStringify(body))) refuse('digest is invalid')
  const { signature } = verifiedRecord(body, transition.signature, {
    publicKeyPem: ownerPublicKeyPem,
    failure: 'Membership transition owner signature is invalid',
  })
  // The freeze covers the record, its lists and its two maps. The sealed keys inside `packages`
  // remain the objects that were passed in.
  return Object.freeze({
    ...body,
    revokedDeviceIds: Object.freeze(revokedDeviceIds),
    members: Object.freeze(members),
    packageDigests: Object.freeze({ ...body.packageDigests }),
    digest: transition.digest,
    signature,
    packages: Object.freeze({ ...packages }),
  })
}

function verifiedRoster(
  body: MembershipTransitionBody,
  {
    ownerPublicKeyPem,
    registeredDevices,
    now,
  }: { ownerPublicKeyPem: string; registeredDevices?: RegisteredDevices | null; now: Date | number },
): MembershipCertificate[] {
  if (!Array.isArray(body.members) || body.members.length < 1 || body.members.length > MAX_MEMBERS) {
    refuse('roster is invalid')
  }
  // Starts with the revoked devices and gains each member in turn, so one lookup catches both a
  // revoked device and a repeated one.
  const excluded = new Set(body.revokedDeviceIds)
  const registered = new Map(
    registeredDevices instanceof Map ? registeredDevices : Object.entries(registeredDevices ?? {}),
  )
  const members = body.members.map((certificate) => {
    // Certificates must already be issued for the new epoch; one from the prior epoch fails here.
    const member = verifyMembershipCertificate(certificate, {
      ownerPublicKeyPem,
      workspaceId: body.workspaceId,
      epoch: body.newEpoch,
      now,
    })
    if (excluded.has(member.deviceId)) refuse('roster is duplicated or revoked')
    excluded.add(member.deviceId)
    const device = registered.get(member.deviceId)
    // Registered keys are compared only where the device is known. A member without an entry is
    // accepted on its certificate alone.
    if (
      device &&
      (device.publicKeyPem !== member.publicKeyPem ||
        device.keyAgreementPublicKeyPem !== member.keyAgreementPublicKeyPem)
    ) {
      refuse('certificate does not match registered device metadata')
    }
    return member
  })
  const deviceIds = members.map(({ deviceId }) => deviceId)
  // `toSorted` returns a new array, leaving `deviceIds` in the original order to compare with.
  if (!sameList(deviceIds, deviceIds.toSorted())) refuse('roster must be sorted')
  const owners = members.filter(({ role }) => role === 'owner')
  // Exactly one owner is allowed, and it must be the device that the transition names, with a
  // certificate that it issued itself.
  if (
    owners.length !== 1 ||
    owners[0]?.deviceId !== body.ownerDeviceId ||
    owners[0].issuerDeviceId !== body.ownerDeviceId
  ) {
    refuse('owner certificate is invalid')
  }
  return members
}

function checkedPackages(
  packages: unknown,
  body: MembershipTransitionBody,
  recipients: string[],
): Record<string, SealedWorkspaceKey> {
  if (!isPlainObject(packages)) refuse('packages are invalid')
  const digests = fields(body.packageDigests)
  // Both key sets must equal the recipients exactly. With recipients 'm1' and 'm2', a missing 'm2'
  // fails and so does an additional 'm3'.
  if (
    !sameList(Object.keys(packages).sort(), recipients) ||
    !sameList(Object.keys(digests).sort(), recipients)
  ) {
    refuse('recipient packages are incomplete')
  }
  for (const deviceId of recipients) {
    const sealed = fields(packages[deviceId])
    // Keeps a key sealed for another workspace, epoch, device or owner from being filed under this
    // recipient.
    if (
      sealed.workspaceId !== body.workspaceId ||
      sealed.keyEpoch !== body.newEpoch ||
      sealed.recipientDeviceId !== deviceId ||
      sealed.ownerDeviceId !== body.ownerDeviceId
    ) {
      refuse('sealed key scope is invalid')
    }
    // The digests are part of the signed body. A changed package no longer fits its digest, and a
    // changed digest no longer fits the signature.
    if (digests[deviceId] !== sha256(stableStringify(sealed))) refuse('sealed key digest is invalid')
  }
  return packages as Record<string, SealedWorkspaceKey>
}

function sameList(left: readonly string[], right: readonly string[]): boolean {
  return left.length === right.length && left.every((value, index) => value === right[index])
}
