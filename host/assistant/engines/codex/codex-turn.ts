/*
 * Turns the loosely typed notifications of a Codex thread into harness events for one turn.
 * `notify` is the single entry: it drops what belongs to another turn, then passes text on to
 * `emit` and web searches to the shared `searches`. The id learned from `turn/started` is what
 * later notifications are compared with. The turn is over once it completes or its owner calls
 * `finish` or `fail`, which settles `ended`.
 */
import { CodedError } from '../../../core/coded-error.ts'
import { nonEmptyString, plainObject } from '../../../core/loose-values.ts'
import type { EngineTurn } from '../engine.ts'

type Fields = Record<string, unknown>

const DELTA_KINDS = new Map<string, 'text' | 'thinking'>([
  ['item/agentMessage/delta', 'text'],
  ['item/reasoning/textDelta', 'thinking'],
  ['item/reasoning/summaryTextDelta', 'thinking'],
])

/**
 * An action with an unknown type, or without its url or pattern, falls through to the web search
 * wording.
 */
function webSearchSummary(item: Fields): string {
  const { type, url, pattern, queries } = plainObject(item.action)
  if (type === 'openPage' && typeof url === 'string') return `Opened ${url}`
  if (type === 'findInPage' && typeof pattern === 'string') return `Searched the page for "${pattern}"`
  // `flat` lets `queries` be an array, a single value or missing. A query `fern` with queries
  // `fern`, an empty string and `moss` gives "fern", "moss": the filter drops the empty one and
  // the Set the repeat.
  const distinct = new Set([item.query, queries].flat().filter((query) => nonEmptyString(query)))
  return `Searched the web for ${[...distinct].map((query) => `"${query}"`).join(', ') || 'results'}`
}

/** One turn of a Codex thread, as its notifications tell it. */
export class CodexTurn {
  readonly #turn: Pick<EngineTurn, 'emit' | 'searches' | 'signal'>
  readonly #started = Promise.withResolvers<string>()
  readonly #ended = Promise.withResolvers<void>()
  /**
   * Ids of messages that have had a text delta, so that their completed item doesn't send the same
   * text again.
   */
  readonly #streamedMessages = new Set<unknown>()
  #id: string | null = null
  #over = false

  constructor(turn: Pick<EngineTurn, 'emit' | 'searches' | 'signal'>) {
    this.#turn = turn
  }

  /** Whether its tool calls may still run. */
  get open(): boolean {
    return !this.#over && !this.#turn.signal.aborted
  }

  /** The turn's id, once Codex has begun it. */
  get started(): Promise<string> {
    return this.#started.promise
  }

  get ended(): Promise<void> {
    return this.#ended.promise
  }

  /**
   * The first of `finish` and `fail` decides how `ended` settles, since a promise settles once.
   * Neither touches `started`, which stays pending if the turn never began.
   */
  finish(): void {
    this.#over = true
    this.#ended.resolve()
  }

  fail(error: unknown): void {
    this.#over = true
    this.#ended.reject(error)
  }

  /** Whether an id names a turn other than this one, such as a sub-agent's. */
  isOther(turnId: unknown): boolean {
    // Until the turn has its id, nothing counts as another's. A missing or non-string id never
    // does, so notifications without a `turnId` are handled as this turn's own.
    return this.#id !== null && typeof turnId === 'string' && turnId !== this.#id
  }

  notify(method: string, params: Fields): void {
    if (this.isOther(params.turnId)) return
    const kind = DELTA_KINDS.get(method)
    if (kind) this.#delta(kind, params)
    else if (method === 'turn/started') this.#turnStarted(plainObject(params.turn))
    else if (method === 'turn/completed') this.#turnCompleted(plainObject(params.turn))
    else if (method === 'item/started') this.#itemStarted(plainObject(params.item))
    else if (method === 'item/completed') this.#itemCompleted(plainObject(params.item))
    else if (method === 'error' && params.willRetry === true) this.#turn.emit({ type: 'text-lost' })
  }

  #turnStarted({ id }: Fields): void {
    if (typeof id !== 'string') return
    this.#id = id
    this.#started.resolve(id)
  }

  #turnCompleted({ id, status, error }: Fields): void {
    // The id sits inside `turn` here, where the check in `notify` doesn't look. Without this line,
    // another turn's completion would end this one.
    if (this.isOther(id)) return
    // Every status but `failed` resolves `ended`.
    if (status !== 'failed') this.finish()
    else
      this.fail(
        new CodedError('HARNESS_FAILED', nonEmptyString(plainObject(error).message, 'Codex turn failed')),
      )
  }

  #delta(type: 'text' | 'thinking', { delta, itemId }: Fields): void {
    if (typeof delta !== 'string') return
    // Only text is remembered, as the completed item of a reasoning delta is not emitted.
    if (type === 'text') this.#streamedMessages.add(itemId)
    this.#turn.emit({ type, delta })
  }

  #itemStarted({ type, id, query }: Fields): void {
    if (type === 'webSearch') this.#turn.searches.start(String(id), query)
  }

  #itemCompleted(item: Fields): void {
    const { type, id, text } = item
    if (type === 'webSearch') {
      // A search may complete without having been announced, so it is started here before it is
      // ended.
      this.#itemStarted(item)
      this.#turn.searches.end(String(id), webSearchSummary(item))
    } else if (type === 'agentMessage' && typeof text === 'string') {
      // Text that was streamed is not repeated, but `text-kept` follows in both cases.
      if (!this.#streamedMessages.has(id)) this.#turn.emit({ type: 'text', delta: text })
      this.#turn.emit({ type: 'text-kept' })
    }
  }
}
