import type { Unsubscribe } from './desktop.ts'

/** The listeners of one event. A failing one is reported and keeps the event from nobody else. */
export class Listeners<Arguments extends unknown[] = []> {
  #all = new Set<{ listener(...given: Arguments): unknown }>()

  add(listener: (...given: Arguments) => unknown): Unsubscribe {
    const entry = { listener }
    this.#all.add(entry)
    return () => {
      this.#all.delete(entry)
    }
  }

  /** What the listeners returned, in the order in which they were added. */
  tell(...given: Arguments): unknown[] {
    return [...this.#all].map((entry) => {
      try {
        return entry.listener(...given)
      } catch (error) {
        console.error(error)
        return undefined
      }
    })
  }
}
