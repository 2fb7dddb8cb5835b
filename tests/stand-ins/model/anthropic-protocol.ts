/*
 * Turns Messages API requests into the neutral transcript, and scripted reply parts into that
 * API's stream events. `read` and `sideReply` look at a request body independently; `events` later
 * takes the chosen parts and asks `blockOf` for each one's opening block, pieces and delta form.
 * Nothing is kept between calls, so the whole thread is read again from each body.
 */
import { randomUUID } from 'node:crypto'
import { type Content, type ModelProtocol, type Pieces, piecesOf, type ReplyPart } from './model-protocol.ts'

const QUORLIN_PREFIX = 'mcp__quorlin__'

interface Block {
  type: string
  text?: string
  source?: { media_type: string; data: string }
  content?: Blocks
}

type Blocks = string | Block[]

interface Body {
  model: string
  system?: Blocks
  tools?: { name: string; type?: string; defer_loading?: boolean }[]
  messages: { role: string; content: Blocks }[]
}

/**
 * A bare string counts as one text block and an absent value as no blocks.
 */
const listOf = (blocks: Blocks = []): Block[] =>
  typeof blocks === 'string' ? [{ type: 'text', text: blocks }] : blocks

function contentOf(blocks?: Blocks): Content {
  const list = listOf(blocks)
  return {
    text: list.flatMap((block) => block.text ?? []).join('\n'),
    images: list.flatMap(({ source }) => (source ? { mimeType: source.media_type, data: source.data } : [])),
  }
}

/** A content block as it starts, the pieces that fill it, and the delta that carries one piece. */
function blockOf(part: ReplyPart): [object, Pieces, (piece: string) => object] {
  if ('text' in part) return [{ type: 'text', text: '' }, part.text, (text) => ({ type: 'text_delta', text })]
  if ('thinking' in part) {
    const start = { type: 'thinking', thinking: '', signature: '' }
    return [start, part.thinking, (thinking) => ({ type: 'thinking_delta', thinking })]
  }
  // Only tool calls are left here. A search becomes a call of `WebSearch`, the name that `read`
  // reports as `web_search`.
  const [name, input] =
    'tool' in part
      ? [QUORLIN_PREFIX + part.tool, part.args]
      : 'search' in part
        ? ['WebSearch', { query: part.search }]
        : [part.nativeTool, part.input]
  // The block opens with an empty input, and the arguments follow as JSON text in a single delta:
  // a search for `moss` sends `{"query":"moss"}`.
  return [
    { type: 'tool_use', id: `toolu_${randomUUID()}`, name, input: {} },
    JSON.stringify(input),
    (partial_json) => ({ type: 'input_json_delta', partial_json }),
  ]
}

/** The Messages API, as Claude Code uses it. */
export const anthropicProtocol: ModelProtocol = {
  provider: 'anthropic',
  searchEndsReply: true,
  read(body) {
    const { model, system, tools = [], messages } = body as Body
    // Tool results come inside user messages. A message holding nothing else has no text or image
    // of its own, so it drops out of `prompts` but still feeds `results`.
    const sent = messages.filter(({ role }) => role === 'user').map(({ content }) => listOf(content))
    return {
      model,
      system: contentOf(system).text,
      // A model is not shown a deferred tool.
      tools: tools
        .filter(({ defer_loading }) => !defer_loading)
        .map(({ name }) => (name === 'WebSearch' ? 'web_search' : name.replace(QUORLIN_PREFIX, ''))),
      prompts: sent.map(contentOf).filter(({ text, images }) => text !== '' || images.length > 0),
      results: sent.flat().flatMap((block) => (block.type === 'tool_result' ? contentOf(block.content) : [])),
    }
  },
  sideReply(body) {
    const { tools = [] } = body as Body
    // A search request is told by the tool's type; a tool that is merely named `WebSearch` does
    // not match.
    if (tools.some(({ type }) => type?.startsWith('web_search'))) return [{ text: 'Nothing was found.' }]
    return tools.length === 0 ? [{ text: 'OK' }] : null
  },
  async *events(parts, model) {
    const usage = { input_tokens: 1, output_tokens: 1 }
    yield {
      type: 'message_start',
      message: { id: `msg_${randomUUID()}`, role: 'assistant', model, content: [], usage },
    }
    for (const [index, part] of parts.entries()) {
      const [content_block, pieces, delta] = blockOf(part)
      yield { type: 'content_block_start', index, content_block }
      for await (const piece of piecesOf(pieces))
        yield { type: 'content_block_delta', index, delta: delta(piece) }
      yield { type: 'content_block_stop', index }
    }
    // One part that is neither text nor thinking makes the whole reply end with `tool_use`: text
    // followed by a search does, text alone gives `end_turn`.
    const callsTools = parts.some((part) => !('text' in part || 'thinking' in part))
    yield { type: 'message_delta', delta: { stop_reason: callsTools ? 'tool_use' : 'end_turn' }, usage }
    yield { type: 'message_stop' }
  },
  failure: (message, details) => ({ type: 'error', error: { type: 'api_error', message, ...details } }),
}
