import type { ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { addAbortListener } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import type {
  Options,
  Query,
  SDKMessage,
  SDKResultMessage,
  SDKSystemMessage,
  SDKUserMessage,
  SpawnOptions,
} from '@anthropic-ai/claude-agent-sdk'
import { withDeadline } from '../../core/async/deadline.ts'
import { CodedError, errorMessage } from '../../core/coded-error.ts'
import type { ThinkingLevel } from '../../core/records/assistant-records.ts'
import {
  CLAUDE_ALLOWED_BUILTINS,
  type ClaudeSdk,
  claudeQueryOptions,
  loadClaudeSdk,
} from '../engines/claude-sdk.ts'
import { endProcess } from '../engines/end-process.ts'
import { ToolBoundary } from '../tools/tool-boundary.ts'
import {
  type AgentHarness,
  base64Of,
  HARNESS_CAPABILITIES,
  type HarnessOptions,
  harnessBusy,
  STOP_TIMEOUT_MS,
  type TurnControl,
  type TurnRequest,
} from './agent-harness.ts'
import { ClaudeMessages } from './claude-messages.ts'
import { spawnClaudeProcess } from './claude-process.ts'

const TOOL_SERVER = 'quorlin'
const KILL_AFTER_MS = 2000

// Without it, a result of 50 KiB reaches the model as a short preview and a path on the host.
const TOOL_META = { 'anthropic/maxResultSizeChars': 100_000 }

interface Turn {
  request: TurnRequest
  ready: Promise<unknown> | undefined
  stopping: boolean
  query: Query | null
  ended: PromiseWithResolvers<void>
}

function thinkingOptions(level: ThinkingLevel): Options {
  if (level === 'off') return { thinking: { type: 'disabled' } }
  return { effort: level === 'minimal' ? 'low' : level }
}

/** A stream, so that the process can start, which takes half a second, while the turn is not ready yet. */
async function* promptOf(turn: Turn): AsyncGenerator<SDKUserMessage> {
  await turn.ready
  if (turn.stopping) return
  const { text, images = [] } = turn.request
  const pictures = images.map((image) => ({
    type: 'image' as const,
    source: { type: 'base64' as const, media_type: image.mimeType as 'image/png', data: base64Of(image) },
  }))
  // The API refuses an empty text block.
  const content = text === '' ? pictures : [{ type: 'text' as const, text }, ...pictures]
  yield { type: 'user', session_id: '', parent_tool_use_id: null, message: { role: 'user', content } }
}

/** A failure of the model has the subtype "success", and its text in `result`. */
function failureOf(message: SDKResultMessage): CodedError {
  const text = message.subtype === 'success' ? message.result : message.errors.join('; ')
  return new CodedError('HARNESS_FAILED', text || 'Claude turn failed')
}

// Each way of signing in has its own sessions.
const isUnknownSession = (error: unknown) =>
  errorMessage(error).includes('No conversation found with session ID')

/** Claude Code through its SDK: one query, and so one process, for each turn of the same session. */
export class ClaudeHarness implements AgentHarness {
  readonly capabilities = HARNESS_CAPABILITIES
  sessionId: string | undefined
  readonly #options: HarnessOptions
  readonly #boundary: ToolBoundary
  readonly #allowedTools: Set<string>
  #turn: Turn | null = null
  #child: ChildProcess | null = null
  #disposed = false

  constructor(options: HarnessOptions) {
    this.#options = options
    this.#boundary = new ToolBoundary(options.tools, options.emit)
    const guestTools = this.#boundary.names.map((name) => `mcp__${TOOL_SERVER}__${name}`)
    this.#allowedTools = new Set([...guestTools, ...CLAUDE_ALLOWED_BUILTINS])
    this.sessionId = options.sessionId
  }

  async prompt(request: TurnRequest, { ready, signal }: TurnControl): Promise<void> {
    if (this.#disposed || this.#turn) throw harnessBusy()
    this.#boundary.begin()
    const turn: Turn = { request, ready, stopping: false, query: null, ended: Promise.withResolvers() }
    const messages = new ClaudeMessages(this.#options.emit)
    this.#turn = turn
    using _onAbort = addAbortListener(signal, () => this.#stop())
    this.#converse(turn, messages).then(turn.ended.resolve, turn.ended.reject)
    try {
      await turn.ended.promise
    } catch (error) {
      if (!turn.stopping) throw error
    } finally {
      messages.searches.abandon()
      await this.#boundary.stop()
      turn.query?.close()
      await this.#endChild()
      this.#turn = null
    }
  }

  async #stop(): Promise<void> {
    const turn = this.#turn
    if (!turn) return
    turn.stopping = true
    const interrupted = Promise.all([turn.query?.interrupt(), turn.ended.promise])
    const drained = this.#boundary.stop()
    try {
      await withDeadline(interrupted, this.#options.stopTimeoutMs ?? STOP_TIMEOUT_MS, 'Stopping Claude Code')
    } catch {
      // Also the usual way: an interrupted query ends with an error.
      turn.ended.resolve()
    }
    await drained
  }

  async dispose(): Promise<void> {
    this.#disposed = true
    await this.#stop()
    await this.#endChild()
  }

  async #converse(turn: Turn, messages: ClaudeMessages): Promise<void> {
    const sdk = await loadClaudeSdk()
    try {
      await this.#query(sdk, turn, messages)
    } catch (error) {
      if (this.sessionId === undefined || !isUnknownSession(error)) throw error
      this.sessionId = undefined
      await this.#endChild()
      await this.#query(sdk, turn, messages)
    }
  }

  async #query(sdk: ClaudeSdk, turn: Turn, messages: ClaudeMessages): Promise<void> {
    const options = this.#queryOptions(sdk, turn)
    // Building the tool server and spawning the process would hold the event loop too long together.
    // A timer, since an immediate may run in the same turn of the loop.
    await sleep(0)
    if (turn.stopping) return
    turn.query = sdk.query({ prompt: promptOf(turn), options })
    let finished = false
    for await (const message of turn.query as AsyncIterable<SDKMessage>) {
      if (this.#turn !== turn) return
      if (message.type === 'system' && message.subtype === 'init') this.#initialized(message)
      else if (message.type !== 'result') messages.read(message)
      else if (message.is_error) throw failureOf(message)
      else finished = true
    }
    if (!finished) throw new CodedError('HARNESS_EXITED', 'Claude exited before completing the run')
  }

  #queryOptions(sdk: ClaudeSdk, turn: Turn): Options {
    const { model, thinkingLevel } = turn.request
    const tools = this.#options.tools.map(({ name, description, schema }) => ({
      ...sdk.tool(name, description, schema.shape, async (args) => ({
        ...(await this.#boundary.execute(randomUUID(), name, args)),
      })),
      _meta: TOOL_META,
    }))
    return {
      ...claudeQueryOptions(this.#options.launch, this.#options.systemPrompt),
      ...thinkingOptions(thinkingLevel),
      model,
      includePartialMessages: true,
      resume: this.sessionId,
      mcpServers: { [TOOL_SERVER]: sdk.createSdkMcpServer({ name: TOOL_SERVER, tools }) },
      canUseTool: async (name, input) =>
        this.#allowedTools.has(name) && !turn.stopping
          ? { behavior: 'allow', updatedInput: input }
          : { behavior: 'deny', message: 'Only Quorlin guest tools are permitted' },
      spawnClaudeCodeProcess: (options) => this.#spawn(options),
    }
  }

  /** The SDK does not wait for its child to exit, so one that hangs would outlive the application. */
  #spawn(options: SpawnOptions) {
    const child = spawnClaudeProcess(options)
    this.#child = child
    return child
  }

  async #endChild(): Promise<void> {
    if (this.#child) await endProcess(this.#child, KILL_AFTER_MS)
  }

  #initialized({ tools, session_id: id }: SDKSystemMessage): void {
    if (!tools.every((name) => this.#allowedTools.has(name))) {
      throw new CodedError('TOOL_BOUNDARY', 'Claude registered an unapproved tool')
    }
    if (this.sessionId !== undefined && id !== this.sessionId) {
      throw new CodedError('RESUME_FAILED', 'Claude resumed an unexpected conversation')
    }
    this.sessionId = id
    this.#options.emit({ type: 'session', id })
  }
}
