import { ExecutionContractError } from '../contract/execution-contract.ts'
import { quotaExceededMessage } from '../policy/runtime-quotas.ts'
import type { SourceWork } from './source-work.ts'

export interface SourceMeterOptions {
  sourceWork: SourceWork
  quotaBytes: number
  intervalMs: number
}

/** How much one app's source takes. Whoever asks shares one walk, and one timer while anything runs. */
export class SourceMeter {
  readonly #options: SourceMeterOptions
  readonly #watchers = new Set<(message: string) => void>()
  #folder: string | null = null
  #walk: Promise<number> | null = null
  #last: { bytes: number; at: number } | null = null
  #timer: NodeJS.Timeout | undefined

  constructor(options: SourceMeterOptions) {
    this.#options = options
  }

  /** Measures this folder from now on; null: nothing. */
  follow(folder: string | null): void {
    if (folder === this.#folder) return
    this.#folder = folder
    this.#walk = null
    this.#last = null
  }

  /** What was counted last. */
  get bytes(): number {
    return this.#last?.bytes ?? 0
  }

  count(): Promise<number> {
    this.#walk ??= this.#count(this.#folder)
    return this.#walk
  }

  async #count(folder: string | null): Promise<number> {
    if (folder === null) return 0
    try {
      const bytes = await this.#options.sourceWork.run('sourceBytes', folder, this.#options.quotaBytes + 1)
      if (folder === this.#folder) this.#last = { bytes, at: performance.now() }
      return bytes
    } finally {
      if (folder === this.#folder) this.#walk = null
    }
  }

  /** Work may begin while the last count found room; otherwise a new one decides. */
  async requireRoom(): Promise<void> {
    const { quotaBytes } = this.#options
    if (this.#last && this.#last.bytes <= quotaBytes) return
    const bytes = await this.count()
    if (bytes > quotaBytes) throw new ExecutionContractError(this.#excess(bytes))
  }

  /** Fails when the source would be too large with a file of `bytes` in place of one of `replaced`. */
  async requireRoomFor(bytes: number, replaced: number): Promise<void> {
    const { sourceWork, quotaBytes } = this.#options
    if ((await this.#recent()) + bytes <= quotaBytes || this.#folder === null) return
    // Close to the limit it matters what the old file took, so everything is counted.
    const exact = await sourceWork.run('sourceBytes', this.#folder)
    const projected = exact - replaced + bytes
    if (projected > quotaBytes) throw new ExecutionContractError(this.#excess(projected))
  }

  /** Takes a write into account until the next count. */
  add(bytes: number): void {
    if (this.#last) this.#last.bytes += bytes
  }

  /** Calls `exceeded` while the source is over its quota. Returns the function that stops watching. */
  watch(exceeded: (message: string) => void): () => void {
    this.#watchers.add(exceeded)
    this.#timer ??= setInterval(() => void this.#check(), this.#options.intervalMs).unref()
    void this.#check()
    return () => {
      this.#watchers.delete(exceeded)
      if (this.#watchers.size > 0) return
      clearInterval(this.#timer)
      this.#timer = undefined
    }
  }

  async #check(): Promise<void> {
    const bytes = await this.#recent().catch(() => 0)
    if (bytes <= this.#options.quotaBytes) return
    for (const exceeded of [...this.#watchers]) exceeded(this.#excess(bytes))
  }

  async #recent(): Promise<number> {
    // A little under the interval, or every other tick of the timer would find the last count fresh.
    const fresh = this.#last && performance.now() - this.#last.at < this.#options.intervalMs / 2
    return fresh ? this.#last!.bytes : this.count()
  }

  #excess(bytes: number): string {
    return quotaExceededMessage('Workspace write', bytes, this.#options.quotaBytes)
  }
}
