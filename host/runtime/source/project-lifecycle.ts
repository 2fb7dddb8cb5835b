import { CodedError, errorMessage } from '../../core/coded-error.ts'
import type { SendShellEvent } from '../../core/ipc/channels.ts'
import type { WorkspaceRecord } from '../../core/records/app-records.ts'
import type { Interruption } from '../../core/records/assistant-records.ts'
import type { AppRuntimeStatus } from '../../core/records/runtime-records.ts'
import type { CheckpointEntry, CheckpointMeta } from '../../core/records/source-records.ts'
import type { DiagnosticsRecorder } from '../../workspaces/diagnostics/diagnostics-recorder.ts'
import type { WorkspacePaths } from '../../workspaces/paths.ts'
import type { AppLife, HeldApp } from '../app-life.ts'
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

export interface ProjectLifecycleOptions {
  paths: Pick<WorkspacePaths, 'sourceDir' | 'checkpointsDir'>
  life: Pick<AppLife, 'hold' | 'status'>
  runtime: Pick<RuntimeService, 'backend' | 'invalidateDependencies'>
  sourceWork: SourceWork
  diagnostics?: Pick<DiagnosticsRecorder, 'record'>
  sendEvent?: SendShellEvent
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
  readonly #runtime: ProjectLifecycleOptions['runtime']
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

  /**
   * Runs the step that replaces the source while nobody else acts on the app, and starts the app on the new one. Once
   * `signal` aborts, nobody waits to see it run. Answers only the status when a newer replacement has come first.
   */
  replace<T extends ProjectReplacement>(
    name: string,
    step: () => Promise<T>,
    { signal }: { signal?: AbortSignal } = {},
  ): Promise<Replaced<T> | AppRuntimeStatus> {
    const { life } = this.#options
    const replaceIn = async (app: HeldApp) => {
      await this.#stopGuest(app)
      if (app.outdated) return life.status()
      app.wantRunning()
      app.show('checkpointing and replacing project')
      const replacement = await this.#runStep(app, step)
      return this.#activate(app, replacement, AbortSignal.any([app.unwanted, ...(signal ? [signal] : [])]))
    }
    return life.hold('replaced source', replaceIn, { name, endsRun: INTERRUPTIONS[name] })
  }

  async #stopGuest(app: HeldApp): Promise<void> {
    await app.stop()
    await this.#runtime.backend.stopProject()
  }

  async #runStep<T>(app: HeldApp, step: () => Promise<T>): Promise<T> {
    try {
      return await step()
    } catch (error) {
      app.show('restarting unchanged project after replacement failure')
      try {
        if (!app.unwanted.aborted) await app.start({ signal: app.unwanted })
      } catch (restartError) {
        this.#options.diagnostics?.record({
          kind: 'app-runtime',
          level: 'error',
          message: `Project replacement failed and the unchanged app could not restart: ${errorMessage(restartError)}`,
        })
      }
      throw error
    }
  }

  async #activate<T extends ProjectReplacement>(
    app: HeldApp,
    replacement: T,
    unwanted: AbortSignal,
  ): Promise<Replaced<T>> {
    const { sourceState, dependenciesChanged = true, rollback, ...result } = replacement
    if (dependenciesChanged) this.#runtime.invalidateDependencies()
    this.#options.sendEvent?.('checkpoints-changed', {})
    await ignoringFailure(this.#options.resetPreview)
    await ignoringFailure(this.#options.resetAssistant)
    app.show('reinstalling project dependencies')
    try {
      if (!unwanted.aborted) await app.start({ signal: unwanted, reinstall: dependenciesChanged })
    } catch (error) {
      // A trial that nobody waits for says nothing about the new source.
      if (!unwanted.aborted && !app.closing.aborted) {
        throw rollback ? await this.#rollBack(app, rollback, error) : error
      }
    }
    this.#revision++
    if (sourceState === 'blank' || sourceState === 'shaped') this.#options.onSourceStateChange?.(sourceState)
    return { ...result, runtime: this.#options.life.status() }
  }

  /** Brings the previous source back to life and answers the error that tells the caller so. */
  async #rollBack(app: HeldApp, rollback: () => unknown, cause: unknown): Promise<CodedError> {
    app.show('activation failed; restoring the previous source')
    try {
      await this.#stopGuest(app)
      await rollback()
      this.#runtime.invalidateDependencies()
      await app.start({ reinstall: true })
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
