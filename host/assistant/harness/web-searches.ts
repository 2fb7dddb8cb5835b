import { plainTextResult } from '../tools/guest-tool.ts'
import type { HarnessEvent } from './agent-harness.ts'

/** The searches that an engine runs by itself during one turn, reported as if they were tool calls. */
export class WebSearches {
  readonly #open = new Set<string>()
  readonly #emit: (event: HarnessEvent) => void

  constructor(emit: (event: HarnessEvent) => void) {
    this.#emit = emit
  }

  /** Does nothing for a search that is already open. */
  start(id: string, query: unknown): void {
    if (this.#open.has(id)) return
    this.#open.add(id)
    this.#emit({ type: 'tool-start', id, name: 'web_search', args: { query } })
  }

  /** Does nothing for an id that is no open search. */
  end(id: string, text: string, isError = false): void {
    if (!this.#open.delete(id)) return
    this.#emit({ type: 'tool-end', id, result: { ...plainTextResult(text), isError } })
  }

  abandon(): void {
    for (const id of this.#open) this.end(id, 'Web search stopped.', true)
  }
}
