/*
 * Checks the records that devices issue and verify, and the rules for activations, recovery
 * bootstraps and baselines. Three devices with fresh keys, one workspace at epoch 3 and the
 * records issued from them are built once at load and shared by the tests, which spread them into
 * changed copies. Small helpers fix the owner's key, the workspace and the epoch, so a case states
 * just what it changes. Refusals are mostly compared by their exact message, so these tests also
 * pin the order in which a verifier looks for faults.
 */
import assert from 'node:assert/strict'
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { test } from 'node:test'
import type { SnapshotManifest } from '../snapshot-validator.mts'
import { stableStringify } from './canonical.mts'
import {
  issueDataGeneration,
  validateRecoveryBootstrap,
  validateReplicaActivation,
  verifyDataGeneration,
} from './data-generation.mts'
import { issueDeliveryPolicy, mailboxDeliveryAllowed, verifyDeliveryPolicy } from './delivery-policy.mts'
import { validateGenerationBaseline } from './generation-baseline.mts'
import {
  assertRecoveryRole,
  createWorkspaceKeyEpoch,
  isSharedWorkspace,
  issueMembershipCertificate,
  verifyMembershipCertificate,
} from './membership.mts'
import {
  normalizeRevoked,
  sha256,
  transitionBody,
  verifyMembershipTransition,
} from './membership-transition.mts'

/**
 * Three distinct values of the SHA256 form, used both as ids and as digests. Their text order is
 * a, b, c.
 */
const HEX = { a: 'a'.repeat(64), b: 'b'.repeat(64), c: 'c'.repeat(64) }

/**
 * The device id is the SHA-256 of the signing key's DER form. Keys are new in each run, so the
 * order of two device ids changes from run to run and no test may assume it.
 */
function newDevice() {
  // Without `as const` both members would widen to string, which the typings of `export` don't
  // accept.
  const pem = { type: 'spki', format: 'pem' } as const
  const signing = generateKeyPairSync('ed25519')
  const publicKeyPem = signing.publicKey.export(pem)
  return {
    deviceId: createHash('sha256')
      .update(signing.publicKey.export({ type: 'spki', format: 'der' }))
      .digest('hex'),
    publicKeyPem,
    keyAgreementPublicKeyPem: generateKeyPairSync('x25519').publicKey.export(pem),
    // Ed25519 hashes the data itself, so the algorithm must be null. The result is a Buffer, on
    // whose `toString('base64url')` the transition test relies.
    sign: (data: string) => sign(null, Buffer.from(data), signing.privateKey),
  }
}

const owner = newDevice()
const member = newDevice()
const other = newDevice()
const ownerPublicKeyPem = owner.publicKeyPem
/**
 * Epoch 3 is repeated in `verifyCertificate` and in `generationInput`; changing it here alone
 * makes the records fail their scope.
 */
const workspace = createWorkspaceKeyEpoch({ epoch: 3 })
const { workspaceId } = workspace

/**
 * The options come last, so a test can override any member of the input.
 */
const certify = (device: typeof owner, options: object = {}) =>
  issueMembershipCertificate({ workspace, ownerIdentity: owner, device, ...options })
const ownerCertificate = certify(owner, { role: 'owner' })
/**
 * Issued without a role, which doesn't make an owner: later tests count on this certificate being
 * refused where an owner's is needed.
 */
const certificate = certify(member)
/**
 * The mailbox is closed here because that is the value that tells a policy in force from a missing
 * one.
 */
const policy = issueDeliveryPolicy({ workspaceId, ownerIdentity: owner, revision: 1, mailbox: false })

/**
 * The frontier has to name the owner's own incarnation, HEX.c; at 0 it has written nothing yet. A
 * frontier without it is refused further down.
 */
const generationInput = {
  workspaceId,
  currentGeneration: 2,
  membershipKeyEpoch: 3,
  shapeId: HEX.a,
  syncSchemaVersion: 1,
  baselineId: 'baseline',
  baselineDigest: HEX.b,
  ownerReplicaIncarnationId: HEX.c,
  frontier: { [HEX.c]: 0 },
  ownerIdentity: owner,
  ownerCertificate,
}
const generation = issueDataGeneration(generationInput)

const verifyCertificate = (value: unknown, options: object = {}) =>
  verifyMembershipCertificate(value, { ownerPublicKeyPem, workspaceId, epoch: 3, ...options })
const verifyPolicy = (value: unknown) => verifyDeliveryPolicy(value, { ownerPublicKeyPem, workspaceId })
/**
 * Takes the same `currentGeneration` as the input above. Verifying against 1 instead is a scope
 * error.
 */
const verifyGeneration = (value: unknown, options: object = {}) =>
  verifyDataGeneration(value, { ownerPublicKeyPem, workspaceId, currentGeneration: 2, ...options })

test('what an identity issued verifies with its key, and no longer after any change of a covered member', () => {
  const records: [object, (value: unknown) => object][] = [
    [certificate, verifyCertificate],
    [policy, verifyPolicy],
    [generation, verifyGeneration],
  ]
  for (const [record, verify] of records) {
    // The copy goes through JSON, as a record from another device would. Were `extra` not dropped,
    // the comparison with the issued record would fail.
    const verified = verify({ ...JSON.parse(JSON.stringify(record)), extra: 'dropped' })
    assert.deepEqual(verified, record)
    assert.ok(Object.isFrozen(verified))
    for (const [name, value] of Object.entries(record)) {
      // A number 3 becomes 4, a boolean flips, and anything else turns into text with an x at its
      // end. This also covers the signature: 64 bytes are 86 base64url characters, and with the x
      // the 87 characters decode to 65 bytes.
      const changed =
        typeof value === 'number' ? value + 1 : typeof value === 'boolean' ? !value : `${value}x`
      // A string as second argument is no expected message: any error passes, and the text appears
      // when nothing is thrown.
      assert.throws(() => verify({ ...record, [name]: changed }), `a changed ${name} was accepted`)
    }
    // A missing signature must end in the named failure, not in a type error from decoding.
    assert.throws(() => verify({ ...record, signature: undefined }), /signature is invalid/)
  }
})

// Several cases carry more than one fault, since any changed member also breaks the signature. The
// expected message tells which check comes first; for example, a revoked device is reported before
// its malformed issue time.
test('a membership certificate is refused for the first reason that holds', () => {
  const expiresAt = '2026-05-01T00:00:00.000Z'
  const expiring = certify(member, { expiresAt })
  // The version may arrive as text and comes back as the number 2. The signature still holds, so
  // the signed text is built from the number and not from what was received.
  assert.equal(verifyCertificate({ ...certificate, version: '2' }).version, 2)
  // One millisecond before the expiry still passes, while the expiry itself is refused in the
  // table below. `now` is a number here and a Date there, and both forms must work.
  verifyCertificate(expiring, { now: Date.parse(expiresAt) - 1 })
  const { keyAgreementPublicKeyPem: _, ...withoutKey } = certificate
  // The fourth case gives a well-formed PEM key of the wrong kind: the member's Ed25519 signing
  // key where an X25519 key belongs.
  const cases: [unknown, object, string][] = [
    [null, {}, 'Membership certificate scope is invalid'],
    [certificate, { epoch: 4 }, 'Membership certificate scope is invalid'],
    [withoutKey, {}, 'Membership key agreement public key is invalid'],
    [
      { ...certificate, keyAgreementPublicKeyPem: member.publicKeyPem },
      {},
      'Membership key agreement public key must be X25519',
    ],
    [
      { ...certificate, issuedAt: '' },
      { revokedDeviceIds: new Set([member.deviceId]) },
      'Membership is revoked',
    ],
    [expiring, { now: new Date(expiresAt) }, 'Membership certificate is expired or malformed'],
  ]
  for (const [value, options, message] of cases) {
    assert.throws(() => verifyCertificate(value, options), { message })
  }
  // Wrong input is refused when the certificate is issued, before anything is signed that a
  // verifier would have to turn down.
  assert.throws(() => certify(member, { role: 'guest' }), { message: 'Invalid membership role' })
  assert.throws(() => certify({ ...member, deviceId: '' }), {
    message: 'Membership certificate input is incomplete',
  })
  for (const input of [
    { workspaceId: workspaceId.toUpperCase() },
    { epoch: 0 },
    { key: new Uint8Array(31) },
  ]) {
    assert.throws(() => createWorkspaceKeyEpoch(input), { message: 'Invalid workspace key epoch' })
  }
})

test('roles decide what a device may do and whether an app counts as shared', () => {
  // `gone` is revoked from the start but becomes a member further down, which shows that a revoked
  // member doesn't make a workspace shared.
  const authority = { members: new Map([['me', {}]]), revoked: ['gone'] }
  assert.equal(isSharedWorkspace({ certificate }), true)
  assert.equal(isSharedWorkspace({ certificate: ownerCertificate, authority, localDeviceId: 'me' }), false)
  // Changes the map inside `authority`, so the next assertion sees two members, one of them
  // revoked.
  authority.members.set('gone', {})
  assert.equal(isSharedWorkspace({ authority, localDeviceId: 'me' }), false)
  // Members may come as a plain object as well as a Map.
  assert.equal(isSharedWorkspace({ authority: { members: { me: {}, you: {} } }, localDeviceId: 'me' }), true)
  // `equal` is strict here: the certificate itself comes back, not a copy.
  assert.equal(assertRecoveryRole(ownerCertificate), ownerCertificate)
  // The action handed to the check ends up in the message, and the same text is repeated for the
  // user.
  const message = 'Only a verified owner can restore Recovery points'
  assert.throws(() => assertRecoveryRole(certificate, 'restore Recovery points'), {
    code: 'NOT_OWNER',
    message,
    userMessage: message,
  })
})

test('a delivery policy belongs to its workspace, and without one the mailbox is open', () => {
  // Scope and signature are both wrong, and the scope must be the one reported.
  const foreign = { ...policy, workspaceId: 'other', signature: 'bad' }
  assert.throws(() => verifyPolicy(foreign), { message: 'Delivery policy scope is invalid' })
  // The text 'false' is not converted, unlike a certificate's version. Each change breaks the
  // signature too, so the message shows that the form is judged first.
  for (const changes of [{ version: 2 }, { revision: 0 }, { mailbox: 'false' }, { issuerDeviceId: 'me' }]) {
    assert.throws(() => verifyPolicy({ ...policy, ...changes }), { message: 'Delivery policy is invalid' })
  }
  // An empty object counts like a missing policy: the mailbox closes for the policy that says
  // false.
  assert.deepEqual([undefined, null, {}, { mailbox: true }, policy].map(mailboxDeliveryAllowed), [
    true,
    true,
    true,
    true,
    false,
  ])
})

test('only the owner starts a generation, and it follows the current one', () => {
  // The second case asks for epoch 2 with an owner certificate of epoch 3: the two must agree.
  const refusals: [object, string][] = [
    [{ ownerCertificate: certificate }, 'Only the verified workspace owner can issue a data generation'],
    [{ membershipKeyEpoch: 2 }, 'Data generation input is invalid'],
    [{ frontier: undefined }, 'Data generation frontier is invalid'],
    [{ frontier: { phone: 1 } }, 'Data generation frontier is invalid'],
  ]
  for (const [changes, message] of refusals) {
    assert.throws(() => issueDataGeneration({ ...generationInput, ...changes }), { message })
  }
  // An empty recovery id is stored as null, so a reader has one form of absence to handle.
  assert.equal(issueDataGeneration({ ...generationInput, sourceRecoveryId: '' }).sourceRecoveryId, null)
  const scope = 'Data generation scope is invalid'
  assert.throws(() => verifyGeneration(generation, { currentGeneration: 1 }), { message: scope })
  assert.throws(() => verifyGeneration(generation, { membershipKeyEpoch: 4 }), { message: scope })
  // The epoch as text is refused although its digits are right.
  assert.throws(() => verifyGeneration({ ...generation, membershipKeyEpoch: '3' }), { message: scope })
  // The signature is broken as well, so the message proves that the frontier is looked at before
  // it.
  assert.throws(() => verifyGeneration({ ...generation, frontier: { [HEX.a]: 1 }, signature: 'bad' }), {
    message: 'Data generation baseline does not bind the owner incarnation',
  })
})

test('a replica moves forward only, to an incarnation of its own', () => {
  const activation = {
    version: 1,
    workspaceId,
    deviceId: HEX.a,
    dataGeneration: 2,
    membershipKeyEpoch: 3,
    transitionId: 'transition',
    snapshotId: 'baseline',
    manifestDigest: HEX.b,
    previousReplicaIncarnationId: HEX.b,
    replicaIncarnationId: HEX.c,
  }
  // An unknown member is dropped, not refused; a baseline, tested further down, is stricter.
  assert.deepEqual(validateReplicaActivation({ ...activation, extra: 1 }, { workspaceId }), activation)
  // The first two are refused with nothing expected: generation 1, and a new incarnation equal to
  // the previous one. The last is sound in itself but belongs to another device than the expected
  // one.
  for (const [changes, expected] of [
    [{ dataGeneration: 1 }],
    [{ replicaIncarnationId: HEX.b }],
    [{}, { deviceId: HEX.b }],
  ] as const) {
    assert.throws(() => validateReplicaActivation({ ...activation, ...changes }, expected), {
      code: 'INVALID_REPLICA_ACTIVATION',
      message: 'Replica activation is missing, unsupported, stale, or foreign',
    })
  }

  const identity = (dataGeneration: number, replicaIncarnationId: string, deviceId = HEX.a) => ({
    version: 1,
    workspaceId,
    deviceId,
    dataGeneration,
    replicaIncarnationId,
  })
  // The sound case: captured in generation 2, the parent's own, and going on to generation 3 under
  // a new incarnation.
  const bootstrap = {
    version: 1,
    transitionId: 'transition',
    membershipKeyEpoch: 3,
    parent: identity(2, HEX.a),
    captured: identity(2, HEX.a),
    next: identity(3, HEX.b),
  }
  assert.deepEqual(validateRecoveryBootstrap(bootstrap, { workspaceId, membershipKeyEpoch: 3 }), bootstrap)
  const foreign = 'Recovery captured Sync identity is missing, unsupported, or foreign'
  const backward = 'Recovery runtime bootstrap does not describe a forward transition'
  // With the parent at generation 2, these are backward: a capture from 3, a next generation of 4,
  // which skips one, and a capture that already bears the next incarnation, HEX.b.
  const cases: [object, string][] = [
    [{ membershipKeyEpoch: 0 }, 'Recovery runtime bootstrap is missing, unsupported, or stale'],
    [{ captured: identity(1, HEX.a, HEX.b) }, foreign],
    [{ captured: identity(3, HEX.c) }, backward],
    [{ next: identity(4, HEX.b) }, backward],
    [{ captured: identity(1, HEX.b) }, backward],
  ]
  for (const [changes, message] of cases) {
    assert.throws(() => validateRecoveryBootstrap({ ...bootstrap, ...changes }), { message })
  }
})

test('a generation baseline has rules of its own for origins, ids and receipts', () => {
  // The receipts have to pass: 4,096 numbers from 1,000,000 to 1,004,095, far beyond the frontier
  // and from an origin that the frontier doesn't name.
  const manifest = {
    version: 1,
    snapshotVersion: 2,
    id: 'baseline',
    workspaceId,
    dataGeneration: 2,
    replicaIncarnationId: HEX.a,
    frontier: { [HEX.a]: 1 },
    sparseReceipts: { [HEX.b]: Array.from({ length: 4096 }, (_, index) => 1_000_000 + index) },
    recordCount: 0,
    chunks: [{ index: 0, sha256: HEX.c, bytes: 1 }],
    createdAt: '2026-01-02T03:04:05.678Z',
  } satisfies SnapshotManifest
  const baseline = { id: 'baseline', digest: HEX.a, shapeId: HEX.b, syncSchemaVersion: 1, manifest }
  // The unchanged baseline must pass first, or the refusals below could have another cause than
  // the change they make.
  validateGenerationBaseline(baseline)
  // Each case holds changes to the baseline, changes to its manifest and the end of the message.
  // Receipt 1 of HEX.a is refused because the frontier already covers that origin up to 1; a chunk
  // with index 1 is refused because it stands at position 0.
  const cases: [object, object, string][] = [
    [{ extra: 1 }, {}, 'has invalid or unknown fields'],
    [{ digest: 'short' }, {}, 'metadata is invalid'],
    [{}, { extra: 1 }, 'has invalid or unknown fields'],
    [{}, { id: 'other' }, 'manifest is invalid'],
    [{}, { dataGeneration: 1 }, 'manifest is invalid'],
    [{}, { frontier: {} }, 'frontier is invalid'],
    [{}, { sparseReceipts: { phone: [2] } }, 'receipts are invalid'],
    [{}, { sparseReceipts: { [HEX.a]: [1] } }, 'receipts are invalid'],
    [{}, { chunks: [] }, 'chunks are invalid'],
    [{}, { chunks: [{ index: 1, sha256: HEX.c, bytes: 1 }] }, 'chunk is invalid'],
  ]
  for (const [changes, manifestChanges, text] of cases) {
    const value = { ...baseline, manifest: { ...manifest, ...manifestChanges }, ...changes }
    assert.throws(() => validateGenerationBaseline(value), { message: `Data generation baseline ${text}` })
  }
})

test('a membership transition verifies as a whole, and each fault in it is named', () => {
  const removed = newDevice()
  // Certificates are issued for this epoch without any workspace key: the id and the number are
  // enough.
  const next = { workspaceId, epoch: 4 }
  // Taken from the real clock, because the verifier compares a transition's time with the present.
  const createdAt = new Date().toISOString()
  // The roster has to be in the order of device ids, which differs with each run's keys.
  const roster = [owner, member, other]
    .toSorted((left, right) => (left.deviceId < right.deviceId ? -1 : 1))
    .map((device) =>
      issueMembershipCertificate({
        workspace: next,
        ownerIdentity: owner,
        device,
        role: device === owner ? 'owner' : 'member',
        issuedAt: createdAt,
      }),
    )
  // The owner gets no package, so the complete set is one for each other member.
  const recipients = roster.map(({ deviceId }) => deviceId).filter((id) => id !== owner.deviceId)
  // These packages hold no encrypted content and still verify: a transition binds them by scope
  // and digest without opening them.
  const packages = Object.fromEntries(
    recipients.map((recipientDeviceId) => [
      recipientDeviceId,
      { version: 1, workspaceId, keyEpoch: 4, recipientDeviceId, ownerDeviceId: owner.deviceId },
    ]),
  )
  // The package digests are computed from the sound packages. A case that alters a package keeps
  // the old digest and so reaches the digest check.
  const valid = {
    version: 1,
    kind: 'membership-epoch',
    transitionId: 'transition',
    workspaceId,
    ownerDeviceId: owner.deviceId,
    removedDeviceId: removed.deviceId,
    priorEpoch: 3,
    newEpoch: 4,
    revokedDeviceIds: [removed.deviceId],
    members: roster,
    packageDigests: Object.fromEntries(
      Object.entries(packages).map(([id, sealed]) => [id, sha256(stableStringify(sealed))]),
    ),
    createdAt,
    packages,
  }
  // Digest and signature are made anew over the changed value. Otherwise a case could fail for its
  // digest or signature instead of the fault it is about.
  const signed = (changes: object = {}) => {
    const value = { ...valid, ...changes }
    const text = stableStringify(transitionBody(value))
    return { ...value, digest: sha256(text), signature: owner.sign(text).toString('base64url') }
  }
  const verify = (value: unknown, options: object = {}) =>
    verifyMembershipTransition(value, { ownerPublicKeyPem, expectedWorkspaceId: workspaceId, ...options })

  // Two separate calls of `signed` can be compared because Ed25519 gives the same signature for
  // the same text and key. The registered devices are a plain object here and a Map in the table.
  assert.deepEqual(
    verify(signed(), { expectedPriorEpoch: 3, registeredDevices: { [owner.deviceId]: owner } }),
    signed(),
  )
  const minutesAhead = (minutes: number) => new Date(Date.now() + minutes * 60_000).toISOString()
  // Devices' clocks may differ a little: four minutes ahead passes, six minutes are refused below.
  verify(signed({ createdAt: minutesAhead(4) }))

  const revoked = 'revocation set must be sorted and unique'
  // 'zz' sorts after any hexadecimal id, so reversing this list is sure to break its order.
  const revocations = [removed.deviceId, 'zz'].sort()
  // The optional third member holds options for the verifier. 257 copies of one certificate are
  // refused for their number before they are seen to be duplicates, and a package of epoch 3 for
  // its scope before its digest.
  const cases: [object, string, object?][] = [
    [{ version: 2 }, 'version is invalid'],
    [{ transitionId: '' }, 'ID is invalid'],
    [{ removedDeviceId: owner.deviceId }, 'cannot remove the owner'],
    [{}, 'workspace scope is invalid', { expectedWorkspaceId: 'other' }],
    [{}, 'epoch is invalid', { expectedPriorEpoch: 2 }],
    [{ createdAt: minutesAhead(6) }, 'time is invalid'],
    [{ revokedDeviceIds: revocations.toReversed() }, revoked],
    [{ revokedDeviceIds: [removed.deviceId, removed.deviceId] }, revoked],
    [{ revokedDeviceIds: ['other'] }, 'does not revoke its target'],
    [{ members: [] }, 'roster is invalid'],
    [{ members: Array(257).fill(roster[0]) }, 'roster is invalid'],
    [{ members: [roster[0], roster[0]] }, 'roster is duplicated or revoked'],
    [{ revokedDeviceIds: [removed.deviceId, member.deviceId].sort() }, 'roster is duplicated or revoked'],
    [
      {},
      'certificate does not match registered device metadata',
      { registeredDevices: new Map([[member.deviceId, other]]) },
    ],
    [{ members: roster.toReversed() }, 'roster must be sorted'],
    [{ members: roster.filter(({ role }) => role !== 'owner') }, 'owner certificate is invalid'],
    [{ packages: [] }, 'packages are invalid'],
    [{ packages: {} }, 'recipient packages are incomplete'],
    [
      { packages: { ...packages, [member.deviceId]: { ...packages[member.deviceId], keyEpoch: 3 } } },
      'sealed key scope is invalid',
    ],
    [
      { packages: { ...packages, [member.deviceId]: { ...packages[member.deviceId], iv: 'x' } } },
      'sealed key digest is invalid',
    ],
  ]
  for (const [changes, text, options] of cases) {
    assert.throws(() => verify(signed(changes), options), { message: `Membership transition ${text}` })
  }
  // Digest and signature are replaced after signing, which the table can't do, since `signed`
  // would write them anew.
  assert.throws(() => verify({ ...signed(), digest: HEX.a }), {
    message: 'Membership transition digest is invalid',
  })
  assert.throws(() => verify({ ...signed(), signature: '' }), {
    message: 'Membership transition owner signature is invalid',
  })
  // The id is the same in both arguments, so the refusal concerns its form and not a target
  // missing from the list.
  assert.throws(() => normalizeRevoked(['a/b'], 'a/b'), { message: 'Revoked device ID is invalid' })
})
