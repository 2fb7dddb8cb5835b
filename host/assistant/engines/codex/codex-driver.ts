/*
 * Runs chat turns on one app-server process and one thread, both of which outlive a turn. `run`
 * stores the turn, lets `#start` connect if needed and request the turn, then waits for the turn
 * object to end. What the child sends comes in through `#receive`: notifications go to the stored
 * turn, tool calls to the `callTool` option. Since a new `run` replaces the stored turn, turns
 * must follow one another.
 */
import { z } from 'zod'
import { CodedError } from '../../../core/coded-error.ts'
import { plainObject } from '../../../core/loose-values.ts'
import { base64Of, type TurnImage } from '../../harness/agent-harness.ts'
import { errorToolResult, type ToolResult } from '../../tools/guest-tool.ts'
import type { EngineDriver, EngineDriverOptions, EngineTurn } from '../engine.ts'
import type { AgentMessage, AgentProcess, AgentRpcLine } from './agent-process.ts'
import { initializeCodex, spawnCodexAppServer } from './codex-app-server.ts'
import { openCodexThread } from './codex-thread.ts'
import { CodexTurn } from './codex-turn.ts'

const toolCallSchema = z.object({
  threadId: z.string(),
  turnId: z.string(),
  callId: z.string(),
  tool: z.string(),
  arguments: z.unknown(),
})

/**
 * All that the model learns of a failed call; the error itself goes to the turn.
 */
const DENIED = errorToolResult('Tool call denied or cancelled')
/**
 * JSON-RPC's code for a method that does not exist.
 */
const UNSUPPORTED = { code: -32601, message: 'This host request is not supported by Quorlin' }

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
export class CodexDriver implements EngineDriver {
  /**
   * Undefined until the first thread is open. It can change later, when a lost thread is replaced
   * by a new one.
   */
  sessionId: string | undefined
  readonly #options: EngineDriverOptions
  #server: AgentProcess | null = null
  #turn: CodexTurn | null = null

  constructor(options: EngineDriverOptions) {
    this.#options = options
    this.sessionId = options.sessionId
  }

  async run(turn: EngineTurn): Promise<void> {
    const codexTurn = new CodexTurn(turn)
    this.#turn = codexTurn
    // Not awaited, because the turn's end is what counts. An error in connecting or in the request
    // ends the turn through `fail`.
    this.#start(codexTurn, turn).catch((error) => codexTurn.fail(error))
    await codexTurn.ended
  }

  async interrupt(toolsSettled: Promise<void>): Promise<void> {
    await toolsSettled
    // Codex refuses an interrupt until it has announced the turn.
    const turnId = await Promise.race([this.#turn?.ended, this.#turn?.started])
    // Without a turn the race gives undefined at once, and nothing is sent.
    if (turnId) await this.#server?.request('turn/interrupt', { threadId: this.sessionId, turnId })
  }

  async end(): Promise<void> {
    await this.#server?.close()
  }

  async #start(codexTurn: CodexTurn, turn: EngineTurn): Promise<void> {
    const { text, images = [], model, thinkingLevel } = turn.request
    if (turn.signal.aborted) return codexTurn.finish()
    // A process that has failed or exited is replaced here, and the thread is resumed in the new
    // one.
    const server = this.#server?.closed === false ? this.#server : await this.#connect(model, turn)
    await turn.ready
    // Checked again, since the turn may have been cancelled while connecting or waiting for
    // `ready`.
    if (turn.signal.aborted) return codexTurn.finish()
    await server.request('turn/start', {
      threadId: this.sessionId,
      model,
      ...(thinkingLevel !== 'off' && { effort: thinkingLevel }),
      input: [{ type: 'text', text }, ...images.map((image) => ({ type: 'image', url: dataUrl(image) }))],
    })
  }

  async #connect(model: string, turn: EngineTurn): Promise<AgentProcess> {
    const { launch, systemPrompt, tools } = this.#options
    // A thread can't be resumed while its last process is alive.
    await this.#server?.close()
    const server = spawnCodexAppServer(launch, systemPrompt, {
      onMessage: (message) => this.#receive(server, message),
      onFailure: (error) => this.#turn?.fail(error),
    })
    // Stored before the handshake, so that `end` can close a process that is still connecting.
    this.#server = server
    await initializeCodex(server, launch)
    const threadId = this.sessionId
    this.sessionId = await openCodexThread(server, { cwd: launch.cwd, model, systemPrompt, tools, threadId })
    turn.emit({ type: 'session', id: this.sessionId })
    return server
  }

  #receive(server: AgentProcess, { id, method, params }: AgentMessage): void {
    // Goes to the process that asked, even if another has replaced it. Once that one is closed the
    // answer is dropped, as `send` would throw.
    const answer = (line: AgentRpcLine) => server.closed || server.send({ id, ...line })
    if (id === undefined) {
      const fields = plainObject(params)
      if (fields.threadId === this.sessionId) this.#turn?.notify(method, fields)
    } else if (method === 'item/tool/call') {
      // Needs no catch: `#callTool` turns its errors into a denied result.
      void this.#callTool(params).then((result) => answer({ result: toolAnswer(result) }))
    } else {
      answer({ error: UNSUPPORTED })
    }
  }

  async #callTool(params: unknown): Promise<ToolResult> {
    // Held from the start, so that a slow call that fails is charged to its own turn and not to
    // the next.
    const turn = this.#turn
    try {
      const call = toolCallSchema.parse(params)
      if (call.threadId !== this.sessionId || !turn?.open) {
        throw new CodedError('TOOL_BOUNDARY', 'Tool call outside the active root run')
      }
      if (turn.isOther(call.turnId)) throw new CodedError('TOOL_BOUNDARY', 'Unexpected child tool call')
      return await this.#options.callTool(call.callId, call.tool, call.arguments)
    } catch (error) {
      // A failed call fails the whole turn, unless the turn is already over.
      if (turn?.open) turn.fail(error)
      return DENIED
    }
  }
}
