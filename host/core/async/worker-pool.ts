import { parentPort, Worker } from 'node:worker_threads'
import { CodedError, errorCode, errorMessage, userMessageOf } from '../coded-error.ts'

type Operations = Record<string, (...args: never[]) => unknown>

interface Call {
  operation: string
  args: unknown[]
}

type Answer =
  | { ok: true; value: unknown }
  | { ok: false; code: string | null; message: string; userMessage: string | null }

interface Job extends Call {
  answer: PromiseWithResolvers<unknown>
}

type Thread = { job: Job } | { idleTimer: NodeJS.Timeout | undefined }

export interface WorkerPoolOptions {
  /** With one thread, operations run in the order of their calls. */
  size: number
  /** A thread ends after this long without work; without it, with the process. */
  idleMs?: number
  /** Another thread starts only when more operations than this wait for each one. For operations cheaper than a start. */
  backlogPerThread?: number
}

/** A worker's program: its source beside `moduleUrl`, or in the installed application a built file beside the bundle. */
export function workerEntry(name: string, moduleUrl: string): URL {
  return new URL(`./${name}.${moduleUrl.endsWith('.ts') ? 'ts' : 'mjs'}`, moduleUrl)
}

/** The worker's side of a `WorkerPool`. */
export function serveOperations(operations: Operations): void {
  parentPort?.on('message', ({ operation, args }: Call) => {
    let answer: Answer
    try {
      answer = { ok: true, value: operations[operation]!(...(args as never[])) }
    } catch (error) {
      const [code, message, userMessage] = [errorCode(error), errorMessage(error), userMessageOf(error)]
      answer = { ok: false, code, message, userMessage }
    }
    parentPort?.postMessage(answer)
  })
}

/** Runs synchronous operations in up to `size` threads. They start on demand, and an idle one keeps no process alive. */
export class WorkerPool<O extends Operations> {
  readonly size: number
  readonly #entry: URL
  readonly #idleMs: number | undefined
  readonly #backlogPerThread: number
  readonly #threads = new Map<Worker, Thread>()
  readonly #waiting: Job[] = []

  constructor(entry: URL, { size, idleMs, backlogPerThread = 0 }: WorkerPoolOptions) {
    this.#idleMs = idleMs
    this.#backlogPerThread = backlogPerThread
    this.#entry = entry
    this.size = size
  }

  run<K extends keyof O & string>(operation: K, ...args: Parameters<O[K]>): Promise<ReturnType<O[K]>> {
    const answer = Promise.withResolvers<unknown>()
    this.#waiting.push({ operation, args, answer })
    this.#dispatch()
    return answer.promise as Promise<ReturnType<O[K]>>
  }

  /** Starts a thread now, so that the first operation need not wait for one. */
  startAhead(): void {
    const worker = this.#threads.size === 0 ? this.#start() : null
    if (worker) this.#rest(worker)
  }

  #rest(worker: Worker): void {
    const retire = () => {
      this.#threads.delete(worker)
      void worker.terminate()
    }
    const idleTimer = this.#idleMs ? setTimeout(retire, this.#idleMs).unref() : undefined
    this.#threads.set(worker, { idleTimer })
    worker.unref()
  }

  #dispatch(): void {
    while (this.#waiting.length > 0) {
      const needsThread = this.#waiting.length > this.#threads.size * this.#backlogPerThread
      const worker = this.#claimIdle() ?? (needsThread ? this.#start() : null)
      if (!worker) return
      const job = this.#waiting.shift()!
      this.#threads.set(worker, { job })
      worker.ref()
      worker.postMessage({ operation: job.operation, args: job.args } satisfies Call)
    }
  }

  #claimIdle(): Worker | null {
    for (const [worker, thread] of this.#threads) {
      if (!('idleTimer' in thread)) continue
      clearTimeout(thread.idleTimer)
      return worker
    }
    return null
  }

  #start(): Worker | null {
    if (this.#threads.size >= this.size) return null
    const worker = new Worker(this.#entry)
    worker.on('message', (answer: Answer) => this.#answered(worker, answer))
    worker.on('error', (error) => this.#lost(worker, error))
    worker.on('exit', () => this.#lost(worker, new Error('A worker thread ended unexpectedly')))
    return worker
  }

  #answered(worker: Worker, answer: Answer): void {
    const thread = this.#threads.get(worker)
    if (!thread || !('job' in thread)) return
    if (answer.ok) thread.job.answer.resolve(answer.value)
    else {
      const { code, message, userMessage } = answer
      thread.job.answer.reject(code ? new CodedError(code, message, { userMessage }) : new Error(message))
    }
    this.#rest(worker)
    this.#dispatch()
  }

  #lost(worker: Worker, error: unknown): void {
    const thread = this.#threads.get(worker)
    if (!thread) return
    this.#threads.delete(worker)
    if ('job' in thread) thread.job.answer.reject(error)
    else clearTimeout(thread.idleTimer)
    this.#dispatch()
  }
}
