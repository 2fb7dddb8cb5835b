/** One run for each key, shared by its simultaneous callers. */
export class KeyedFlights<T> {
  readonly #running = new Map<string, Promise<T>>()

  has(key: string): boolean {
    return this.#running.has(key)
  }

  run(key: string, task: () => T | PromiseLike<T>): Promise<T> {
    const flight = this.#running.get(key) ?? Promise.try(task).finally(() => this.#running.delete(key))
    this.#running.set(key, flight)
    return flight
  }
}
