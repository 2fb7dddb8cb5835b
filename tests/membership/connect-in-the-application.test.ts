import assert from 'node:assert/strict'
import { globSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { SharingDevices } from '../../host/membership/testing/sharing-devices.ts'
import { displayInviteCode } from '../../runtime/app-sync/protocol/invite-code.mts'
import { ConnectService } from '../stand-ins/connect/connect-service.ts'
import { enterClosedWorld } from '../support/closed-world.ts'

const world = await enterClosedWorld()
const devices = await SharingDevices.start()
const { owner, service } = devices

let answering = service
const tokens = new Set<string>()
const front = world.serve('connect.example', (request, response) => {
  if (request.headers.authorization) tokens.add(request.headers.authorization.replace('Bearer ', ''))
  answering.listener(request, response)
})
const quorlin = await world.install({ environment: { QUORLIN_CONNECT_URL: front.url } })
await quorlin.addApp({ name: 'Notes' })
after(async () => {
  await quorlin.dispose()
  await devices.dispose()
  front.close()
})

/**
 * Leaves out one enrolment that is not the installation's, so 0 means that it has not enrolled,
 * and 1 that it did so once, restarts included.
 */
const enrolments = () => service.count('POST /v1/devices/enroll') - 1

test('with a service that answers nonsense the app runs, and sharing says that it is offline', async () => {
  using _nonsense = service.misbehave('*', { status: 200, text: '<html>' })
  await quorlin.start()
  await quorlin.appIsLive()
  assert.equal((await quorlin.call('sharing-status')).connectUnavailable, true)
  assert.equal(enrolments(), 0)
})

test('an installation invites, and joins with a loosely typed code', async () => {
  assert.partialDeepStrictEqual(Object.keys(await quorlin.call('sharing-invite-create')), [
    'code',
    'inviteId',
  ])
  assert.deepEqual(await quorlin.call('sharing-mailbox-set', { enabled: false }), { mailboxDelivery: false })

  const invite = await owner.connect.createInvite(owner.workspace)
  // Lower case and the spaces at both ends stand for loose typing, which the redemption must
  // accept.
  const code = ` ${displayInviteCode(invite.code ?? '').toLowerCase()} `
  const { requestId = '' } = await quorlin.call('sharing-code-redeem', { code })
  // The first redemption spends the code, although the owner has approved nothing yet.
  await assert.rejects(quorlin.call('sharing-code-redeem', { code }), {
    code: 'INVITE_USED',
    message: /already been used/,
  })
  assert.partialDeepStrictEqual(await quorlin.call('sharing-join-requests'), [{ requestId }])
  assert.deepEqual(await quorlin.call('sharing-join-complete', { requestId }), { pending: true })
  await devices.approve(requestId)
  assert.equal((await quorlin.call('sharing-join-status', { requestId })).status, 'approved')

  // The page reloads into the joined app, which may cut off the answer.
  await Promise.allSettled([quorlin.call('sharing-join-complete', { requestId })])
  // A call that fails during the reload counts as "not yet", so the polling goes on.
  const asMember = () =>
    quorlin.call('sharing-status').then(
      (status) => status.role === 'member' && status,
      () => null,
    )
  const { members } = await quorlin.until('the joined app', asMember)
  assert.deepEqual(
    members.map(({ deviceId }) => deviceId),
    [...owner.authority().members.keys()],
  )
})

test('the next start uses the saved token, which lies in no file and no output', async () => {
  await quorlin.restart()
  assert.equal((await quorlin.call('sharing-status')).access.state, 'active')
  assert.equal(await quorlin.quit(), 0)
  const [token = ''] = tokens
  // One enrolment and one distinct token over two starts show that the restart did not enrol
  // again.
  assert.deepEqual([enrolments(), tokens.size], [1, 1])
  assert(!quorlin.output.includes(token))
  const cwd = quorlin.paths.globalRoot
  for (const name of globSync('**', { cwd, exclude: ['runtime', '**/node_modules'] })) {
    const path = join(cwd, name)
    // An entry may be gone since the listing; statSync then returns undefined, and the entry is
    // passed over.
    if (statSync(path, { throwIfNoEntry: false })?.isFile()) assert(!readFileSync(path).includes(token), name)
  }
})

test('a service with another key gets no token, and the start fails', async () => {
  await using impostor = await ConnectService.start()
  // The front keeps its address, so to the app this is the same service with another identity.
  answering = impostor
  quorlin.launch()
  const dialog = await quorlin.nextDialog()
  assert.equal(dialog.title, 'Quorlin could not start')
  assert.match(dialog.text, /delete connect\.secret\.json/)
  dialog.press('Quit')
  assert.equal(await quorlin.ended(), 1)
  assert.match(quorlin.output, /CONNECT_IDENTITY_MISMATCH/)
  // The counts are equal only if the impostor was asked for its status and nothing else.
  assert.equal(impostor.count('*'), impostor.count('GET /v1/status'))
})
