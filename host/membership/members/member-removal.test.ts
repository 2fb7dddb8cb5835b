/*
 * Runs whole removals between an owner, its members and a simulated Connect service, and checks
 * the epoch, key, access and job state that result. A removal commits a new epoch to Connect and
 * leaves a job on the owner's disk at `awaiting-acks`; the kept members acknowledge when they open
 * the app, and a further `processPendingRemovals` completes the job. `misbehave` cuts a call,
 * loses its answer, refuses it or alters what it returns, and the tests show whether the removal
 * is then resumed, abandoned or refused.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { test } from 'node:test'
import { signRecord } from '../../../runtime/app-sync/protocol/signed-record.mts'
import type { Fault } from '../../../tests/stand-ins/connect/connect-service.ts'
import { listTransitionJobPaths, readMembershipTransitionJob } from '../authority/transition-jobs.ts'
import { transitionJobsFolder } from '../connect/control-refresh.ts'
import { type Device, SharingDevices } from '../testing/sharing-devices.ts'

/**
 * The call with which a removal takes effect at Connect. Until it has been taken, the old epoch
 * still holds.
 */
const COMMIT = 'POST /v1/membership-transitions'
/**
 * Made by the owner after its own activation, and by a kept member once it has taken up the new
 * epoch.
 */
const ACKNOWLEDGE = 'POST /v1/membership-transitions/ack'

/**
 * Opening the app is also how a device catches up with removals and acknowledges them, so it is a
 * step in these tests and not just a check.
 */
const openApp = (device: Device) => device.connect.prepareWorkspaceForSession(device.workspace)
const remove = ({ owner }: SharingDevices, { deviceId }: Device) =>
  owner.connect.removeMember(owner.workspace, deviceId)
const jobPaths = ({ owner }: SharingDevices) => listTransitionJobPaths(transitionJobsFolder(owner.workspace))
const jobStates = (devices: SharingDevices) =>
  jobPaths(devices).map((path) => readMembershipTransitionJob(path)?.state)

test('the others go on in the next epoch, and the removed device is out for good', async () => {
  await using devices = await SharingDevices.start({ members: 2 })
  const { owner, service } = devices
  const [kept, removed] = [devices.member(0), devices.member(1)]
  // A workspace starts at epoch 1, so one removal gives 2. Only the kept member's acknowledgement
  // is outstanding; the owner's own is not among those awaited.
  assert.partialDeepStrictEqual(await remove(devices, removed), {
    keyEpoch: 2,
    pendingAcknowledgements: [kept.deviceId],
  })
  assert.deepEqual(jobStates(devices), ['awaiting-acks'])

  // This has to come before the kept device opens the envelope below: `open` refuses an envelope
  // whose `keyEpoch` differs from the device's own epoch.
  assert.equal((await openApp(kept)).authority.workspace.epoch, 2)
  const envelope = owner
    .crypto()
    .seal({ type: 'operations', payload: 'later', senderIdentity: owner.identity })
  assert.equal(kept.crypto().open(envelope).payload, 'later')
  // The removed device is still at epoch 1, so `open` stops at the comparison of `keyEpoch`,
  // before any decryption. The next assertion shows that the key itself has changed too.
  assert.throws(() => removed.crypto().open(envelope), { code: 'INVALID_ENVELOPE' })
  assert.notDeepEqual(owner.authority().workspace.key, removed.authority().workspace.key)
  await owner.connect.processPendingRemovals()
  assert.deepEqual(jobStates(devices), ['completed'])

  assert.partialDeepStrictEqual((await openApp(removed)).access, { state: 'detached', runtimeAllowed: false })
  // From here the count must not grow. A device that knows it is out can restart, process
  // removals, show its status and refuse to prepare the workspace without asking Connect.
  const asked = service.count('*', removed.deviceId)
  const connect = await (await removed.restart()).initialize()
  await connect.processPendingRemovals()
  assert.equal((await openApp(removed)).access.detached, true)
  assert.partialDeepStrictEqual(await connect.status(removed.workspace), {
    state: 'access removed',
    membershipControl: { keyEpoch: 1, revokedDeviceIds: [removed.deviceId] },
  })
  await assert.rejects(connect.prepareWorkspace(removed.workspace), { code: 'WORKSPACE_ACCESS_REMOVED' })
  assert.equal(service.count('*', removed.deviceId), asked)

  // The new request comes from the same identity and so carries the same device id, which the
  // owner finds among the revoked. The request is declined at Connect, where the joining side then
  // reads `rejected`.
  const requestId = await devices.requestJoin(removed)
  await assert.rejects(devices.approve(requestId), { code: 'JOIN_IDENTITY_REMOVED' })
  assert.equal((await connect.joinStatus(requestId)).status, 'rejected')
})

/** Where the owner stops; `rewind` stands for a kill between a step and the write of its job's state. */
const INTERRUPTIONS: {
  name: string
  operation: string
  /**
   * `cut` stops the call before Connect has acted on it, `lose-answer` only afterwards. The owner
   * sees a failure both times, but in the second case the step has been taken.
   */
  fault: Fault
  rewind?: string
  /**
   * Also puts the authority file back to its content from before the removal, as if the new epoch
   * had never been activated on this device.
   */
  oldAuthority?: true
}[] = [
  { name: 'before the commit', operation: COMMIT, fault: 'cut' },
  { name: 'before it hears of the commit', operation: COMMIT, fault: 'lose-answer' },
  {
    name: 'before its own activation',
    operation: ACKNOWLEDGE,
    fault: 'cut',
    rewind: 'connect-committed',
    oldAuthority: true,
  },
  {
    name: 'before it notes its activation',
    operation: ACKNOWLEDGE,
    fault: 'cut',
    rewind: 'connect-committed',
  },
  { name: 'before its acknowledgement', operation: ACKNOWLEDGE, fault: 'cut' },
  { name: 'before it notes its acknowledgement', operation: ACKNOWLEDGE, fault: 'lose-answer' },
]

for (const { name, operation, fault, rewind, oldAuthority } of INTERRUPTIONS) {
  test(`an owner cut off ${name} finishes after the next start, without opening the app`, async () => {
    await using devices = await SharingDevices.start({ members: 2 })
    const { owner } = devices
    const authorityFile = owner.workspace.paths.meshAuthorityPath
    const before = readFileSync(authorityFile)
    // The fault is spent after one call, so the same call gets through once the owner has
    // restarted.
    devices.service.misbehave(operation, fault, { times: 1 })
    await assert.rejects(remove(devices, devices.member(1)))
    const [path = ''] = jobPaths(devices)
    // Only the state is changed; the rest of the job stays that of the interrupted removal.
    if (rewind) writeFileSync(path, JSON.stringify({ ...readMembershipTransitionJob(path), state: rewind }))
    if (oldAuthority) writeFileSync(authorityFile, before)

    await (await owner.restart()).initialize()
    // `processed: 1` is the interrupted job. It still needs the kept member's acknowledgement, so
    // the member opens the app before the second pass completes it.
    assert.deepEqual(await owner.connect.processPendingRemovals(), { processed: 1, failed: 0, failures: [] })
    assert.equal(owner.authority().workspace.epoch, 2)
    assert.deepEqual((await openApp(devices.member(0))).authority.workspace, owner.authority().workspace)
    await owner.connect.processPendingRemovals()
    assert.deepEqual(jobStates(devices), ['completed'])
  })
}

test('an owner put back to a backup from before a removal makes the new key again, and tells of an older one', async () => {
  await using devices = await SharingDevices.start({ members: 3 })
  const { owner } = devices
  const authorityFile = owner.workspace.paths.meshAuthorityPath
  const before = readFileSync(authorityFile)
  // The jobs are deleted along with the newer authority file. A job left on disk would let the
  // owner resume from its own notes, and the test is about learning of the removal from Connect.
  const putBack = async () => {
    writeFileSync(authorityFile, before)
    rmSync(transitionJobsFolder(owner.workspace), { recursive: true })
    await owner.restart()
  }
  await remove(devices, devices.member(1))
  await putBack()
  // The backup is at epoch 1, yet the result is 3: the owner first takes up the removal that
  // Connect has on record, as epoch 2, and then makes its own.
  assert.equal((await remove(devices, devices.member(2))).keyEpoch, 3)
  assert.deepEqual((await openApp(devices.member(0))).authority.workspace, owner.authority().workspace)

  await putBack()
  // Two transitions are on record by now. With another `transitionId` the first becomes one whose
  // key the owner can't make again, which is why opening ends in `WORKSPACE_KEY_LOST`.
  const earlier = ([first, second]: { transitionId: string }[]) => [
    { ...first, transitionId: randomUUID() },
    second,
  ]
  devices.service.misbehave('GET /v1/membership-transitions', { lie: earlier })
  await assert.rejects(owner.connect.status(owner.workspace), {
    userMessage: /from before a device was removed/,
  })
  // `catch` hands the error back as a value so that its code can be compared. A call that went
  // through would not have this code and would fail the assertion.
  assert.equal(
    (await owner.connect.prepareWorkspaceForSession(owner.workspace).catch((error) => error)).code,
    'WORKSPACE_KEY_LOST',
  )
})

test('an owner put back to a backup from before two approvals can remove both devices', async () => {
  await using devices = await SharingDevices.start({ members: 1 })
  const { owner } = devices
  const [kept, authorityFile] = [devices.member(0), owner.workspace.paths.meshAuthorityPath]
  const before = readFileSync(authorityFile)
  const [first, second] = [await devices.addMember(), await devices.addMember()]
  // The backup's roster lacks both new devices, although Connect lists them.
  writeFileSync(authorityFile, before)
  await owner.restart()
  // Removing `first` alone would leave `second` to receive the new key, and the owner doesn't know
  // that device.
  await assert.rejects(remove(devices, first), { userMessage: /this device doesn’t know it/ })
  // This one removal takes out both devices: the epoch goes from 1 to 2 in a single step, and both
  // ids end up revoked.
  assert.equal((await remove(devices, second)).keyEpoch, 2)
  assert.deepEqual([...owner.authority().revoked].sort(), [first.deviceId, second.deviceId].sort())
  assert.equal((await openApp(kept)).authority.workspace.epoch, 2)
  for (const removed of [first, second]) assert.equal((await openApp(removed)).access.detached, true)
})

test('a removal whose answer got lost has succeeded when it is asked for again', async () => {
  await using devices = await SharingDevices.start({ members: 2 })
  devices.service.misbehave(COMMIT, 'lose-answer', { times: 1 })
  await assert.rejects(remove(devices, devices.member(1)))
  // Connect took the first commit, and only its answer was lost. The repetition gives epoch 2 and
  // not 3, so it finishes the same removal instead of beginning another.
  assert.partialDeepStrictEqual(await remove(devices, devices.member(1)), {
    keyEpoch: 2,
    pendingAcknowledgements: [devices.member(0).deviceId],
  })
})

test('a member cut off before its acknowledgement gives it at the next opening', async () => {
  await using devices = await SharingDevices.start({ members: 2 })
  await remove(devices, devices.member(1))
  devices.service.misbehave(ACKNOWLEDGE, 'cut', { times: 1 })
  // The new epoch is in place before the acknowledgement is sent. When that call fails, the member
  // reports Connect as unavailable but does not fall back to epoch 1.
  assert.partialDeepStrictEqual(await openApp(devices.member(0)), {
    access: { code: 'WORKSPACE_CONTROL_UNAVAILABLE' },
    authority: { workspace: { epoch: 2 } },
  })
  // The fault is spent, so this opening delivers the acknowledgement that the owner's job waits
  // for.
  await openApp(devices.member(0))
  await devices.owner.connect.processPendingRemovals()
  assert.deepEqual(jobStates(devices), ['completed'])
})

test('a wrong clock, the owner’s or a member’s, keeps no device from being removed', async () => {
  await using devices = await SharingDevices.start({ members: 1 })
  const { owner, service } = devices
  const kept = devices.member(0)
  // Hours by which each clock is ahead of Connect's, with minus for behind. The 48 hours are far
  // beyond `MESH_CLOCK_SKEW_MS`, which is 300,000 ms or 5 minutes.
  const hoursAhead: [owner: number, member: number][] = [
    [-48, 0],
    [48, 0],
    [0, -48],
    [0, 48],
  ]
  for (const [ownerHours, memberHours] of hoursAhead) {
    await owner.restart({ now: () => service.now() + ownerHours * 3_600_000 })
    await kept.restart({ now: () => service.now() + memberHours * 3_600_000 })
    // The device is added while the clock is wrong, so the approval has to work under it as well
    // as the removal.
    const { keyEpoch } = await remove(devices, await devices.addMember())
    assert.equal((await openApp(kept)).authority.workspace.epoch, keyEpoch)
  }
})

test('a device that missed 40 removals catches up at one opening', async () => {
  await using devices = await SharingDevices.start({ members: 1 })
  // The kept member opens nothing during the loop. Each turn adds one device and removes it, so
  // the epoch ends at 1 + 40 = 41 with 40 ids revoked.
  for (let count = 0; count < 40; count++) await remove(devices, await devices.addMember())
  const { authority, access } = await openApp(devices.member(0))
  assert.deepEqual([access.state, authority.workspace.epoch, authority.revoked.size], ['active', 41, 40])
  assert.deepEqual(authority.workspace, devices.owner.authority().workspace)
})

test('a transition that Connect refuses for good is abandoned, and the app still opens', async () => {
  await using devices = await SharingDevices.start({ members: 1 })
  const refusal = devices.service.misbehave(COMMIT, { status: 409, code: 'ROSTER_CHANGED', text: 'Not so.' })
  await assert.rejects(remove(devices, devices.member(0)), { code: 'ROSTER_CHANGED', userMessage: 'Not so.' })
  // A refusal is an answer from Connect, unlike a call that was cut, so the job is given up and
  // not kept for another try.
  assert.deepEqual(jobStates(devices), ['abandoned'])
  assert.partialDeepStrictEqual(await openApp(devices.owner), {
    access: { state: 'active' },
    authority: { workspace: { epoch: 1 } },
  })
  refusal.end()
  // The abandoned job used up no epoch and blocks nothing: the new removal goes from 1 to 2.
  assert.equal((await remove(devices, devices.member(0))).keyEpoch, 2)
})

test('a refused repetition of a commit that Connect has taken is not abandoned', async () => {
  await using devices = await SharingDevices.start({ members: 1 })
  devices.service.misbehave(COMMIT, 'lose-answer', { times: 1 })
  await assert.rejects(remove(devices, devices.member(0)))
  // This refusal meets only the repetition, for the first commit was taken. Giving up the job now
  // would leave the owner at epoch 1 while Connect is at 2.
  devices.service.misbehave(COMMIT, { status: 409, code: 'TRANSITION_CONFLICT' })
  assert.equal((await openApp(devices.owner)).authority.workspace.epoch, 2)
  // The removed device was the only member besides the owner, so there is no acknowledgement to
  // wait for.
  assert.deepEqual(jobStates(devices), ['completed'])
})

test('the new key is not sealed to a device or a key that only Connect vouches for', async () => {
  await using devices = await SharingDevices.start({ members: 2 })
  const stranger = devices.addDevice().identity.publicMetadata
  const { keyAgreementPublicKeyPem } = stranger
  // The first lie lists a device that the owner never approved. The second keeps a listed device's
  // id but puts the stranger's key agreement key in place of its own.
  const lies = [
    (members: object[]) => [...members, stranger],
    (members: object[]) => members.with(1, { ...members[1], keyAgreementPublicKeyPem }),
  ]
  for (const lie of lies) {
    devices.service.misbehave('GET /v1/members', { lie }, { times: 1 })
    await assert.rejects(remove(devices, devices.member(1)), { userMessage: /this device doesn’t know it/ })
  }
  // No job exists, so the refusal came before the removal had begun.
  assert.deepEqual(jobStates(devices), [])
})

test('a device that only Connect has blocked is shown as that, and removed by a new key', async () => {
  await using devices = await SharingDevices.start({ members: 2 })
  const { owner, service } = devices
  const [kept, blocked] = [devices.member(0), devices.member(1)]
  const mesh = owner.connect.meshAdapter(owner.workspace, owner.authority())
  // An id with the length of a real one that belongs to no member. It must turn up neither in the
  // status nor among the ids that the removal revokes.
  const invented = 'f'.repeat(64)
  // The old signature is left out and the altered list is signed anew by the service's own signer,
  // so the owner takes it as Connect's word.
  const revoke = ({ revocations: { signature, ...body } }: { revocations: Record<string, unknown> }) => ({
    revocations: signRecord(service.store.signer, {
      ...body,
      revokedDeviceIds: [blocked.deviceId, invented],
    }),
  })
  service.misbehave('POST /v1/endpoints', { lie: revoke }, { times: 1 })
  // The heartbeat calls `/v1/endpoints` and so brings the altered list to the owner.
  await mesh.heartbeat({ transport: 'iroh' })
  const { members } = await owner.connect.status(owner.workspace)
  assert.deepEqual(
    members.map(({ deviceId, state }) => [deviceId, state]),
    [
      [owner.deviceId, undefined],
      [kept.deviceId, undefined],
      [blocked.deviceId, 'blocked by Connect'],
    ],
  )

  const refusal = service.misbehave(COMMIT, { status: 409, code: 'ROSTER_CHANGED', text: 'Not so.' })
  await assert.rejects(remove(devices, blocked), { userMessage: 'Not so.' })
  refusal.end()
  assert.equal((await remove(devices, blocked)).keyEpoch, 2)
  // Removing a device that is already out gives epoch 2 again and starts no further epoch.
  assert.equal((await remove(devices, blocked)).keyEpoch, 2)
  assert.deepEqual([...owner.authority().revoked], [blocked.deviceId])
  assert.equal((await openApp(kept)).authority.workspace.epoch, 2)
})

test('devices that Connect blocks but still lists keep nobody from being removed, nor each other', async () => {
  await using devices = await SharingDevices.start({ members: 4 })
  const { owner, service } = devices
  // `kept` stays throughout, `other` is removed without having been blocked, and the remaining two
  // are blocked first and removed after it.
  const [kept, other, ...blocked] = [0, 1, 2, 3].map((index) => devices.member(index)) as [Device, Device]
  const blockAll = async () => {
    const block = ({ revocations: { signature, ...body } }: { revocations: Record<string, unknown> }) => ({
      revocations: signRecord(service.store.signer, {
        ...body,
        revokedDeviceIds: (blocked as Device[]).map(({ deviceId }) => deviceId).sort(),
      }),
    })
    // `using` ends the lie when `blockAll` returns, so the loop sets it up again before each
    // removal.
    using _lie = service.misbehave('POST /v1/endpoints', { lie: block })
    await owner.connect.meshAdapter(owner.workspace, owner.authority()).heartbeat({ transport: 'iroh' })
  }
  // Indices 0, 1 and 2 give epochs 2, 3 and 4: each removal is a step of its own, even while other
  // devices are blocked.
  for (const [index, device] of [other, ...(blocked as Device[])].entries()) {
    await blockAll()
    assert.equal((await remove(devices, device)).keyEpoch, index + 2)
  }
  assert.deepEqual([...owner.authority().members.keys()].sort(), [owner.deviceId, kept.deviceId].sort())
  assert.equal((await openApp(kept)).authority.workspace.epoch, 4)
})

test('a removal that would shut out a member which Connect leaves out is refused, with its name', async () => {
  await using devices = await SharingDevices.start({ members: 2 })
  const [left, removed] = [devices.member(0), devices.member(1)]
  const { registry, workspace } = devices.owner
  registry.nameDevice(workspace.localWorkspaceId, left.deviceId, 'Anna’s laptop')
  // Connect's list now lacks a member that the owner's roster has. Going on would leave that
  // member without the new key.
  const lie = (members: { deviceId: string }[]) =>
    members.filter(({ deviceId }) => deviceId !== left.deviceId)
  devices.service.misbehave('GET /v1/members', { lie })
  await assert.rejects(remove(devices, removed), { userMessage: /doesn’t list “Anna’s laptop”/ })
  assert.deepEqual(jobStates(devices), [])
})

test('the limit of revoked devices is told to the person', async () => {
  await using devices = await SharingDevices.start({ members: 1 })
  const authority = devices.owner.authority()
  // With 256 ids in the set, removing the member would make it 257.
  for (let count = 0; count < 256; count++) authority.revoked.add(`device-${count}`)
  authority.persist()
  await assert.rejects(remove(devices, devices.member(0)), {
    userMessage: 'Membership transition revocation set is invalid',
  })
})

test('a history that Connect withholds or alters is refused, and nothing of it is applied', async () => {
  await using devices = await SharingDevices.start({ members: 3 })
  await remove(devices, devices.member(1))
  await remove(devices, devices.member(2))
  // Two transitions are on record, to epochs 2 and 3. The empty page hides both, the sliced one
  // starts with a step that doesn't follow on the member's epoch 1, and the changed `createdAt` no
  // longer fits the digest.
  const lies: [(page: object[]) => unknown, RegExp][] = [
    [() => [], /stale or conflicts with Connect control state/],
    [(page) => page.slice(1), /history is not adjacent/],
    [([first]) => [{ ...first, createdAt: '2020-01-01T00:00:00Z' }], /digest is invalid/],
  ]
  for (const [lie, message] of lies) {
    using _fault = devices.service.misbehave('GET /v1/membership-transitions', { lie })
    await assert.rejects(openApp(devices.member(0)), message)
    // Still epoch 1 after each lie, so the page is checked before any step of it takes effect.
    assert.equal(devices.member(0).authority().workspace.epoch, 1)
  }
})
