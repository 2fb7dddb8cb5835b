import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import { parseProviderId } from '../../host/assistant/engines/engine-catalog.ts'
import { ChatWindow } from '../chat/chat-window.ts'
import type { Content } from '../stand-ins/model/model-protocol.ts'
import type { ModelRequest, Reply } from '../stand-ins/model/scripted-model.ts'
import { enterClosedWorld } from './closed-world.ts'
import { until } from './until.ts'

const AN_HOUR = { seconds: 3600, every: 200 }

interface Tool {
  defer_loading?: boolean
}

interface Message {
  text: string
  /** Paths of pictures to attach. */
  pictures?: string[]
}

/**
 * Lets a person or any program be the model behind the chat, to try a change to the prompt or to a tool:
 *
 *     dist/node tests/support/play-model.ts anthropic .cache/played "A list of my plants" chart.js@4.6.4 @kurkle/color@0.6.6
 *
 * Each request of the engine becomes `<n>-request.txt` in the folder, with what is new in it, and its pictures beside
 * it. The folder lies outside of /tmp, of which the closed world has its own. The reply is read from
 * `<n>-reply.json`: one part or a list of them, such as `{"text":"Done."}` or
 * `{"tool":"bash","args":{"command":"ls"}}`. After a run the person's next message is read from `<n>-message.json`,
 * such as `{"text":"Like this","pictures":["sketch.png"]}`; one without a text ends it. npm in the app finds the
 * template's packages and those that are named last; name their dependencies too.
 */
async function play(args: string[]): Promise<void> {
  const [engine, folder = '.cache/played', text = 'Build an app', ...packages] = args
  const world = await enterClosedWorld({ packages })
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

  /** The content of a file that the player writes, named after the latest request. */
  function played<T>(what: string): Promise<T> {
    const file = join(place, `${numbered(count)}-${what}.json`)
    console.log(`Waiting for ${file}`)
    return until(`the ${what}`, () => readWhole<T>(file), AN_HOUR)
  }

  async function reply({ system, body, prompts, results }: ModelRequest): Promise<Reply> {
    const number = numbered(++count)
    // Codex sends the tools of newer models as an item of the input.
    const { tools = [], input = [] } = body as { tools?: Tool[]; input?: { tools?: Tool[] }[] }
    const shown = [...tools, ...input.flatMap((item) => item.tools ?? [])].filter(
      (tool) => !tool.defer_loading,
    )
    const text = [
      count === 1 && `=== System\n${system}\n=== Tools\n${JSON.stringify(shown, null, 1)}\n`,
      describe('The person', `${number}-prompt`, prompts.slice(seen.prompts)),
      describe('Results', `${number}-result`, results.slice(seen.results)),
    ]
    Object.assign(seen, { prompts: prompts.length, results: results.length })
    writeFileSync(join(place, `${number}-request.txt`), text.filter(Boolean).join('\n'))
    return played<Reply>('reply')
  }

  chat.model.always(reply)
  let message: Message = { text }
  while (message.text) {
    const pictures = (message.pictures ?? []).map((path) => [basename(path), readFileSync(path)])
    if (pictures.length > 0) await chat.attachFiles(Object.fromEntries(pictures))
    await chat.send(message.text)
    const end = async () => (await chat.events()).find(({ type }) => type === 'done')
    console.log(await chat.quorlin.until('the run to end', end, AN_HOUR))
    message = await played<Message>('message')
  }
}

const numbered = (count: number) => String(count).padStart(3, '0')

/** Undefined until the file is there and whole. */
function readWhole<T>(file: string): T | undefined {
  try {
    return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : undefined
  } catch {
    return undefined
  }
}

await play(process.argv.slice(2))
process.exit(0)
