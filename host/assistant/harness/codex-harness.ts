/*
 * Runs the turns of one conversation over an app-server process that is started on the first turn
 * and kept for later ones. `prompt` sends a single `turn/start`; what follows arrives in
 * `#receive`, which passes notifications to the current `CodexTurn` and tool calls to the
 * `ToolBoundary`. `#turn` ties these together: while it is set a second prompt is refused, and
 * without it no tool call runs. An abort first asks for an interrupt, and a process that fails to
 * end its turn in time is closed, after which the next turn connects a new one with the old
 * `sessionId`.
 */
import { addAbortListener } from 'node:events'
import { z } from 'zod'
import { withDeadline } from '../../core/async/deadline.ts'
import { CodedError } from '../../core/coded-error.ts'
import { plainObject } from '../../core/loose-values.ts'
import type { AgentMessage, AgentProcess, AgentRpcLine } from '../engines/agent-process.ts'
import { initializeCodex, spawnCodexAppServer } from '../engines/codex-app-server.ts'
import { errorToolResult, type ToolResult } from '../tools/guest-tool.ts'
import { ToolBoundary } from '../tools/tool-boundary.ts'
import {
  type AgentHarness,
  base64Of,
  HARNESS_CAPABILITIES,
  type HarnessOptions,
  harnessBusy,
  STOP_TIMEOUT_MS,
  type TurnControl,
  type TurnImage,
  type TurnRequest,
} from './agent-harness.ts'
import { openCodexThread } from './codex-thread.ts'
import { CodexTurn } from './codex-turn.ts'

const toolCallSchema = z.object({
  threadId: z.string(),
  turnId: z.string(),
  callId: z.string(),
  tool: z.string(),
  arguments: z.unknown(),
})

const DENIED = errorToolResult('Tool call denied or cancelled')
const UNSUPPORTED = { code: -32601, message: 'This host request is not supported by Quorlin' }

/**
 * `base64Of` drops a prefix that is already there, so `data:image/png;base64,AAAA` doesn't get a
 * second one.
 */
const dataUrl = (image: TurnImage) => `data:${image.mimeType};base64,${base64Of(image)}`

const toolAnswer = ({ content, isError }: ToolResult) => ({
  success: !isError,
  contentItems: content.map((part) =>
    part.type === 'text'
      ? { type: 'inputText', text: part.text }
      : { type: 'inputImage', imageUrl: dataUrl(part) },
  ),
})

/** One Codex app-server with one thread, whose only tools are the guest's and the web search. */
export class CodexHarness implements AgentHarness {
  readonly capabilities = HARNESS_CAPABILITIES
  sessionId: string | undefined
  readonly #options: HarnessOptions
  readonly #boundary: ToolBoundary
  #server: AgentProcess | null = null
  #turn: CodexTurn | null = null
  #disposed = false

  constructor(options: HarnessOptions) {
    this.#options = options
    this.#boundary = new ToolBoundary(options.tools, options.emit)
    this.sessionId = options.sessionId
  }

  async prompt(request: TurnRequest, { ready, signal }: TurnControl): Promise<void> {
    if (this.#disposed || this.#turn) throw harnessBusy()
    this.#boundary.begin()
    const turn = new CodexTurn(this.#options.emit)
    this.#turn = turn
    using _onAbort = addAbortListener(signal, () => this.#stop())
    // Not awaited, because a turn lasts longer than its start. A failure to connect or to send
    // goes to the turn, whose `ended` is all that `prompt` waits for.
    this.#startTurn(turn, request, ready).catch((error) => turn.fail(error))
    try {
      await turn.ended
    } catch (error) {
      if (!turn.stopping) throw error
      // The next turn starts another process: this one may not have got as far as its thread.
      void this.#server?.close()
    } finally {
      turn.searches.abandon()
      await this.#boundary.stop()
      // Cleared only after the tools have stopped, so no new prompt gets in while one still runs.
      this.#turn = null
    }
  }

  async #stop(): Promise<void> {
    const turn = this.#turn
    if (!turn) return
    // Set before anything is awaited: from here on `#callTool` denies new calls, and `#startTurn`
    // gives up at its next check.
    turn.stopping = true
    try {
      await withDeadline(
        this.#interrupt(turn),
        this.#options.stopTimeoutMs ?? STOP_TIMEOUT_MS,
        'Stopping Codex',
      )
    } catch {
      // The next turn, or `dispose`, waits for the exit.
      void this.#server?.close()
      turn.finish()
    }
    await this.#boundary.drain()
  }

  async dispose(): Promise<void> {
    this.#disposed = true
    await this.#stop()
    await this.#server?.close()
  }

  async #startTurn(turn: CodexTurn, request: TurnRequest, ready?: Promise<unknown>): Promise<void> {
    const { text, images = [], model, thinkingLevel } = request
    if (this.#server?.closed) {
      // A thread can't be resumed while its last process is alive.
      await this.#server.close()
      this.#server = null
    }
    if (turn.stopping) return turn.finish()
    const server = this.#server ?? (await this.#connect(model))
    await ready
    // The abort may have come during the connection or while `ready` was pending. The request is
    // then not sent at all, and the process stays for the next turn.
    if (turn.stopping) return turn.finish()
    // The level `off` leaves `effort` out altogether, while `high` sends `effort: 'high'`.
    await server.request('turn/start', {
      threadId: this.sessionId,
      model,
      ...(thinkingLevel !== 'off' && { effort: thinkingLevel }),
      input: [{ type: 'text', text }, ...images.map((image) => ({ type: 'image', url: dataUrl(image) }))],
    })
  }

  async #connect(model: string): Promise<AgentProcess> {
    const { launch, systemPrompt, tools, emit } = this.#options
    const server = spawnCodexAppServer(launch, systemPrompt, {
      onMessage: (message) => this.#receive(server, message),
      onFailure: (error) => this.#turn?.fail(error),
    })
    // Stored before the handshake, so that a stop or `dispose` in the middle of it finds a process
    // to close.
    this.#server = server
    await initializeCodex(server, launch)
    const threadId = this.sessionId
    // The id that comes back is the one that counts, as it may differ from the one passed in.
    this.sessionId = await openCodexThread(server, { cwd: launch.cwd, model, systemPrompt, tools, threadId })
    emit({ type: 'session', id: this.sessionId })
    return server
  }

  async #interrupt(turn: CodexTurn): Promise<void> {
    await this.#boundary.stop()
    // Codex refuses an interrupt until it has announced the turn.
    const turnId = await Promise.race([turn.ended, turn.started])
    // There is no id if the turn ended before it was announced, and then nothing to interrupt.
    if (turnId) await this.#server?.request('turn/interrupt', { threadId: this.sessionId, turnId })
    await turn.ended
  }

  #receive(server: AgentProcess, { id, method, params }: AgentMessage): void {
    // Bound to the process that asked, not to `#server`, which may be another one by the time a
    // slow tool has its result.
    const answer = (line: AgentRpcLine) => server.closed || server.send({ id, ...line })
    if (id === undefined) {
      const fields = plainObject(params)
      if (fields.threadId === this.sessionId) this.#turn?.notify(method, fields)
    } else if (method === 'item/tool/call') {
      void this.#callTool(params).then((result) => answer({ result: toolAnswer(result) }))
    } else {
      answer({ error: UNSUPPORTED })
    }
  }

  async #callTool(params: unknown): Promise<ToolResult> {
    // Held from the start, so that a late failure hits the turn of the call and not the one after
    // it.
    const turn = this.#turn
    try {
      const call = toolCallSchema.parse(params)
      if (call.threadId !== this.sessionId || !turn || turn.stopping) {
        throw new CodedError('TOOL_BOUNDARY', 'Tool call outside the active root run')
      }
      if (turn.isOther(call.turnId)) throw new CodedError('TOOL_BOUNDARY', 'Unexpected child tool call')
      return await this.#boundary.execute(call.callId, call.tool, call.arguments)
    } catch (error) {
      // A call that breaks the rules fails the whole turn, except during a stop, where a denied
      // call is expected. Codex gets an answer either way, since this method doesn't reject.
      if (!turn?.stopping) turn?.fail(error)
      return DENIED
    }
  }
}
