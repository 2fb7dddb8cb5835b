import { ExecutionContractError } from '../contract/execution-contract.ts'
import { quotaMessages } from '../policy/runtime-quotas.ts'
import type { SourceWork } from './source-work.ts'

/** Of one processor core, that the counts may take. */
const BUSY_SHARE = 0.01

export interface SourceMeterOptions {
  sourceWork: Pick<SourceWork, 'run'>
  quotaBytes: number
  /** Between two counts, at least: a large source is counted more rarely. */
  intervalMs: number
}

/**
 * How much one app's source takes. Beyond the limit all goes on as before, so that it can be made smaller; only what
 * makes it larger still is refused, or ended.
 */
export class SourceMeter {
  readonly #options: SourceMeterOptions
  readonly #watchers = new Set<(message: string) => void>()
  #folder: string | null = null
  #walk: Promise<number> | null = null
  #bytes = 0
  /** At the check before; null: nobody knows yet whether the source grows. */
  #before: number | null = null
  #nextCountAt = 0
  #timer: NodeJS.Timeout | undefined
  #hasEndedWriters = false

  constructor(options: SourceMeterOptions) {
    this.#options = options
  }

  /** Measures this folder from now on; null: nothing. */
  follow(folder: string | null): void {
    if (folder === this.#folder) return
    this.#folder = folder
    this.#walk = null
    this.#bytes = 0
    this.#before = null
    this.#nextCountAt = 0
  }

  /** What was counted last. */
  get bytes(): number {
    return this.#bytes
  }

  /** Counts again if the last time is long enough ago. */
  async recent(): Promise<number> {
    return performance.now() < this.#nextCountAt ? this.bytes : this.#count()
  }

  #count(): Promise<number> {
    this.#walk ??= this.#measure(this.#folder)
    return this.#walk
  }

  async #measure(folder: string | null): Promise<number> {
    if (folder === null) return 0
    let pause = this.#options.intervalMs
    try {
      const { bytes, tookMs } = await this.#options.sourceWork.run('measureSource', folder)
      if (folder === this.#folder) this.#bytes = bytes
      pause = Math.max(pause, tookMs / BUSY_SHARE)
      return bytes
    } finally {
      if (folder === this.#folder) {
        this.#walk = null
        this.#nextCountAt = performance.now() + pause
      }
    }
  }

  /** Fails when a file of `bytes` in place of one of `replaced` would make the source larger than it may be. */
  async requireRoomFor(bytes: number, replaced: number): Promise<void> {
    const { quotaBytes } = this.#options
    if (bytes <= replaced || (await this.recent()) + bytes <= quotaBytes) return
    // Close to the limit it matters what has changed since, and what the old file took.
    const projected = (await this.#count()) - replaced + bytes
    if (projected > quotaBytes) throw new ExecutionContractError(quotaMessages.source(projected, quotaBytes))
  }

  /** Takes a write into account until the next count. */
  add(bytes: number): void {
    this.#bytes += bytes
  }

  /** Calls `exceeded` when the source grows beyond its limit. Returns the function that stops watching. */
  watch(exceeded: (message: string) => void): () => void {
    if (this.#watchers.size === 0) {
      // What has changed the source since an old count is none of the guest's business.
      this.#before = performance.now() < this.#nextCountAt ? this.#bytes : null
    }
    this.#watchers.add(exceeded)
    this.#schedule()
    return () => {
      this.#watchers.delete(exceeded)
      if (this.#watchers.size > 0) return
      clearTimeout(this.#timer)
      this.#timer = undefined
    }
  }

  #schedule(): void {
    if (this.#timer || this.#watchers.size === 0) return
    const wait = Math.max(0, this.#nextCountAt - performance.now())
    const timer = setTimeout(async () => {
      await this.#check().catch(() => {
        // The source is being exchanged, or memory is short: the next count tells.
      })
      if (this.#timer !== timer) return
      this.#timer = undefined
      this.#schedule()
    }, wait).unref()
    this.#timer = timer
  }

  async #check(): Promise<void> {
    const { quotaBytes } = this.#options
    const bytes = await this.#count()
    const grows = this.#before !== null && bytes > Math.max(quotaBytes, this.#before)
    this.#before = bytes
    // What was written until the writers had ended is no new growth.
    this.#hasEndedWriters = grows && !this.#hasEndedWriters
    if (!this.#hasEndedWriters) return
    for (const exceeded of [...this.#watchers]) exceeded(quotaMessages.source(bytes, quotaBytes))
  }
}
