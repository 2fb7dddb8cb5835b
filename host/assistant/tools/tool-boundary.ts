import { z } from 'zod'
import { CodedError, errorMessage } from '../../core/coded-error.ts'
import { redactText } from '../../core/redaction.ts'
import { TOOL_OUTPUT_MAX_BYTES } from './files/tool-output.ts'
import { errorToolResult, type GuestTool, type ToolResult } from './guest-tool.ts'
import { keepEnd } from './tool-summaries.ts'

/** A failed command shows as much of its output as one that succeeds, and after it the reason. */
const MAX_FAILURE_TEXT = TOOL_OUTPUT_MAX_BYTES + 1000

/** `tool-refused`: the model has called a tool with arguments that it doesn't take. */
export type ToolEvent =
  | { type: 'tool-refused' }
  | { type: 'tool-start'; id: string; name: string; args: Record<string, unknown> }
  | { type: 'tool-update'; id: string; name: string }
  | { type: 'tool-end'; id: string; result: ToolResult }

function failureResult(error: unknown): ToolResult {
  // Paths such as /tmp/build.log are the guest's here, and the agent needs them.
  const text = redactText(errorMessage(error), { maxLength: Infinity, redactHostPaths: false })
  return errorToolResult(keepEnd(text, MAX_FAILURE_TEXT))
}

/** The one gate between an engine and the tools: it checks each call, reports it, and keeps turns apart. */
export class ToolBoundary {
  readonly #tools: ReadonlyMap<string, GuestTool>
  readonly #emit: (event: ToolEvent) => void
  readonly #inFlight = new Set<Promise<ToolResult>>()
  #turn = new AbortController()
  #signal = this.#turn.signal

  constructor(tools: readonly GuestTool[], emit: (event: ToolEvent) => void) {
    this.#tools = new Map(tools.map((tool) => [tool.name, tool]))
    if (this.#tools.size !== tools.length) throw new CodedError('TOOL_BOUNDARY', 'Duplicate tool names')
    this.#emit = emit
  }

  /** The signal, like `stop`, ends every call of the turn that begins now. */
  begin(signal: AbortSignal): void {
    if (this.#inFlight.size > 0) throw new CodedError('RUN_ACTIVE', 'Guest operations have not settled')
    this.#turn = new AbortController()
    this.#signal = AbortSignal.any([signal, this.#turn.signal])
  }

  /** Rejects only for an unknown tool and for a stopped turn; every other failure is an error result. */
  execute(callId: string, name: string, rawArgs: unknown): Promise<ToolResult> {
    const call = this.#call(callId, name, rawArgs).finally(() => this.#inFlight.delete(call))
    this.#inFlight.add(call)
    return call
  }

  async drain(): Promise<void> {
    while (this.#inFlight.size > 0) await Promise.allSettled(this.#inFlight)
  }

  stop(): Promise<void> {
    this.#turn.abort()
    return this.drain()
  }

  async #call(id: string, name: string, rawArgs: unknown): Promise<ToolResult> {
    const tool = this.#tools.get(name)
    if (!tool) throw new CodedError('TOOL_BOUNDARY', `Unapproved tool: ${name}`)
    const parsed = tool.schema.safeParse(rawArgs)
    if (!parsed.success) {
      this.#emit({ type: 'tool-refused' })
      return errorToolResult(redactText(`Invalid arguments for ${name}:\n${z.prettifyError(parsed.error)}`))
    }
    const signal = this.#signal
    signal.throwIfAborted()
    this.#emit({ type: 'tool-start', id, name, args: parsed.data })
    const onUpdate = () => this.#emit({ type: 'tool-update', id, name })
    const result = await Promise.try(() => tool.execute(id, parsed.data, signal, onUpdate)).catch(
      failureResult,
    )
    this.#emit({ type: 'tool-end', id, result })
    return result
  }
}
