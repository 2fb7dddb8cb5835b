import assert from 'node:assert/strict'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import type { RequestListener } from 'node:http'
import { type TestContext, test } from 'node:test'
import { surroundings } from '../../../platform/desktop/testing/test-surroundings.ts'
import { diesBeforeAnswering, SupportService } from '../../../tests/stand-ins/support/support-service.ts'
import { until } from '../../../tests/support/until.ts'
import { createBugReportClient } from './bug-report-client.ts'
import { DRAFT_STORAGE_WARNING, LOAD_WARNINGS } from './draft-file.ts'
import { validateReportSubmission } from './report-submission.ts'
import { supportServiceOrigin } from './support-service.ts'

/**
 * The spaces around the address are deliberate: the draft keeps them as typed, while the
 * submission must carry the address without them.
 */
const draft = { description: 'The list is empty', replyEmail: ' ada@mail.example ' }
const answers =
  (status: number, body = '{}', headers = {}): RequestListener =>
  (_request, response) =>
    response.writeHead(status, headers).end(body)

async function computer(context: TestContext) {
  const place = surroundings(context)
  const service = new SupportService()
  const { url } = await place.serve(service.listener)
  // The client reads these values through callbacks, so a test can change the app, the events or
  // the keyring while a client is running.
  const now = { unlocked: true, app: 'plants', events: ['first'] }
  // Each call builds a new client over the same directory, which stands for a restart: what was in
  // memory is gone and only the draft file remains.
  const start = () =>
    createBugReportClient({
      directory: place.path('drafts'),
      origin: new URL(url).origin,
      keyring: {
        available: async () => now.unlocked,
        // Reversing the bytes is enough to show that the draft isn't written as plain text, and
        // `decryptString` undoes it by reversing them again.
        encryptString: async (text) => Buffer.from(text).reverse(),
        decryptString: async (sealed) => Buffer.from(sealed).reverse().toString(),
      },
      getWorkspaceId: () => now.app,
      getDetails: () => 'Quorlin: 1.0.0',
      getSupportData: () => ({ format: 'quorlin-diagnostics', version: 1, metadata: {}, events: now.events }),
    })
  const client = start()
  return { service, now, start, client, file: place.path('drafts', 'draft.encrypted') }
}

test('the service gets what the review showed, once', async (context) => {
  const { service, now, client, start, file } = await computer(context)
  assert.equal(
    (await client.prepare('Failed in /home/ada/x')).draft.description,
    'Failed in [redacted-host-path]',
  )
  await client.save(draft)
  // The saved description isn't empty, so the new issue must not replace it.
  assert.deepEqual((await start().prepare('Another issue')).draft, draft)
  assert.doesNotMatch(readFileSync(file, 'utf8'), /list is empty/)

  const shown = await client.preview(draft)
  // The support file was collected for the preview, so an event that comes later must not get into
  // the submission.
  now.events = ['first', 'later']
  const result = await client.submit(draft)
  const [stored] = service.reports.values()
  assert.partialDeepStrictEqual(stored, { ...shown, replyEmail: 'ada@mail.example' })
  assert.deepEqual(result, { received: true, reference: stored?.submissionId, storageWarning: '' })
  // The new client finds the receipt on disk and answers from it. The request count stays at 1.
  assert.deepEqual([await start().submit(draft), service.requests.length], [result, 1])

  await client.clear()
  assert.partialDeepStrictEqual(await start().prepare(), {
    draft: { description: '' },
    pending: null,
    receipt: null,
  })
})

test('without a sound receipt the same bytes are sent again, also after a restart', async (context) => {
  const { service, now, client, start } = await computer(context)
  // The reference is looked up when the request is answered, because the id isn't known before.
  // `more` is spread last, so it can replace a sound field with a wrong one.
  const receipt =
    (more: object): RequestListener =>
    (_request, response) =>
      response.end(JSON.stringify({ received: true, reference: [...service.reports.keys()][0], ...more }))
  // None of these seven answers is a sound receipt: a lost connection, a server error, an empty
  // success, a redirect, another report's reference, an explicit `received: false` and an overlong
  // body.
  service.faults.push(
    diesBeforeAnswering,
    answers(500),
    answers(204, ''),
    answers(307, '', { location: '/v1/reports' }),
    receipt({ reference: crypto.randomUUID() }),
    receipt({ received: false }),
    receipt({ padding: 'x'.repeat(4096) }),
  )
  await client.prepare()
  while (service.faults.length > 0)
    assert.partialDeepStrictEqual(await client.submit(draft), { pending: true })

  // A frozen report no longer depends on the open app, so this change must not stop the retry.
  Object.assign(now, { app: 'recipes', events: [] })
  const restarted = start()
  // Saving has no effect while a report is pending, so the next `prepare` still shows the first
  // draft.
  await restarted.save({ description: 'Changed', replyEmail: '' })
  assert.deepEqual((await restarted.prepare()).draft, draft)
  assert.partialDeepStrictEqual(await restarted.submit({ description: 'Changed', replyEmail: '' }), {
    received: true,
  })
  // Seven failed sends and the last one make 8 requests. The set has size 1 because the requests
  // are all equal, and the service holds one report.
  assert.deepEqual([service.requests.length, new Set(service.requests).size, service.reports.size], [8, 1, 1])
})

test('a refusal of the service makes the draft editable, and the next submission a new one', async (context) => {
  const { service, client } = await computer(context)
  await client.prepare()
  for (const [status, reason] of [
    [400, /could not accept/],
    [410, /expired after 30 days/],
    [413, /too large/],
  ] as const) {
    service.faults.push(answers(status))
    const result = await client.submit(draft)
    assert.ok('error' in result && !result.pending)
    assert.match(result.error, reason)
  }
  // Reports are kept by submission id, so three entries show that each attempt after a refusal got
  // a new id.
  assert.equal(service.reports.size, 3)
})

test('what can’t be sent is explained, and freezes nothing', async (context) => {
  const { service, now, client } = await computer(context)
  // Each case holds what is typed, what changes after `prepare`, and the expected message. In the
  // last one the events alone fill 10 MiB, so the JSON around them takes the file over the limit.
  const cases = [
    [{ replyEmail: 'ada@mail' }, {}, /valid reply email/],
    [{ description: '  ' }, {}, /Describe what went wrong/],
    [{}, { app: 'recipes' }, /current app changed/],
    [{}, { events: ['x'.repeat(10 * 1024 * 1024)] }, /exceeds the upload limit/],
  ] as const
  for (const [typed, meanwhile, reason] of cases) {
    await client.prepare()
    // The changes stay for the cases that follow. The `prepare` at the top of the loop binds the
    // report to the app that is open by then.
    Object.assign(now, meanwhile)
    const result = await client.submit({ ...draft, ...typed })
    assert.ok('error' in result && !result.pending)
    assert.match(result.error, reason)
  }
  // No refusal left a pending report behind, and the service was never contacted.
  assert.deepEqual([(await client.prepare()).pending, service.requests], [null, []])
})

test('while one send runs there is no second, and no discarding', async (context) => {
  const { service, client } = await computer(context)
  let answer: (() => void) | undefined
  // Holds the answer back, so the first send stays in progress until the test releases it.
  service.faults.push((_request, response) => {
    answer = () => response.writeHead(503).end('{}')
  })
  await client.prepare()
  const sending = client.submit(draft)
  // Waits until the request has arrived. The two calls below then surely meet a running send.
  const release = await until('the request', () => answer)
  await assert.rejects(client.submit(draft), /already being sent/)
  await assert.rejects(client.clear(), /Wait for the current submission/)
  release()
  await sending
})

test('without a keyring nothing is written, and an earlier draft is never written over', async (context) => {
  const { now, client, start, file } = await computer(context)
  now.unlocked = false
  // No file exists yet, so this client doesn't count as locked out. Its next save works as soon as
  // the keyring is open.
  assert.deepEqual(
    [await client.save(draft), existsSync(file)],
    [{ storageWarning: DRAFT_STORAGE_WARNING }, false],
  )
  now.unlocked = true
  assert.deepEqual(await client.save(draft), { storageWarning: '' })

  now.unlocked = false
  // This client meets an existing file that it can't open, and it remembers that for its whole
  // life.
  const lockedOut = start()
  await lockedOut.prepare()
  now.unlocked = true
  // Unlocking the keyring later doesn't help this client, because the file is read once. The
  // warning therefore asks for a restart.
  assert.equal((await lockedOut.prepare('An issue')).storageWarning, LOAD_WARNINGS.locked)
  const other = { description: 'Something else', replyEmail: '' }
  assert.deepEqual(await lockedOut.save(other), { storageWarning: DRAFT_STORAGE_WARNING })
  assert.partialDeepStrictEqual(await lockedOut.submit(other), { received: true })
  // The report was received, so clearing resets the memory only. The next client must find the
  // earlier draft still on disk.
  await lockedOut.clear()
  assert.deepEqual((await start().prepare()).draft, draft)
})

test('a damaged draft is reported and replaced', async (context) => {
  const { client, start, file } = await computer(context)
  await client.save(draft)
  writeFileSync(file, 'nonsense')
  const restarted = start()
  assert.equal((await restarted.prepare()).storageWarning, LOAD_WARNINGS.damaged)
  // Unlike a locked file, a damaged one may be written over, so saving works again and the warning
  // is gone.
  assert.deepEqual(await restarted.save(draft), { storageWarning: '' })
})

test('a submission is checked field by field', () => {
  const submissionId = crypto.randomUUID()
  const sound = {
    version: 1,
    submissionId,
    createdAt: 1,
    description: 'x',
    details: '',
    replyEmail: '',
    supportFile: null,
  }
  assert.deepEqual(validateReportSubmission(sound), sound)
  // Each case changes one field of a sound submission. The upper-case `A` breaks the lower-case id
  // pattern. The repeated `é` takes two bytes a character, 10 MiB and 2 bytes in all, which shows
  // that the limit counts bytes and not characters.
  const cases: [object, string][] = [
    [{ extra: 1 }, 'Unexpected report field.'],
    [{ submissionId: `A${submissionId.slice(1)}` }, 'Invalid submission identifier.'],
    [{ createdAt: 0 }, 'Invalid submission time.'],
    [{ replyEmail: 'a@b.c, d@e.f' }, 'Enter a valid reply email or leave it empty.'],
    [{ supportFile: '{' }, 'Invalid support JSON.'],
    [{ supportFile: '{"format":"other","version":1,"events":[]}' }, 'Invalid support file format.'],
    [{ supportFile: 'é'.repeat(5 * 1024 * 1024 + 1) }, 'Support file exceeds 10 MiB.'],
  ]
  for (const [change, message] of cases)
    assert.throws(() => validateReportSubmission({ ...sound, ...change }), { message })
})

test('only a development run can be pointed at another support service', () => {
  const environment = { QUORLIN_SUPPORT_URL: 'http://127.0.0.1:4000' }
  // With `true` the variable is ignored. With `false` it is used, and plain HTTP passes for the
  // loopback address but not for another host.
  assert.equal(supportServiceOrigin(true, environment), 'https://support.quorlin.example')
  assert.equal(supportServiceOrigin(false, environment), 'http://127.0.0.1:4000')
  assert.throws(
    () => supportServiceOrigin(false, { QUORLIN_SUPPORT_URL: 'http://a.example' }),
    /must use HTTPS/,
  )
})
