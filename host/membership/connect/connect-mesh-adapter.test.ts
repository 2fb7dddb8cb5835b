/*
 * Runs mesh adapters of an owner and its members against a test service whose clock, request
 * counts and answers the tests control. A test starts its own devices, acts through adapters, then
 * checks what other devices see, which error code comes back and which callbacks ran. Time passes
 * by advancing the service, so nothing waits for real. False answers are injected for one request
 * at a time, which shows how a heartbeat treats revocation lists that are forged, aimed at the
 * device itself or out of order.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { issueDataGeneration } from '../../../runtime/app-sync/protocol/data-generation.mts'
import { signRecord } from '../../../runtime/app-sync/protocol/signed-record.mts'
import { MAIL_LIFETIME_MS } from '../../../tests/stand-ins/connect/delivery-routes.ts'
import { canonicalSha256 } from '../../core/canonical-json.ts'
import { type Device, SharingDevices } from '../testing/sharing-devices.ts'
import type { MeshCallbacks } from './connect-mesh-adapter.ts'

/**
 * Binds a new adapter to the authority that the device holds at this moment. After a key change an
 * earlier adapter keeps the old authority, and calling this again gives one under the new key.
 */
const adapterOf = (device: Device, callbacks?: MeshCallbacks) =>
  device.connect.meshAdapter(device.workspace, device.authority(), callbacks)
const ENDPOINT = { transport: 'iroh', endpointId: 'one' }

test('a heartbeat makes a device known to its peers, and shows it online for a while', async () => {
  await using devices = await SharingDevices.start({ members: 1 })
  const { owner } = devices
  const { deviceId } = devices.member(0)
  const online = async () => (await owner.connect.status(owner.workspace)).members[1]?.online
  await adapterOf(devices.member(0)).heartbeat(ENDPOINT)
  assert.deepEqual(await adapterOf(owner).discover(), [
    { deviceId, transport: { iroh: ENDPOINT }, syncProtocol: 4, capabilitySource: 'connect' },
  ])
  assert.equal(await online(), true)
  // The member is online right after its heartbeat and no longer 120 seconds later, since it sent
  // no second one.
  devices.service.advance(120_000)
  assert.equal(await online(), false)
})

test('mail comes in pages, once, until it is acknowledged or expires; junk blocks nothing', async () => {
  await using devices = await SharingDevices.start({ members: 1 })
  const { owner } = devices
  const [sender, receiver] = [adapterOf(owner), adapterOf(devices.member(0))]
  const recipientDeviceId = devices.member(0).deviceId
  const upload = (id: string, bytes = 0) =>
    sender.uploadMailbox({
      recipientDeviceId,
      envelope: { id, filler: 'x'.repeat(bytes) },
      idempotencyKey: id,
    })
  // Goes to the client directly because the adapter serializes the envelope itself and could not
  // send broken JSON.
  await owner.connect.client.uploadMailbox({
    workspaceId: owner.workspace.workspaceId,
    keyEpoch: 1,
    dataGeneration: 1,
    senderDeviceId: owner.deviceId,
    recipientDeviceId,
    envelope: Buffer.from('{ junk'),
    idempotencyKey: 'junk',
  })
  // The repeated key a is stored once. Two envelopes of 1.5 MB do not share a page, so b is pushed
  // to the second.
  for (const id of ['a', 'a', 'b']) await upload(id, 1_500_000)
  await assert.rejects(upload('c', 2_097_152), { code: 'MAILBOX_ITEM_TOO_LARGE' })

  const first = await receiver.listMailboxPage()
  const second = await receiver.listMailboxPage({ cursor: first.nextCursor })
  // The junk entry leads the first page with an empty envelope, hence the undefined id, and does
  // not keep a from being read.
  assert.deepEqual(
    [first, second].map(({ entries }) => entries.map(({ envelope }) => envelope.id)),
    [[undefined, 'a'], ['b']],
  )
  assert.equal(second.nextCursor, null)
  // The sender's acknowledgement of mail addressed to another device removes nothing. The
  // receiver's takes away the first page, so a fresh listing equals the old second page.
  await sender.acknowledgeMailbox(second.entries.map(({ id }) => id))
  await receiver.acknowledgeMailbox(first.entries.map(({ id }) => id))
  assert.deepEqual(await receiver.listMailboxPage(), second)
  devices.service.advance(MAIL_LIFETIME_MS)
  assert.deepEqual((await receiver.listMailboxPage()).entries, [])

  await owner.connect.setMailboxDelivery(owner.workspace, false)
  const uploads = devices.service.count('POST /v1/mailbox')
  await assert.rejects(upload('d'), { code: 'MAILBOX_DELIVERY_OFF' })
  // An unchanged count shows that the adapter refused on the owner's policy before making a
  // request.
  assert.equal(devices.service.count('POST /v1/mailbox'), uploads)
})

test('a removal restarts the Mesh of those who stay and ends that of the removed', async (t) => {
  await using devices = await SharingDevices.start({ members: 2 })
  const [onMembershipTransition, onAccessRemoved] = [t.mock.fn(), t.mock.fn()]
  const [kept, removed] = [
    adapterOf(devices.member(0), { onMembershipTransition }),
    adapterOf(devices.member(1), { onAccessRemoved }),
  ]
  const checks = () => devices.service.count('GET /v1/membership-control')
  const before = checks()
  // Two checks at once share one request through the adapter's single flight.
  await Promise.all([kept.assertControl(), kept.assertControl()])
  assert.equal(checks(), before + 1)

  await devices.owner.connect.removeMember(devices.owner.workspace, devices.member(1).deviceId)
  // A refused heartbeat runs the control check itself, so both calls find a new authority and
  // report the transition, which gives the two callbacks counted below.
  for (const call of [() => kept.heartbeat(ENDPOINT), () => kept.assertControl()])
    await assert.rejects(call, { code: 'MESH_CONTROL_RESTART_REQUIRED' })
  assert.equal(onMembershipTransition.mock.callCount(), 2)
  await adapterOf(devices.member(0)).heartbeat(ENDPOINT)
  await assert.rejects(removed.assertControl(), { code: 'WORKSPACE_ACCESS_REMOVED' })
  assert.equal(onAccessRemoved.mock.calls[0]?.arguments[0].state, 'detached')
})

test('revocations need Connect’s signature; one against this device detaches a member and not an owner', async () => {
  await using devices = await SharingDevices.start({ members: 1 })
  const { owner, service } = devices
  const member = devices.member(0)
  // Has the service answer one heartbeat with its real revocation list, changed to name the given
  // device and signed again. Passing another signer forges the signature.
  const heartbeatRevoking = (device: Device, { deviceId }: Device, signer = service.store.signer) => {
    const lie = ({ revocations: { signature: _, ...body } }: { revocations: { signature: string } }) => ({
      revocations: signRecord(signer, { ...body, revokedDeviceIds: [deviceId] }),
    })
    service.misbehave('POST /v1/endpoints', { lie }, { times: 1 })
    return adapterOf(device).heartbeat(ENDPOINT)
  }
  await assert.rejects(heartbeatRevoking(owner, member, member.identity), /signature is invalid/)
  await assert.rejects(heartbeatRevoking(owner, owner), { code: 'WORKSPACE_MEMBERSHIP_REQUIRED' })
  await assert.rejects(heartbeatRevoking(member, member), { code: 'WORKSPACE_ACCESS_REMOVED' })
  // None of the three failed lists has blocked a device, and of the two devices just the member is
  // detached.
  assert.deepEqual(
    [owner, member].map((device) => [
      device.authority().revoked.size,
      device.connect.workspaceAccess(device.workspace)?.state,
    ]),
    [
      [0, undefined],
      [0, 'detached'],
    ],
  )
  await heartbeatRevoking(owner, member)
  assert.deepEqual([...owner.authority().revoked], [member.deviceId])
})

test('a Connect that lies once about revocations neither shuts out the owner nor ends sync', async () => {
  await using devices = await SharingDevices.start({ members: 1 })
  const { owner, service } = devices
  const member = devices.member(0)
  // Properly signed, but with a revision far above the real one, so the true list that follows
  // looks older than this one.
  const lie = ({ revocations: { signature: _, ...body } }: { revocations: { signature: string } }) => ({
    revocations: signRecord(service.store.signer, {
      ...body,
      authorityRevision: 1e9,
      revokedDeviceIds: [owner.deviceId],
    }),
  })
  service.misbehave('POST /v1/endpoints', { lie }, { times: 1 })
  await adapterOf(member).heartbeat(ENDPOINT)
  // The true answer now counts as stale. The heartbeat must still succeed, and the owner must
  // still be among the members.
  await adapterOf(member).heartbeat(ENDPOINT)
  assert.deepEqual([...member.authority().members.keys()].sort(), [owner.deviceId, member.deviceId].sort())
})

test('a data generation is committed by the owner, listed to a member and acknowledged', async () => {
  await using devices = await SharingDevices.start({ members: 1 })
  const { owner } = devices
  const { workspaceId } = owner.workspace
  const [digest, incarnation] = ['a'.repeat(64), 'b'.repeat(64)]
  const frontier = { [incarnation]: 0 }
  const manifest = {
    version: 1,
    snapshotVersion: 2,
    id: 'baseline',
    workspaceId,
    replicaIncarnationId: incarnation,
    dataGeneration: 2,
    recordCount: 0,
    createdAt: new Date().toISOString(),
    frontier,
    chunks: [{ index: 0, bytes: 2, sha256: digest }],
  }
  const shape = { shapeId: digest, syncSchemaVersion: 1 }
  const baseline = { id: 'baseline', digest, manifest, ...shape }
  const certificate = issueDataGeneration({
    ...shape,
    workspaceId,
    frontier,
    membershipKeyEpoch: 1,
    baselineId: 'baseline',
    baselineDigest: digest,
    ownerReplicaIncarnationId: incarnation,
    ownerIdentity: owner.identity,
    ownerCertificate: owner.authority().certificate,
  })
  const member = adapterOf(devices.member(0))
  // The digest covers certificate and baseline together. The commit returns it, and the member's
  // acknowledgement sends it back.
  const committed = {
    transitionId: certificate.transitionId,
    digest: canonicalSha256({ certificate, baseline }),
  }
  await assert.rejects(member.commitDataGeneration(certificate, baseline), { code: 'OWNER_REQUIRED' })
  // Committing the same generation again gives the same answer, so an owner whose first answer got
  // lost may repeat the call.
  for (const _ of [1, 2]) {
    assert.deepEqual(await adapterOf(owner).commitDataGeneration(certificate, baseline), {
      committed: true,
      generation: 2,
      ...committed,
    })
  }
  assert.partialDeepStrictEqual(await member.dataGenerationStatus(), { generation: 2 })
  assert.deepEqual(await member.pendingDataGenerations(1), [{ certificate, baseline }])
  assert.deepEqual(
    await member.acknowledgeDataGeneration({ ...committed, replicaIncarnationId: incarnation }),
    { acknowledged: true },
  )
})
