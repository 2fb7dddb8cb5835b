/*
 * Uses one chat window for a whole run: tools that need workers and skills, attached pictures, and
 * the handling of conversations. The window is opened before the first test and disposed after the
 * last, so what one test leaves behind, such as the extra conversation 'Long', is there for the
 * next. Each test scripts the model before it asks, then inspects what the model received, what
 * was stored or what the window shows.
 */
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import photon from '@silvia-odwyer/photon-node'
import type { Picture } from '../stand-ins/model/model-protocol.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { ChatWindow, SMALL_APP } from './chat-window.ts'

const world = await enterClosedWorld()

let chat: ChatWindow
before(async () => {
  chat = await ChatWindow.open(world, 'anthropic', { files: SMALL_APP })
})
// When opening the window failed, `chat` was never set, and the optional call keeps a second error
// from covering the first.
after(() => chat?.[Symbol.asyncDispose]())

/** A black JPEG of 4000 x 3000 pixels. */
const PHOTO = new photon.PhotonImage(new Uint8Array(4000 * 3000 * 4), 4000, 3000).get_bytes_jpeg(50)

function sizeOf({ data }: Picture): number[] {
  const image = photon.PhotonImage.new_from_base64(data)
  return [image.get_width(), image.get_height()]
}

test('the built application has the workers, scripts and skills that its tools load', async () => {
  const site = world.serveToGuests('ferns.example', (_request, response) =>
    response.end('<html><h1>Ferns</h1>'),
  )
  writeFileSync(join(chat.paths.sourceDir, 'photo.jpg'), PHOTO)
  // The results come back in the order of these calls, and the destructuring below relies on it.
  chat.model.script(
    { tool: 'read', args: { path: 'photo.jpg' } },
    { tool: 'web_fetch', args: { url: site } },
    { tool: 'skill_read', args: { skill: 'quorlin-docs', path: 'references/index.md' } },
    { text: 'Done' },
  )
  await chat.ask('Look around')

  const { system, results } = chat.model.requests.at(-1)!
  assert.match(system, /^Skill quorlin-design-craft: /m)
  const [picture, page, index] = results
  // Both sides are halved, from 4000 x 3000 to 2000 x 1500, and the picture itself must agree with
  // what the text says of it.
  assert.match(picture!.text, /4000x3000 shown at 2000x1500/)
  assert.deepEqual(sizeOf(picture!.images[0]!), [2000, 1500])
  assert.match(page!.text, /\n# Ferns/)
  assert.match(index!.text, /\[Folder access\]\(references\/folder-access\.md\)/)

  const { id, messages, ...others } = await chat.stored()
  // Changing the first character gives a different id of the same form: a leading '0' becomes '1',
  // and whatever else stands there becomes '0'.
  const long = { ...others, id: id.replace(/^./, (digit) => (digit === '0' ? '1' : '0')), name: 'Long' }
  // A message of 5 MiB makes the conversation's file large, and the list must still give its name.
  // Its date in 2001 puts it behind the chat that was just used, where at(-1) looks.
  const text = 'x'.repeat(5 * 1024 ** 2)
  writeFileSync(
    join(chat.paths.agentSessionsDir, 'conversations', `${long.id}.json`),
    JSON.stringify({ ...long, updatedAt: '2001-01-01T00:00:00.000Z', messages: [{ ...messages[0], text }] }),
  )
  assert.equal((await chat.quorlin.call('conversation-list')).at(-1)?.name, 'Long')
})

test('large pictures are scaled down before they reach the model and the chat’s file', async () => {
  // Random pixels hardly compress, so this PNG stays near 2400 * 120 * 4 = 1,152,000 bytes, more
  // than the 1 MiB allowed for the stored chat below.
  const noise = new photon.PhotonImage(randomBytes(2400 * 120 * 4), 2400, 120).get_bytes()
  // Decoders ignore what follows a JPEG's end.
  const files = { 'photo.jpg': Buffer.concat([PHOTO], 5 * 1024 ** 2), 'noise.png': noise }
  // Buffer.concat fills the photo up with zeros to 5 MiB, so it is large in bytes as well as in
  // pixels.
  await chat.attachFiles(files)
  chat.model.script({ text: 'A night sky and static.' })
  await chat.ask('What are these?')

  // The longer side is brought to 2000 and the other follows: 2400 x 120 shrinks by five sixths to
  // 2000 x 100.
  assert.deepEqual(chat.model.requests[0]?.prompts.at(-1)?.images.map(sizeOf), [
    [2000, 1500],
    [2000, 100],
  ])
  assert.ok(JSON.stringify(await chat.stored()).length < 1024 ** 2)
  // After the reload the pictures can come only from what was stored, not from the window's
  // memory.
  await chat.quorlin.page.reload()
  await chat.log.getByText('A night sky and static.').waitFor()
  assert.equal(await chat.log.getByRole('img').count(), 2)
})

test('a conversation is renamed, found and, after the window’s question, deleted', async () => {
  const { quorlin } = chat
  const { page } = quorlin
  // Asks the application for its list instead of reading the screen, so a rename or deletion
  // counts once it has taken effect there.
  const names = async () => (await quorlin.call('conversation-list')).map(({ name }) => name)
  await chat.newChat()
  await chat.button('Open conversations').click()
  await chat.button('Chat options').first().click()
  await page.getByRole('menuitem', { name: 'Rename' }).click()
  await page.getByLabel('Chat name').fill('Ideas')
  await page.keyboard.press('Enter')
  await quorlin.until('the new name', async () => (await names()).includes('Ideas'))

  // The search text is lower case and incomplete, yet has to find 'Ideas', and nothing but it.
  // Only then is the single options button below sure to belong to the chat that gets deleted.
  await page.getByPlaceholder('Search chats…').fill('idea')
  await quorlin.until('one result', async () => (await chat.button('Chat options').count()) === 1)
  await chat.button('Chat options').click()
  // The page stands still for the question, and with it the click.
  const agreed = quorlin.nextDialog().then((question) => question.press('OK'))
  await Promise.all([page.getByRole('menuitem', { name: 'Delete' }).click(), agreed])
  await quorlin.until('the chat to be gone', async () => !(await names()).includes('Ideas'))
})
