/*
 * Runs whole apps that share a workspace against a Connect service that a test can make hang or
 * answer wrongly, and checks opening, closing, outages, restarts, membership changes and new
 * versions. Each test begins with `shareApp`, whose owner already holds the note 'early', and
 * `join` adds further devices. Much of the work goes on in the background, so tests poll with
 * `eventually` or `allHold` instead of expecting a result at once. A fault declared with `using`
 * lasts until its block ends, so the braces decide when Connect is back.
 */
import assert from 'node:assert/strict'
import { readdirSync, rmSync, writeFileSync } from 'node:fs'
import { test } from 'node:test'
import { setTimeout } from 'node:timers/promises'
import { enterClosedWorld } from '../../tests/support/closed-world.ts'
import { Device } from '../membership/testing/sharing-devices.ts'
import { createIrohTransport } from '../mesh/transport/iroh-transport.ts'
import type { WorkspaceCollaboration } from './collaboration.ts'
import { shapeWork } from './shapes/shape-work.ts'
import { OpenApp } from './testing/open-app.ts'
import { shareApp } from './testing/shared-app.ts'

// Awaited at the top level, so it is finished before the first test is registered.
await enterClosedWorld()

test('an app that nobody shares opens while Connect is silent', async (t) => {
  const { devices, owner } = await shareApp(t)
  await owner.close()
  // Declared after the owner has closed, so that only the next opening meets the silence. A
  // hanging service gives no answer at all, and an opening that waited for one wouldn't reach the
  // assertion.
  using _silent = devices.service.misbehave('*', 'hang')
  const { collaboration } = await owner.open()
  assert.equal(collaboration.workspaceAccess.state, 'control-unavailable')
})

test('an app that nobody shares opens with its data after the device’s identity was lost', async (t) => {
  const { devices, owner, eventually } = await shareApp(t)
  const { root, identity, deviceId } = owner.device
  await owner.close()
  rmSync(identity.secretPath)
  // It uses the same root, so the app finds its old data there although the identity file is gone.
  const renewed = new Device(root, { baseUrl: devices.service.url })
  const app = await new OpenApp(renewed).open()
  try {
    await app.life.start()
    app.store.create('notes', { id: 'late' })
    assert.deepEqual(app.notes, ['early', 'late'])
    // The notes are there at once, but the certificate may still name the old device for a while
    // after the start.
    await eventually('the new identity', () => app.collaboration.membershipCertificate.deviceId !== deviceId)
  } finally {
    await app.close()
    await renewed.connect.dispose()
  }
})

test('a shared app opens although Connect answers nonsense, and syncs when that is over', async (t) => {
  const { devices, join, allHold, eventually } = await shareApp(t)
  const member = await join()
  await member.close()
  {
    // The fault ends with this block. Opening, starting and reading the local notes all have to
    // work within it, and only the sync below may need a proper answer.
    using _misrouted = devices.service.misbehave('*', { status: 404 })
    assert.equal((await member.open()).collaboration.workspaceAccess.state, 'control-unavailable')
    await member.life.start()
    await allHold([member], ['early'])
  }
  await eventually('sync', async () => (await member.status()).sync)
})

// A request to Connect waits for two minutes here.
test('a shared app closes while Connect is silent', { timeout: 60_000 }, async (t) => {
  const { devices, join, eventually } = await shareApp(t)
  const member = await join()
  await member.collaboration.mesh?.refresh()
  // Counted after a completed refresh, so a higher number later means that a new request has gone
  // out into the silence.
  const asked = devices.service.count('*', member.device.deviceId)
  using _silent = devices.service.misbehave('*', 'hang')
  // Not awaited, since its request gets no answer before the app closes.
  void member.collaboration.mesh?.refresh()
  await eventually('a request waits', () => devices.service.count('*', member.device.deviceId) > asked)
  await member.close()
})

for (const [change, operation] of [
  ['approval', 'POST /v1/joins/approve'],
  ['removal', 'POST /v1/membership-transitions'],
] as const) {
  test(`a shared app closes while Connect is silent during the ${change} of a member`, async (t) => {
    const { devices, owner, join, eventually } = await shareApp(t)
    const member = await join()
    const requestId = await devices.requestJoin(devices.addDevice())
    await owner.collaboration.connected()
    const before = devices.service.count(operation)
    // Only the one operation hangs. The join request and the connection before it have gone
    // through, so the change gets as far as this request.
    using _silent = devices.service.misbehave(operation, 'hang')
    const { collaboration } = owner
    const changing =
      change === 'approval'
        ? collaboration.approveSharingJoin(requestId)
        : collaboration.removeSharingMember(member.device.deviceId)
    // The expectation is attached before the closing starts. The rejection arrives while
    // `owner.close()` is still awaited, and without a handler by then it would count as unhandled.
    const cutOff = assert.rejects(changing, /Workspace session is closing/)
    await eventually('the request', () => devices.service.count(operation) > before)
    const begun = performance.now()
    await owner.close()
    // `stop()` aborts what still waits after STOP_PATIENCE_MS. The limit leaves room for that, but
    // not for a request that runs its full two minutes.
    assert.ok(performance.now() - begun < 8_000, 'the closing has waited for Connect')
    await cutOff
  })
}

test('a shared app that hangs is closed before its requests are overdue', async (t) => {
  const { owner, eventually } = await shareApp(t)
  const signals: AbortSignal[] = []
  const { fetch } = globalThis
  // Only requests to the app's own address hang, and all others go through. The promise never
  // settles, not even on an abort, so the closing can't rely on `fetch` to give up.
  t.mock.method(globalThis, 'fetch', (target: URL, request: RequestInit) => {
    if (target.origin !== owner.life.status().url) return fetch(target, request)
    if (request.signal) signals.push(request.signal)
    return new Promise(() => {})
  })
  void owner.collaboration.mesh?.refresh()
  await eventually('a request waits', () => signals.length > 0)
  await owner.close()
  // The expected list has the same text once for each signal caught. A signal that had run into
  // its own deadline would carry another reason, and one that was never aborted would give
  // undefined.
  assert.deepEqual(
    signals.map(({ reason }) => reason?.message),
    signals.map(() => 'Workspace session is closing'),
  )
})

test('an app closes once the version that it is saving is whole, which its next opening would disturb', async (t) => {
  const { owner } = await shareApp(t)
  const copied = Promise.withResolvers<void>()
  // Bound before the method is replaced, since the replacement calls it to do the real work.
  const run = shapeWork.run.bind(shapeWork) as (...call: unknown[]) => Promise<unknown>
  t.mock.method(shapeWork, 'run', async (...call: unknown[]) => {
    const result = await run(...call)
    if (call[0] !== 'copyShapeSource') return result
    copied.resolve()
    // A slow disk.
    await setTimeout(500)
  })
  const shared = owner.collaboration.publishSharingShape()
  // The copy is on disk now, but its step takes another 500 ms to return, so the closing falls
  // right into the middle of the publication.
  await copied.promise
  await owner.close()
  // Exactly one entry, the published version: nothing half done lies beside it. The closing has
  // waited for this through `settled()` of the publication.
  assert.deepEqual(readdirSync(owner.entry.paths.publishedShapesDir), [(await shared).shapeId])
})

test('while Connect is down local work goes on, and sync resumes when it is back', async (t) => {
  const { devices, owner, join, allHold, eventually } = await shareApp(t)
  const member = await join()
  {
    using _down = devices.service.misbehave('*', { status: 503 })
    assert.partialDeepStrictEqual(await member.status(), { remoteSyncDisabled: true, sync: null })
    await eventually('the Mesh stops', () => !member.collaboration.mesh)
    // The id 'any' is never looked up, because the call is refused for lack of access before the
    // restore begins.
    await assert.rejects(member.collaboration.restoreSharedGeneration('any'), {
      code: 'WORKSPACE_ACCESS_RESTRICTED',
    })
    member.store.create('notes', { id: 'offline' })
    assert.equal((await owner.status()).remoteSyncDisabled, true)
  }
  // A call that needs the Mesh asks Connect again itself if sync isn't allowed, so this doesn't
  // depend on the refresh that comes every 30 seconds.
  await owner.collaboration.publishSharingShape()
  await eventually('Connect is back', async () => (await member.status()).sync)
  await allHold([owner, member], ['early', 'offline'])
})

test('sync resumes when Connect is back before the Mesh has stopped', async (t) => {
  const { devices, owner, eventually } = await shareApp(t)
  const { collaboration } = owner
  const mesh = collaboration.mesh ?? assert.fail('No Mesh')
  const stop = mesh.stop.bind(mesh)
  const released = Promise.withResolvers<void>()
  // The real stop runs only once `released` resolves. Until then the old Mesh is caught in its
  // stopping, and access can come back in the meantime.
  const stopping = t.mock.method(mesh, 'stop', () => released.promise.then(stop))
  {
    using _down = devices.service.misbehave('*', { status: 503 })
    await owner.status()
    await eventually('the Mesh stops', () => stopping.mock.callCount() === 1)
  }
  // Not awaited yet: it may wait for the stop that is held back, and the test would then never get
  // to release it.
  const asking = owner.status()
  await eventually('access is known', () => collaboration.workspaceAccess.remoteSyncAllowed)
  released.resolve()
  await asking
  // A running Mesh alone proves nothing here, as it could be the old one, so it must also be
  // another object.
  await eventually('another Mesh runs', () => collaboration.mesh?.life.started && collaboration.mesh !== mesh)
})

test('the Mesh outlives restarts of the app, and goes on syncing', async (t) => {
  const { owner, join, allHold } = await shareApp(t)
  const member = await join()
  // Noted before the restarts. The edits follow after them, so they travel through Meshes that
  // have seen their app go and come back.
  const meshes = [owner, member].map(({ collaboration }) => collaboration.mesh)
  for (const app of [owner, member]) await app.life.restart()
  owner.store.create('notes', { id: 'from the owner' })
  member.store.create('notes', { id: 'from the member' })
  await allHold([owner, member], ['early', 'from the member', 'from the owner'])

  assert.deepEqual(
    [owner, member].map(({ collaboration }) => collaboration.mesh),
    meshes,
  )
})

test('what an owner asks for while the app is still starting is done once it runs', async (t) => {
  const { devices, owner, join, capture } = await shareApp(t)
  const { device } = await join()
  const pointId = await capture()
  const requestId = await devices.requestJoin(devices.addDevice())
  // Each start takes at least 300 ms this way, so the request below is made while it is still
  // under way.
  owner.beforeStart = () => setTimeout(300)
  const requests: ((app: WorkspaceCollaboration) => Promise<unknown>)[] = [
    (app) => app.resendSharingShape(device.deviceId),
    (app) => app.publishSharingShape(),
    (app) => app.restoreSharedGeneration(pointId),
    (app) => app.approveSharingJoin(requestId),
  ]
  for (const request of requests) {
    await owner.close()
    await owner.open()
    // Not awaited, because the request itself has to wait for the start. Each one gets a fresh
    // opening, or the Mesh of the round before would already be there.
    void owner.life.start()
    await request(owner.collaboration)
  }
})

test('an edit from the very moment of closing reaches a device that was off, while its writer is off', async (t) => {
  const { owner, join, run, allHold } = await shareApp(t)
  const member = await join()
  // The owner closes before the edit, and the member before the owner opens again. The two never
  // run together after the edit, so it can't come straight from its writer.
  await owner.close()
  member.store.create('notes', { id: 'last' })
  await member.close()
  await run(await owner.open())
  await allHold([owner], ['early', 'last'])
})

test('sync resumes after the Mesh could not be built while the app runs', async (t) => {
  const { owner, eventually } = await shareApp(t)
  await owner.close()
  // The function below reads this at each call, so the same opening fails to build its Mesh at
  // first and succeeds later without being opened anew.
  let diskFull = true
  const createTransport: typeof createIrohTransport = (options) => {
    if (diskFull) throw new Error('disk full')
    return createIrohTransport(options)
  }
  await owner.open({ createTransport })
  await owner.status()
  await owner.life.start()
  await eventually('the failure', () => owner.diagnostics.includes('mesh: disk full'))
  diskFull = false
  await owner.status()
  await eventually('the Mesh runs', () => owner.collaboration.mesh?.life.started)
})

test('right after a removal the owner isn’t called offline', async (t) => {
  const { owner, join } = await shareApp(t)
  // Two devices join but only the first is named. The other remains a member, so the app is still
  // shared after the removal.
  const [leaving] = [await join(), await join()]
  await owner.collaboration.removeSharingMember(leaving.device.deviceId)
  const { sync } = await owner.status()
  // The fallback text doesn't match the pattern, so a missing Mesh fails the test with a readable
  // message.
  assert.match(sync?.state ?? 'no Mesh', /^(syncing|up to date)$/)
})

test('a version on its way to a device that is away goes out again after a removal, whose new key ends the first attempt', async (t) => {
  const { owner, join, run, publish, eventually } = await shareApp(t)
  const [removed, away] = [await join(), await join()]
  // Closed before the second version is published, so that its delivery is still open when the
  // removal brings the new key.
  await away.close()
  await publish('second', [removed])
  await owner.collaboration.removeSharingMember(removed.device.deviceId)
  // Compared with false strictly, so a status without a value here doesn't end the wait.
  const isShared = async () => (await owner.status()).unpublishedChanges === false
  await eventually('the owner has nothing to share', isShared)
  // The owner is gone before the other device opens, so the version must already have been sent
  // out again.
  await owner.close()
  await run(await away.open())
  await eventually('the second version', () => away.version === 'second')
})

test('a device can be removed while the owner’s Mesh can’t run', async (t) => {
  const { owner, join } = await shareApp(t)
  const { device } = await join()
  await owner.close()
  // Building the transport throws each time, so this opening never gets a Mesh. A removal only has
  // to reach Connect, and leaves the owner as the single member.
  await owner.open({ createTransport: () => assert.fail('no Mesh') })
  await owner.life.start()
  await owner.collaboration.removeSharingMember(device.deviceId)
  assert.deepEqual([owner.collaboration.mesh, (await owner.status()).members.length], [null, 1])
})

test('a removed device stops and stays so without Connect, where a member only stops syncing', async (t) => {
  const { owner, join, allHold, eventually } = await shareApp(t)
  const [staying, removed] = [await join(), await join()]
  await owner.collaboration.removeSharingMember(removed.device.deviceId)
  // This edit is made after the removal, so its arrival at the owner shows that the remaining
  // member can sync under the new key.
  staying.store.create('notes', { id: 'new key' })
  await allHold([owner, staying], ['early', 'new key'])
  await removed.collaboration.mesh?.refresh()
  await eventually('the app stops', () => removed.notes === null)

  for (const [app, state] of [
    [removed, 'detached'],
    [staying, 'control-unavailable'],
  ] as const) {
    await app.close()
    // With no Connect client to ask, each device can tell its standing only from what it has kept
    // itself.
    assert.equal((await app.open({ connect: null })).collaboration.workspaceAccess.state, state)
  }
})

test('a member whose app is stopped for a new version or a Recovery point reports no failure', async (t) => {
  const { owner, join, publish, allHold } = await shareApp(t)
  const member = await join()
  await member.collaboration.connected()
  await member.collaboration.mesh?.refresh()

  let meanwhile: unknown
  // This runs while the app is down, just before it starts again, which is the moment when a
  // refresh pass could take the silence of the app for a failure.
  member.beforeStart = async () => {
    const mesh = member.collaboration.mesh ?? assert.fail('No Mesh')
    const { state, error } = mesh.diagnostics.status()
    // A step of every refresh pass, which fails with it.
    meanwhile ??= {
      failure: state === 'error' && error,
      step: await mesh.frontiers.compactOutbound().catch(String),
    }
  }
  await publish('second', [member])
  assert.deepEqual(meanwhile, { failure: false, step: { skipped: true } })
  owner.store.create('notes', { id: 'later' })
  await allHold([member], ['early', 'later'])

  // Cleared, or `??=` would keep the record from the new version and the capture would go
  // untested.
  meanwhile = undefined
  await member.recovery.capture({ kind: 'pre-destructive', reason: 'test' })
  assert.partialDeepStrictEqual(meanwhile, { step: { skipped: true } })
})

test('while an app is stopped or has crashed its Mesh reports no failure, and it gets the edits when it runs again', async (t) => {
  const { owner, join, allHold } = await shareApp(t)
  const member = await join()
  await member.collaboration.connected()
  // The names serve twice: as the state that the app must be in and as the id of the note written
  // meanwhile. After the first round the notes are 'early' and 'stopped', after the second
  // 'crashed' as well.
  const stops = {
    stopped: () => member.life.stop(),
    async crashed() {
      member.beforeStart = () => assert.fail('The app can’t start')
      // The restart is meant to fail here, so its rejection is swallowed.
      await member.life.restart().catch(() => {})
    },
  }
  const notes = ['early']
  for (const [name, stop] of Object.entries(stops)) {
    await stop()
    const mesh = member.collaboration.mesh ?? assert.fail('No Mesh')
    owner.store.create('notes', { id: name })
    notes.push(name)
    for (let pass = 0; pass < 2; pass++) await mesh.refreshAnew()
    assert.deepEqual([member.life.state.name, mesh.diagnostics.status().error], [name, null])
    // Takes away the hook of the crash, which would make this start fail too.
    member.beforeStart = () => {}
    await member.life.start()
    await allHold([owner, member], notes)
  }
})

test('a request that the stop of its app cuts off is no failure of the sync', async (t) => {
  const { owner, eventually } = await shareApp(t)
  const mesh = owner.collaboration.mesh ?? assert.fail('No Mesh')
  await mesh.refreshAnew()
  const { fetch } = globalThis
  t.mock.method(globalThis, 'fetch', async (target: URL, request: RequestInit) => {
    if (target.origin !== owner.life.status().url) return fetch(target, request)
    // The app stops while its request is open, and the request then fails as Node's `fetch` does
    // when a connection breaks: a TypeError with the real reason as its cause.
    await owner.life.stop()
    throw new TypeError('fetch failed', { cause: new Error('The other side has closed the connection') })
  })
  mesh.defer(() => mesh.frontiers.compactOutbound())
  // The error does get recorded, and this waits for it. What must not change is the state, checked
  // next.
  await eventually('the end of the request', () => mesh.diagnostics.status().error)
  assert.equal(mesh.diagnostics.status().state, 'up to date')
})

test('a version that arrives while a member saves a Recovery point waits for that', async (t) => {
  const { join, publish, eventually } = await shareApp(t)
  const member = await join()
  const saved = Promise.withResolvers<void>()
  const begun = Promise.withResolvers<void>()
  const point = member.life.hold('recovery point', async () => {
    begun.resolve()
    await saved.promise
  })
  await begun.promise
  // Replaced only after the test's own hold has begun, so the first call counted is that of the
  // arriving version.
  const hold = t.mock.method(member.life, 'hold').mock
  const published = publish('second', [member])
  await eventually('the version', () => hold.callCount() > 0)
  assert.equal(member.version, 'first')
  saved.resolve()
  await Promise.all([point, published])
  assert.equal(member.version, 'second')
  // Having to wait for the Recovery point must not be reported as a failed version.
  assert.deepEqual(
    member.diagnostics.filter((line) => line.startsWith('mesh-shape')),
    [],
  )
})

test('a member on which a new version doesn’t start says that others run a newer one', async (t) => {
  const { join, publish, eventually } = await shareApp(t)
  const member = await join()
  // Makes just the second version fail to start on this device, while the first keeps working.
  member.brokenVersion = 'second'
  await publish('second', [])
  await eventually('the failed start', () => member.diagnostics.some((line) => /^mesh-shape/.test(line)))
  await eventually('the word on it', async () => {
    // Each poll asks for a fresh pass, since the state can change only after the member has heard
    // from the others.
    await member.collaboration.mesh?.refreshAnew()
    const { state } = (await member.status()).sync ?? {}
    return state === 'another device runs a newer version of this app than this one'
  })
})

test('a member whose app can’t start gets the version that mends it', async (t) => {
  const { owner, join, publish, allHold } = await shareApp(t)
  const member = await join()
  await member.close()
  // The app is broken while it is closed. The version that mends it therefore has to arrive
  // although the app hasn't started once since it was opened.
  member.brokenVersion = 'first'
  writeFileSync(`${member.entry.paths.sourceDir}/quorlin.json`, 'broken')
  await member.open()
  await assert.rejects(member.life.start(), /crashed/)
  await member.status()
  await publish('second', [member])
  member.store.create('notes', { id: 'mended' })
  await allHold([owner, member], ['early', 'mended'])
})
