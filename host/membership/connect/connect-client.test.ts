import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { describe, test } from 'node:test'
import { SYNC_WIRE_LIMITS } from '../../../runtime/app-sync/protocol/wire.mts'
import { ConnectService, type Fault } from '../../../tests/stand-ins/connect/connect-service.ts'
import { CodedError } from '../../core/coded-error.ts'
import { redactSecretValues } from '../../core/redaction.ts'
import { globalPaths } from '../../workspaces/paths.ts'
import { memoryKeyring, SharingDevices } from '../testing/sharing-devices.ts'
import { classifyConnectError } from './connect-errors.ts'
import { retryAfterDelayMs } from './connect-http.ts'

const ENROL = 'POST /v1/devices/enroll'
const MEMBERS = 'GET /v1/members'

describe('enrolment', () => {
  test('happens once; the next start uses the saved token, which is stored sealed and never shown', async () => {
    await using devices = await SharingDevices.start()
    const { owner, service } = devices
    const { authToken } = await owner.connect.client.enroll()
    await (await owner.restart()).initialize()
    await owner.connect.client.listMembers(owner.workspace)
    // One enrolment in all, although `enroll` was called again and the client was restarted.
    assert.equal(service.count(ENROL), 1)
    assert(!readFileSync(globalPaths(owner.root).connectPath, 'utf8').includes(authToken))
    assert(!redactSecretValues(`sent ${authToken}`).includes(authToken))
  })

  test('a forgotten token is enrolled again, once for twenty calls', async () => {
    await using devices = await SharingDevices.start()
    const { connect, workspace } = devices.owner
    devices.service.forgetTokens()
    // The owner was enrolled once when the devices started. Twenty calls that find the token
    // forgotten must share a single new enrolment, which makes two.
    await Promise.all(Array.from({ length: 20 }, () => connect.client.listMembers(workspace)))
    assert.equal(devices.service.count(ENROL), 2)

    // Now the service refuses every token. The client enrols once more, from two to three, and
    // then passes the error on instead of going round in a loop.
    devices.service.misbehave(MEMBERS, { status: 401, code: 'UNAUTHORIZED' })
    await assert.rejects(connect.client.listMembers(workspace), { code: 'UNAUTHORIZED' })
    assert.equal(devices.service.count(ENROL), 3)
  })

  test('a service with another key than the pinned or the first seen gets no token', async () => {
    await using devices = await SharingDevices.start()
    await using other = await ConnectService.start()
    const pinned = devices.addDevice({
      baseUrl: other.url,
      pinnedSigningKeyFingerprint: devices.service.fingerprint,
    })
    // The first device has the fingerprint of one service pinned but the address of another. The
    // second has already met the first service and is sent to the other after a restart.
    for (const connect of [pinned.connect, await devices.owner.restart({ baseUrl: other.url })]) {
      await assert.rejects(connect.redeemCode('0000000000'), { code: 'CONNECT_IDENTITY_MISMATCH' })
      await assert.rejects(connect.initialize(), { code: 'CONNECT_IDENTITY_MISMATCH' })
    }
    // All that the wrong service received were status requests, so neither a code nor a token went
    // there.
    assert.equal(other.count('*'), other.count('GET /v1/status'))
  })

  test('a device whose keyring was reset draws another token, and gives it only to the service it knows', async () => {
    await using devices = await SharingDevices.start()
    await using other = await ConnectService.start()
    const { owner, service } = devices
    const earlier = await owner.connect.client.enroll()
    // An empty keyring cannot open the token that was sealed under the earlier one. The known
    // identity of the service must survive that loss, so the wrong address is still refused.
    const keyring = memoryKeyring()
    const misled = await owner.restart({ keyring, baseUrl: other.url })
    await assert.rejects(misled.client.enroll(), { code: 'CONNECT_IDENTITY_MISMATCH' })

    const { client } = await owner.restart({ keyring })
    await client.createInvite(owner.workspace)
    assert.notEqual((await client.enroll()).authToken, earlier.authToken)
    await (await owner.restart({ keyring })).initialize()
    assert.deepEqual([service.count(ENROL), other.count(ENROL)], [2, 0])
  })

  test('a redirect is not followed', async () => {
    await using devices = await SharingDevices.start()
    await using elsewhere = await ConnectService.start()
    // A 307 keeps the method and the body, so following it would send the whole enrolment to the
    // other address.
    devices.service.misbehave(ENROL, {
      status: 307,
      headers: { location: `${elsewhere.url}/v1/devices/enroll` },
    })
    await assert.rejects(devices.addDevice().connect.client.enroll())
    assert.equal(elsewhere.count('*'), 0)
  })

  test('a credential that can’t be used is reported and left as it is', async () => {
    await using devices = await SharingDevices.start()
    const file = globalPaths(devices.owner.root).connectPath
    const sound = readFileSync(file, 'utf8')
    // The keyring can be missing from the start, or say that it is available and then fail at
    // decryption. The two give different codes.
    const locked = { ...memoryKeyring(), available: async () => false }
    const lockedMeanwhile = {
      ...memoryKeyring(),
      decryptString: () => Promise.reject(new CodedError('NO_KEYRING', 'The keyring is missing or locked')),
    }
    const cases = [
      [sound, locked, 'KEYRING_UNAVAILABLE'],
      [sound, lockedMeanwhile, 'NO_KEYRING'],
      ['{', undefined, 'CONNECT_CREDENTIAL_INVALID'],
      [sound.replace('"version": 1', '"version": 2'), undefined, 'CONNECT_RESPONSE_INVALID'],
    ] as const
    // `enroll` rejects, while `initialize` resolves and reports the service as unavailable. The
    // file must come out unchanged, since a keyring that is only locked may open the credential
    // later.
    for (const [text, keyring, code] of cases) {
      writeFileSync(file, text)
      const connect = await devices.owner.restart({ keyring })
      await assert.rejects(connect.client.enroll(), { code })
      assert.equal((await connect.initialize()).serviceStatus.available, false)
      assert.equal(readFileSync(file, 'utf8'), text)
    }
    // A new device with a locked keyring does not even ask for a token. The one enrolment counted
    // is the owner's from the start.
    await assert.rejects(devices.addDevice({ keyring: locked }).connect.client.enroll(), {
      code: 'KEYRING_UNAVAILABLE',
    })
    assert.equal(devices.service.count(ENROL), 1)
  })
})

describe('a failing service', () => {
  // The clock stands still until a test advances it, and the fixed random value makes each delay
  // predictable to the millisecond. Enrolling first keeps that request out of the back-off that
  // follows.
  async function withFullBackOff() {
    const start = Date.now()
    const devices = await SharingDevices.start({ now: () => start })
    const { client } = await devices.owner.restart({ random: () => 1 })
    await client.enroll()
    return { devices, client, members: () => client.listMembers(devices.owner.workspace) }
  }

  test('gets one attempt for each period, and the periods double up to a minute', async () => {
    const { devices, members } = await withFullBackOff()
    await using _ = devices
    const { service } = devices
    const outage = service.misbehave('*', 'cut')
    // Three calls at once, all of which must fail; the count then shows how many of them reached
    // the service.
    const burst = () => Promise.all([members, members, members].map((call) => assert.rejects(call())))
    await assert.rejects(members())
    // The first failure makes the count 1. After 1999 ms a burst sends nothing, and one
    // millisecond later exactly one of its three calls goes out, so the count is 2 and the next
    // wait is 4 seconds. After 32 seconds doubling would give 64, but the wait stays at 60.
    for (const [index, seconds] of [2, 4, 8, 16, 32, 60, 60].entries()) {
      service.advance(seconds * 1000 - 1)
      await burst()
      assert.equal(service.count(MEMBERS), index + 1)
      service.advance(1)
      await burst()
      assert.equal(service.count(MEMBERS), index + 2)
    }
    outage.end()
    service.advance(60_000)
    await members()
    await Promise.all([members(), members()])
  })

  test('is asked again at once when the clock has been set back', async () => {
    const { devices, members } = await withFullBackOff()
    await using _ = devices
    const outage = devices.service.misbehave('*', 'cut')
    await assert.rejects(members())
    // The end of the wait now lies an hour ahead. Without regard for a clock that went back, the
    // client would stay silent for that hour; the second request shows that it asks at once.
    devices.service.advance(-3_600_000)
    await assert.rejects(members())
    assert.equal(devices.service.count(MEMBERS), 2)
    outage.end()
    devices.service.advance(60_000)
    await members()
  })

  test('is believed about when to come back, and any answer lets calls overlap again', async () => {
    const { devices, client, members } = await withFullBackOff()
    await using _ = devices
    // The refusal of an invite holds back member calls too, for the 5 seconds the service asked
    // for: at 4999 ms they fail with the 503 from before, at 5000 they go through.
    devices.service.misbehave('POST /v1/invites', { status: 503, headers: { 'retry-after': '5' } })
    await assert.rejects(client.createInvite(devices.owner.workspace))
    devices.service.advance(4999)
    await assert.rejects(members(), { status: 503 })
    devices.service.advance(1)
    await members()
    await Promise.all([members(), members()])

    // Taken at 1000 ms after the epoch: 600 seconds are cut to a minute, and the date at 3 seconds
    // leaves 2000 ms. A negative, wordy or empty header gives null.
    const headers = ['600', 'Thu, 01 Jan 1970 00:00:03 GMT', '-1', 'soon', '']
    assert.deepEqual(
      headers.map((header) => retryAfterDelayMs(header, 1000)),
      [60_000, 2000, null, null, null],
    )
  })

  test('holds up nothing else when only its mailbox refuses, but all when it is away', async () => {
    const { devices, client, members } = await withFullBackOff()
    await using _ = devices
    const { service, owner } = devices
    const read = () => client.listMailboxPage(owner.workspace)
    const acknowledge = () => client.acknowledgeMailbox({ ids: [] })
    const fault = { status: 429, headers: { 'retry-after': '5' } }
    const busy = service.misbehave('GET /v1/mailbox', fault)
    await assert.rejects(read(), { status: 429 })
    service.advance(4999)
    await assert.rejects(read(), { status: 429 })
    // The second read failed with the same status but was never sent.
    assert.equal(service.count('GET /v1/mailbox'), 1)
    await Promise.all([members(), members(), acknowledge()])
    busy.end()
    service.advance(1)
    await read()

    // A lost connection says something about the whole service, so it stops the mailbox as well.
    // The count stays at 2: the first read and the one after `busy` ended.
    const outage = service.misbehave(MEMBERS, 'cut')
    await assert.rejects(members())
    outage.end()
    await assert.rejects(read())
    assert.equal(service.count('GET /v1/mailbox'), 2)
  })

  test('has its failures sorted', async () => {
    await using devices = await SharingDevices.start()
    const { connect, workspace } = devices.owner
    // Each case has the fault, what the error must look like and the kind it is sorted into. A 429
    // counts as unreachable, like a 500 or a cut connection, while a web page in place of JSON is
    // sorted as other, even with status 200.
    const cases: [Fault, object, string][] = [
      ['cut', { name: 'TypeError' }, 'unreachable'],
      [
        { status: 500 },
        { code: 'CONNECT_REQUEST_FAILED', message: 'Connect request failed (500)', retryable: true },
        'unreachable',
      ],
      [{ status: 429, code: 'SLOW_DOWN' }, { code: 'SLOW_DOWN' }, 'unreachable'],
      [{ status: 403, code: 'WORKSPACE_MEMBERSHIP_REQUIRED' }, { retryable: false }, 'rejected'],
      [{ status: 409, code: 'MESH_CONTROL_RESTART_REQUIRED' }, { status: 409 }, 'stale'],
      [{ status: 404, text: '<html>' }, { code: 'CONNECT_REQUEST_FAILED' }, 'other'],
      [{ status: 200, text: '<html>' }, { code: 'CONNECT_RESPONSE_INVALID' }, 'other'],
      [
        { lie: () => 'x'.repeat(SYNC_WIRE_LIMITS.httpResponseBytes) },
        { message: 'Connect response is oversized' },
        'other',
      ],
    ]
    for (const [fault, expected, kind] of cases) {
      devices.service.misbehave(MEMBERS, fault, { times: 1 })
      const error = await connect.client.listMembers(workspace).catch((failure) => failure)
      // Throwing the caught error again lets `assert.throws` compare just the listed properties.
      assert.throws(() => {
        throw error
      }, expected)
      assert.equal(classifyConnectError(error), kind)
    }
    // The text alone fills the limit, so the JSON around it takes the request over.
    const policy = 'x'.repeat(SYNC_WIRE_LIMITS.httpRequestBytes)
    await assert.rejects(connect.client.setDeliveryPolicy({ policy }), /Connect request is oversized/)

    devices.service.misbehave('*', 'hang')
    const { client } = await devices.owner.restart({ requestTimeoutMs: 20 })
    await assert.rejects(client.status(), {
      code: 'SYNC_DEADLINE',
      message: 'Connect status timed out after 20ms',
    })
  })
})
