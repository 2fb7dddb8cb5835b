import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { parseProviderId } from '../../host/assistant/engines/engine-catalog.ts'
import { ChatWindow } from '../chat/chat-window.ts'
import type { Content } from '../stand-ins/model/model-protocol.ts'
import type { ModelRequest, Reply } from '../stand-ins/model/scripted-model.ts'
import { enterClosedWorld } from './closed-world.ts'
import { until } from './until.ts'

const AN_HOUR = { seconds: 3600, every: 200 }

/**
 * Lets a person or any program be the model behind the chat, to try a change to the prompt or to a tool:
 *
 *     dist/node tests/support/play-model.ts anthropic .cache/played "A list of my plants"
 *
 * Each request of the engine becomes `<n>-request.txt` in the folder, with what is new in it, and its pictures beside
 * it. The reply is read from `<n>-reply.json`: one part or a list of them, such as `{"text":"Done."}` or
 * `{"tool":"bash","args":{"command":"ls"}}`. It ends when the run does.
 */
async function play([engine, folder = '.cache/played', prompt = 'Build an app']: string[]): Promise<void> {
  const world = await enterClosedWorld()
  const place = resolve(folder)
  rmSync(place, { recursive: true, force: true })
  mkdirSync(place, { recursive: true })
  await using chat = await ChatWindow.open(world, parseProviderId(engine), { name: 'Untitled app' })
  const seen = { prompts: 0, results: 0 }
  let count = 0

  function describe(title: string, name: string, contents: Content[]): string {
    const texts = contents.map(({ text, images }, at) => {
      const pictures = images.map(({ mimeType, data }, picture) => {
        const file = `${name}-${at}-${picture}.${mimeType.split('/')[1]}`
        writeFileSync(join(place, file), Buffer.from(data, 'base64'))
        return `[picture: ${file}]`
      })
      return [text, ...pictures].join('\n')
    })
    return texts.length > 0 ? `=== ${title}\n${texts.join('\n---\n')}\n` : ''
  }

  async function reply({ system, tools, prompts, results }: ModelRequest): Promise<Reply> {
    const number = String(++count).padStart(3, '0')
    const text = [
      count === 1 && `=== System\n${system}\n=== Tools\n${tools.join(', ')}\n`,
      describe('The person', `${number}-prompt`, prompts.slice(seen.prompts)),
      describe('Results', `${number}-result`, results.slice(seen.results)),
    ]
    Object.assign(seen, { prompts: prompts.length, results: results.length })
    writeFileSync(join(place, `${number}-request.txt`), text.filter(Boolean).join('\n'))
    const file = join(place, `${number}-reply.json`)
    console.log(`Waiting for ${file}`)
    return until('the reply', () => readReply(file), AN_HOUR)
  }

  chat.model.always(reply)
  await chat.send(prompt)
  const end = async () => (await chat.events()).find(({ type }) => type === 'done')
  console.log(await chat.quorlin.until('the run to end', end, AN_HOUR))
}

/** Undefined until the file is there and whole. */
function readReply(file: string): Reply | undefined {
  try {
    return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : undefined
  } catch {
    return undefined
  }
}

await play(process.argv.slice(2))
process.exit(0)
