import type { QuitEvent } from '../../platform/desktop/desktop.ts'
import { CodedError } from '../core/coded-error.ts'

export interface AppLifecycleOptions {
  /** Whether something runs that a restart would cut off. */
  isBusy: () => boolean
  blockWork: () => void
  cleanup: () => Promise<{ errors: { stage: string; error: unknown }[] }>
  /** Tells the watchdog that the coming exit is meant. */
  disarm: () => void
  onFailure: (error: unknown) => unknown
  relaunch: () => unknown
  quit: () => void
  exit: (status: number) => void
}

/** The one way out: whoever quits or restarts, the open app is shut down once and completely before. */
export class AppLifecycle {
  readonly #options: AppLifecycleOptions
  #blocked = false
  #cleaned = false
  #cleanup: Promise<void> | null = null
  #quitting = false

  constructor(options: AppLifecycleOptions) {
    this.#options = options
  }

  /** True from the first quit or restart preparation on, for good. */
  get blocked(): boolean {
    return this.#blocked
  }

  get cleaned(): boolean {
    return this.#cleaned
  }

  /** False again when the clean-up has failed and the person must decide. */
  get quitting(): boolean {
    return this.#quitting
  }

  /** Shuts the open app down for a restart into an update. */
  prepare(): Promise<void> {
    if (this.#cleanup) return this.#cleanup
    if (this.#options.isBusy()) {
      const message = 'Finish or cancel the current operation before restarting to update.'
      return Promise.reject(new CodedError('OPERATION_IN_PROGRESS', message))
    }
    this.#block()
    return this.#cleanUp(
      (errors) =>
        new AggregateError(
          errors,
          'Workspace cleanup failed. Restart normally before trying the update again.',
        ),
    )
  }

  async quit(): Promise<void> {
    if (this.#quitting) return
    this.#quitting = true
    this.#block()
    try {
      await this.#cleanUp(
        (errors) =>
          new CodedError('CLEANUP_FAILED', 'Workspace cleanup failed', { cause: new AggregateError(errors) }),
      )
      this.#options.quit()
    } catch (error) {
      this.#quitting = false
      await this.#options.onFailure(error)
    }
  }

  /** The window is lost. Shuts the open app down and exits with the watchdog armed, which relaunches the application. */
  async crash(): Promise<void> {
    if (this.#blocked) return this.quit()
    this.#blocked = true
    this.#options.blockWork()
    await this.#cleanUp((errors) => new AggregateError(errors)).catch(() => {
      // The shutdown has logged its failures, and the next start cleans up after them.
    })
    this.#options.exit(1)
  }

  /** Every quit request passes here: the first is held back until the clean-up let the second through. */
  beforeQuit(event: QuitEvent): void {
    if (this.#cleaned) return
    event.preventDefault()
    void this.quit()
  }

  async restartNormally(): Promise<void> {
    if (!this.#blocked) {
      throw new CodedError(
        'INVALID_STATE',
        'Normal recovery restart is only available after shutdown preparation',
      )
    }
    this.#options.disarm()
    await this.#options.relaunch()
    this.#options.exit(0)
  }

  #block(): void {
    this.#blocked = true
    this.#options.blockWork()
    this.#options.disarm()
  }

  #cleanUp(failure: (errors: unknown[]) => Error): Promise<void> {
    this.#cleanup ??= this.#options.cleanup().then(({ errors }) => {
      if (errors.length > 0) throw failure(errors.map(({ error }) => error))
      this.#cleaned = true
    })
    return this.#cleanup
  }
}
