/*
 * Runs the conversation store on real files in temporary folders, and checks the functions that
 * derive a list entry and close crashed runs. Most tests build a conversation in memory, save it
 * through the store, then read it back, inspect the raw file or change the folder behind the
 * store's back. A save writes what the object holds when its write begins, so tests change the
 * object directly. The mocks of `read` and `JSON.parse` still run the real code and only record
 * the calls.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import {
  copyFileSync,
  linkSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import {
  closeInterruptedRuns,
  conversationInfo,
  conversationSchema,
  newConversation,
  newMessage,
} from './conversation.ts'
import { ConversationStore } from './conversation-store.ts'

function openStore(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'quorlin-conversations-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const damaged: string[] = []
  const store = new ConversationStore(folder, (id) => damaged.push(id))
  return { store, folder, damaged, file: (id: string) => join(folder, `${id}.json`) }
}

test('the file is private, pretty JSON of the known members, however long its texts are', async (t) => {
  const { store, file } = openStore(t)
  const conversation = await store.create('Plants')
  const images = [{ dataUrl: `data:image/png;base64,${'A'.repeat(700_000)}`, mimeType: 'image/png' }]
  // Quotes, newlines and backslashes all need escaping. The schema strips `unknown`, and JSON
  // omits the undefined `detail` but keeps the null `ok`.
  conversation.messages.push(
    Object.assign(newMessage('user', { text: '"Fern"\n\\'.repeat(60_000), images }), { unknown: 1 }),
    newMessage('tool', { images: [], ok: null, detail: undefined }),
  )
  await store.save(conversation)

  const expected = `${JSON.stringify(conversationSchema.parse(conversation), null, 2)}\n`
  // A plain `ok`, because a failed `equal` would have to diff texts of this size.
  assert.ok(readFileSync(file(conversation.id), 'utf8') === expected)
  assert.ok(!expected.includes('unknown'))
  assert.equal(statSync(file(conversation.id)).mode & 0o777, 0o600)

  // Each plant takes two UTF-16 units, and the leading `x` makes every pair start at an odd
  // offset. Cutting the text at an even offset would therefore split a pair.
  const text = `x${'🌿'.repeat(300_000)}`
  await store.append(conversation, newMessage('assistant', { text }))
  assert.ok((await store.read(conversation.id)).messages.at(-1)?.text === text)
})

test('saves that wait are one write, with the newest state', async (t) => {
  const { store } = openStore(t)
  const conversation = await store.create()
  const saves = Array.from({ length: 50 }, () => store.append(conversation, newMessage('hint')))
  // `append` has to return the very promise that `save` gives. As an async method it would wrap
  // that in a new one per call, and the set would hold 50.
  assert.equal(new Set(saves).size, 1)
  await store.settled()
  assert.equal((await store.read(conversation.id)).messages.length, 50)
})

test('an invalid conversation is not written, and the next save goes through', async (t) => {
  const { store } = openStore(t)
  const conversation = await store.create()
  // One character over the label's limit of 200.
  const pickedElement = { label: 'x'.repeat(201), tagName: 'p' }
  await assert.rejects(store.append(conversation, newMessage('user', { pickedElement })), {
    name: 'ZodError',
  })
  assert.deepEqual((await store.read(conversation.id)).messages, [])
  // The rejected message is still in the object, since `append` pushes before it saves. Left
  // there, it would make the rename fail too.
  conversation.messages = []
  // Trimming comes before the cut to 160; the other way round, the leading space would leave only
  // 159 letters.
  assert.equal((await store.rename(conversation, ` ${'n'.repeat(200)}`)).name, 'n'.repeat(160))
})

test('a list entry tells only of what the person and the agent said', () => {
  const conversation = newConversation('   ')
  conversation.messages.push(newMessage('activity', { text: 'Design' }))
  assert.partialDeepStrictEqual(conversationInfo(conversation), {
    name: null,
    messageCount: 0,
    lastMessagePreview: '',
  })
  conversation.messages.push(
    newMessage('user', { text: 'u'.repeat(100) }),
    newMessage('assistant', { text: 'a'.repeat(200) }),
    newMessage('error', { text: 'Failed' }),
  )
  // The error comes last but isn't counted, so the preview is the assistant's text, cut from 200
  // to 180. The name is the prompt's, cut from 100 to 80.
  assert.partialDeepStrictEqual(conversationInfo(conversation), {
    name: 'u'.repeat(80),
    messageCount: 2,
    lastMessagePreview: 'a'.repeat(180),
  })
})

test('a run that a crash left open is closed, with one hint however often it is opened', async (t) => {
  const { store } = openStore(t)
  const crashed = await store.create()
  const request = newMessage('user', { createdAt: '2026-03-01T09:00:00.000Z' })
  const work = newMessage('tool', { pending: true, createdAt: '2026-03-01T09:00:07.000Z' })
  // The start equals the request's `createdAt`, which is how closing the run finds the message to
  // mark.
  crashed.runs.push({ id: randomUUID(), status: 'running', startedAt: request.createdAt })
  crashed.messages.push(request)
  await store.append(crashed, work)

  const read = await store.read(crashed.id)
  assert.deepEqual([closeInterruptedRuns(read), closeInterruptedRuns(read)], [true, false])
  const { runs, messages } = read
  assert.equal(runs[0]?.status, 'interrupted')
  // The end is taken from the last message before the hint is added, here seven seconds after the
  // request.
  assert.deepEqual([messages[0]?.cutOffBy, messages[0]?.endedAt], ['crash', work.createdAt])
  assert.deepEqual(
    messages.slice(1).map(({ text, pending, ok }) => [text, pending, ok]),
    [
      ['', false, false],
      ['The previous run was interrupted. Review the app before continuing.', undefined, undefined],
    ],
  )
})

test('damaged files are refused, reported once, left out of the list and left alone', async (t) => {
  const { store, file, folder, damaged } = openStore(t)
  const sound = await store.create()
  const damages: [RegExp, (path: string) => void][] = [
    [/not valid JSON/, (path) => writeFileSync(path, '{"version":')],
    [/is invalid/, (path) => writeFileSync(path, JSON.stringify({ ...sound, version: 2 }))],
    [/identity mismatch/, (path) => copyFileSync(file(sound.id), path)],
    [/must be a regular file/, (path) => symlinkSync(file(sound.id), path)],
    [
      /must be a regular file/,
      (path) => {
        // Two names for one file give a link count of 2, which is refused before the content is
        // read.
        writeFileSync(path, '{}')
        linkSync(path, join(folder, 'second-name'))
      },
    ],
  ]
  for (const [message, damage] of damages) {
    const id = randomUUID()
    damage(file(id))
    // Removal reads the file first, so a damaged one fails there and is never unlinked.
    await assert.rejects(store.remove(id), { code: 'INVALID_FILE', message })
  }
  await assert.rejects(store.remove('../config'), { name: 'ZodError' })
  await assert.rejects(store.remove(randomUUID()), { code: 'ENOENT' })

  // The second listing finds the same stamps and must not report the damaged files again.
  await store.list()
  assert.deepEqual(await store.list(), [conversationInfo(sound)])
  assert.equal(damaged.length, damages.length)
  // The two extra entries are the sound file and `second-name`, which the list skips because it
  // isn't named like a conversation.
  assert.equal(readdirSync(folder).length, damages.length + 2)
})

test('the list is newest first, and reads only what has changed', async (t) => {
  const { store, file } = openStore(t)
  const older = await store.create('Older')
  await store.create('Newer')
  const read = t.mock.method(store, 'read')
  // Written past the store, so the remembered stamp no longer fits and the file must be read
  // again.
  writeFileSync(
    file(older.id),
    JSON.stringify({ ...older, name: 'Edited', updatedAt: '2001-01-01T00:00:00.000Z' }),
  )

  assert.deepEqual(
    (await store.list()).map(({ name }) => name),
    ['Newer', 'Edited'],
  )
  await store.list()
  assert.deepEqual(
    read.mock.calls.map((call) => call.arguments),
    [[older.id]],
  )
})

test('a chat of many megabytes is not parsed on the main loop', async (t) => {
  const { store, folder, file } = openStore(t)
  const conversation = await store.create()
  await store.append(conversation, newMessage('tool', { text: 'x'.repeat(5_000_000) }))
  const parse = t.mock.method(JSON, 'parse')
  assert.deepEqual(await store.read(conversation.id), conversation)
  // A new store remembers nothing and has to read the file; `assert.fail` makes any report of
  // damage fail the test.
  assert.deepEqual(await new ConversationStore(folder, assert.fail).list(), [conversationInfo(conversation)])
  assert.equal(parse.mock.callCount(), 0)
  // Still over the 2 MiB limit, so the error's code and message have to survive the way back from
  // the worker.
  writeFileSync(file(conversation.id), ' '.repeat(5_000_000))
  await assert.rejects(store.read(conversation.id), { code: 'INVALID_FILE', message: /not valid JSON/ })
})
