import type { ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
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
import { CodedError, errorMessage } from '../../../core/coded-error.ts'
import type { ThinkingLevel } from '../../../core/records/assistant-records.ts'
import { base64Of } from '../../harness/agent-harness.ts'
import { type ToolResult, toolResultText } from '../../tools/guest-tool.ts'
import { endProcess } from '../end-process.ts'
import type { EngineDriver, EngineDriverOptions, EngineTurn } from '../engine.ts'
import { ClaudeMessages } from './claude-messages.ts'
import { spawnClaudeProcess } from './claude-process.ts'
import { CLAUDE_ALLOWED_BUILTINS, type ClaudeSdk, claudeQueryOptions, loadClaudeSdk } from './claude-sdk.ts'
import { type NamelessHome, openNamelessHome } from './nameless-home.ts'

const TOOL_SERVER = 'quorlin'
const KILL_AFTER_MS = 2000

// Without it, a result of 50 KiB reaches the model as a short preview and a path on the host.
const TOOL_META = { 'anthropic/maxResultSizeChars': 100_000 }
/** Of a longer error Claude Code leaves out the middle, which no setting changes. */
const MAX_ERROR_CHARS = 10_000

/** A long failure goes as an ordinary result. Its text ends with the reason, so the model still learns of it. */
function toolAnswer(result: ToolResult) {
  return { ...result, isError: result.isError && toolResultText(result).length <= MAX_ERROR_CHARS }
}

function thinkingOptions(level: ThinkingLevel): Options {
  if (level === 'off') return { thinking: { type: 'disabled' } }
  return { effort: level === 'minimal' ? 'low' : level }
}

/** A stream, so that the process can start, which takes half a second, while the turn is not ready yet. */
async function* promptOf({ request, ready, signal }: EngineTurn): AsyncGenerator<SDKUserMessage> {
  await ready
  if (signal.aborted) return
  const { text, images = [] } = request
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
export class ClaudeDriver implements EngineDriver {
  sessionId: string | undefined
  readonly #options: EngineDriverOptions
  readonly #allowedTools: Set<string>
  #query: Query | null = null
  #child: ChildProcess | null = null

  constructor(options: EngineDriverOptions) {
    this.#options = options
    const guestTools = options.tools.map(({ name }) => `mcp__${TOOL_SERVER}__${name}`)
    this.#allowedTools = new Set([...guestTools, ...CLAUDE_ALLOWED_BUILTINS])
    this.sessionId = options.sessionId
  }

  async run(turn: EngineTurn): Promise<void> {
    const sdk = await loadClaudeSdk()
    await using home = await openNamelessHome(this.#options.launch)
    try {
      await this.#converse(sdk, turn, home)
    } catch (error) {
      if (this.sessionId === undefined || !isUnknownSession(error)) throw error
      this.sessionId = undefined
      await this.end()
      await this.#converse(sdk, turn, home)
    } finally {
      await this.end()
    }
  }

  async interrupt(): Promise<void> {
    await this.#query?.interrupt()
  }

  async end(): Promise<void> {
    this.#query?.close()
    this.#query = null
    if (this.#child) await endProcess(this.#child, KILL_AFTER_MS)
  }

  async #converse(sdk: ClaudeSdk, turn: EngineTurn, home: NamelessHome): Promise<void> {
    const options = this.#queryOptions(sdk, turn, home)
    // Building the tool server and spawning the process would hold the event loop too long together.
    // A timer, since an immediate may run in the same turn of the loop.
    await sleep(0)
    if (turn.signal.aborted) return
    const query = sdk.query({ prompt: promptOf(turn), options })
    this.#query = query
    const messages = new ClaudeMessages(turn)
    let finished = false
    for await (const message of query as AsyncIterable<SDKMessage>) {
      if (this.#query !== query) return
      if (message.type === 'system' && message.subtype === 'init') this.#initialized(message, turn)
      else if (message.type !== 'result') messages.read(message)
      else if (message.is_error) throw failureOf(message)
      else finished = true
    }
    if (!finished) throw new CodedError('HARNESS_EXITED', 'Claude exited before completing the run')
  }

  #queryOptions(sdk: ClaudeSdk, { request, signal }: EngineTurn, { cwd, env }: NamelessHome): Options {
    const { launch, systemPrompt, callTool } = this.#options
    const tools = this.#options.tools.map(({ name, description, schema }) => ({
      ...sdk.tool(name, description, schema.shape, async (args) =>
        toolAnswer(await callTool(randomUUID(), name, args)),
      ),
      _meta: TOOL_META,
    }))
    return {
      ...claudeQueryOptions({ ...launch, cwd, env }, systemPrompt),
      ...thinkingOptions(request.thinkingLevel),
      model: request.model,
      includePartialMessages: true,
      resume: this.sessionId,
      mcpServers: { [TOOL_SERVER]: sdk.createSdkMcpServer({ name: TOOL_SERVER, tools }) },
      canUseTool: async (name, input) =>
        this.#allowedTools.has(name) && !signal.aborted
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

  #initialized({ tools, session_id: id }: SDKSystemMessage, turn: EngineTurn): void {
    if (!tools.every((name) => this.#allowedTools.has(name))) {
      throw new CodedError('TOOL_BOUNDARY', 'Claude registered an unapproved tool')
    }
    if (this.sessionId !== undefined && id !== this.sessionId) {
      throw new CodedError('RESUME_FAILED', 'Claude resumed an unexpected conversation')
    }
    this.sessionId = id
    turn.emit({ type: 'session', id })
  }
}
