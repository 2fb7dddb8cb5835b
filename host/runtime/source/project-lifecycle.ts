import { CodedError, errorMessage, isAbortError } from '../../core/coded-error.ts'
import type { SendShellEvent } from '../../core/ipc/channels.ts'
import type { WorkspaceRecord } from '../../core/records/app-records.ts'
import type { Interruption } from '../../core/records/assistant-records.ts'
import type { AppRuntimeStatus } from '../../core/records/runtime-records.ts'
import type { CheckpointEntry, CheckpointMeta } from '../../core/records/source-records.ts'
import type { DiagnosticsRecorder } from '../../workspaces/diagnostics/diagnostics-recorder.ts'
import type { WorkspacePaths } from '../../workspaces/paths.ts'
import type { RuntimeService } from '../runtime-service.ts'
import type { SourceWork } from './source-work.ts'

/** What a step that replaced the source answers; all other members go to the caller. */
export interface ProjectReplacement {
  sourceState?: WorkspaceRecord['sourceState']
  /** False only when the caller knows that the package files are as they were. */
  dependenciesChanged?: boolean
  /** Puts the previous source back when the new one can't start. */
  rollback?: () => unknown
}

/** The part of the assistant that stops its turn before the source is replaced. */
export interface QuietAssistant {
  abort(by: Interruption): Promise<unknown>
  waitForIdle(): Promise<unknown>
}

export interface ProjectLifecycleOptions {
  paths: Pick<WorkspacePaths, 'sourceDir' | 'checkpointsDir'>
  runtime: RuntimeService
  sourceWork: SourceWork
  diagnostics?: DiagnosticsRecorder
  sendEvent?: SendShellEvent
  getAssistant?: () => QuietAssistant | null
  resetPreview?: () => unknown
  resetAssistant?: () => unknown
  onSourceStateChange?: (sourceState: WorkspaceRecord['sourceState']) => unknown
}

/** What the chat says has ended the agent's run, by the name of the replacement. All others change the design. */
const INTERRUPTIONS: Record<string, Interruption> = {
  restore: 'checkpoint-restore',
  'shared-shape': 'shared-version',
}

type Replaced<T> = Omit<T, keyof ProjectReplacement> & { runtime: AppRuntimeStatus }

async function ignoringFailure(step: (() => unknown) | undefined): Promise<void> {
  try {
    await step?.()
  } catch {
    // A preview or a chat that can't be reset must not keep the new source from starting.
  }
}

/** The one way in which an app's source is replaced while the app may be running. */
export class ProjectLifecycle {
  readonly paths: ProjectLifecycleOptions['paths']
  readonly #options: ProjectLifecycleOptions
  readonly #runtime: RuntimeService
  #revision = 0

  constructor(options: ProjectLifecycleOptions) {
    this.#options = options
    this.paths = options.paths
    this.#runtime = options.runtime
  }

  /** Grows with each replacement that has taken effect. */
  get revision(): number {
    return this.#revision
  }

  list(): Promise<CheckpointEntry[]> {
    return this.#options.sourceWork.run('listCheckpoints', this.paths.checkpointsDir)
  }

  create(label: string, auto = false): Promise<CheckpointMeta> {
    const { sourceDir, checkpointsDir } = this.paths
    return this.#options.sourceWork.run('createCheckpoint', sourceDir, checkpointsDir, { label, auto })
  }

  restoreSource(
    sourceDir: string,
    checkpointsDir: string,
    id: string,
    options?: { snapshotFirst?: boolean },
  ): Promise<{ restored: string }> {
    return this.#options.sourceWork.run('restoreCheckpoint', sourceDir, checkpointsDir, id, options)
  }

  /** Makes a copy of `tree` the source, whole or not at all. The `.env` files and the version history stay. */
  installSource(tree: string): Promise<void> {
    return this.#options.sourceWork.run('installSource', tree, this.paths.sourceDir)
  }

  /** Stops the guest, so that it doesn't use the source while it is exchanged, and keeps what is there. */
  async coordinatedRecovery(label: string): Promise<{ checkpoint: CheckpointMeta }> {
    await this.#runtime.backend.stopProject()
    return { checkpoint: await this.create(label, true) }
  }

  async restore(id: string) {
    const { sourceDir, checkpointsDir } = this.paths
    const putBack = (checkpoint: string) =>
      this.restoreSource(sourceDir, checkpointsDir, checkpoint, { snapshotFirst: false })
    return this.replace('restore', async () => {
      const { checkpoint } = await this.coordinatedRecovery(`before restoring source ${id}`)
      await putBack(id)
      return {
        restored: id,
        recoveryCheckpointId: checkpoint.id,
        sourceState: 'shaped' as const,
        rollback: () => putBack(checkpoint.id),
      }
    })
  }

  async replace<T extends ProjectReplacement>(
    name: string,
    step: () => Promise<T>,
  ): Promise<Replaced<T> | AppRuntimeStatus> {
    const runtime = this.#runtime
    const intent = runtime.nextIntent()
    runtime.closeForegroundCommands(intent, 'quiescing project')
    // Begins at once: a long install or a running turn is cut short, not waited for.
    const quiet = this.#quiesce(intent, name)
    quiet.catch(() => {
      // The operation reports it when its turn comes, if it still has one.
    })
    return runtime.enqueue(
      { intent, name, state: 'restarting', phase: 'waiting for active app work' },
      async () => {
        await quiet
        runtime.assertIntent(intent)
        runtime.updateOperation(intent, { phase: 'checkpointing and replacing project' })
        const replacement = await this.#runStep(intent, step)
        return this.#activate(intent, replacement)
      },
    )
  }

  async #quiesce(intent: number, name: string): Promise<void> {
    const assistant = this.#options.getAssistant?.()
    const quieted = async () => {
      await assistant?.abort(INTERRUPTIONS[name] ?? 'design-change')
      await assistant?.waitForIdle()
    }
    // Side by side: the run may itself be waiting for an app that will never answer.
    await Promise.all([quieted(), this.#runtime.requestOrderedStop()])
    // A newer action may have started the app meanwhile, and nobody would reopen its commands after this one.
    this.#runtime.assertIntent(intent)
    await this.#runtime.stopWorkloads({ intent, name: 'quiescing project' })
  }

  async #runStep<T>(intent: number, step: () => Promise<T>): Promise<T> {
    const runtime = this.#runtime
    try {
      return await step()
    } catch (error) {
      if (intent === runtime.intent) {
        runtime.updateOperation(intent, { phase: 'restarting unchanged project after replacement failure' })
        try {
          await runtime.startUnlocked({ intent })
        } catch (restartError) {
          this.#options.diagnostics?.record({
            kind: 'app-runtime',
            level: 'error',
            message: `Project replacement failed and the unchanged app could not restart: ${errorMessage(restartError)}`,
          })
        }
      }
      throw error
    }
  }

  async #activate<T extends ProjectReplacement>(intent: number, replacement: T): Promise<Replaced<T>> {
    const runtime = this.#runtime
    const { sourceState, dependenciesChanged = true, rollback, ...result } = replacement
    runtime.assertIntent(intent)
    if (dependenciesChanged) runtime.invalidateDependencies()
    this.#options.sendEvent?.('checkpoints-changed', {})
    await ignoringFailure(this.#options.resetPreview)
    await ignoringFailure(this.#options.resetAssistant)
    runtime.updateOperation(intent, { phase: 'reinstalling project dependencies' })
    let status: AppRuntimeStatus
    try {
      status = await runtime.startUnlocked({ intent, forceInstall: dependenciesChanged })
    } catch (error) {
      if (!rollback || intent !== runtime.intent || isAbortError(error)) throw error
      throw await this.#rollBack(intent, rollback, error)
    }
    this.#revision++
    if (sourceState === 'blank' || sourceState === 'shaped') this.#options.onSourceStateChange?.(sourceState)
    return { ...result, runtime: status }
  }

  /** Brings the previous source back to life and answers the error that tells the caller so. */
  async #rollBack(intent: number, rollback: () => unknown, cause: unknown): Promise<CodedError> {
    const runtime = this.#runtime
    runtime.updateOperation(intent, { phase: 'activation failed; restoring the previous source' })
    try {
      await runtime.stopWorkloads({ intent })
      await rollback()
      runtime.invalidateDependencies()
      await runtime.startUnlocked({ intent, forceInstall: true })
    } catch (error) {
      const reason = errorMessage(error)
      this.#options.diagnostics?.record({
        kind: 'project-recovery',
        level: 'error',
        message: `Project activation and recovery both failed: ${reason}`,
        detail: { activation: errorMessage(cause) },
      })
      return new CodedError(
        'PROJECT_RECOVERY_FAILED',
        `Project activation failed and recovery could not be completed: ${reason}`,
        { userMessage: 'Project activation failed and recovery could not be completed.', cause: error },
      )
    }
    return new CodedError(
      'PROJECT_ACTIVATION_FAILED',
      `Project activation failed; the previous source was restored: ${errorMessage(cause)}`,
      { userMessage: 'Project activation failed; the previous source was restored.', cause },
    )
  }
}
