/*
 * Runs groups of test devices through changes of data generation, and checks who arrives, which
 * edits survive and which forged messages are refused. Most tests drive a MeshGroup: they prepare
 * and publish a transition on the owner, then let passes run until a condition holds. Devices are
 * stopped or cut off at chosen moments to leave an acknowledgement, an admission or a claim
 * outstanding. The last two tests work on a ReplicaIncarnationStore alone, with a temporary
 * database and a set of revoked devices that the test controls.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { signRecord } from '../../../runtime/app-sync/protocol/signed-record.mts'
import { MeshStore, openMeshDatabase } from '../database/mesh-store.ts'
import {
  generationRoles,
  prepareGeneration,
  publishGeneration,
  type Transition,
} from '../testing/generation-roles.ts'
import type { MeshDevice } from '../testing/mesh-device.ts'
import { MeshGroup } from '../testing/mesh-group.ts'
import { ReplicaIncarnationStore } from './replica-incarnations.ts'

const ids = (device: MeshDevice) => device.records().map(({ id }) => id)

/**
 * Settling before the return lets callers build on the new generation at once, without waiting for
 * the members themselves.
 */
async function nextGeneration(group: MeshGroup): Promise<Transition> {
  const [owner] = group.abc
  const transition = await prepareGeneration(owner)
  await publishGeneration(owner, transition)
  await group.settle()
  return transition
}

test('an owner and two members go to the next generation, and no edit lands in the wrong one', async () => {
  await using group = await MeshGroup.start(3, { options: generationRoles })
  const [a, b, c] = group.abc
  b.store.create('notes', { id: 'before' })
  await group.until('the first note', () => ids(a).length === 1 && group.inStep)
  // With this member away, one acknowledgement stays open after publication, which is what keeps
  // the baseline pinned further down.
  await c.stop()

  const transition = await prepareGeneration(a)
  // Written while the owner is between two generations. It waits in the owner's inbound queue and
  // is stale once generation 2 is there, so it is missing from the final list and turns up as a
  // stale-inbound-operation.
  b.store.create('notes', { id: 'too-late' })
  await group.until('the edit waiting', () =>
    a.mesh.diagnostics.inboundQueue().some(({ lastError }) => lastError === 'generation-transition-active'),
  )
  // The owner's own edit during the transition is kept, unlike the member's: it is among the three
  // notes that all devices hold at the end.
  a.store.create('notes', { id: 'meanwhile' })
  await publishGeneration(a, transition)
  // Two acknowledgements are the owner's own, stored on activation, and that of the one member
  // still running.
  await group.passesUntil('one member', () => a.mesh.generations.acknowledgements().length === 2)
  b.store.create('notes', { id: 'after' })
  await assert.rejects(
    a.mesh.generations.releaseBaseline(transition.baseline.id),
    /unacknowledged recipients/,
  )
  assert.deepEqual([a.pins.size, a.mesh.generations.retainedBaselines().length], [1, 1])

  // The return of the last member brings the missing acknowledgement, after which the pin can go.
  await c.start()
  await group.passesUntil('the end', () => group.inStep && a.pins.size === 0)
  for (const device of group.devices) {
    assert.deepEqual([device.mesh.currentGeneration(), ids(device)], [2, ['after', 'before', 'meanwhile']])
  }
  assert(a.reasons().includes('stale-inbound-operation'))
  assert.deepEqual(a.mesh.generations.retainedBaselines(), [])

  // The sender names itself truthfully but claims an incarnation id that belongs to somebody else,
  // so the refusal must come from the id and not from the signature.
  const claim = (replicaIncarnationId: string) =>
    c.mesh.inbound.receiveEnvelope(
      b.seal('sync-control', {
        syncProtocol: 4,
        dataGeneration: 2,
        kind: 'replica-incarnation',
        deviceId: b.id,
        replicaIncarnationId,
      }),
    )
  // Tried with the owner's id and with the receiver's own, as both are registered at the receiver
  // by now.
  for (const { mesh } of [a, c]) {
    const taken = mesh.incarnations.localOrigin()
    assert.deepEqual(await claim(taken), { outcome: 'rejected', code: 'INVALID_REPLICA_INCARNATION' })
  }
})

test('a forged certificate or another baseline changes nothing', async () => {
  await using group = await MeshGroup.start(3, { options: generationRoles })
  const [a, b, c] = group.abc
  const { certificate, baseline } = await prepareGeneration(a)
  // Taking the signature off gives a body that another member can sign anew: well formed, but not
  // by the owner.
  const { signature: _, ...body } = certificate
  // In turn: signed by a member, changed after signing, a manifest that no longer fits its digest,
  // and no baseline at all. The first two fail on the certificate, the others on the baseline
  // comparison.
  const forgeries = [
    { certificate: signRecord(b.membership.identity, body), baseline },
    { certificate: { ...certificate, shapeId: 'b'.repeat(64) }, baseline },
    { certificate, baseline: { ...baseline, manifest: { ...baseline.manifest, recordCount: 7 } } },
    { certificate },
  ]
  for (const forgery of forgeries) {
    const answer = await c.mesh.inbound.receiveEnvelope(b.seal('data-generation', forgery))
    assert.deepEqual(answer, { outcome: 'rejected', code: 'INVALID_DATA_GENERATION' })
  }
  // Beyond the generation number, the device must not have been left quiesced, and the app behind
  // the bridge must still be in generation 1.
  assert.deepEqual(
    [c.mesh.currentGeneration(), c.mesh.life.quiesced, (await c.bridge.syncStatus()).dataGeneration],
    [1, false, 1],
  )
})

/** An owner with two notes in generation 3, alone since it has removed the other device in generation 2. */
async function startInGeneration3(): Promise<MeshGroup> {
  const group = await MeshGroup.start(2, { options: generationRoles })
  const [owner, removed] = group.abc
  owner.write(2)
  // The order makes the case: generation 2 is certified under epoch 1, the removal raises the
  // epoch to 2, and generation 3 is certified under that. A later joiner therefore meets one
  // certificate from before its time.
  await nextGeneration(group)
  await group.remove(removed)
  await group.passesUntil('the next epoch', () => owner.mesh.authority.workspace.epoch === 2)
  await nextGeneration(group)
  return group
}

test('a joiner gets what was sent before the owner’s admission as soon as it has that', async () => {
  await using group = await startInGeneration3()
  const [owner] = group.abc
  const joiner = await group.join()
  const shapes: unknown[] = []
  // The handler is put in place before the start, so that no frame can arrive unrecorded.
  joiner.options = { handlers: { ...generationRoles(joiner).handlers, shape: (frame) => shapes.push(frame) } }
  await joiner.start()
  // Sent ahead of the admission on purpose: the joiner is still held back in generation 1 when
  // this comes, and has to get it once the admission lets it go on.
  await owner.mesh.outbox.sendDurable('shape', {}, joiner.id)
  const generationAdmission = await owner.mesh.verifier.prepareAdmission(joiner.id)
  await owner.mesh.outbox.sendDurable('membership', { generationAdmission }, joiner.id)
  await group.until('the version', () => shapes.length > 0)
})

test('a device that joins in generation 3 verifies the way there, through an epoch that it never saw', async () => {
  await using group = await startInGeneration3()
  const [owner] = group.abc
  const joiner = await group.join()
  await joiner.start()
  // The first step already needs an admission, as its certificate names epoch 1 while the
  // workspace is at 2. The joiner stays in generation 1 and reports why.
  assert.deepEqual(
    [joiner.mesh.currentGeneration(), joiner.mesh.diagnostics.status().error],
    [1, 'Awaiting the owner’s admission to a data generation of an earlier key'],
  )
  await joiner.stop()
  // Prepared and sent while the joiner is stopped, so the admission is waiting for it and
  // generation 3 is reached in the course of the next start.
  const generationAdmission = await owner.mesh.verifier.prepareAdmission(joiner.id)
  assert.throws(
    () => owner.mesh.generations.acceptGenerationAdmission(generationAdmission),
    /requires an active recipient member/,
  )
  await owner.mesh.outbox.sendDurable('membership', { generationAdmission }, joiner.id)
  await joiner.start()
  assert.equal(joiner.mesh.currentGeneration(), 3)
  // The digests are replaced under the unchanged signature, which therefore no longer covers the
  // content.
  const altered = {
    ...generationAdmission,
    transitions: generationAdmission?.transitions.map((entry) => ({ ...entry, digest: 'e'.repeat(64) })),
  }
  assert.throws(() => joiner.mesh.generations.acceptGenerationAdmission(altered), {
    code: 'INVALID_GENERATION_ADMISSION',
  })

  await owner.mesh.initialState.sendPreparedInitialState(
    joiner.id,
    await owner.mesh.initialState.prepareInitialState(),
  )
  group.endApproval(joiner)
  await group.passesUntil('the first data', () => !joiner.joining)
  joiner.write(1)
  // Three records are the owner's two from the setup and the one that the joiner has just written.
  await group.passesUntil('the joiner’s edit', () => owner.records().length === 3 && group.inStep)
})

test('a generation that is rolled back leaves its parent’s certificate, so that devices can still join', async () => {
  await using group = await MeshGroup.start(2, { options: generationRoles })
  const [a, b] = group.abc
  await nextGeneration(group)
  const incarnation = a.mesh.incarnations.localOrigin()
  // Activated but never published, so generation 3 exists on this device alone and may still be
  // rolled back.
  a.mesh.generations.activate(await prepareGeneration(a))
  a.mesh.generations.rollbackUnpublished({ parentGeneration: 2, generation: 3 })
  // The row for generation 3 is deleted by the roll-back, so the device is again the incarnation
  // it was in generation 2.
  assert.equal(a.mesh.incarnations.localOrigin(), incarnation)
  // Preparing an admission compares the history with the stored certificate, so this succeeds only
  // if the roll-back has put the certificate of generation 2 back.
  assert.equal((await a.mesh.verifier.prepareAdmission(b.id))?.generation, 2)
})

test('a member that claims the id of a device which joins later stops neither that device nor any start', async () => {
  await using group = await MeshGroup.start(2)
  const [owner, hostile] = group.abc
  // The device is created before it joins, so that its id is known early enough for another to
  // claim.
  const device = group.sharing.addDevice()
  const claim = () =>
    owner.mesh.inbound.receiveEnvelope(
      hostile.seal('sync-control', {
        ...{ syncProtocol: 4, dataGeneration: 1, kind: 'replica-incarnation' },
        ...{ deviceId: hostile.id, replicaIncarnationId: device.deviceId },
      }),
    )
  await claim()
  const joiner = await group.join(device)
  // The owner has to come up again from what it has stored, with the early claim among the things
  // it was sent.
  await owner.kill()
  await owner.start()
  await owner.mesh.initialState.sendPreparedInitialState(
    joiner.id,
    await owner.mesh.initialState.prepareInitialState(),
  )
  group.endApproval(joiner)
  await joiner.start()
  await group.passesUntil('the first data', () => !joiner.joining)
  joiner.write(1)
  await group.passesUntil('the joiner’s edit', () => owner.records().length === 1)
  // The same claim again, now that the device is a member: this time the outcome is fixed as a
  // rejection.
  assert.deepEqual(await claim(), { outcome: 'rejected', code: 'INVALID_REPLICA_INCARNATION' })
})

test('a member that writes under the id of a device which is away keeps none of its edits from a joiner', async () => {
  await using group = await MeshGroup.start(3, { options: generationRoles })
  const [owner, hostile, victim] = group.abc
  await nextGeneration(group)
  victim.write(1)
  await group.settle()
  // Read while the device still runs; the forged claim and operations below are made under this
  // id.
  const replicaIncarnationId = victim.mesh.incarnations.localOrigin()
  await victim.stop()
  // Cut off from the network and the mailbox, this member reaches the joiner only through the
  // envelopes that the test hands over itself.
  group.network.isolated.add(hostile.id)
  hostile.mesh.connect!.mailboxDelivery = () => false
  const joiner = await group.join()
  await joiner.start()
  await owner.mesh.initialState.sendPreparedInitialState(
    joiner.id,
    await owner.mesh.initialState.prepareInitialState(),
  )
  group.endApproval(joiner)
  await group.passesUntil('the first data', () => !joiner.joining)

  const { workspaceId } = joiner.mesh
  const { id: deviceId } = hostile
  const head = { syncProtocol: 4, dataGeneration: 2 }
  const claim = { ...head, kind: 'replica-incarnation', deviceId, replicaIncarnationId }
  await joiner.mesh.inbound.receiveEnvelope(hostile.seal('sync-control', claim))
  const clocks = { $exists: { lamport: 9, deviceId } }
  // The device that is away has written one note so far, so 2 and 3 are the numbers its next edits
  // would take. If the forged operations kept those places, the real ones would look like repeats.
  const operations = [2, 3].map((seq) => ({
    ...{ version: 4, workspaceId, dataGeneration: 2, deviceId, replicaIncarnationId, seq, lamport: 9 },
    ...{ id: `2:${replicaIncarnationId}:${seq}`, collection: 'forged', recordId: 'a', exists: true },
    ...{ patch: {}, clocks },
  }))
  const batch = hostile.seal('operations', { ...head, operations, frontier: {} })
  // The forged batch must really be committed, or the rest would prove nothing about undoing it.
  assert.equal((await joiner.mesh.inbound.receiveEnvelope(batch))?.outcome, 'committed')

  await group.remove(hostile)
  await victim.start()
  victim.write(3)
  await group.refresh()
  await group.settleWithRepairs()
  // Four are the one note from before the stop and the three written after the return.
  assert.equal(joiner.records().length, 4)
})

function openIncarnations(t: TestContext, revoked = new Set<string>()): ReplicaIncarnationStore {
  const folder = mkdtempSync(join(tmpdir(), 'quorlin-incarnations-'))
  const connection = openMeshDatabase(join(folder, 'mesh.sqlite'))
  // The connection is closed before its folder is removed, since some platforms refuse to delete a
  // file that is open.
  t.after(() => {
    connection.close()
    rmSync(folder, { recursive: true })
  })
  // Revocation is looked up in the shared set on each call, so a test can revoke a device after
  // the store has been opened.
  return new ReplicaIncarnationStore({
    ...{ db: new MeshStore(connection), localDeviceId: 'd'.repeat(64) },
    ...{ timestamp: () => new Date().toISOString(), isRevoked: (deviceId) => revoked.has(deviceId) },
  })
}

test('an id that one member has snatched from another goes back with its removal, and to nobody else', (t) => {
  const [victim, thief, other] = ['a', 'b', 'c'].map((letter) => letter.repeat(64)) as [
    string,
    string,
    string,
  ]
  const revoked = new Set<string>()
  const store = openIncarnations(t, revoked)
  const claim = (deviceId: string) =>
    store.register({ generation: 2, deviceId, incarnationId: 'f'.repeat(64) }).deviceId
  claim(thief)
  // Whoever comes first holds the id for as long as it isn't revoked, even against the device it
  // was taken from.
  assert.throws(() => claim(victim), /already claimed/)
  revoked.add(thief)
  // Revoking the holder doesn't open the id to everyone: a newcomer is still refused, while the
  // one that had claimed it earlier gets it.
  assert.throws(() => claim(other), /already claimed/)
  assert.equal(claim(victim), victim)
})

test('a device that has joined again counts as who it was, in whatever order one that never knew it learns that', (t) => {
  const [deviceId, activated, interim] = ['a', 'b', 'c'].map((letter) => letter.repeat(64)) as [
    string,
    string,
    string,
  ]
  const activation = {
    ...{ version: 1, workspaceId: 'an-app', deviceId, dataGeneration: 2, membershipKeyEpoch: 1 },
    ...{ transitionId: 'a-restore', snapshotId: 'a-baseline', manifestDigest: 'e'.repeat(64) },
    ...{ previousReplicaIncarnationId: 'f'.repeat(64), replicaIncarnationId: activated },
  }
  // One store has heard only of the interim id, the other of the activated one first and the
  // interim one after it. Both must end with the same active id.
  for (const heard of [[interim], [activated, interim]]) {
    const store = openIncarnations(t)
    const register = (incarnationId: string) => store.register({ generation: 2, deviceId, incarnationId })
    heard.forEach(register)
    store.commitActivation(activation)
    // Once the activation is committed, the interim id can't be registered again, so a late
    // message can't displace the activated one.
    assert.throws(() => register(interim), { code: 'INVALID_REPLICA_INCARNATION' })
    assert.equal(store.active(deviceId, 2)?.incarnationId, activated)
  }
})
