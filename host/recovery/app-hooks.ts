import { CodedError } from '../core/coded-error.ts'
import type { Interruption } from '../core/records/assistant-records.ts'
import type { RuntimeService } from '../runtime/runtime-service.ts'
import type { RecoveryHooks } from './points/point-context.ts'

export interface RecoveryAssistant {
  abort(by: Interruption): Promise<void>
  waitForIdle(): Promise<void>
  detachForRecovery(): Promise<void>
  reloadAfterRecovery(): Promise<void>
  beginPostRestoreConversation(point: { createdAt: string }): Promise<unknown>
}

export interface AppHookOptions extends Pick<RecoveryHooks, 'onCapture' | 'onPreferencesRestored'> {
  runtime: Pick<RuntimeService, 'status' | 'start' | 'stop' | 'invalidateDependencies'>
  applyDeclaredPackages(): unknown
  /** Left alone, a design change whose agent is stopped would restore its checkpoint in the middle of ours. */
  interruptDesignChange?(): unknown
  /** Null while the app is being opened: the assistant is built after Recovery. */
  getAssistant(): RecoveryAssistant | null
}

/** Ties Recovery to the running app and its assistant. */
export function createAppHooks(options: AppHookOptions): RecoveryHooks {
  const { runtime, applyDeclaredPackages, getAssistant, onCapture, onPreferencesRestored } = options
  let wasRunning = false

  async function stopAssistant(): Promise<void> {
    await getAssistant()?.abort('recovery-point')
    await getAssistant()?.waitForIdle()
  }

  async function preparePackages(): Promise<void> {
    runtime.invalidateDependencies()
    await applyDeclaredPackages()
  }

  return {
    preparePackages,
    onCapture,
    onPreferencesRestored,
    beforeActivate: () => getAssistant()?.detachForRecovery(),
    afterActivate: () => getAssistant()?.reloadAfterRecovery(),
    afterRestore: (point) => getAssistant()?.beginPostRestoreConversation(point),

    async quiesce() {
      // A start that the stop cuts short counts as running: the person wants the app up.
      wasRunning = ['live', 'starting', 'restarting'].includes(runtime.status().state)
      await options.interruptDesignChange?.()
      await Promise.all([runtime.stop(), stopAssistant()])
    },

    async resume() {
      const shouldStart = wasRunning && runtime.status().state !== 'live'
      wasRunning = false
      if (shouldStart) await runtime.start()
    },

    async healthCheck() {
      await preparePackages()
      const { state, error } = await runtime.start()
      if (state !== 'live')
        throw new CodedError('HEALTH_CHECK_FAILED', error ?? 'Restored app failed health check')
    },
  }
}
