import type { AppLife, HeldApp } from '../runtime/app-life.ts'
import type { RuntimeService } from '../runtime/runtime-service.ts'
import type { RecoveryHooks } from './points/point-context.ts'

export interface RecoveryAssistant {
  detachForRecovery(): Promise<void>
  reloadAfterRecovery(): Promise<void>
  beginPostRestoreConversation(point: { createdAt: string }): Promise<unknown>
}

export interface AppHookOptions extends Pick<RecoveryHooks, 'onPreferencesRestored'> {
  life: Pick<AppLife, 'hold'>
  runtime: Pick<RuntimeService, 'invalidateDependencies'> & {
    backend: Pick<RuntimeService['backend'], 'stopProject'>
  }
  applyDeclaredPackages(app: HeldApp): unknown
  captureSyncIdentity?(app: HeldApp): unknown
  /** Left alone, a design change whose agent is stopped would restore its checkpoint in the middle of ours. */
  interruptDesignChange?(): unknown
  /** Null while the app is being opened: the assistant is built after Recovery. */
  getAssistant(): RecoveryAssistant | null
}

/**
 * Ties Recovery to the running app and its assistant. Recovery's `#queue` and `#holders` see to it that whoever finds the
 * app held here is a step of the work that holds it.
 */
export function createAppHooks(options: AppHookOptions): RecoveryHooks {
  const { life, runtime, applyDeclaredPackages, getAssistant } = options
  let held: HeldApp | null = null
  const app = () => {
    if (held) return held
    throw new Error('Recovery does not hold the app')
  }

  async function preparePackages(): Promise<void> {
    runtime.invalidateDependencies()
    await applyDeclaredPackages(app())
  }

  return {
    async hold(reason, work) {
      if (held) return work(held)
      await options.interruptDesignChange?.()
      return life.hold(reason, async (given) => {
        held = given
        try {
          return await work(given)
        } finally {
          held = null
        }
      })
    },
    quiesce: () => app().stop(),
    endGuest: () =>
      runtime.backend.stopProject().catch(() => {
        // The next stage of closing stops it again, and tells of a failure.
      }),
    captureSyncIdentity: () => options.captureSyncIdentity?.(app()),
    preparePackages,
    onPreferencesRestored: options.onPreferencesRestored,
    beforeActivate: () => getAssistant()?.detachForRecovery(),
    afterActivate: () => getAssistant()?.reloadAfterRecovery(),
    // While the app closes, its assistant is gone.
    afterRestore: (point) => app().closing.aborted || getAssistant()?.beginPostRestoreConversation(point),

    async healthCheck() {
      await preparePackages()
      // An app that is being closed shows at its next opening whether it starts.
      const { closing } = app()
      if (closing.aborted) return
      await app()
        .start()
        .catch((error) => {
          if (!closing.aborted) throw error
        })
    },
  }
}
