import { abortError, CodedError, errorMessage, isAbortError } from '../../core/coded-error.ts'
import type { AppLife, HeldApp } from '../../runtime/app-life.ts'
import type { ProjectLifecycle } from '../../runtime/source/project-lifecycle.ts'

export interface ChangeSurroundings {
  project: Pick<
    ProjectLifecycle,
    'paths' | 'revision' | 'replace' | 'coordinatedRecovery' | 'restoreSource' | 'restore'
  >
  life: Pick<AppLife, 'hold'>
}

/** One change of an app's source that takes several steps, and the checkpoint that takes it back. */
export class ReversibleChange {
  /** Aborted when the app is being closed or restored: it must not be started again. */
  readonly #interruption: AbortSignal
  readonly #project: ChangeSurroundings['project']
  readonly #life: ChangeSurroundings['life']
  /** Null while the source is as it was. */
  #checkpointId: string | null = null
  #revision: number

  constructor({ project, life }: ChangeSurroundings, interruption: AbortSignal) {
    this.#interruption = interruption
    this.#project = project
    this.#life = life
    this.#revision = project.revision
  }

  /**
   * Takes the checkpoint, writes, and starts the app again. A failure leaves the source as it was, unless it is
   * `DESIGN_RESTORE_FAILED`. The answer names no checkpoint when a newer action of the person's came first.
   */
  async stage(name: string, checkpointLabel: string, write: (checkpointId: string) => unknown) {
    try {
      const prepare = async () => {
        const { checkpoint } = await this.#project.coordinatedRecovery(checkpointLabel)
        const rollback = () => this.#putBack(checkpoint.id)
        this.#checkpointId = checkpoint.id
        this.#revision = this.#project.revision
        try {
          write(checkpoint.id)
        } catch (error) {
          await rollback()
          throw error
        }
        return { recoveryCheckpointId: checkpoint.id, rollback }
      }
      const staged = await this.#project.replace(name, prepare, { signal: this.#interruption })
      this.#revision = this.#project.revision
      return staged
    } catch (error) {
      // A replacement that is superseded after its step doesn't roll back.
      await this.undo()
      throw error
    }
  }

  /** False once the change was interrupted, or the source replaced by somebody else. */
  get isCurrent(): boolean {
    return !this.#interruption.aborted && this.#project.revision === this.#revision
  }

  /** Runs the step while nobody else acts on the app. Fails when the change was interrupted or overtaken. */
  proceed(step?: (app: HeldApp) => unknown): Promise<void> {
    return this.#life.hold('design change', async (app) => {
      this.#interruption.throwIfAborted()
      if (this.#project.revision !== this.#revision) throw abortError('The source was replaced meanwhile')
      await step?.(app)
    })
  }

  /** Starts the app anew on the changed source, and fails unless it comes up. */
  tryOut(): Promise<void> {
    return this.proceed(async (app) => {
      await app.stop()
      await app.start({ signal: this.#interruption })
    })
  }

  /** Whether another replacement, such as the person's restore of a checkpoint, has taken this one's place. */
  async overtaken(): Promise<boolean> {
    // A replacement stops the agent before it begins, so it may still be under way.
    return this.#life.hold('design change', async () => this.#project.revision !== this.#revision)
  }

  async undo(): Promise<void> {
    const id = this.#checkpointId
    if (id === null || (await this.overtaken())) return
    try {
      if (!this.#interruption.aborted && (await this.#restoreAndStart(id))) return
      await this.#life.hold('design change', async (app) => {
        await app.stop()
        await this.#project.coordinatedRecovery(`before restoring source ${id}`)
        await this.#putBack(id)
      })
    } catch (error) {
      throw restoreFailed(error)
    }
  }

  /** False when a newer action, such as a stop of the app, has superseded the restore. */
  async #restoreAndStart(id: string): Promise<boolean> {
    try {
      return 'restored' in (await this.#project.restore(id))
    } catch (error) {
      if (isAbortError(error)) return false
      throw error
    }
  }

  async #putBack(id: string): Promise<void> {
    const { sourceDir, checkpointsDir } = this.#project.paths
    await this.#project.restoreSource(sourceDir, checkpointsDir, id, { snapshotFirst: false })
    this.#checkpointId = null
  }
}

function restoreFailed(error: unknown): CodedError {
  return new CodedError(
    'DESIGN_RESTORE_FAILED',
    `Design migration failed verification and Quorlin could not complete recovery: ${errorMessage(error)}`,
    {
      cause: error,
      userMessage:
        'The new design failed, and Quorlin could not put the previous one back. Restore a checkpoint in Settings, under “Recovery & checkpoints”.',
    },
  )
}
