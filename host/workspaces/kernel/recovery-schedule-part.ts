import type { AssistantService } from '../../assistant/assistant-service.ts'
import { errorMessage } from '../../core/coded-error.ts'
import type { RecoveryService } from '../../recovery/recovery-service.ts'
import {
  createStateBackupScheduler,
  type StateBackupScheduler,
} from '../../recovery/retention/backup-scheduler.ts'
import type { RuntimeService } from '../../runtime/runtime-service.ts'
import type { DiagnosticsRecorder } from '../diagnostics/diagnostics-recorder.ts'
import type { AppView } from './app-operations.ts'
import type { KernelContext } from './kernel-context.ts'

interface Needs {
  recovery: RecoveryService
  runtime: RuntimeService
  assistant: AssistantService
  diagnostics: DiagnosticsRecorder
  view: AppView
}

/** The daily Recovery point. Its first check comes a minute after the app is first ready. */
export function buildRecoverySchedule(
  { record, sendEvent, stopIn, getIdleSeconds, isWindowInUse }: KernelContext,
  { recovery, runtime, assistant, diagnostics, view }: Needs,
): StateBackupScheduler {
  const schedule = createStateBackupScheduler({
    backupService: {
      status: async () => ({ points: (await recovery.list()).filter(({ damaged }) => !damaged) }),
    },
    async createAutomaticBackup() {
      const { id } = await recovery.capture({ kind: 'automatic', reason: 'daily' })
      sendEvent('recovery-changed', { reason: 'automatic', id })
      return { created: true }
    },
    isRuntimeBusy: () => runtime.isBusy() || recovery.busy,
    hasActiveCommands: () => runtime.workspaceCommands.listActive().length > 0,
    isAssistantStreaming: () => assistant.profileStatus().running,
    isWindowInUse,
    getIdleSeconds,
    createdAtMs: Date.parse(record.createdAt),
    onError: (error) =>
      diagnostics.record({ kind: 'recovery', level: 'error', message: errorMessage(error) }),
  })
  let closing = false
  view.onAppReady(() => {
    // A capture that ends during the shut-down starts the app once more.
    if (!closing) schedule.start()
  })
  stopIn('pause-schedules', () => {
    closing = true
    schedule.stop()
  })
  return schedule
}
