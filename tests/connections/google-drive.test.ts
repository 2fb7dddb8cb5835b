import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { GoogleDriveAdapter } from '../../host/connections/providers/google-drive-adapter.ts'
import { filesHolding } from '../../host/connections/testing/files-holding.ts'
import { driveSlot, openTestDevice } from '../../host/connections/testing/test-device.ts'
import { OAuthBroker } from '../stand-ins/broker/oauth-broker.ts'
import { GoogleDrive } from '../stand-ins/google-drive/google-drive.ts'
import { DRIVE_SCOPE } from '../stand-ins/google-drive/google-tokens.ts'
import { enterClosedWorld } from '../support/closed-world.ts'

const world = await enterClosedWorld()

/**
 * Operations answer in different shapes; `id` and `files` are the members that tests use most, and
 * others are read as unknown.
 */
interface Answer {
  id: string
  files: { name: string }[]
  [member: string]: unknown
}

async function signedIn(t: TestContext) {
  const owned = new DisposableStack()
  t.after(() => owned.dispose())
  const drive = owned.use(new GoogleDrive(world))
  const broker = owned.use(new OAuthBroker(world, drive.tokens))
  // The scopes are read at each visit, so a test can change what the person agrees to after the
  // device was opened.
  const consent = { scopes: [DRIVE_SCOPE] }
  const device = owned.use(
    openTestDevice({ openExternal: async (url) => broker.decide(url, 'ada', consent.scopes) }),
  )
  // Both slots are declared alike, but only 'drive' gets signed in, which leaves 'second' for the
  // test of what slots may share.
  const app = device.openApp({ drive: driveSlot(), second: driveSlot() })
  const { connectionId } = await app.signIn({ slot: 'drive' })
  const call = (operation: string, input?: object, slot = 'drive', caller = app) =>
    caller.invoke({ slot, operation, input }) as Promise<Answer>
  return { drive, consent, device, app, connectionId, call }
}

test('an app creates, reads, updates and lists its files', async (t) => {
  const { app, call } = await signedIn(t)
  assert.equal((await app.status())[0]?.connection?.email, 'ada@example.org')
  // Accented letters in name and content show whether text keeps its encoding. The picture's bytes
  // do the same for binary data: 0xff is not valid UTF-8, and the line break and zero must not be
  // altered.
  const note = await call('files.create', { name: 'Färn', mimeType: 'application/json', content: '"é"' })
  const bytes = { mimeType: 'image/png', contentBase64: Buffer.of(0xff, 13, 10, 0).toString('base64') }
  const picture = await call('files.create', { name: 'Picture', ...bytes })
  const read = await call('files.get', { fileId: picture.id })
  assert.deepEqual(read, { ...picture, contentBase64: bytes.contentBase64, contentType: 'image/png' })

  // A change of the content must leave the name and type alone, and a change of the name must
  // leave the content.
  await call('files.update', { fileId: note.id, content: '"è"' })
  await call('files.update', { fileId: note.id, name: 'Fern' })
  const { name, mimeType, content } = await call('files.get', { fileId: note.id })
  assert.deepEqual([name, mimeType, content], ['Fern', 'application/json', '"è"'])
  // Five characters times 1,048,576 make exactly 5 MiB, the largest content allowed; another test
  // shows that one byte more is refused.
  const longest = 'Fern\n'.repeat(1024 ** 2)
  const { id: fileId } = await call('files.create', { name: 'Longest', content: longest })
  assert.equal((await call('files.get', { fileId })).content, longest)
  await call('files.create', { name: 'Empty' })
  // Two pages of one file each give the two newest of four files, so the answer must say that more
  // follow.
  const { files, nextPageAvailable } = await call('files.list', { pageSize: 1, maxPages: 2 })
  assert.deepEqual([files.map((file) => file.name), nextPageAvailable], [['Empty', 'Longest'], true])
})

test('another slot and another app of the same account reach none of them', async (t) => {
  const { app, call, connectionId, device, drive } = await signedIn(t)
  const { id: fileId } = await call('files.create', { name: 'Diary', content: 'private' })
  for (const [caller, slot] of [
    [app, 'second'],
    [device.openApp({ drive: driveSlot() }), 'drive'],
  ] as const) {
    // The caller is bound to the very same account, so only the record of which slot created a
    // file keeps the diary out of reach.
    await caller.bind({ slot, connectionId })
    assert.deepEqual((await call('files.list', {}, slot, caller)).files, [])
    await assert.rejects(call('files.get', { fileId }, slot, caller), { code: 'RESOURCE_NOT_GRANTED' })
    await assert.rejects(call('files.update', { fileId, content: '' }, slot, caller), {
      code: 'RESOURCE_NOT_GRANTED',
    })
  }
  assert.equal(String(drive.files[0]?.content), 'private')
})

test('bad input is refused before any request, and a result that is too large after it', async (t) => {
  const { call, drive } = await signedIn(t)
  // Forgets the requests made while signing in, so the empty list below proves that bad input
  // never reached Drive.
  drive.requests.length = 0
  for (const [operation, input, message] of [
    ['files.list', { q: 'all' }, /unknown fields: q/],
    ['files.get', { fileId: '../../../about' }, /file ID is invalid/],
    ['files.create', { name: 'a', mimeType: 'a\r\nb' }, /MIME type is invalid/],
    ['files.create', { name: 'a', contentBase64: 'a b!' }, /contentBase64 is invalid/],
    ['files.create', { name: 'a', content: 'x'.repeat(5 * 1024 * 1024 + 1) }, /exceeds 5 MB/],
    ['files.update', { fileId: '0123456789' }, /requires name or content/],
  ] as const) {
    await assert.rejects(call(operation, input), message)
  }
  assert.deepEqual(drive.requests, [])
  // The upload is within the limit, but JSON writes this control character as six characters, so 4
  // MiB of content become about 24 MiB in an answer.
  const { id: fileId } = await call('files.create', { name: 'Long', content: '\x01'.repeat(4 * 1024 * 1024) })
  await assert.rejects(call('files.get', { fileId }), { code: 'RESULT_TOO_LARGE' })
})

test('rate limits and server errors are tried five times, with growing pauses', async () => {
  using drive = new GoogleDrive(world)
  const token = { ...drive.tokens.issue({ user: 'ada', scopes: [DRIVE_SCOPE] }), tokenType: 'Bearer' }
  const context = { localWorkspaceId: 'l', workspaceId: 'w', slot: 'drive' }
  const limited = { status: 403, reason: 'userRateLimitExceeded' }
  // Each row holds the failures, the expected pauses and the expected error. Four failures leave
  // the fifth try to succeed, and five use up all tries. A 403 is tried again when its reason is a
  // rate limit, but not when it is 'forbidden'.
  for (const [failures, pauses, error] of [
    [[{ status: 503 }, { status: 429 }, limited, { status: 500 }], [250, 500, 1000, 2000], null],
    [Array(5).fill({ status: 429 }), [250, 500, 1000, 2000], { code: 'RATE_LIMITED', retryAfter: '7' }],
    [Array(5).fill({ status: 503 }), [250, 500, 1000, 2000], { code: 'PROVIDER_ERROR', retryable: true }],
    [[{ status: 403, reason: 'forbidden' }], [], { message: 'Google Drive request failed (403): Not now' }],
  ] as const) {
    const waited: number[] = []
    // Rounding down to a multiple of 250 removes a varying extra from the pause: 612 would count
    // as 500.
    const adapter = new GoogleDriveAdapter({ wait: async (ms) => void waited.push(ms - (ms % 250)) })
    drive.failures.push(...failures)
    const listing = adapter.invoke({ operation: 'files.list', input: {}, token, context })
    await (error ? assert.rejects(listing, error) : listing)
    assert.deepEqual(waited, pauses)
  }
})

test('a refused token is refreshed, also after a sign-in that brought no refresh token', async (t) => {
  const { app, call, connectionId, drive } = await signedIn(t)
  // This second sign-in brings no refresh token, so the connection must keep the one it already
  // has.
  assert.equal((await app.signIn({ slot: 'drive' })).connectionId, connectionId)
  // Each pass empties the access tokens, so each listing has to refresh; the second shows that the
  // first refresh left the connection able to do it again.
  for (const _ of ['first', 'second']) {
    drive.tokens.access.clear()
    await call('files.list')
  }
  drive.tokens.access.clear()
  drive.tokens.refresh.clear()
  await assert.rejects(call('files.list'), { code: 'REAUTH_REQUIRED' })
  assert.equal(await app.state('drive'), 'needs_reauth')
})

test('signing in again needs every scope, and mends an account that can’t be decrypted', async (t) => {
  const { app, call, consent, connectionId, device } = await signedIn(t)
  // These bytes are no bundle that was ever encrypted, so the account is there but its tokens
  // can't be read.
  device.service.repository.rotateBundle(connectionId, { encryptedBundle: Buffer.alloc(64) })
  await assert.rejects(call('files.list'), { code: 'REAUTH_REQUIRED' })
  // A sign-in without the Drive scope is refused. Only the full consent after it makes the listing
  // work again.
  consent.scopes = ['openid']
  await assert.rejects(app.signIn({ slot: 'drive' }), /omitted a requested scope/)
  consent.scopes = [DRIVE_SCOPE]
  await app.signIn({ slot: 'drive' })
  await call('files.list')
})

for (const trouble of ['nothing', 'a locked keyring', 'an outage']) {
  test(`disconnecting removes the account when ${trouble} is in the way`, async (t) => {
    const { connectionId, device, drive } = await signedIn(t)
    // The bundle is read while the account still exists, so that the files can be searched for it
    // afterwards.
    const { encryptedBundle } = device.service.repository.getInternal(connectionId)!
    device.keyring.locked = trouble === 'a locked keyring'
    if (trouble === 'an outage') drive[Symbol.dispose]()
    assert.deepEqual(await device.service.disconnect(connectionId), { disconnected: true, connectionId })
    assert.deepEqual([device.service.listAccounts(), filesHolding(device.folder, encryptedBundle)], [[], []])
    // The token is revoked at Google only when nothing is in the way. With a locked keyring or an
    // outage the account still goes from the device, but its refresh token remains at Google.
    assert.equal(drive.tokens.refresh.size, trouble === 'nothing' ? 0 : 1)
  })
}
