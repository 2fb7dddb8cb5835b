/*
 * Wraps a turn in work on the app: `prepare` takes a checkpoint of the source, and `settled`
 * compares the source's signature with the one from `prepare` to tell whether it changed
 * meanwhile. The value that `prepare` returns is what `settled` expects, so both belong to the
 * same turn.
 */
import type { ToolServices } from '../tools/tool-services.ts'
import type { SessionHooks } from './conversation-session.ts'

const CHECKPOINT_LABEL_LENGTH = 60

export interface TurnSurroundings {
  /** Changes whenever a file of the app's source does. */
  workspaceSignature(): Promise<string>
  createPreTurnCheckpoint(label: string, auto: true): Promise<unknown>
  onSourceChanged(): unknown
  captureForegroundTurnState?(): unknown
  /** Gets what `captureForegroundTurnState` gave before the turn, or null. */
  onForegroundTurnSettled?(before: unknown): unknown
}

export type TurnHooks = Pick<SessionHooks, 'prepare' | 'restartBackend' | 'cancelBackendRestart' | 'settled'>

/** What happens to the app before and after each turn. None of it can fail the turn. */
export function createTurnHooks(
  app: TurnSurroundings,
  runtime: Pick<ToolServices['runtime'], 'restartIfBackendChanged' | 'cancelBackendRestart'>,
  warn: SessionHooks['warn'],
): TurnHooks {
  // Signature of the source at the last checkpoint, so a turn that starts from unchanged source
  // takes no second one.
  let checkpointed: string | null = null

  // A step that fails gives null, after a warning.
  async function attempt<T>(operation: string, step: () => T): Promise<Awaited<T> | null> {
    try {
      return await step()
    } catch (error) {
      warn(operation, error)
      return null
    }
  }

  return {
    async prepare(name) {
      const before =
        (await attempt('capture foreground state', () => app.captureForegroundTurnState?.())) ?? null
      const signature = await attempt('create pre-turn checkpoint', () => app.workspaceSignature())
      if (signature !== null && signature !== checkpointed) {
        await attempt('create pre-turn checkpoint', async () => {
          await app.createPreTurnCheckpoint(name.slice(0, CHECKPOINT_LABEL_LENGTH), true)
          // Set only once the checkpoint exists; after a failure the next turn tries again even if
          // the source is the same.
          checkpointed = signature
        })
      }
      return { before, signature }
    },
    async restartBackend() {
      await attempt('restart app backend', () => runtime.restartIfBackendChanged())
    },
    cancelBackendRestart: () => attempt('cancel backend restart', () => runtime.cancelBackendRestart()),
    async settled({ before, signature }) {
      // Without a signature from before there is nothing to compare, so no change is reported.
      if (signature !== null && signature !== (await app.workspaceSignature())) app.onSourceChanged()
      await app.onForegroundTurnSettled?.(before)
    },
  }
}
