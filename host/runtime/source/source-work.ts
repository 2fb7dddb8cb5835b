import { WorkerPool, workerEntry } from '../../core/async/worker-pool.ts'
import type { SourceOperations } from './source-worker.ts'

const WORKER = workerEntry('source-worker', import.meta.url)

/** They change nothing, and read a large source for long. */
const READING: ReadonlySet<keyof SourceOperations> = new Set([
  'listCheckpoints',
  'recoverySourceInventory',
  'turnSignature',
  'backendSignature',
  'lastSourceChange',
  'measureSource',
  'refuseHardLinks',
])

/** A worker keeps no state, so the next app takes over the last one's instead of waiting for a new one. */
const worker = new WorkerPool<SourceOperations>(WORKER, { size: 1 })

/** Starts the worker of the first app while the application starts. */
export function startSourceWorkerAhead(): void {
  worker.startAhead()
}

/** One app's walks and copies of its source: in order, and never on the main loop. */
export class SourceWork implements AsyncDisposable {
  #lastChange: Promise<unknown> = Promise.resolve()

  run<O extends keyof SourceOperations>(
    operation: O,
    ...args: Parameters<SourceOperations[O]>
  ): Promise<ReturnType<SourceOperations[O]>> {
    const answer = worker.run(operation, ...args)
    if (!READING.has(operation)) this.#lastChange = answer
    return answer
  }

  /** A change that has begun is finished: half a restore would wait for the next opening. */
  async dispose(): Promise<void> {
    await Promise.allSettled([this.#lastChange])
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.dispose()
  }
}
