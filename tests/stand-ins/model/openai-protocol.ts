/*
 * Reads Responses API requests into the neutral transcript and streams scripted reply parts back
 * as output items. `events` hands the parts to `eventsOf` in turn, which closes each item with
 * `done`; text and thinking pass through `deltas` before that. A single `response.completed`
 * follows the last part. No state outlives a call.
 */
import { randomUUID } from 'node:crypto'
import {
  type Content,
  type ModelProtocol,
  type Pieces,
  piecesOf,
  type ReplyPart,
  type StreamEvent,
} from './model-protocol.ts'

type Parts = string | { text?: string; image_url?: string }[]

interface Tool {
  type: string
  name?: string
  tools?: Tool[]
}

interface Body {
  model: string
  instructions?: string
  tools?: Tool[]
  input: { type?: string; role?: string; content?: Parts; output?: Parts; tools?: Tool[] }[]
}

function contentOf(parts: Parts = []): Content {
  if (typeof parts === 'string') return { text: parts, images: [] }
  return {
    text: parts.flatMap((part) => part.text ?? []).join('\n'),
    images: parts.flatMap(({ image_url = '' }) => {
      // For `data:image/png;base64,AAAA` the prefix is the first 22 characters and the data
      // `AAAA`. Any other form of address, or none, yields no picture.
      const [prefix, mimeType] = /^data:([^;]+);base64,/.exec(image_url) ?? []
      return prefix && mimeType ? [{ mimeType, data: image_url.slice(prefix.length) }] : []
    }),
  }
}

/**
 * A namespace is replaced by the tools within it, at any depth, and its own name is left out. A
 * tool without a name goes by its type.
 */
const namesOf = (tools: Tool[] = []): string[] =>
  tools.flatMap((tool) => (tool.type === 'namespace' ? namesOf(tool.tools) : [tool.name ?? tool.type]))

const added = (item: object) => ({ type: 'response.output_item.added', item })
const done = (item: object) => ({ type: 'response.output_item.done', item })

/**
 * Passes the pieces on as they come and returns them joined, which `yield*` hands to the caller
 * for the closing item. A generator can be run through only once, so both happen in one pass.
 */
async function* deltas(pieces: Pieces, event: StreamEvent): AsyncGenerator<StreamEvent, string> {
  let whole = ''
  for await (const delta of piecesOf(pieces)) {
    whole += delta
    yield { ...event, delta }
  }
  return whole
}

async function* eventsOf(part: ReplyPart): AsyncGenerator<StreamEvent> {
  const id = randomUUID()
  if ('text' in part) {
    const item = { type: 'message', id: `msg_${id}`, role: 'assistant' }
    yield added({ ...item, content: [] })
    const text = yield* deltas(part.text, { type: 'response.output_text.delta' })
    yield done({ ...item, content: [{ type: 'output_text', text }] })
  } else if ('thinking' in part) {
    const item = { type: 'reasoning', id: `rs_${id}` }
    yield added({ ...item, summary: [] })
    const text = yield* deltas(part.thinking, {
      type: 'response.reasoning_summary_text.delta',
      summary_index: 0,
    })
    yield done({ ...item, summary: [{ type: 'summary_text', text }] })
  } else if ('search' in part) {
    const item = { type: 'web_search_call', id: `ws_${id}` }
    yield added({ ...item, status: 'in_progress' })
    yield done({ ...item, status: 'completed', action: { type: 'search', query: part.search } })
  } else if ('nativeTool' in part && typeof part.input === 'string') {
    // A text goes out as it is, whereas `{ cmd: 'ls' }` takes the branch below and becomes a JSON
    // string in `arguments`.
    yield done({ type: 'custom_tool_call', call_id: id, name: part.nativeTool, input: part.input })
  } else {
    const [name, args] = 'tool' in part ? [part.tool, part.args] : [part.nativeTool, part.input]
    yield done({ type: 'function_call', call_id: id, name, arguments: JSON.stringify(args) })
  }
}

/** The Responses API, as Codex uses it. */
export const openaiProtocol: ModelProtocol = {
  provider: 'openai',
  searchEndsReply: false,
  read(body) {
    const { model, instructions = '', tools, input } = body as Body
    // Items without a role, such as tool results, match neither of the roles asked for below.
    const messagesOf = (role: string) =>
      input.filter((item) => item.role === role).map((item) => contentOf(item.content))
    return {
      model,
      // For the newer models, instructions and tools are items of the input.
      system: [instructions, ...messagesOf('developer').map(({ text }) => text)].join('\n'),
      tools: [...namesOf(tools), ...input.flatMap((item) => namesOf(item.tools))],
      prompts: messagesOf('user'),
      results: input.filter((item) => item.type?.endsWith('_output')).map((item) => contentOf(item.output)),
    }
  },
  // With null for every request, each one takes a step of the script.
  sideReply: () => null,
  async *events(parts) {
    for (const part of parts) yield* eventsOf(part)
    yield { type: 'response.completed', response: { id: `resp_${randomUUID()}` } }
  },
  failure: (message, details) => ({ error: { message, ...details } }),
}
