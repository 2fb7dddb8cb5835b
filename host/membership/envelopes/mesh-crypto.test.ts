/*
 * Tests MeshCrypto by sealing envelopes as one certified device and opening them under the owner's
 * authority at a fixed time. The tests share one workspace. cryptoOf loads an authority from it
 * and lays changes over that, and seal adds default input that a test can override, so a test can
 * move the clock or break a single field. The sender is made a member before the tests and the
 * stranger is not, which the cases about membership rely on.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { issueDeliveryPolicy } from '../../../runtime/app-sync/protocol/delivery-policy.mts'
import { signRecord } from '../../../runtime/app-sync/protocol/signed-record.mts'
import type { WorkspaceMeshAuthority } from '../authority/workspace-authority.ts'
import { certifiedWorkspace } from '../testing/certified-workspace.ts'
import { MESH_CLOCK_SKEW_MS, MeshCrypto, type SealInput } from './mesh-crypto.ts'
import { envelopeWithoutSignature } from './mesh-envelope.ts'

const shared = certifiedWorkspace()
after(() => shared[Symbol.dispose]())

const { owner, workspace } = shared
const [sender, stranger] = [shared.newDevice(), shared.newDevice()]
const NOW = Date.parse('2030-01-01T00:00:00Z')
const DAY = 86_400_000
/**
 * With NOW at the start of 2030, at(-DAY) is 2029-12-31T00:00:00.000Z.
 */
const at = (offset: number) => new Date(NOW + offset).toISOString()

// Has to come before the tests, as the authorities they load must know the sender as a member.
shared.load().addMember(shared.certify(sender))

/** On a device under the owner's authority, with `changes`. */
function cryptoOf(changes: Partial<WorkspaceMeshAuthority> = {}, options = {}): MeshCrypto {
  // The changes overwrite the authority's own fields, now among them, which is how a test moves
  // the clock.
  return new MeshCrypto(Object.assign(shared.load({ now: () => NOW }), changes), options)
}

function seal(input: Partial<SealInput> = {}, changes: Partial<WorkspaceMeshAuthority> = {}) {
  return cryptoOf(changes).seal({
    type: 'operations',
    payload: { plant: 'fern' },
    senderIdentity: sender,
    ...input,
  })
}

test('what one device seals opens at another, and a repeat is reported while it is remembered', () => {
  const policy = issueDeliveryPolicy({ ...workspace, ownerIdentity: owner, revision: 1, mailbox: false })
  // Goes through JSON and back, as an envelope that is sent does, and must still verify and
  // decrypt.
  const envelope = JSON.parse(JSON.stringify(seal({}, { deliveryPolicy: policy })))
  const receiver = cryptoOf({}, { maxReplayEntries: 2 })
  assert.deepEqual(receiver.open(envelope), { duplicate: false, envelope, payload: { plant: 'fern' } })
  assert.equal(receiver.open(envelope).duplicate, true)
  // The receiver remembers two ids. Two further envelopes push out the first, so its third opening
  // counts as new.
  for (const other of [seal(), seal()]) receiver.open(other)
  assert.equal(receiver.open(envelope).duplicate, false)
})

test('each fault of an envelope has its code', () => {
  const envelope = seal()
  // Signs the changed envelope again, so that it gets past the signature check and reaches the
  // fault under test.
  const signedAnew = (change: object, signer = sender) =>
    signRecord(signer, { ...envelopeWithoutSignature(envelope), ...change })
  // Swaps the first character for another letter, so the length stays while the content surely
  // differs.
  const flipped = `${envelope.ciphertext.startsWith('A') ? 'B' : 'A'}${envelope.ciphertext.slice(1)}`
  const invalid = (message: RegExp) => ({ code: 'INVALID_ENVELOPE', disposition: 'rejected', message })
  // Signed by a member who is not the owner, so only the signer is wrong.
  const forgedPolicy = issueDeliveryPolicy({
    ...workspace,
    ownerIdentity: sender,
    revision: 9,
    mailbox: true,
  })
  // The cases show the order of the checks. A changed ciphertext fails at the signature, and once
  // signed anew at the authentication. A stranger fails at the signature under the sender's id,
  // but under its own id as an unknown member, the one fault here that is retryable. An envelope
  // that expires at exactly the present time is already too late.
  const cases: [unknown, object][] = [
    [undefined, invalid(/scope/)],
    [{ ...envelope, type: 'other' }, invalid(/scope/)],
    [seal({}, { workspace: { ...workspace, epoch: 2 } }), invalid(/scope/)],
    [seal({ id: 'x'.repeat(257) }), invalid(/scope/)],
    [{ ...envelope, ciphertext: flipped }, invalid(/signature/)],
    [{ ...envelope, extra: 1 }, invalid(/signature/)],
    [signedAnew({}, stranger), invalid(/signature/)],
    [
      signedAnew({ senderDeviceId: stranger.deviceId }, stranger),
      { code: 'MESH_MEMBER_UNKNOWN', disposition: 'retryable' },
    ],
    [signedAnew({ senderDeviceId: owner.deviceId }, owner), invalid(/authentication failed/)],
    [signedAnew({ ciphertext: flipped }), invalid(/authentication failed/)],
    [signedAnew({ tag: envelope.tag.slice(0, 16) }), invalid(/authentication failed/)],
    [signedAnew({ iv: `${envelope.iv}!` }), invalid(/authentication failed/)],
    [seal({ createdAt: at(MESH_CLOCK_SKEW_MS + 1) }), invalid(/replay bounds/)],
    [seal({ createdAt: at(-DAY), expiresAt: at(0) }), invalid(/replay bounds/)],
    [
      seal({}, { deliveryPolicy: forgedPolicy }),
      { code: 'INVALID_DELIVERY_POLICY', disposition: 'rejected' },
    ],
    [
      { ...envelope, ciphertext: 'A'.repeat(2_097_152) },
      { code: 'SYNC_WIRE_LIMIT', disposition: 'rejected' },
    ],
  ]
  const authority = shared.load({ now: () => NOW })
  const receiver = new MeshCrypto(authority)
  // One receiver takes all cases, and several carry the id of the good envelope, so opening that
  // one afterwards shows that no refusal was remembered.
  for (const [value, expected] of cases) assert.throws(() => receiver.open(value), expected)
  assert.equal(receiver.open(envelope).duplicate, false, 'a forgery does not use up the id')
  // Exactly the allowed skew still opens, while the list above has one millisecond more refused.
  receiver.open(seal({ createdAt: at(MESH_CLOCK_SKEW_MS) }))
  // The running receiver must notice this without being built anew. The envelope was opened
  // before, yet the revocation is reported and not the duplicate.
  authority.revoked.add(sender.deviceId)
  assert.throws(() => receiver.open(envelope), { code: 'MESH_MEMBER_REVOKED', disposition: 'rejected' })
})

test('an envelope out of its time opens only as one that was kept, and only its sender renews it', () => {
  const envelope = seal()
  const later = cryptoOf({ now: () => NOW + 8 * DAY })
  assert.throws(() => later.open(envelope), /replay bounds/)
  // The expired envelope opens because the caller says that it was kept and was admitted at NOW,
  // within its time.
  later.open(envelope, { allowExpiredPersisted: true, admittedAt: at(0) })
  assert.throws(() => later.resealLocal(envelope, owner), /another sender/)
  // Renewal on day 8 keeps the id and payload and moves the end by seven days to day 15. The
  // duplicate flag is left out of this partial comparison.
  assert.partialDeepStrictEqual(later.open(later.resealLocal(envelope, sender)), {
    envelope: { id: envelope.id, expiresAt: at(15 * DAY) },
    payload: { plant: 'fern' },
  })
  // For a clock one day behind, the envelope comes from the future. Sealed again by that clock, it
  // opens.
  const earlier = cryptoOf({ now: () => NOW - DAY })
  assert.throws(() => earlier.open(envelope), /replay bounds/)
  earlier.open(earlier.resealLocal(envelope, sender))
})

test('a payload of exactly 1 MiB fits, and one byte more does not', () => {
  // JSON puts two quotation marks around the text, so 1048574 letters of one byte each make
  // exactly 1048576 bytes.
  const payload = 'x'.repeat(1_048_576 - 2)
  assert.equal(cryptoOf().open(seal({ payload })).payload, payload)
  // Too much at sealing is retryable, whereas the same code for an oversized envelope at opening
  // is a rejection.
  assert.throws(() => seal({ payload: `${payload}x` }), { code: 'SYNC_WIRE_LIMIT', disposition: 'retryable' })
})
