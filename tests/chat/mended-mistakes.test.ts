/*
 * Lets the model break an app and mend it within one turn, then checks that both the person's view
 * and the assistant's preview show the mended state. A turn's steps are scripted replies that
 * write files, look or restart. `sees` examines the app in the window, while `look` spends a
 * further turn on the preview tool and returns its text. The app carries over from test to test,
 * and the last one needs the page that the turns have left.
 */
import assert from 'node:assert/strict'
import { after, before, describe, test } from 'node:test'
import type { ReplyPart } from '../stand-ins/model/model-protocol.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { ChatWindow } from './chat-window.ts'

const world = await enterClosedWorld()

const LOOK = { tool: 'preview', args: {} }
const RESTART = { tool: 'app_runtime', args: { action: 'restart' } }
const write = (path: string, content: string) => ({ tool: 'write', args: { path, content } })
/**
 * The options are the places for a mistake: `top` can hold a line that throws while the module
 * loads, `end` a tag that doesn't close the heading, `body` a picture without a file. The input is
 * in each version, so that typed text can outlive a change.
 */
const writePage = (title: string, { top = '', end = '</h1>', body = '' } = {}) =>
  write(
    'src/App.tsx',
    `${top}\nexport function App() {\n  return <main><h1>${title}${end}<input aria-label="Note" />${body}</main>\n}\n`,
  )

const PICTURE =
  '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="40"><rect width="40" height="40" /></svg>'

/** Turns in which the model makes a mistake and mends it. The page has the turn's name as its title in the end. */
const TURNS: [name: string, steps: (title: string) => ReplyPart[]][] = [
  [
    'an error while the page loads',
    (title) => [writePage(title, { top: 'const plants = [fern]' }), LOOK, writePage(title)],
  ],
  [
    'a wrong tag, with a restart before its mending',
    (title) => [writePage(title, { end: '</h2>' }), LOOK, RESTART, writePage(title)],
  ],
  [
    'a picture that is written after its page',
    (title) => [
      writePage(title, { body: '<img src="/fern.svg" alt="Fern" />' }),
      LOOK,
      write('public/fern.svg', PICTURE),
    ],
  ],
  [
    'a server that could not start',
    (title) => [
      writePage(title),
      write('api.mjs', 'export const routes = {'),
      RESTART,
      write('api.mjs', 'export const routes = {}'),
    ],
  ],
]

describe('after a mistake that the assistant has mended', () => {
  let chat: ChatWindow
  before(async () => {
    chat = await ChatWindow.open(world, 'anthropic', {})
  })
  after(() => chat?.[Symbol.asyncDispose]())

  /** The whole picture is there: one that has failed is as wide as its alternative text, or nothing. */
  const sees = async (title: string) => {
    await chat.quorlin.app.getByRole('heading', { name: title }).waitFor({ timeout: 30_000 })
    // A string, because it is evaluated in the app's page. Without pictures `every` is true at
    // once, so the check then only asks for a body.
    const whole = `[...document.images].every(({ complete, naturalWidth }) => complete && naturalWidth > 0)`
    const { app } = chat.quorlin
    // The page may just be replaced.
    const look = () =>
      app
        .locator('body')
        .evaluate(whole)
        .catch(() => false)
    await chat.quorlin.until('the pictures', look, { seconds: 30 })
  }

  // The preview's result travels in the request that 'So it looks.' answers, which is the last
  // one.
  async function look(): Promise<string> {
    chat.model.script(LOOK, { text: 'So it looks.' })
    await chat.ask('How does it look?')
    return chat.model.requests.at(-1)?.results.at(-1)?.text ?? assert.fail()
  }

  for (const [name, steps] of TURNS) {
    test(`the person and the assistant see the app as it is: ${name}`, async () => {
      // The name is also the heading, so the page of the turn before can't pass for this one.
      chat.model.script(...steps(name), { text: 'Your list is ready.' })
      await chat.ask('Make me a list of plants')
      await sees(name)
      // The name goes into the pattern as it is, so it must have no characters with a meaning in
      // regular expressions.
      assert.match(await look(), new RegExp(`Visible text:\n${name}`))
    })
  }

  test('what the person has typed stays after a turn without a mistake, and after one that changes nothing', async () => {
    const note = chat.quorlin.app.getByLabel('Note')
    // The text lives only in the page, so a reload would empty the field.
    await note.fill('Half a thought')
    chat.model.script(writePage('Another title'), { text: 'It has another title.' })
    await chat.ask('Change the title')
    await sees('Another title')
    // This turn writes no file. The field is read only after it, so one check covers both turns.
    await look()
    assert.equal(await note.inputValue(), 'Half a thought')
  })
})
