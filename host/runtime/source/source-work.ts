import { Worker } from 'node:worker_threads'
import { CodedError } from '../../core/coded-error.ts'
import type { SourceOperations } from './source-worker.ts'

export interface SourceRequest {
  id: number
  operation: keyof SourceOperations
  args: unknown[]
}

export type SourceAnswer =
  | { id: number; ok: true; value: unknown }
  | { id: number; ok: false; code: string | null; message: string; userMessage: string | null }

type Result<O extends keyof SourceOperations> = ReturnType<SourceOperations[O]>

// The installed application holds the worker as a built file beside its one bundle.
const WORKER = new URL(
  import.meta.url.endsWith('.ts') ? './source-worker.ts' : './source-worker.mjs',
  import.meta.url,
)

/** A worker keeps no state, so the next app takes over the last one's instead of waiting for a new one. */
let spareWorker: Worker | null = null

function startWorker(): Worker {
  const worker = new Worker(WORKER)
  const forget = () => {
    if (spareWorker === worker) spareWorker = null
  }
  worker.on('error', forget).on('exit', forget).unref()
  return worker
}

function takeWorker(): Worker {
  const worker = spareWorker ?? startWorker()
  spareWorker = null
  return worker
}

/** Starts the worker of the first app while the window opens. */
export function startSourceWorkerAhead(): void {
  spareWorker ??= startWorker()
}

/** One app's walks and copies of its source: in order, and never on the main loop. */
export class SourceWork {
  #worker: Worker | null = null
  #stopListening: () => unknown = () => {}
  #nextId = 1
  readonly #waiting = new Map<number, PromiseWithResolvers<unknown>>()

  run<O extends keyof SourceOperations>(
    operation: O,
    ...args: Parameters<SourceOperations[O]>
  ): Promise<Result<O>> {
    const id = this.#nextId++
    const answer = Promise.withResolvers<unknown>()
    this.#waiting.set(id, answer)
    const worker = this.#open()
    // A pending request keeps the process alive.
    worker.ref()
    worker.postMessage({ id, operation, args } satisfies SourceRequest)
    return answer.promise as Promise<Result<O>>
  }

  async dispose(): Promise<void> {
    // Work that has begun is finished: half a restore would wait for the next opening.
    await Promise.allSettled([...this.#waiting.values()].map(({ promise }) => promise))
    const worker = this.#worker
    // A request that came meanwhile is still answered; the worker then idles without holding the process.
    if (!worker || this.#waiting.size > 0) return
    this.#worker = null
    this.#stopListening()
    if (spareWorker) await worker.terminate()
    else spareWorker = worker
  }

  #open(): Worker {
    if (this.#worker) return this.#worker
    const worker = takeWorker()
    const onMessage = (answer: SourceAnswer) => this.#settle(worker, answer)
    const onError = (error: unknown) => this.#fail(worker, error)
    const onExit = () => this.#fail(worker, new Error('The source worker ended'))
    worker.on('message', onMessage).on('error', onError).on('exit', onExit)
    this.#stopListening = () => worker.off('message', onMessage).off('error', onError).off('exit', onExit)
    this.#worker = worker
    return worker
  }

  #settle(worker: Worker, answer: SourceAnswer): void {
    const waiting = this.#waiting.get(answer.id)
    this.#waiting.delete(answer.id)
    if (this.#waiting.size === 0) worker.unref()
    if (answer.ok) waiting?.resolve(answer.value)
    else if (answer.code === null) waiting?.reject(new Error(answer.message))
    else {
      const { code, message, userMessage } = answer
      waiting?.reject(new CodedError(code, message, userMessage === null ? {} : { userMessage }))
    }
  }

  #fail(worker: Worker, error: unknown): void {
    if (this.#worker !== worker) return
    this.#worker = null
    for (const { reject } of this.#waiting.values()) reject(error)
    this.#waiting.clear()
  }
}
