/*
 * Describes states of the chat as named scenes, and holds the helpers that bring a page into them.
 * A scene gives the data that the app starts with, such as stored chats, host state or prepared
 * answers, and may add steps that act on the open page through Playwright. Steps that need a
 * running turn first send a request and wait for its timer, and only then play agent events into
 * the page. Elements are found by role and visible name, so the steps depend on the wording of the
 * interface.
 */
import type { Page } from 'playwright-core'
import type { AgentEvent, ConnectionApproval } from '../../../host/core/records/assistant-records.ts'
import { modelsPayload } from '../../testing/sample-models.ts'
import type { Scene } from '../../testing/scenes.ts'
import { appRecord, hostState } from '../../testing/small-host.ts'
import type { ChatMessage } from '../chat-message.ts'
import { storedChat } from './chat-answers.ts'
import { message, plantsTurn, richAnswer, secondsIn, toolCall } from './sample-messages.ts'

export const composerOf = (page: Page) => page.getByRole('textbox', { name: 'Message' })

export function agentSends(page: Page, ...events: AgentEvent[]): Promise<void> {
  // The callback is serialised and runs inside the page, where scriptedHost is a global. It cannot
  // see variables of this module, so the events travel as an argument.
  return page.evaluate((events) => {
    for (const event of events) scriptedHost.send('onAgentEvent', event)
  }, events)
}

export async function ask(page: Page, request: string): Promise<void> {
  await composerOf(page).fill(request)
  await composerOf(page).press('Enter')
  // The timer is drawn only for a running turn. Waiting for it ensures that events sent afterwards
  // meet a turn that has begun.
  await page.getByRole('timer').waitFor()
}

/**
 * Delta and text hold the same string, as for an answer that arrives in one piece.
 */
export const says = (text: string, id = 'answer'): AgentEvent => ({ type: 'text', id, delta: text, text })

export function approval(service: string, state: ConnectionApproval['state']) {
  // One address has a port and the other has none, so the card is drawn with both forms.
  const origins = ['https://api.plants.example:8443', 'https://photos.plants.example']
  const question = { id: service, slot: service.toLowerCase(), service, origins, state }
  return { type: 'approval' as const, approval: question }
}

export function picture(name: string, colour = '#5b8c5a') {
  // The drawing is made in memory and returned in the shape that Playwright's setInputFiles takes,
  // so no picture files are needed on disk.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 4 3"><path d="M0 0h4v3H0z" fill="${colour}"/><circle cx="2" cy="1.5" r=".7" fill="#fff8"/></svg>`
  return { name, mimeType: 'image/svg+xml', buffer: Buffer.from(svg) }
}

/**
 * Turns the same picture into the form that a stored message carries, with its bytes inside a data
 * URL.
 */
function attached({ name, mimeType, buffer }: ReturnType<typeof picture>) {
  return { name, mimeType, dataUrl: `data:${mimeType};base64,${buffer.toString('base64')}` }
}

/**
 * A string name matches any part of a button's name, regardless of case. Taking the first match
 * avoids the error that Playwright raises when a click fits several elements.
 */
const click = (page: Page, name: string | RegExp) => page.getByRole('button', { name }).first().click()
const showing = (...messages: ChatMessage[]): Scene => ({ app: '/', chats: [storedChat('Plants', messages)] })

/**
 * The titles include a very long one and a null, and three of the chats have no messages.
 */
export const severalChats = () => [
  storedChat('a list of plants', plantsTurn(), 0),
  storedChat('Sort the plants by the room that they stand in, and then by name', [], 24),
  storedChat(null, [message('assistant', 'The photos are smaller now.')], 72),
  storedChat('Watering reminders', [], 300),
  storedChat('First ideas', [], 1500),
]

/**
 * The key is the name of the scene. Where a scene spreads the result of showing, the properties
 * written after it are added to that stored chat.
 */
export const chatScenes: Record<string, Scene> = {
  'chat of a blank app': {
    app: '/',
    state: hostState([appRecord('Untitled app', { sourceState: 'blank' })]),
  },
  'chat without a model': { app: '/', answers: { models: { value: modelsPayload([]) } } },
  'chat thinking': { app: '/', steps: (page) => ask(page, 'Make me a list of plants') },
  'chat working': {
    ...showing(...plantsTurn()),
    // The first tool call is ended and the second is not, so the turn stays at work on an edit
    // after the last event.
    async steps(page) {
      await ask(page, 'Yes, and sort them by room')
      await agentSends(
        page,
        { type: 'tool-start', id: 'a', name: 'read', summary: 'src/App.jsx' },
        { type: 'tool-end', id: 'a', ok: true },
        says('I’ll add a room and a photo to each plant.'),
        { type: 'tool-start', id: 'b', name: 'edit', summary: 'src/PlantCard.jsx' },
      )
    },
  },
  'chat finished': showing(...plantsTurn()),
  'chat with its work unfolded': {
    ...showing(...plantsTurn()),
    // The order matters: the groups of tool calls are not drawn until the fold of the turn is
    // open. The write and the two edits touch two paths, src/App.jsx and api.mjs, hence "Changed 2
    // files".
    async steps(page) {
      await click(page, /^Worked for/)
      await click(page, /^Changed 2 files/)
      await click(page, 'Ran a command')
    },
  },
  'chat with code and a table': showing(
    message('user', 'How does it work?'),
    message('assistant', richAnswer),
  ),
  'chat at its narrowest': {
    ...showing(...plantsTurn(), message('error', 'fetch failed')),
    steps: (page) => page.getByRole('separator').press('Home'),
  },
  'chat with pictures': {
    ...showing(
      message('user', 'Make it look like this', {
        pickedElement: { label: 'button “Add recipe”', tagName: 'BUTTON' },
        images: [picture('one.svg'), picture('two.svg', '#c98a4b')].map(attached),
        stopped: true,
        endedAt: secondsIn(4),
      }),
      message('hint', 'The previous run was interrupted. Review the app before continuing.'),
    ),
    // The draft is left unsent. Files are read asynchronously, so the step waits for the preview
    // of the last one before the scene counts as ready.
    async steps(page) {
      await composerOf(page).fill('Like these two.\nKeep the colours.')
      await page.locator('input[type=file]').setInputFiles([picture('a.svg', '#4b79c9'), picture('b.svg')])
      await page.getByRole('img', { name: 'b.svg' }).waitFor()
    },
  },
  'chat with an activity and errors': {
    ...showing(
      message('activity', 'The app is moving to the design Mono.', {
        activityTitle: 'Design changed',
        detail: 'Read the skill quorlin-design-migration, then update every screen.',
      }),
      message('error', '429 Too Many Requests'),
      message('user', 'Try once more'),
      message('error', 'unexpected status 401', { detail: 'The key was revoked.' }),
    ),
    async steps(page) {
      await click(page, 'View instructions')
      await click(page, 'Show details')
    },
  },
  'chat without a model for a request': {
    app: '/',
    answers: {
      models: { value: modelsPayload([]) },
      prompt: {
        failure: {
          code: 'NO_MODEL_PROVIDER',
          message: 'Connect a provider and select a model before sending.',
        },
      },
    },
    // The ask helper does not fit here, because it waits for the timer of a running turn. This
    // prompt is answered with a failure, so the button to try again is what shows that the scene
    // is ready.
    async steps(page) {
      await composerOf(page).fill('Make me a list of plants')
      await composerOf(page).press('Enter')
      await page.getByRole('button', { name: 'Try again' }).waitFor()
    },
  },
  'chat with runs that were cut off': showing(
    message('user', 'Make me a list of plants', { cutOffBy: 'recovery-point', endedAt: secondsIn(5) }),
    toolCall('read', 'APP.md'),
    message('user', 'Go on', { cutOffBy: 'crash', endedAt: secondsIn(70) }),
    message('hint', 'The previous run was interrupted. Review the app before continuing.'),
    message('activity', 'The app is moving to the design Mono.', { stopped: true }),
    message('error', 'Connection failed'),
  ),
  'chat asking for a connection': {
    app: '/',
    // Two questions that are already settled come first, then one that is still pending. The
    // requirement sent last uses the slot "plantbook", the same that the approval helper derives
    // by lowering the case of "Plantbook".
    async steps(page) {
      await ask(page, 'Look up how much light each plant needs')
      await agentSends(page, approval('Weather', 'allowed'), approval('Shop', 'denied'))
      await agentSends(page, approval('Plantbook', 'pending'))
      // The requirement is built inside the callback because that code runs in the page and could
      // not reach a constant out here.
      await page.evaluate(() => {
        const about = { label: 'Plantbook', reason: 'Looks up how to care for a plant.' }
        const requirement = {
          slot: 'plantbook',
          provider: 'custom',
          operations: [],
          reviewDigest: null,
          state: 'needs_review' as const,
          ...about,
        }
        scriptedHost.send('onConnectionActivationRequired', { requirements: [requirement] })
      })
    },
  },
  'chat while the design changes': {
    app: '/',
    answers: { designPackTransition: 'never' },
    async steps(page) {
      // The pattern accepts whichever design is named, and also the label for no design, "Design:
      // No design selected. Change design".
      await click(page, /^Design: .+\. Change design$/)
      await click(page, /Mono$/)
      await click(page, 'Use this design')
    },
  },
  'chat list': {
    app: '/',
    chats: severalChats(),
    async steps(page) {
      await click(page, 'Open conversations')
      // The index counts from zero, so this opens the options of the second chat in the list.
      await page.getByRole('button', { name: 'Chat options' }).nth(1).click()
    },
  },
  'chat list without a match': {
    app: '/',
    async steps(page) {
      await click(page, 'Open conversations')
      await page.getByPlaceholder('Search chats…').fill('teapot')
    },
  },
}
