import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { test } from 'node:test'
import { issueDeliveryPolicy } from '../../../runtime/app-sync/protocol/delivery-policy.mts'
import { signRecord } from '../../../runtime/app-sync/protocol/signed-record.mts'
import { writeJsonAtomic } from '../../core/files/json-file.ts'
import { certifiedWorkspace } from '../testing/certified-workspace.ts'
import { readDeliveryPolicy } from './authority-file.ts'
import { applyMembershipTransition, createMembershipTransition } from './epoch-transition.ts'

const inMinutes = (minutes: number) => new Date(Date.now() + minutes * 60_000).toISOString()

test('two holders of one file lose no member, revocation or policy', () => {
  using shared = certifiedWorkspace()
  const {
    owner: ownerIdentity,
    workspace: { workspaceId },
  } = shared
  const [anna, ben, cleo] = [shared.newDevice(), shared.newDevice(), shared.newDevice()]
  shared.load().addMember(shared.certify(anna))
  const [first, second] = [shared.load(), shared.load()]
  first.addMember(shared.certify(ben))
  first.revoke(anna.deviceId)
  first.adoptDeliveryPolicy(issueDeliveryPolicy({ workspaceId, ownerIdentity, revision: 1, mailbox: false }))
  second.addMember(shared.certify(cleo))
  first.markControlChecked()

  const merged = shared.load()
  assert.deepEqual(
    new Set(merged.members.keys()),
    new Set([ownerIdentity, ben, cleo].map(({ deviceId }) => deviceId)),
  )
  assert.deepEqual([...merged.revoked], [anna.deviceId])
  assert.equal(merged.deliveryPolicy?.mailbox, false)
  assert.throws(() => second.addMember(shared.certify(anna)), {
    code: 'INVALID_MEMBERSHIP',
    disposition: 'rejected',
  })
})

test('a holder that missed a transition cannot write the old key back', () => {
  using shared = certifiedWorkspace()
  const { owner: identity } = shared
  const removed = shared.newDevice()
  const authority = shared.load()
  const { workspace: ownerWorkspace, transition } = createMembershipTransition({
    authority,
    ownerIdentity: identity,
    activeDevices: [identity, removed],
    removedDeviceId: removed.deviceId,
  })
  assert.throws(() => applyMembershipTransition({ authority, transition, identity }), /key is unavailable/)
  assert.throws(
    () => applyMembershipTransition({ authority, transition, identity: removed }),
    /removed this device/,
  )
  const moved = applyMembershipTransition({ authority, transition, identity, ownerWorkspace })
  assert.equal(applyMembershipTransition({ authority: moved, transition, identity }), moved)
  assert.throws(() => authority.persist(), /Cannot overwrite a newer workspace membership epoch/)
  assert.deepEqual(shared.load().workspace, ownerWorkspace)
})

test('a damaged or forged file fails the load, also after its sound version was verified', () => {
  using shared = certifiedWorkspace()
  const guest = shared.newDevice()
  const certificate = shared.load().addMember(shared.certify(guest))
  const sound = JSON.parse(readFileSync(shared.file, 'utf8'))
  const beside = (member: unknown) => ({ members: [sound.certificate, member] })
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
    writeJsonAtomic(shared.file, sound)
    shared.load()
    writeJsonAtomic(shared.file, { ...sound, ...change })
    assert.throws(() => shared.load(), message)
  }
  writeFileSync(shared.file, '{')
  assert.throws(() => shared.load(), /is unreadable/)
})

test('a certificate that was verified once still expires', () => {
  using shared = certifiedWorkspace()
  shared.load().addMember(shared.certify(shared.newDevice(), { expiresAt: inMinutes(60) }))
  assert.throws(() => shared.load({ now: () => Date.parse(inMinutes(61)) }), /expired/)
})

test('only a later policy of the owner is adopted', () => {
  using shared = certifiedWorkspace()
  const { workspaceId } = shared.workspace
  const policy = (revision: number, mailbox: boolean, ownerIdentity = shared.owner) =>
    issueDeliveryPolicy({ workspaceId, ownerIdentity, revision, mailbox })
  const authority = shared.load()
  assert.equal(shared.load().adoptDeliveryPolicy(policy(2, false)), true)
  assert.equal(authority.adoptDeliveryPolicy(policy(1, true)), false)
  for (const refused of [policy(2, true), policy(3, true, shared.newDevice())]) {
    assert.throws(() => authority.adoptDeliveryPolicy(refused), { code: 'INVALID_DELIVERY_POLICY' })
  }
  assert.equal(readDeliveryPolicy(shared.file, workspaceId)?.revision, 2)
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
  authority.adoptDeliveryPolicy({ ...policy, signature: policy.signature + '!'.repeat(1_000) })
  assert.deepEqual(readDeliveryPolicy(shared.file, workspaceId), policy)
  assert.equal(authority.adoptDeliveryPolicy(policy), false)
})

test('revocations count only when Connect has signed them lately, and never against this device', () => {
  using shared = certifiedWorkspace()
  const [connect, guest] = [shared.newDevice(), shared.newDevice()]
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
  const authority = shared.load({ connectPublicKeyPem: connect.publicKeyPem })
  authority.addMember(shared.certify(guest))
  shared.load().applyRevocations(snapshot({ revokedDeviceIds: [] }))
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
  authority.persist()
  assert.equal(shared.load().members.size, 2)
  authority.applyRevocations(snapshot({ authorityRevision: 6 }))
  assert.partialDeepStrictEqual(
    { ...shared.load() },
    { authorityRevision: 6, revoked: new Set([guest.deviceId]) },
  )
})
