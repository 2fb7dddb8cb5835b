/*
 * Connects the recovery service to a backup scheduler. The scheduler reads the existing points
 * through one callback, learns from others whether the app, its commands, the assistant or the
 * window are in use, and has a point captured through another. Its errors go to the diagnostics
 * recorder, and it is stopped in the first stage of the shut-down.
 */
import type { AssistantService } from '../../assistant/assistant-service.ts'
import { errorMessage } from '../../core/coded-error.ts'
import type { RecoveryService } from '../../recovery/recovery-service.ts'
import {
  createStateBackupScheduler,
  type StateBackupScheduler,
} from '../../recovery/retention/backup-scheduler.ts'
import type { AppLife } from '../../runtime/app-life.ts'
import type { RuntimeService } from '../../runtime/runtime-service.ts'
import type { DiagnosticsRecorder } from '../diagnostics/diagnostics-recorder.ts'
import type { KernelContext } from './kernel-context.ts'

interface Needs {
  recovery: RecoveryService
  runtime: RuntimeService
  assistant: AssistantService
  diagnostics: DiagnosticsRecorder
  life: AppLife
}

/** The daily Recovery point. Its first check comes a minute after the app is first ready. */
export function buildRecoverySchedule(
  { record, sendEvent, stopIn, getIdleSeconds, isWindowInUse }: KernelContext,
  { recovery, runtime, assistant, diagnostics, life }: Needs,
): StateBackupScheduler {
  const schedule = createStateBackupScheduler({
    backupService: {
      // Damaged points are left out: with one sound and one damaged point the scheduler is told of
      // the sound one alone.
      status: async () => ({ points: (await recovery.list()).filter(({ damaged }) => !damaged) }),
    },
    async createAutomaticBackup() {
      const { id } = await recovery.capture({ kind: 'automatic', reason: 'daily' })
      // Sent only once the capture has resolved. If it rejects, no event goes out and the
      // scheduler gets the rejection.
      sendEvent('recovery-changed', { reason: 'automatic', id })
      return { created: true }
    },
    isRuntimeBusy: () => life.busy || recovery.busy,
    hasActiveCommands: () => runtime.workspaceCommands.listActive().length > 0,
    isAssistantStreaming: () => assistant.profileStatus().running,
    isWindowInUse,
    getIdleSeconds,
    createdAtMs: Date.parse(record.createdAt),
    onError: (error) =>
      diagnostics.record({ kind: 'recovery', level: 'error', message: errorMessage(error) }),
  })
  // This stage comes before 'stop-recovery', so the schedule is stopped before recovery ends.
  stopIn('pause-schedules', () => schedule.stop())
  return schedule
}
