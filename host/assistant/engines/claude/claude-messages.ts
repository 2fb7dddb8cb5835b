import type {
  SDKAssistantMessage,
  SDKMessage,
  SDKPartialAssistantMessage,
  SDKUserMessage,
} from '@anthropic-ai/claude-agent-sdk'
import { plainObject } from '../../../core/loose-values.ts'
import type { EngineTurn } from '../engine.ts'

/** Reads the answer's text, its thinking and its searches from the messages of one query. */
export class ClaudeMessages {
  readonly #turn: Pick<EngineTurn, 'emit' | 'searches'>
  readonly #streamed = { text: new Set<string>(), thinking: new Set<string>() }
  #messageId = ''

  constructor(turn: Pick<EngineTurn, 'emit' | 'searches'>) {
    this.#turn = turn
  }

  read(message: SDKMessage): void {
    if ('parent_tool_use_id' in message && message.parent_tool_use_id) return
    if (message.type === 'stream_event') this.#streamEvent(message)
    else if (message.type === 'assistant') this.#assistant(message)
    else if (message.type === 'user') this.#user(message)
  }

  #streamEvent({ event }: SDKPartialAssistantMessage): void {
    if (event.type === 'message_start') this.#begin(event.message.id)
    if (event.type !== 'content_block_delta') return
    if (event.delta.type === 'text_delta') this.#piece('text', event.delta.text)
    else if (event.delta.type === 'thinking_delta') this.#piece('thinking', event.delta.thinking)
  }

  /** Of the last message, each block that is part of the thread has come as a whole by now. */
  #begin(messageId: string): void {
    this.#messageId = messageId
    this.#turn.emit({ type: 'text-lost' })
  }

  #piece(type: 'text' | 'thinking', delta: string): void {
    this.#streamed[type].add(this.#messageId)
    this.#turn.emit({ type, delta })
  }

  #assistant({ message, error }: SDKAssistantMessage): void {
    // Claude Code words a failure as an answer first; the result that follows has the same text.
    if (error && message.model === '<synthetic>') return
    // After a broken stream, the next answer may come without one.
    if (message.id !== this.#messageId) this.#begin(message.id)
    for (const block of message.content) {
      if (block.type === 'text') {
        this.#whole('text', message.id, block.text)
        this.#turn.emit({ type: 'text-kept' })
      } else if (block.type === 'thinking') this.#whole('thinking', message.id, block.thinking)
      else if (block.type === 'tool_use' && block.name === 'WebSearch') {
        this.#turn.searches.start(block.id, plainObject(block.input).query)
      }
    }
  }

  #whole(type: 'text' | 'thinking', messageId: string, delta: string): void {
    if (delta !== '' && !this.#streamed[type].has(messageId)) this.#turn.emit({ type, delta })
  }

  #user({ message }: Pick<SDKUserMessage, 'message'>): void {
    if (typeof message.content === 'string') return
    for (const block of message.content) {
      if (block.type !== 'tool_result') continue
      const { content = '' } = block
      const text =
        typeof content === 'string'
          ? content
          : content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n')
      this.#turn.searches.end(block.tool_use_id, text || 'Web search finished.', block.is_error)
      // It checks the arguments itself. For a call that was taken and has failed, this changes nothing.
      if (block.is_error) this.#turn.emit({ type: 'tool-refused' })
    }
  }
}
