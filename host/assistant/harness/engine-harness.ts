import { withDeadline } from '../../core/async/deadline.ts'
import { untilAborted } from '../../core/async/until-aborted.ts'
import type { Engine, EngineDriver, EngineLaunch, EngineTurn } from '../engines/engine.ts'
import type { GuestTool } from '../tools/guest-tool.ts'
import { ToolBoundary } from '../tools/tool-boundary.ts'
import {
  type AgentHarness,
  HARNESS_CAPABILITIES,
  type HarnessEvent,
  harnessBusy,
  type TurnControl,
  type TurnRequest,
} from './agent-harness.ts'
import { WebSearches } from './web-searches.ts'

const STOP_TIMEOUT_MS = 5000

export interface HarnessOptions {
  launch: EngineLaunch
  systemPrompt: string
  tools: readonly GuestTool[]
  /** The thread or session to resume. */
  sessionId?: string
  emit(event: HarnessEvent): void
  /** How long an engine may take to end its turn after an abort, before its process is ended. */
  stopTimeoutMs?: number
}

/**
 * What a turn is with any engine: its tools end with it, and an engine that doesn't obey an abort loses its process.
 * No turn begins before the tools of the last have settled and a process that was given up has exited.
 */
export class EngineHarness implements AgentHarness {
  readonly capabilities = HARNESS_CAPABILITIES
  readonly #options: HarnessOptions
  readonly #boundary: ToolBoundary
  readonly #driver: EngineDriver
  readonly #disposal = new AbortController()
  #turn: Promise<void> | null = null
  #exit: Promise<void> | null = null

  constructor(engine: Engine, options: HarnessOptions) {
    const { launch, systemPrompt, tools, sessionId, emit } = options
    this.#options = options
    this.#boundary = new ToolBoundary(tools, emit)
    const callTool = this.#boundary.execute.bind(this.#boundary)
    this.#driver = engine.drive({ launch, systemPrompt, tools, sessionId, callTool })
  }

  get sessionId(): string | undefined {
    return this.#driver.sessionId
  }

  async prompt(request: TurnRequest, control: TurnControl): Promise<void> {
    if (this.#disposal.signal.aborted || this.#turn) throw harnessBusy()
    const signal = AbortSignal.any([control.signal, this.#disposal.signal])
    this.#boundary.begin(signal)
    this.#turn = this.#takeTurn(request, { ...control, signal })
    try {
      await this.#turn
    } finally {
      this.#turn = null
    }
  }

  async dispose(): Promise<void> {
    this.#disposal.abort()
    await this.#turn?.catch(() => {})
    await this.#driver.end()
  }

  async #takeTurn(request: TurnRequest, control: TurnControl): Promise<void> {
    let over = false
    const emit = (event: HarnessEvent) => over || this.#options.emit(event)
    const searches = new WebSearches(emit)
    try {
      await this.#exit
      await this.#untilEnded({ ...control, request, emit, searches })
    } finally {
      searches.abandon()
      over = true
      await this.#boundary.stop()
    }
  }

  async #untilEnded(turn: EngineTurn): Promise<void> {
    const ended = this.#driver.run(turn)
    try {
      return await untilAborted(ended, turn.signal)
    } catch (error) {
      if (!turn.signal.aborted) throw error
    }
    const obeyed = Promise.all([this.#driver.interrupt(this.#boundary.drain()), ended])
    try {
      await withDeadline(obeyed, this.#options.stopTimeoutMs ?? STOP_TIMEOUT_MS, 'Stopping the engine')
    } catch {
      // Also the usual way for an engine that ends an interrupted turn with an error.
      this.#exit = this.#driver.end()
    }
  }
}
