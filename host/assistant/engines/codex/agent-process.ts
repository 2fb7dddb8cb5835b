import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { z } from 'zod'
import { runWithDeadline } from '../../../core/async/deadline.ts'
import { SerialQueue } from '../../../core/async/serial-queue.ts'
import { CodedError } from '../../../core/coded-error.ts'
import { jsonLineChunks } from '../../../core/files/pretty-json-chunks.ts'
import { endProcess } from '../end-process.ts'
import type { EngineCommand } from '../engine.ts'

const REQUEST_TIMEOUT_MS = 30_000
const KILL_AFTER_MS = 4000

const agentRpcLineSchema = z.object({
  id: z.union([z.string(), z.number()]).optional(),
  method: z.string().optional(),
  params: z.unknown().optional(),
  result: z.unknown().optional(),
  error: z.looseObject({ code: z.number(), message: z.string() }).optional(),
})

export type AgentRpcLine = z.output<typeof agentRpcLineSchema>

/** A notification of the child, or with an `id` (which may be 0) a request. */
export type AgentMessage = AgentRpcLine & { method: string }

export interface AgentProcessHandlers {
  onMessage(message: AgentMessage): void
  /** Called at most once, and never after `close`. */
  onFailure(error: unknown): void
}

export interface AgentProcessOptions extends EngineCommand, AgentProcessHandlers {
  args: readonly string[]
}

/** A child that speaks JSON-RPC over its standard streams, one message per line. */
export class AgentProcess {
  readonly #child: ChildProcessWithoutNullStreams
  readonly #handlers: AgentProcessHandlers
  readonly #pending = new Map<number, PromiseWithResolvers<unknown>>()
  readonly #writes = new SerialQueue()
  #nextId = 1
  #unfinishedLine = ''
  #ending: Promise<void> | null = null

  constructor({ executable, args, cwd, env, ...handlers }: AgentProcessOptions) {
    this.#handlers = handlers
    this.#child = spawn(executable, args, { cwd, env, windowsHide: true })
    this.#child.stderr.resume()
    this.#child.stdout.setEncoding('utf8').on('data', (text: string) => this.#read(text))
    this.#child.stdin.on('error', (error) => this.#fail(error))
    this.#child.on('error', (error) => this.#fail(error))
    // Not 'close': a helper of the engine may hold the pipes open. Output that is already readable goes first.
    this.#child.on('exit', () =>
      setImmediate(() => this.#fail(new CodedError('HARNESS_EXITED', 'Agent process exited'))),
    )
  }

  get closed(): boolean {
    return this.#ending !== null
  }

  /** A prompt with pictures has megabytes, so each message is written in pieces, and the next one after it. */
  send(message: AgentRpcLine): void {
    if (this.closed) throw new CodedError('HARNESS_EXITED', 'Agent process is closed')
    void this.#writes.run(async () => {
      for (const piece of jsonLineChunks(message)) {
        if (this.closed) return
        this.#child.stdin.write(piece)
        if (!piece.endsWith('\n')) await nextTurn()
      }
    })
  }

  async request(method: string, params: unknown, timeoutMs = REQUEST_TIMEOUT_MS): Promise<unknown> {
    const id = this.#nextId++
    this.send({ id, method, params })
    const answer = Promise.withResolvers<unknown>()
    this.#pending.set(id, answer)
    const error = () => new CodedError('HARNESS_TIMEOUT', `Agent request timed out: ${method}`)
    try {
      return await runWithDeadline(() => answer.promise, { ms: timeoutMs, error })
    } finally {
      this.#pending.delete(id)
    }
  }

  /** Resolves when the child has exited, also after a failure. */
  close(): Promise<void> {
    return this.#end(new CodedError('HARNESS_CLOSED', 'Agent process closed'))
  }

  #end(reason: unknown): Promise<void> {
    for (const answer of this.#pending.values()) answer.reject(reason)
    this.#ending ??= endProcess(this.#child, KILL_AFTER_MS)
    return this.#ending
  }

  #fail(error: unknown): void {
    if (this.closed) return
    void this.#end(error)
    this.#handlers.onFailure(error)
  }

  // `node:readline` would also split at U+2028, which the engine writes unescaped.
  #read(text: string): void {
    const lines = text.split('\n')
    lines[0] = this.#unfinishedLine + lines[0]
    this.#unfinishedLine = lines.pop() ?? ''
    try {
      for (const line of lines) {
        if (!this.closed) this.#dispatch(agentRpcLineSchema.parse(JSON.parse(line)))
      }
    } catch (error) {
      this.#fail(error)
    }
  }

  #dispatch(line: AgentRpcLine): void {
    if (line.method !== undefined) {
      this.#handlers.onMessage({ ...line, method: line.method })
      return
    }
    const answer = typeof line.id === 'number' ? this.#pending.get(line.id) : undefined
    if (line.error) answer?.reject(new CodedError('HARNESS_RPC', line.error.message))
    else answer?.resolve(line.result)
  }
}
