import {
  type AgentHarness,
  HARNESS_CAPABILITIES,
  type HarnessEvent,
  type TurnRequest,
} from '../../harness/agent-harness.ts'

export interface ScriptedTurn extends PromiseWithResolvers<void> {
  request: TurnRequest
  ready: Promise<unknown> | undefined
  emit(event: HarnessEvent): void
}

/** A harness whose turns last until the test, or a stop, ends them. */
export class ScriptedHarness implements AgentHarness {
  readonly capabilities = HARNESS_CAPABILITIES
  readonly sessionId: string | undefined
  readonly turns: ScriptedTurn[] = []
  readonly #emit: (event: HarnessEvent) => void
  disposed = false

  constructor(sessionId: string | undefined, emit: (event: HarnessEvent) => void) {
    this.sessionId = sessionId
    this.#emit = emit
  }

  prompt(request: TurnRequest, ready?: Promise<unknown>): Promise<void> {
    const turn = { ...Promise.withResolvers<void>(), request, ready, emit: this.#emit }
    this.turns.push(turn)
    return turn.promise
  }

  async stop(): Promise<void> {
    this.turns.at(-1)?.resolve()
  }

  async dispose(): Promise<void> {
    this.disposed = true
    await this.stop()
  }
}
