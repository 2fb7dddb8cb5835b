import { ExecutionContractError } from '../contract/execution-contract.ts'
import { quotaMessages } from '../policy/runtime-quotas.ts'
import type { SourceWork } from './source-work.ts'

/** Of one processor core, that the counts may take. */
const BUSY_SHARE = 0.01
/** At most, while the source may soon be too large: in ten minutes an app can make millions of files. */
const PAUSE_NEAR_LIMIT_MS = 30_000
/** Of the limit. */
const NEAR = 0.9
/** Of a core, for a source that is too large and doesn't grow: it can take that long to count. */
const BUSY_SHARE_BEYOND_LIMIT = 0.1

export interface SourceMeterOptions {
  sourceWork: Pick<SourceWork, 'run'>
  quotaBytes: number
  /** Between two counts, at least: a large source is counted more rarely. */
  intervalMs: number
}

interface Count {
  bytes: number
  tookMs: number
  /** Infinite when nobody knows yet whether the source grows. */
  grownPerMs: number
}

/** How long to wait for the next count. */
export function pauseAfter(
  { bytes, tookMs, grownPerMs }: Count,
  { quotaBytes, intervalMs }: Pick<SourceMeterOptions, 'quotaBytes' | 'intervalMs'>,
): number {
  const pause = Math.max(intervalMs, tookMs / BUSY_SHARE)
  if (bytes + grownPerMs * pause <= quotaBytes * NEAR) return pause
  const staysTooLarge = bytes > quotaBytes && grownPerMs === 0
  const longest = staysTooLarge ? tookMs / BUSY_SHARE_BEYOND_LIMIT : 0
  return Math.min(pause, Math.max(PAUSE_NEAR_LIMIT_MS, longest))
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
  /** False when the last count has ended early, or ended those who were writing: they had a moment left. */
  #isComparable = true
  #countedAt = 0
  /** At the check before; null: nobody knows yet whether the source grows. */
  #before: number | null = null
  #nextCountAt = 0
  #timer: NodeJS.Timeout | undefined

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
    const { sourceWork, quotaBytes } = this.#options
    let pause = this.#options.intervalMs
    try {
      const before = this.#before
      // Growth is proven long before the end of a source that an app fills.
      const enough = before === null ? undefined : Math.max(quotaBytes, before)
      const { bytes, isWhole, tookMs } = await sourceWork.run('measureSource', folder, enough)
      if (folder === this.#folder) {
        const now = performance.now()
        const grown = before === null ? Number.POSITIVE_INFINITY : Math.max(0, bytes - before)
        pause = pauseAfter({ bytes, tookMs, grownPerMs: grown / (now - this.#countedAt) }, this.#options)
        this.#bytes = bytes
        this.#isComparable = isWhole
        this.#countedAt = now
      }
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
      const isKnown = this.#isComparable && performance.now() < this.#nextCountAt
      this.#before = isKnown ? this.#bytes : null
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
    if (grows) this.#isComparable = false
    this.#before = this.#isComparable ? bytes : null
    if (!grows) return
    for (const exceeded of [...this.#watchers]) exceeded(quotaMessages.source(bytes, quotaBytes))
  }
}
