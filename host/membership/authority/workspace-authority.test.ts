/*
 * Runs the workspace authority against a real file, made by `certifiedWorkspace`, and checks which
 * changes it accepts, refuses and keeps. The usual pattern is to change an authority in memory and
 * call `shared.load()` again: what the second load shows is what reached the file. Certificates,
 * policies and revocation lists are signed by test devices, so a forged one differs from a good
 * one only in its signer or in a single field.
 */
import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { test } from 'node:test'
import { issueDeliveryPolicy } from '../../../runtime/app-sync/protocol/delivery-policy.mts'
import { signRecord } from '../../../runtime/app-sync/protocol/signed-record.mts'
import { writeJsonAtomic } from '../../core/files/json-file.ts'
import { certifiedWorkspace } from '../testing/certified-workspace.ts'
import { applyMembershipTransition, createMembershipTransition } from './epoch-transition.ts'

const inMinutes = (minutes: number) => new Date(Date.now() + minutes * 60_000).toISOString()

test('what changes outlasts a start, and a certificate counts by its owner’s signature', () => {
  using shared = certifiedWorkspace()
  const {
    owner: ownerIdentity,
    workspace: { workspaceId },
  } = shared
  const [anna, ben] = [shared.newDevice(), shared.newDevice()]
  const authority = shared.load()
  authority.addMember(shared.certify(anna))
  authority.adoptDeliveryPolicy(
    issueDeliveryPolicy({ workspaceId, ownerIdentity, revision: 1, mailbox: false }),
  )
  authority.markControlChecked()
  // One is signed by Ben himself instead of the owner, one is for an epoch that this authority is
  // not under, and one is for the local device, whose role a replacement has to keep.
  const refused = [
    shared.certify(ben, { ownerIdentity: ben }),
    shared.certify(ben, { workspace: { workspaceId, epoch: 2 } }),
    shared.certify(ownerIdentity),
  ]
  for (const certificate of refused)
    assert.throws(() => authority.addMember(certificate), {
      code: 'INVALID_MEMBERSHIP',
      disposition: 'rejected',
    })
  // Spreading leaves out private fields and the prototype, so this compares the stored state
  // alone. It also shows that no refused certificate left a trace, in memory or on disk.
  assert.deepEqual({ ...shared.load() }, { ...authority })
  assert.deepEqual([...authority.members.keys()], [ownerIdentity.deviceId, anna.deviceId])
})

test('an authority under the old key keeps its members, and cannot write that key back', () => {
  using shared = certifiedWorkspace()
  const { owner: identity } = shared
  const removed = shared.newDevice()
  const authority = shared.load()
  authority.addMember(shared.certify(removed))
  const { workspace: ownerWorkspace, transition } = createMembershipTransition({
    authority,
    ownerIdentity: identity,
    activeDevices: [identity, removed],
    removedDeviceId: removed.deviceId,
  })
  // The owner has to hand in the new key itself, and the removed device cannot follow at all.
  assert.throws(() => applyMembershipTransition({ authority, transition, identity }), /key is unavailable/)
  assert.throws(
    () => applyMembershipTransition({ authority, transition, identity: removed }),
    /removed this device/,
  )
  const moved = applyMembershipTransition({ authority, transition, identity, ownerWorkspace })
  // Applying the same transition again returns the same object, and this time needs no key: a
  // repeated delivery starts no further epoch.
  assert.equal(applyMembershipTransition({ authority: moved, transition, identity }), moved)
  assert.equal(authority.newest, moved)
  assert.throws(() => authority.persist(), /Cannot overwrite a newer workspace membership epoch/)
  assert.deepEqual(shared.load().workspace, ownerWorkspace)
  // The old object still goes by its own members, for a Mesh that runs under the old key. Only its
  // successor shuts the removed device out.
  authority.assertMemberActive(removed.deviceId)
  assert.throws(() => moved.assertMemberActive(removed.deviceId), { code: 'MESH_MEMBER_REVOKED' })
})

test('a damaged or forged file fails the load', () => {
  using shared = certifiedWorkspace()
  const guest = shared.newDevice()
  const certificate = shared.load().addMember(shared.certify(guest))
  const sound = JSON.parse(readFileSync(shared.file, 'utf8'))
  // Puts one doubtful member next to the sound local certificate, so that a failure can only come
  // from that member.
  const beside = (member: unknown) => ({ members: [sound.certificate, member] })
  // Each change is laid over the sound file, and `undefined` drops the field from the JSON. The
  // messages matter as much as the failure: they show which check caught it. The changed role
  // breaks the signature, for instance, while a properly signed second owner passes that and fails
  // only in the roster.
  const cases: [object, RegExp][] = [
    [{ version: 2 }, /version is unsupported; preserve it/],
    [{ key: undefined }, /is incomplete; preserve it/],
    [{ workspaceId: '' }, /is incomplete; preserve it/],
    [{ key: 'short' }, /Invalid workspace key epoch/],
    [{ epoch: undefined }, /Invalid workspace key epoch/],
    [{ epoch: 2 }, /certificate scope is invalid/],
    [{ revokedDeviceIds: [1] }, /revoked device IDs are invalid/],
    [{ revokedDeviceIds: [guest.deviceId] }, /Membership is revoked/],
    [{ lastMembershipTransition: {} }, /transition metadata is invalid/],
    [{ ownerPublicKeyPem: guest.publicKeyPem }, /signature is invalid/],
    [{ certificate }, /does not authorize this device/],
    [beside({ ...certificate, role: 'publisher' }), /signature is invalid/],
    [beside(shared.certify(guest, { ownerIdentity: guest })), /signature is invalid/],
    [beside(shared.certify(guest, { role: 'owner' })), /owner membership is invalid/],
  ]
  for (const [change, message] of cases) {
    writeJsonAtomic(shared.file, { ...sound, ...change })
    assert.throws(() => shared.load(), message)
  }
  writeFileSync(shared.file, '{')
  assert.throws(() => shared.load(), /is unreadable/)
})

test('a certificate that was verified once still expires', () => {
  using shared = certifiedWorkspace()
  const guest = shared.newDevice()
  // The authority calls this function at every check, so moving the variable moves its clock. The
  // certificate ends after 60 minutes and the clock goes to 61; the same certificate that passed
  // before must then fail, in memory and at a load.
  let now = Date.now()
  const authority = shared.load({ now: () => now })
  authority.addMember(shared.certify(guest, { expiresAt: inMinutes(60) }))
  authority.assertMemberActive(guest.deviceId)
  now = Date.parse(inMinutes(61))
  assert.throws(() => authority.assertMemberActive(guest.deviceId), /expired/)
  assert.throws(() => shared.load({ now: () => now }), /expired/)
})

test('only a later policy of the owner is adopted', () => {
  using shared = certifiedWorkspace()
  const { workspaceId } = shared.workspace
  const policy = (revision: number, mailbox: boolean, ownerIdentity = shared.owner) =>
    issueDeliveryPolicy({ workspaceId, ownerIdentity, revision, mailbox })
  const authority = shared.load()
  assert.equal(authority.adoptDeliveryPolicy(policy(2, false)), true)
  assert.equal(authority.adoptDeliveryPolicy(policy(1, true)), false)
  // The first has the revision already held but other content, hence another signature, which is a
  // conflict and not merely old news. The second is new enough but comes from a device that is not
  // the owner.
  for (const refused of [policy(2, true), policy(3, true, shared.newDevice())]) {
    assert.throws(() => authority.adoptDeliveryPolicy(refused), { code: 'INVALID_DELIVERY_POLICY' })
  }
  assert.equal(shared.load().deliveryPolicy?.revision, 2)
})

test('a member that passes a policy on with another text of its signature splits nobody off', () => {
  using shared = certifiedWorkspace()
  const { workspaceId } = shared.workspace
  const policy = issueDeliveryPolicy({
    workspaceId,
    ownerIdentity: shared.owner,
    revision: 1,
    mailbox: false,
  })
  const authority = shared.load()
  // Base64 decoding in Node skips the exclamation marks, so the longer text still stands for the
  // same signature. What is stored must be the plain form: otherwise the owner's own copy would
  // have the same revision with a different signature, and be refused as a conflict.
  authority.adoptDeliveryPolicy({ ...policy, signature: policy.signature + '!'.repeat(1_000) })
  assert.deepEqual(shared.load().deliveryPolicy, policy)
  assert.equal(authority.adoptDeliveryPolicy(policy), false)
})

test('revocations count only when Connect has signed them lately, and never against this device', () => {
  using shared = certifiedWorkspace()
  const [connect, guest] = [shared.newDevice(), shared.newDevice()]
  // Valid by default and signed by `connect`; each case below changes one thing.
  const snapshot = (change: object, signer = connect) =>
    signRecord(signer, {
      version: 1,
      workspaceId: shared.workspace.workspaceId,
      issuedAt: inMinutes(-1),
      expiresAt: inMinutes(8),
      authorityRevision: 5,
      revokedDeviceIds: [guest.deviceId],
      ...change,
    })
  const authority = shared.load()
  authority.connectPublicKeyPem = connect.publicKeyPem
  authority.addMember(shared.certify(guest))
  authority.applyRevocations(snapshot({ revokedDeviceIds: [] }))
  // The sound list runs from one minute ago to eight ahead, nine in all; an end at ten makes
  // eleven, which is too long. Revision 4 is behind the 5 accepted above. The last list names this
  // device beside the guest and must be refused whole, without shutting out the guest first.
  const refused: [unknown, object][] = [
    [snapshot({}, guest), /signature is invalid/],
    [snapshot({ workspaceId: 'another' }), /scope is invalid/],
    [snapshot({ expiresAt: inMinutes(10) }), /time bounds are invalid/],
    [snapshot({ expiresAt: inMinutes(-0.1) }), /has expired/],
    [snapshot({ authorityRevision: 4 }), { status: 409 }],
    [
      snapshot({ revokedDeviceIds: [guest.deviceId, shared.owner.deviceId] }),
      { code: 'WORKSPACE_MEMBERSHIP_REQUIRED' },
    ],
  ]
  for (const [value, expected] of refused) assert.throws(() => authority.applyRevocations(value), expected)
  // A refused list writes nothing, so without this call a change left in memory would go
  // unnoticed. Both members must still be there.
  authority.persist()
  assert.equal(shared.load().members.size, 2)
  authority.applyRevocations(snapshot({ authorityRevision: 6 }))
  assert.partialDeepStrictEqual(
    { ...shared.load() },
    { authorityRevision: 6, revoked: new Set([guest.deviceId]) },
  )
})
