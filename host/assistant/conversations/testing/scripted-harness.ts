/*
 * Stands in for an agent in tests. Each prompt is stored as a turn and stays pending until the
 * test settles it, its signal aborts, or `dispose` resolves the latest one. The test plays the
 * agent by calling `emit` on a stored turn.
 */
import { addAbortListener } from 'node:events'
import {
  type AgentHarness,
  HARNESS_CAPABILITIES,
  type HarnessEvent,
  type TurnControl,
  type TurnRequest,
} from '../../harness/agent-harness.ts'

export interface ScriptedTurn extends PromiseWithResolvers<void> {
  request: TurnRequest
  ready: Promise<unknown> | undefined
  emit(event: HarnessEvent): void
}

/** A harness whose turns last until the test, or an abort, ends them. */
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

  async prompt(request: TurnRequest, { ready, signal }: TurnControl): Promise<void> {
    const turn = { ...Promise.withResolvers<void>(), request, ready, emit: this.#emit }
    this.turns.push(turn)
    // The listener goes when the turn ends; a signal that has already aborted ends the turn too.
    using _onAbort = addAbortListener(signal, () => turn.resolve())
    await turn.promise
  }

  async dispose(): Promise<void> {
    this.disposed = true
    this.turns.at(-1)?.resolve()
  }
}
