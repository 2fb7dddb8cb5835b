/*
 * Checks over HTTP what the service refuses, what it records and how long its data lasts. Three
 * tests reach it in their own process, where they can move its clock or read its request list; the
 * last starts it as a child process with a data file. Refusals are matched by code or by message
 * text, so rewording a message can break a test.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createMembershipTransition } from '../../../host/membership/authority/epoch-transition.ts'
import { SharingDevices } from '../../../host/membership/testing/sharing-devices.ts'
import { endOf, until } from '../../support/until.ts'
import { ConnectService } from './connect-service.ts'

test('an enrolment counts once, unchanged and in its time, and a token only for its device', async () => {
  await using devices = await SharingDevices.start()
  const { service, owner } = devices
  let enrolment = { authToken: '' }
  const eavesdrop: typeof fetch = (url, init) => {
    // Keeps the latest body sent, so after `enroll()` the test can replay that enrolment or alter
    // one field of it.
    if (init?.body) enrolment = JSON.parse(String(init.body))
    return fetch(url, init)
  }
  const { client } = devices.addDevice({ fetchImpl: eavesdrop }).connect
  const enrol = async (change = {}) => {
    const body = JSON.stringify({ ...enrolment, ...change })
    return (await fetch(`${service.url}/v1/devices/enroll`, { method: 'POST', body })).text()
  }
  await client.enroll()
  assert.match(await enrol(), /has been used/)
  assert.match(await enrol({ authToken: 'x'.repeat(43) }), /not signed by the device/)
  assert.match(await enrol({ deviceId: owner.deviceId }), /not the digest of its key/)
  // Moves the service's clock on by 301 seconds. The same body that was refused as used is now
  // refused for its time.
  service.advance(301_000)
  assert.match(await enrol(), /not of this time/)

  const headers = { authorization: `Bearer ${enrolment.authToken}`, 'x-quorlin-device': owner.deviceId }
  assert.match(await (await fetch(`${service.url}/v1/members`, { headers })).text(), /UNAUTHORIZED/)
})

test('what a stranger makes up is refused, and not remembered', async () => {
  await using service = await ConnectService.start()
  for (const [path, device] of [
    [`/${'x'.repeat(8000)}`, ''],
    ['/v1/status', 'x'.repeat(8000)],
  ]) {
    // One case has a path of 8,001 characters, the other a device id of 8,000 against a limit of
    // 256. Both must fail before the service adds to `requests`.
    const answer = await fetch(`${service.url}${path}`, { headers: { 'x-quorlin-device': device! } })
    assert.equal(answer.status, 404)
  }
  assert.deepEqual(service.requests, [])
})

test('a transition must follow the current epoch and keep every other member', async () => {
  await using devices = await SharingDevices.start({ members: 2 })
  const { owner } = devices
  const [ownerIdentity, kept, removed] = [
    owner.identity,
    devices.member(0).identity,
    devices.member(1).identity,
  ]
  // Taken once and used for all three commits, so the last one still builds on the epoch that the
  // second has already replaced.
  const authority = owner.authority()
  const commit = (...others: (typeof kept)[]) =>
    owner.connect.client.commitMembershipTransition(
      createMembershipTransition({
        authority,
        ownerIdentity,
        activeDevices: [ownerIdentity, ...others],
        removedDeviceId: removed.deviceId,
      }),
    )
  // Leaves out `kept` without naming it as removed. The refusal writes nothing, so the next commit
  // can start from the same epoch.
  await assert.rejects(commit(removed), { code: 'ROSTER_CHANGED' })
  await commit(kept, removed)
  await assert.rejects(commit(kept, removed), /epoch is invalid/)
})

test('as a program it keeps its key and its devices in one file, also while it runs', async (t) => {
  await using devices = await SharingDevices.start()
  const device = devices.addDevice()
  const record = await device.registry.create()
  const original = join(device.root, 'connect.sqlite')
  const copy = join(device.root, 'copy.sqlite')
  for (const file of [original, copy]) {
    const words = [join(import.meta.dirname, 'main.ts'), '--port', '0', '--data', file]
    const child = spawn(process.execPath, words, { stdio: ['ignore', 'pipe', 'inherit'] })
    t.after(() => child.kill())
    let output = ''
    child.stdout.on('data', (text) => (output += text))
    // Port 0 lets the system choose, so the address has to be read from the child's output.
    const [baseUrl] = await until('its address', () => output.match(/http:\S+(?=\n)/), {
      signal: endOf(child),
    })
    const connect = await device.restart({ baseUrl })
    // Only the first round creates the workspace. The second runs on a copy made while the first
    // child was still open, and must find the owner there.
    if (file === original) await connect.prepareWorkspace(record)
    assert.partialDeepStrictEqual(await connect.client.listMembers(record), [{ role: 'owner' }])
    if (file === original) copyFileSync(original, copy)
    // As when its terminal is closed.
    child.kill('SIGHUP')
    // Exit code 0 with no signal means that the child handled SIGHUP and ended by itself.
    assert.deepEqual(await once(child, 'exit'), [0, null])
  }
})
