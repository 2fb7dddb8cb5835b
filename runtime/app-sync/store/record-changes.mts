/** What a page or the server may want to read again; without an id, many records of the collection. */
export type RecordChange = { collection: string; id: string | null }

export type ChangeListener = (changes: RecordChange[]) => void

export const MOST_CHANGES_NAMED = 1_000

/** Collects what a transaction changes, and tells it when the transaction has held. */
export class RecordChanges {
  readonly #noted = new Map<string, Set<string> | null>()
  readonly #listeners = new Set<ChangeListener>()
  #committed: RecordChange[] = []

  subscribe(listener: ChangeListener): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** No change is told any more, not even one that is already committed. */
  unsubscribeAll(): void {
    this.#listeners.clear()
  }

  note(collection: string, id: string | null): void {
    const ids = this.#noted.get(collection)
    if (ids === null) return
    if (id === null || (ids && ids.size >= MOST_CHANGES_NAMED)) this.#noted.set(collection, null)
    else if (ids) ids.add(id)
    else this.#noted.set(collection, new Set([id]))
  }

  forget(): void {
    this.#noted.clear()
  }

  /** Listeners run after the current call, so that they see the store as the whole of it leaves it. */
  commit(): void {
    if (this.#noted.size === 0) return
    if (this.#committed.length === 0) setImmediate(() => this.#tell())
    for (const [collection, ids] of this.#noted) {
      if (ids === null) this.#committed.push({ collection, id: null })
      else for (const id of ids) this.#committed.push({ collection, id })
    }
    this.#noted.clear()
  }

  #tell(): void {
    const changes = this.#committed
    this.#committed = []
    for (const listener of [...this.#listeners]) {
      // One before it may have unsubscribed it, or closed the store.
      if (!this.#listeners.has(listener)) continue
      try {
        listener(changes)
      } catch (error) {
        // One listener's fault is its own: the others still hear of the change.
        console.error(error)
      }
    }
  }
}
