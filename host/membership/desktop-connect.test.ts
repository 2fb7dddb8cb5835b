import assert from 'node:assert/strict'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, test } from 'node:test'
import { displayInviteCode } from '../../runtime/app-sync/protocol/invite-code.mts'
import { ConnectService } from '../../tests/stand-ins/connect/connect-service.ts'
import { INVITE_LIFETIME_MS } from '../../tests/stand-ins/connect/join-routes.ts'
import { until } from '../../tests/support/until.ts'
import { unwrapConnectResult, WRONG_CLOCK } from './connect/connect-errors.ts'
import { parsePreparedJoinApproval } from './members/join-approval.ts'
import { Device, memoryKeyring, SharingDevices } from './testing/sharing-devices.ts'

const openApp = (device: Device) => device.connect.prepareWorkspaceForSession(device.workspace)
const accessCode = async (device: Device) => (await openApp(device)).access.code
const statusOf = (device: Device) => device.connect.status(device.workspace)
/**
 * Serves both as the answer that a misbehaving service gives and as the error expected from a real
 * refusal.
 */
const NOT_A_MEMBER = { status: 403, code: 'WORKSPACE_MEMBERSHIP_REQUIRED' }

describe('joining', () => {
  test('a code typed loosely gives a request, and after approval both devices list each other', async () => {
    await using devices = await SharingDevices.start()
    const { owner } = devices
    const guest = devices.addDevice()
    const invite = await owner.connect.createInvite(owner.workspace)
    // Lower case, a space for the hyphen and spaces at both ends: redeeming has to normalize the
    // code before it is sent or compared.
    const typed = ` ${displayInviteCode(invite.code ?? '')
      .toLowerCase()
      .replace('-', ' ')} `
    const { requestId = '', status } = await guest.connect.redeemCode(typed)
    assert.equal(status, 'pending')
    // Asking for the package before approval is no error; the guest can simply ask again later.
    assert.equal((await guest.connect.consumeJoinPackage(requestId)).pending, true)
    assert.partialDeepStrictEqual((await statusOf(owner)).pending, [
      {
        key: requestId,
        name: `Device ${guest.deviceId.slice(0, 8)}`,
        inviteId: invite.inviteId,
        capabilities: { sync: { protocol: 4 } },
      },
    ])

    // Kept as text and parsed anew for each commit, so the approval must hold everything it needs
    // after a trip through JSON.
    const stored = JSON.stringify(await owner.connect.prepareJoinApproval(owner.workspace, requestId))
    const commit = () =>
      owner.connect.commitJoinApproval(owner.workspace, parsePreparedJoinApproval(JSON.parse(stored)))
    // From a lost answer the owner can't tell whether the approval took effect. The first commit
    // rejects, and repeating the very same approval must succeed rather than meet a conflict.
    devices.service.misbehave('POST /v1/joins/approve', 'lose-answer', { times: 1 })
    await assert.rejects(commit())
    await commit()
    assert.equal((await guest.connect.joinStatus(requestId)).status, 'approved')
    await guest.completeJoin(requestId)

    assert.equal(await accessCode(guest), 'WORKSPACE_ACCESS_ACTIVE')
    // Both sides must hold the same workspace record, and below the same members in the same
    // order, the owner first.
    assert.deepEqual(guest.authority().workspace, owner.authority().workspace)
    for (const device of [owner, guest]) {
      assert.deepEqual([...device.authority().members.keys()], [owner.deviceId, guest.deviceId])
    }
    assert.partialDeepStrictEqual(await statusOf(guest), {
      role: 'member',
      remoteSyncDisabled: false,
      members: [
        { key: owner.deviceId, role: 'owner' },
        { name: 'This device', online: false },
      ],
    })
  })

  test('a used, expired or unknown code is refused with the text of the service', async () => {
    await using devices = await SharingDevices.start()
    const { owner } = devices
    const guest = devices.addDevice()
    const newCode = async () => (await owner.connect.createInvite(owner.workspace)).code ?? ''
    const redeem = async (code: string) => unwrapConnectResult(await guest.connect.redeemCode(code))
    // Both codes are issued before the clock moves. The first is redeemed twice, and the second is
    // left until its lifetime is over.
    const [used, expired] = [await newCode(), await newCode()]
    await redeem(used)
    await assert.rejects(redeem(used), { code: 'INVITE_USED', userMessage: /already been used/ })
    devices.service.advance(INVITE_LIFETIME_MS)
    await assert.rejects(redeem(expired), { code: 'INVITE_EXPIRED', userMessage: /has expired/ })
    // Well formed but never issued, so it gets its own code instead of passing for expired.
    await assert.rejects(redeem('0000000000'), { code: 'INVITE_NOT_FOUND' })
  })

  test('keys that Connect names for a device are neither certified nor trusted', async () => {
    await using devices = await SharingDevices.start()
    const { owner, service } = devices
    const [guest, impostor] = [devices.addDevice(), devices.addDevice()]
    const requestId = await devices.requestJoin(guest)
    const { publicKeyPem } = impostor.identity
    const swollen = { publicKeyPem: `${guest.identity.publicKeyPem}and more` }
    // Three forgeries in the pending request: another device's key, the guest's own key with text
    // after it, and the public metadata of the owner. Certifying any of them would bind the
    // request to a key that the guest didn't present.
    for (const forged of [{ publicKeyPem }, swollen, owner.identity.publicMetadata]) {
      service.misbehave(
        'GET /v1/joins/pending',
        { lie: ([request]) => [{ ...request, ...forged }] },
        { times: 1 },
      )
      await assert.rejects(devices.approve(requestId), /Joining device identity is invalid/)
    }
    // The lies were limited to one answer each, so the same request can now be approved. That
    // shows that the refusals came from the forged keys and left the request usable.
    await devices.approve(requestId)
    // Now the guest is lied to: the package names the other device's key as the owner's, and
    // joining must fail on the guest's side.
    service.misbehave('GET /v1/joins/package', {
      lie: (answer) => ({ ...answer, ownerPublicKeyPem: publicKeyPem }),
    })
    await assert.rejects(guest.completeJoin(requestId), /Join membership package is invalid/)
  })

  test('a member can do nothing that is the owner’s, here or at the service', async () => {
    await using devices = await SharingDevices.start({ members: 1 })
    const { connect, workspace } = devices.member(0)
    // Compared after the four refusals: an equal count proves that this device refused them
    // itself, without a request to the service.
    const asked = devices.service.count('*')
    await assert.rejects(connect.createInvite(workspace), /Only the workspace owner can invite devices/)
    await assert.rejects(
      connect.prepareJoinApproval(workspace, 'id'),
      /Only the workspace owner can approve devices/,
    )
    await assert.rejects(
      connect.removeMember(workspace, devices.owner.deviceId),
      /Only the workspace owner can remove/,
    )
    await assert.rejects(connect.setMailboxDelivery(workspace, false), { code: 'NOT_OWNER' })
    assert.equal(devices.service.count('*'), asked)
    // Calling the client directly passes by the local role check, so here it is the service that
    // refuses.
    await assert.rejects(connect.client.createInvite(workspace), { code: 'OWNER_REQUIRED' })
    await assert.rejects(devices.addDevice().connect.client.listMembers(workspace), NOT_A_MEMBER)
  })
})

describe('access', () => {
  test('an unreachable service leaves local work, and its return gives sync back', async () => {
    await using devices = await SharingDevices.start({ members: 1 })
    const member = devices.member(0)
    // Without `times` the outage lasts until `end`, and so covers the restart below as well.
    const outage = devices.service.misbehave('*', 'cut')
    assert.partialDeepStrictEqual((await openApp(member)).access, {
      code: 'WORKSPACE_CONTROL_UNAVAILABLE',
      runtimeAllowed: true,
      remoteSyncAllowed: false,
    })
    // After a restart nothing is left in memory, so the two members listed below must come from
    // what the device has saved.
    await (await member.restart()).initialize()
    assert.equal(member.connect.serviceStatus.state, 'offline—saved locally')
    const offline = await statusOf(member)
    // Being offline shows in `connectUnavailable` and is not reported as an error as well.
    assert.deepEqual(
      [offline.connectUnavailable, offline.members.length, offline.error],
      [true, 2, undefined],
    )
    outage.end()
    assert.equal(await accessCode(member), 'WORKSPACE_ACCESS_ACTIVE')
  })

  test('a locked keyring is not passed off as being offline', async () => {
    await using devices = await SharingDevices.start()
    // The service can still be reached, so the message has to name the keyring and not the
    // connection.
    await devices.owner.restart({ keyring: { ...memoryKeyring(), available: async () => false } })
    assert.match((await statusOf(devices.owner)).error ?? '', /^Secure storage on this computer is locked/)
  })

  test('a clock that is wrong by more than five minutes is named, and a new device isn’t just refused', async () => {
    await using devices = await SharingDevices.start()
    const { owner, service } = devices
    const errors: unknown[] = []
    // Two offsets lie just inside the limit of five minutes and two just outside, in both
    // directions. Only -6 and 6 may give the warning.
    for (const minutes of [-6, -4, 4, 6]) {
      const now = () => service.now() + minutes * 60_000
      const connect = await owner.restart({ now })
      const { expiresAt = '' } = await connect.createInvite(owner.workspace)
      // The expiry has to be right by the device's own clock. On one that is 6 minutes ahead, it
      // must lie 6 minutes later than by the service's clock for the full lifetime to remain.
      // Rounding to minutes absorbs the time that the calls take.
      assert.equal(Math.round((Date.parse(expiresAt) - now()) / 60_000), INVITE_LIFETIME_MS / 60_000)
      errors.push((await connect.status(owner.workspace)).error)
      if (minutes === 6)
        await assert.rejects(devices.addDevice({ now }).connect.redeemCode('0000000000'), {
          userMessage: WRONG_CLOCK,
        })
    }
    assert.deepEqual(errors, [WRONG_CLOCK, undefined, undefined, WRONG_CLOCK])
  })

  test('an owner whom Connect rejects keeps the app', async () => {
    await using devices = await SharingDevices.start()
    devices.service.misbehave('*', NOT_A_MEMBER)
    assert.partialDeepStrictEqual((await openApp(devices.owner)).access, {
      code: 'WORKSPACE_CONTROL_REJECTED',
      runtimeAllowed: true,
    })
    // The rejection lasts no longer than the call: nothing that restricts the owner is kept on the
    // device.
    assert.equal(devices.owner.connect.workspaceAccess(devices.owner.workspace), null)
  })

  test('a member that Connect rejects by mistake keeps the app, unless the answer stays the same', async () => {
    await using devices = await SharingDevices.start({ members: 1 })
    const member = devices.member(0)
    // One wrong answer is absorbed, because a refresh that is rejected asks a second time before
    // it believes it.
    devices.service.misbehave('GET /v1/membership-control', NOT_A_MEMBER, { times: 1 })
    assert.equal(await accessCode(member), 'WORKSPACE_ACCESS_ACTIVE')
    // Two rejections use up both attempts of a single refresh, which makes the removal final.
    devices.service.misbehave('GET /v1/membership-control', NOT_A_MEMBER, { times: 2 })
    assert.equal(await accessCode(member), 'WORKSPACE_ACCESS_REMOVED')
    // The service answers truthfully again by now, but the stored record still decides.
    assert.equal(await accessCode(member), 'WORKSPACE_ACCESS_REMOVED')
  })

  test('a member keeps the app while it asks another Connect than the one that knows it', async () => {
    await using devices = await SharingDevices.start({ members: 1 })
    await using other = await ConnectService.start()
    const member = devices.member(0)
    // Restarts the member with the address and the pinned key fingerprint of the given service, so
    // that it accepts that service as genuine.
    const askAt = async ({ url: baseUrl, fingerprint }: ConnectService) => {
      await member.restart({ baseUrl, pinnedSigningKeyFingerprint: fingerprint })
      return accessCode(member)
    }
    assert.equal(await askAt(other), 'WORKSPACE_CONTROL_REJECTED')
    // Saving after contact with the other service must not replace the Connect key in the
    // authority. If it did, the next rejection would seem to come from the member's own service
    // and would detach it for good.
    member.authority().persist()
    assert.equal(await askAt(other), 'WORKSPACE_CONTROL_REJECTED')
    // Back at its own service the member is active, so neither rejection left a detachment record.
    assert.equal(await askAt(devices.service), 'WORKSPACE_ACCESS_ACTIVE')
  })

  test('a damaged access file blocks the app and stays as it is', async () => {
    await using devices = await SharingDevices.start()
    const file = join(devices.owner.workspace.paths.workspaceRoot, 'mesh-access.json')
    // The first text isn't JSON at all. The second is valid JSON but no record, and must not be
    // mistaken for a missing file, which would leave the app unrestricted.
    for (const [text, problem] of [
      ['{', 'unreadable'],
      ['null', 'invalid'],
    ] as const) {
      writeFileSync(file, text)
      assert.partialDeepStrictEqual((await openApp(devices.owner)).access, {
        state: 'blocked',
        runtimeAllowed: false,
        message: `Workspace sharing access state is ${problem}`,
      })
      // The text must be unchanged, since rewriting it could wipe out a recorded removal.
      assert.equal(readFileSync(file, 'utf8'), text)
    }
  })

  test('a joined app that lost its authority does not become this device’s own', async () => {
    await using devices = await SharingDevices.start({ members: 1 })
    const { meshAuthorityPath } = devices.member(0).workspace.paths
    // For a workspace that nobody joined, a missing authority leads to a new one with this device
    // as owner. A joined one must fail instead, and no file may appear in its place.
    rmSync(meshAuthorityPath)
    await assert.rejects(openApp(devices.member(0)), /Workspace Mesh authority is missing/)
    assert(!existsSync(meshAuthorityPath))
  })

  test('a refresh that outlives its app does not bring the folder back', async () => {
    await using devices = await SharingDevices.start()
    const { connect, registry, workspace } = devices.owner
    // The lie changes nothing in the answer; it moves the workspace to the trash while the refresh
    // is waiting for it. The refresh then goes on with a folder that is gone.
    const lie = (answer: unknown) => registry.trash(workspace.localWorkspaceId) && answer
    devices.service.misbehave('GET /v1/membership-control', { lie }, { times: 1 })
    await assert.rejects(connect.prepareWorkspace(workspace), /authority is missing/)
    // The first call loses the folder midway, and this one starts without it. Neither may create
    // it again by writing.
    await assert.rejects(connect.prepareWorkspace(workspace), /authority is missing/)
    assert(!existsSync(workspace.paths.workspaceRoot))
  })

  test('disposal does not wait for a silent service', async () => {
    await using devices = await SharingDevices.start()
    const { connect, workspace } = devices.owner
    const asked = devices.service.count('*')
    devices.service.misbehave('*', 'hang')
    const disposed = { code: 'CONNECT_DISPOSED', status: 503, retryable: true }
    // The assertion is attached before disposal, so the rejection has a handler by the time it
    // comes.
    const waiting = assert.rejects(connect.prepareWorkspace(workspace), disposed)
    // Disposing earlier could end the call before it had sent anything, and the silent service
    // would not be tested.
    await until('the request arrives', () => devices.service.count('*') > asked)
    await connect.dispose()
    await waiting
    await assert.rejects(connect.prepareWorkspace(workspace), disposed)
  })
})

test('everybody is given the same authority, also after a member was removed while the app lay in the trash', async () => {
  await using devices = await SharingDevices.start({ members: 1 })
  const { owner } = devices
  const { localWorkspaceId } = owner.workspace
  const before = owner.authority()
  // Strict equality compares the objects themselves: callers must share one authority, or a change
  // made through one would be missed by another.
  assert.equal((await openApp(owner)).authority, before)
  owner.registry.trash(localWorkspaceId)
  await owner.connect.removeMember(owner.workspace, devices.member(0).deviceId)
  owner.registry.restore(localWorkspaceId)
  // The removal raised the epoch from 1 to 2 and left the owner as the sole member, and this
  // survives the return from the trash.
  assert.deepEqual([owner.authority().workspace.epoch, owner.authority().members.size], [2, 1])
  assert.equal((await openApp(owner)).authority, owner.authority())
})

test('the owner’s delivery setting reaches a member, and setting it again changes nothing', async () => {
  await using devices = await SharingDevices.start({ members: 1 })
  const { connect, workspace } = devices.owner
  await connect.setMailboxDelivery(workspace, false)
  assert.deepEqual(await connect.setMailboxDelivery(workspace, false), { mailboxDelivery: false })
  // Two calls but one request: a setting that already holds isn't sent again.
  assert.equal(devices.service.count('POST /v1/delivery-policy'), 1)
  assert.equal((await statusOf(devices.member(0))).mailboxDelivery, false)
})

test('without its identity file a device opens the apps that nobody shares, and says what became of the others', async () => {
  await using devices = await SharingDevices.start({ members: 1 })
  // A set without members, so its app is shared with nobody, unlike the app in `devices`.
  const lone = await SharingDevices.start()
  await using _lone = lone
  const restarted = async (device: Device, baseUrl: string) => {
    await device.connect.dispose()
    // The folder stays while the identity file goes, so the device built on the same root comes up
    // with a new identity.
    rmSync(device.identity.secretPath)
    return new Device(device.root, { baseUrl, keyring: memoryKeyring(Buffer.from(device.deviceId, 'hex')) })
  }
  const renewed = await restarted(lone.owner, lone.service.url)
  const { authority, access } = await renewed.connect.prepareWorkspaceForSession(renewed.workspace)
  // The new identity has taken the unshared app over: its certificate names the new device, and
  // the app may run.
  assert.deepEqual([authority.certificate.deviceId, access.runtimeAllowed], [renewed.deviceId, true])
  // Local use is restored but sharing isn't, because the service still counts the app as another
  // identity's.
  await assert.rejects(renewed.connect.createInvite(renewed.workspace), { code: 'APP_OF_ANOTHER_IDENTITY' })
  await renewed.connect.dispose()

  // The remedy depends on the lost role: an owner has nobody to let it in again and is sent to an
  // archive, while a member can rejoin.
  for (const [device, remedy] of [
    [devices.owner, /import an archive/],
    [devices.member(0), /join the app again/],
  ] as const) {
    const { connect, workspace } = await restarted(device, devices.service.url)
    // `localStanding` throws synchronously, hence `throws` and no `await`.
    assert.throws(() => connect.localStanding(workspace), {
      code: 'DEVICE_IDENTITY_LOST',
      userMessage: remedy,
    })
    await connect.dispose()
  }
})
