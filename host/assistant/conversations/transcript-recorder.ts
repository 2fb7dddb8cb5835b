/*
 * Builds the transcript of a run from harness events. Text and reasoning deltas grow one open
 * assistant message, while the events for the page are held back and joined; each tool call gets a
 * message of its own, which closes the open answer. The message in the conversation can therefore
 * be ahead of what the page has seen, and whatever closes or cuts the answer sends the held part
 * first.
 */
import type { AgentEvent, ConversationMessage } from '../../core/records/assistant-records.ts'
import { redactText } from '../../core/redaction.ts'
import type { HarnessEvent } from '../harness/agent-harness.ts'
import { type ToolResult, toolResultText } from '../tools/guest-tool.ts'
import { summarizeToolCall, toolErrorSummary } from '../tools/tool-summaries.ts'
import { type Conversation, newMessage } from './conversation.ts'

/** Each event carries the whole answer so far, so pieces are joined for about a frame before one is sent. */
const JOIN_MS = 16
const MAX_TOOL_TEXT_LENGTH = 50_000

type StreamedKind = 'text' | 'thinking'

export interface TranscriptRecorderOptions {
  conversation(): Conversation
  save(): void
  emit(event: AgentEvent): void
}

/** Turns what a harness reports into messages of the open conversation and events for the page. */
export class TranscriptRecorder {
  readonly #options: TranscriptRecorderOptions
  /**
   * By the harness's call id, so that a later update or end finds the message that the start
   * appended.
   */
  readonly #toolMessages = new Map<string, ConversationMessage>()
  #answer: ConversationMessage | null = null
  /** How much of the answer's text is part of the engine's thread. */
  #kept = 0
  /**
   * Holds one kind at a time; its timer sends it if nothing else does first.
   */
  #unsent: { type: StreamedKind; delta: string; timer: NodeJS.Timeout } | null = null

  constructor(options: TranscriptRecorderOptions) {
    this.#options = options
  }

  record(event: HarnessEvent): void {
    switch (event.type) {
      case 'session':
        this.#options.conversation().nativeSessionId = event.id
        this.#options.save()
        break
      case 'text':
      case 'thinking':
        this.#stream(event.type, event.delta)
        break
      case 'text-kept':
        this.#kept = this.#answer?.text.length ?? 0
        break
      case 'text-lost':
        this.#dropLostText()
        break
      case 'tool-refused':
        this.endAnswer()
        break
      case 'tool-start':
        this.#startTool(event.id, event.name, summarizeToolCall(event.name, event.args))
        break
      case 'tool-update':
        this.#updateTool(event.id, event.name)
        break
      case 'tool-end':
        this.#endTool(event.id, event.result)
    }
  }

  /** Sends what is left of the current answer. Further text begins a new message. */
  endAnswer(): void {
    // Must come before the answer is cleared: without an answer `#sendUnsent` returns early and
    // the held delta stays behind.
    this.#sendUnsent()
    this.#answer = null
    this.#kept = 0
  }

  endRun(): void {
    this.endAnswer()
    this.#toolMessages.clear()
  }

  #updateTool(call: string, name: string): void {
    const id = this.#toolMessages.get(call)?.id
    if (id) this.#options.emit({ type: 'tool-update', id, name })
  }

  #append(message: ConversationMessage): ConversationMessage {
    this.#options.conversation().messages.push(message)
    return message
  }

  #stream(type: StreamedKind, delta: string): void {
    // A switch between text and thinking sends the held delta first, so one event never mixes the
    // two.
    if (this.#unsent?.type !== type) this.#sendUnsent()
    this.#answer ??= this.#append(newMessage('assistant'))
    if (type === 'text') this.#answer.text += delta
    else this.#answer.reasoning = (this.#answer.reasoning ?? '') + delta
    this.#unsent ??= { type, delta: '', timer: setTimeout(() => this.#sendUnsent(), JOIN_MS) }
    this.#unsent.delta += delta
  }

  /** The model says it once more. */
  #dropLostText(): void {
    const answer = this.#answer
    if (!answer || answer.text.length === this.#kept) return
    // Sent before the cut, so that no held delta of the lost text goes out after the correction.
    // With 5 characters kept of 'Hello wor', the page first gets all 9, then an empty delta with
    // the text 'Hello'.
    this.#sendUnsent()
    answer.text = answer.text.slice(0, this.#kept)
    this.#options.emit({ type: 'text', id: answer.id, delta: '', text: answer.text })
  }

  #sendUnsent(): void {
    if (!this.#unsent || !this.#answer) return
    const { type, delta, timer } = this.#unsent
    // Read at sending time, so `text` or `reasoning` covers every delta joined since the last
    // event.
    const { id, text, reasoning = '' } = this.#answer
    clearTimeout(timer)
    this.#unsent = null
    this.#options.emit(type === 'text' ? { type, id, delta, text } : { type, id, delta, reasoning })
  }

  #startTool(call: string, name: string, summary: string): void {
    // Text after the call then starts a new message below the tool's.
    this.endAnswer()
    const message = newMessage('tool', { toolName: name, toolSummary: summary, pending: true })
    this.#toolMessages.set(call, this.#append(message))
    this.#options.save()
    this.#options.emit({ type: 'tool-start', id: message.id, name, summary })
  }

  #endTool(call: string, result: ToolResult): void {
    const ok = !result.isError
    const message = this.#toolMessages.get(call)
    // An end without a known start, or one after `endRun`, changes nothing.
    if (!message) return
    message.text = redactText(toolResultText(result), { maxLength: MAX_TOOL_TEXT_LENGTH })
    message.pending = false
    message.ok = ok
    this.#options.save()
    this.#sendUnsent()
    const error = ok ? {} : { error: toolErrorSummary(result) }
    this.#options.emit({ type: 'tool-end', id: message.id, ok, ...error })
  }
}
