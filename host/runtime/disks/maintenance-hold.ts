/** Exclusive use of one app's guest: while it is held and admits nothing, no other work begins there. */
export class MaintenanceHold {
  readonly operation: string
  readonly released: Promise<void>
  /** Ordinary work may run for a moment, so that its health can be seen. */
  admitting = false
  held = true
  readonly #settle: () => void

  constructor(operation: string) {
    this.operation = operation
    const { promise, resolve } = Promise.withResolvers<void>()
    this.released = promise
    this.#settle = resolve
  }

  release(): void {
    this.held = false
    this.admitting = false
    this.#settle()
  }
}
