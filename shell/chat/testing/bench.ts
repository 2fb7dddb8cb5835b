/*
 * Measures how the chat page copes with a long answer streaming into a long conversation while
 * someone types. One side runs in the page, sending pieces and timing them; the other presses keys
 * from outside until the stream ends. The printed line combines both: duration, longest pause,
 * earlier cards that were touched, and keys that arrived.
 */
import { openStage } from '../../testing/browser.ts'
import { storedChat } from './chat-answers.ts'
import { longChat, richAnswer } from './sample-messages.ts'
import { ask, composerOf } from './scenes.ts'

const CHARACTERS = 100_000
const PIECES = 20_000
const MESSAGES = 2000

/** Runs in the page. The pieces come unjoined, ten at a time, as fast as the page takes them. */
async function streamInPage({ text, pieces }: { text: string; pieces: number }) {
  const list = document.querySelector('[role=log] > div')!
  // Leaves out the last two cards, so that only changes to the older ones are counted.
  const earlier = [...list.children].slice(0, -2)
  const changed = new Set<Element | undefined>()
  new MutationObserver((changes) => {
    // A change outside the earlier cards adds `undefined`, which is taken out again before
    // counting.
    for (const { target } of changes) changed.add(earlier.find((card) => card.contains(target)))
  }).observe(list, { subtree: true, childList: true, characterData: true, attributes: true })

  // 100,000 characters in 20,000 pieces make 5 characters each.
  const size = text.length / pieces
  const start = performance.now()
  let longest = 0
  let last = start
  for (let piece = 1; piece <= pieces; piece++) {
    const soFar = text.slice(0, piece * size)
    scriptedHost.send('onAgentEvent', { type: 'text', id: 'answer', delta: soFar.slice(-size), text: soFar })
    if (piece % 10 !== 0) continue
    // Gives the page a turn after every ten pieces, or 50 characters, to draw and to take keys.
    await new Promise((next) => setTimeout(next))
    longest = Math.max(longest, performance.now() - last)
    last = performance.now()
  }
  changed.delete(undefined)
  return { seconds: (last - start) / 1000, longest, redrawn: changed.size }
}

async function streamingAnswer(): Promise<string> {
  const stage = await openStage()
  try {
    const { page, play } = await stage.openTab({ viewport: { width: 1320, height: 860 } })
    await play({ chats: [storedChat('Long', longChat(MESSAGES))] })
    await ask(page, 'Tell me everything')

    // `repeat` drops the fraction of its count, so the added 1 ensures enough text to cut from.
    const text = `${richAnswer}\n`.repeat(CHARACTERS / richAnswer.length + 1).slice(0, CHARACTERS)
    let streaming = true
    // Not awaited yet, since the keys have to be pressed while it runs.
    const stream = page.evaluate(streamInPage, { text, pieces: PIECES }).finally(() => {
      streaming = false
    })
    let keys = 0
    for (; streaming; keys++) await page.keyboard.press('a', { delay: 100 })
    const { seconds, longest, redrawn } = await stream
    const taken = (await composerOf(page).inputValue()).length
    return `page: ${PIECES} pieces into ${MESSAGES} messages in ${seconds.toFixed(1)} s, longest block ${longest.toFixed(0)} ms, ${redrawn} other cards changed, ${taken} of ${keys} keys taken`
  } finally {
    await stage.close()
  }
}

console.log(await streamingAnswer())
