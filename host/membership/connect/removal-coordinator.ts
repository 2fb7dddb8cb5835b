/*
 * Works through the workspaces in passes of at most 32, on a timer or when `run` is called. Calls
 * during a pass share it, and the cursor carries over, so the next pass goes on where the last
 * one's share ended. Failures are collected by workspace and don't stop the pass.
 */
import { SingleFlight } from '../../core/async/single-flight.ts'
import { errorCode } from '../../core/coded-error.ts'
import { CONNECT_CODE } from './connect-errors.ts'

const RECORDS_PER_PASS = 32

export interface RemovalPass {
  processed: number
  failed: number
  failures: { workspaceId?: string; code: string }[]
}

export interface RemovalCoordinatorOptions<Entry> {
  records: () => readonly Entry[]
  processRecord: (record: Entry) => Promise<unknown>
  intervalMs?: number
}

/** Visits the workspaces in turn, so that an owner's removals are finished also in apps that aren't open. */
export class RemovalCoordinator<Entry extends { workspaceId: string }> {
  readonly #options: RemovalCoordinatorOptions<Entry>
  readonly #pass = new SingleFlight<RemovalPass>()
  #cursor = 0
  #timer: NodeJS.Timeout | undefined
  #disposed = false

  constructor(options: RemovalCoordinatorOptions<Entry>) {
    this.#options = options
  }

  start(): void {
    const { intervalMs = 30_000 } = this.#options
    if (this.#disposed || intervalMs === 0) return
    // `??=` keeps a second `start` from adding a timer, and `unref` lets the process exit while
    // this one is pending.
    this.#timer ??= setInterval(() => void this.run(), intervalMs).unref()
  }

  /** Never rejects: failures are part of the result. */
  run(): Promise<RemovalPass> {
    if (this.#disposed) return Promise.resolve({ processed: 0, failed: 0, failures: [] })
    return this.#pass.run(() =>
      this.#visit().catch(() => ({
        processed: 0,
        failed: 1,
        failures: [{ code: 'REMOVAL_SCAN_UNAVAILABLE' }],
      })),
    )
  }

  async dispose(): Promise<void> {
    this.#disposed = true
    clearInterval(this.#timer)
    // Waits for a running pass, which stops before its next record because the flag is already
    // set.
    await this.#pass.current
  }

  async #visit(): Promise<RemovalPass> {
    const records = this.#options
      .records()
      .toSorted((left, right) => left.workspaceId.localeCompare(right.workspaceId))
    // `|| 1` avoids a remainder by zero, which would make the cursor NaN when there are no
    // records.
    const start = this.#cursor % (records.length || 1)
    const due = [...records.slice(start), ...records.slice(0, start)].slice(0, RECORDS_PER_PASS)
    // With 70 records and a start of 64, this pass takes 64 to 69 and 0 to 25, and the next starts
    // at 26. Set before the visits, so that a failing record can't hold the round back.
    this.#cursor = (start + RECORDS_PER_PASS) % (records.length || 1)
    const failures: RemovalPass['failures'] = []
    let processed = 0
    for (const record of due) {
      if (this.#disposed) break
      try {
        await this.#options.processRecord(record)
        processed++
      } catch (error) {
        const code = errorCode(error)?.match(CONNECT_CODE)?.[0] ?? 'REMOVAL_CONTROL_RETRY_REQUIRED'
        failures.push({ workspaceId: record.workspaceId, code })
      }
    }
    return { processed, failed: failures.length, failures }
  }
}
