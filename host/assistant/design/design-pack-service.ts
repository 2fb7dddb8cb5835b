/*
 * Swaps the design of one open app and brings the workspace registry and the shell in line with
 * it. First selection, transition and rollback all pass through #alone, which lets one run at a
 * time and gives it an abort signal that interrupt can fire. The first two stage their files
 * behind a checkpoint, run a verification build, try the result out and undo the change when a
 * step after staging fails. On success the registry is set before the catalog is sent, and the
 * active pack in that catalog is read from the source again.
 */
import { abortError, CodedError, errorMessage, hasErrorCode, userError } from '../../core/coded-error.ts'
import type { SendShellEvent } from '../../core/ipc/channels.ts'
import type { Interruption } from '../../core/records/assistant-records.ts'
import type { DesignChange, DesignPackCatalog } from '../../core/records/design-records.ts'
import type { AppLife } from '../../runtime/app-life.ts'
import type { RuntimeService } from '../../runtime/runtime-service.ts'
import type { Audit } from '../../workspaces/diagnostics/audit.ts'
import type { WorkspaceRegistry } from '../../workspaces/registry/workspace-registry.ts'
import type { AssistantService } from '../assistant-service.ts'
import { applyDesignPack } from './apply-design-pack.ts'
import {
  assertDesignPackId,
  type DesignPack,
  designPackById,
  designPackCatalogView,
} from './design-catalog.ts'
import { readActiveDesignPack, recordDesignMigration } from './design-manifest.ts'
import { type DesignTransition, describeDesignTransition } from './design-transition.ts'
import { designDependencyConflicts } from './migration-checks.ts'
import {
  finalizeDesignPackTransition,
  prepareDesignPackTransition,
  writeMigrationTarget,
} from './migration-files.ts'
import { completeMigrationChecklist, promptDesignMigration } from './migration-turns.ts'
import { type ChangeSurroundings, ReversibleChange } from './reversible-change.ts'
import { runDesignVerificationBuild } from './verification-build.ts'

/**
 * Ends without a full stop because it is used twice: the error message goes on with a colon and
 * the cause, while the message for the user adds the stop itself.
 */
const NOT_STARTED =
  'Design change could not start because Quorlin could not prepare a safe checkpoint. Your app and current design were left unchanged'

export interface DesignPackServiceOptions extends ChangeSurroundings {
  /** The app's source. */
  workspaceDir: string
  workspaceId: string
  starterDir: string
  life: Pick<AppLife, 'hold' | 'status'>
  runtime: Pick<RuntimeService, 'ensureDependencies' | 'workspaceCommands'>
  registry: Pick<WorkspaceRegistry, 'get' | 'setActiveDesignPack'>
  /**
   * Asked at each use and not kept, so a change works with the assistant of that moment. It may be
   * null; interrupt then has no turn to abort.
   */
  getAssistant(): Pick<AssistantService, 'promptHostAction' | 'abort'> | null
  sendEvent: SendShellEvent
  audit: Audit
}

/** The design of one open app. Which pack is active stands in the app's source alone. */
export class DesignPackService {
  readonly #options: DesignPackServiceOptions
  /**
   * Set exactly while a change runs, and so also the lock that #alone tests. `ended` is resolved
   * even when the change fails and has no way to reject, so interrupt can wait on it without
   * catching.
   */
  #running: { interruption: AbortController; ended: Promise<void> } | null = null

  constructor(options: DesignPackServiceOptions) {
    this.#options = options
  }

  catalog(): DesignPackCatalog {
    return { packs: designPackCatalogView(), active: this.#active() }
  }

  /** The first design of a new app. Nothing of the person's is in it yet, so any pack is applied as it comes. */
  initializeSelection(packId: string): Promise<DesignChange> {
    return this.#alone(async (change) => {
      const { workspaceDir, workspaceId, starterDir, registry } = this.#options
      // Tested before anything is staged, so a late call throws with the source untouched.
      if (registry.get(workspaceId).onboardingCompletedAt)
        throw new Error('Initial design selection is only available during first-app onboarding')
      const pack = designPackById(packId)
      const previous = this.#active()
      // Picking the active pack again costs no checkpoint and no build.
      if (previous?.id === pack.id) return { noop: true, active: previous }

      const staged = await change.stage('initialize-design-pack', `before selecting ${pack.label}`, () =>
        applyDesignPack(workspaceDir, pack.id, { starterDir }),
      )
      // Without a recoveryCheckpointId nothing was staged for this call. It ends here, before the
      // build and with the registry as it was.
      if (!('recoveryCheckpointId' in staged)) return this.#superseded()
      try {
        // Comes before the registry is set: when the build fails, the registry still holds its
        // earlier value and the catch has just the source to put back.
        await this.#buildAndRestart(change)
        // Not recorded as a change of design: the way back would lead to an app without anything in it.
        registry.setActiveDesignPack(workspaceId, pack.id)
        this.#announce()
        return {
          ...staged,
          designPack: pack.id,
          previousDesignPack: previous?.id ?? null,
          active: this.#active(),
        }
      } catch (error) {
        // Finished before the error is thrown, so the caller finds the old source in place. If
        // undo itself rejects, its error reaches the caller instead of the one below.
        await change.undo()
        throw new Error(`Initial design selection failed and was rolled back: ${errorMessage(error)}`, {
          cause: error,
        })
      }
    })
  }

  /** Changes the design of an app that may be in use. Whatever fails, the source is put back. */
  transition(packId: string): Promise<DesignChange> {
    return this.#alone(async (change) => {
      const pack = designPackById(assertDesignPackId(packId))
      const active = this.#active()
      const transition = describeDesignTransition(active, pack)
      if (transition.action === 'active') return { noop: true, active, transition }

      const staged = await this.#stageDesignTransition(change, pack, transition)
      if (!('recoveryCheckpointId' in staged)) return this.#superseded()
      const { recoveryCheckpointId } = staged
      try {
        // #record must wait for this. It writes the migration record without the underWay mark
        // that staging set, which may happen only once the build and the tryout have passed.
        await this.#migrate(change, pack, transition)
        const recorded = this.#record(pack, recoveryCheckpointId, transition.sourceId)
        this.#audit(
          transition,
          transition.fullMigration ? 'design_migrated' : 'theme_applied',
          `Migrated ${transition.sourceLabel} to ${pack.label}`,
          { recoveryCheckpointId, outcome: 'succeeded' },
        )
        return { ...staged, ...recorded, transition }
      } catch (error) {
        // Asked before anything is undone. When a newer action has overtaken this change, an undo
        // would overwrite that action's source, so the error is dropped and the present state is
        // the answer.
        if (await change.overtaken()) return this.#superseded()
        throw await this.#takeBack(change, transition, error)
      }
    })
  }

  /** Undoes a change with the checkpoint that was taken before it. */
  rollback(checkpointId: string): Promise<DesignChange> {
    // Has no use for the ReversibleChange but still needs #alone, so that a restore cannot run in
    // the middle of a change. As sourceReplaced does nothing meanwhile, #followSource is called
    // here directly.
    return this.#alone(async () => {
      const restored = await this.#options.project.restore(checkpointId)
      this.#followSource()
      return { ...restored, active: this.#active() }
    })
  }

  /** A restored checkpoint may be of a time when the app had another design. A change of design tells its own end. */
  sourceReplaced(): void {
    if (!this.#running) this.#followSource()
  }

  /**
   * Copies what the source says into the registry, as null when no pack is active, and then tells
   * the shell.
   */
  #followSource(): void {
    const { registry, workspaceId } = this.#options
    registry.setActiveDesignPack(workspaceId, this.#active()?.id ?? null)
    this.#announce()
  }

  /** Before the app is closed or restored: a change under way is taken back. */
  async interrupt(by: Interruption = 'closed-app'): Promise<void> {
    if (!this.#running) return
    const { runtime, getAssistant } = this.#options
    const { interruption, ended } = this.#running
    // Aborted before the commands and the assistant are stopped, so the signal is already set when
    // their failures come back to the change.
    interruption.abort(abortError('The app was closed or restored'))
    // Waiting on `ended` keeps the caller from closing or restoring the app while the change is
    // still putting files back. Code inside a running change must not await interrupt, since
    // `ended` resolves only after that change is over.
    await Promise.all([runtime.workspaceCommands.cancelAll(), getAssistant()?.abort(by), ended])
  }

  async #alone(run: (change: ReversibleChange) => Promise<DesignChange>): Promise<DesignChange> {
    // No await stands between this test and the assignment of #running, so two calls made at once
    // cannot both get through.
    if (this.#running)
      throw userError('OPERATION_IN_PROGRESS', 'The app’s design is being changed. Wait until that is done.')
    const interruption = new AbortController()
    const { promise: ended, resolve: end } = Promise.withResolvers<void>()
    this.#running = { interruption, ended }
    try {
      // The await is needed: with a bare return, the finally block would release the lock while
      // the change is still running.
      return await run(new ReversibleChange(this.#options, interruption.signal))
    } finally {
      // Cleared before end(), so whoever waited on `ended` finds the service free.
      this.#running = null
      end()
    }
  }

  async #stageDesignTransition(change: ReversibleChange, pack: DesignPack, transition: DesignTransition) {
    const { workspaceDir, starterDir } = this.#options
    // Runs inside change.stage, which hands it the checkpoint id for the record. A full migration
    // is just prepared here and finished in #migrate, whereas a theme is applied at once with its
    // target written beside it.
    const write = (checkpointId: string) => {
      if (transition.fullMigration) prepareDesignPackTransition(workspaceDir, pack, starterDir)
      else {
        writeMigrationTarget(workspaceDir, pack, starterDir)
        // Only themes get here: 'active' has returned earlier, and 'apply-theme' is chosen for
        // packs of kind 'theme' alone.
        applyDesignPack(workspaceDir, pack.id, { allowKnownSystem: false, starterDir })
      }
      // After a kill, "Restore previous" needs it: the source names the new design from here on.
      recordDesignMigration(workspaceDir, checkpointId, transition.sourceId, { underWay: true })
    }
    try {
      const label = `before migrating ${transition.sourceLabel} to ${pack.label}`
      return await change.stage(transition.action, label, write)
    } catch (error) {
      // With this code the source could not be put back, so NOT_STARTED, which promises an
      // unchanged app, would be untrue. Such an error is passed on as it is.
      const sourceChanged = hasErrorCode(error, 'DESIGN_RESTORE_FAILED')
      this.#audit(transition, 'checkpoint_failed', `Could not prepare migration to ${pack.label}`, {
        phase: 'checkpoint',
        sourceChanged,
        error: errorMessage(error),
        outcome: 'failed',
      })
      if (sourceChanged) throw error
      throw new CodedError('CHECKPOINT_FAILED', `${NOT_STARTED}: ${errorMessage(error)}`, {
        cause: error,
        userMessage: `${NOT_STARTED}.`,
      })
    }
  }

  async #migrate(change: ReversibleChange, pack: DesignPack, transition: DesignTransition): Promise<void> {
    const { workspaceDir: root, starterDir, runtime, getAssistant } = this.#options
    const migration = { root, pack, transition, assistant: getAssistant(), change }
    await promptDesignMigration(migration)
    await completeMigrationChecklist(migration)
    // The assistant's turns come first because finalizing drops the old packages that its work
    // still starts from. The conflict check has to follow finalizing, as both sets of packages may
    // be present until then.
    await change.proceed(async () => {
      finalizeDesignPackTransition(root, pack, starterDir)
      const conflicts = designDependencyConflicts(root, pack)
      if (conflicts.length > 0) throw new Error(`Final dependency check failed: ${conflicts.join('; ')}`)
      // The build would otherwise pass on the strength of packages that have just been dropped.
      await runtime.ensureDependencies()
    })
    await this.#buildAndRestart(change)
  }

  /**
   * When the build rejects, tryOut is not reached and the caller's catch takes the change back.
   */
  async #buildAndRestart(change: ReversibleChange): Promise<void> {
    const { runtime } = this.#options
    await change.proceed()
    await runDesignVerificationBuild(runtime.workspaceCommands)
    await change.tryOut()
  }

  /** Answers the error for the caller. */
  async #takeBack(change: ReversibleChange, transition: DesignTransition, cause: unknown): Promise<unknown> {
    const migration = `Migration to ${transition.targetLabel}`
    const detail = { phase: 'staged-migration', error: errorMessage(cause), outcome: 'failed' }
    try {
      await change.undo()
    } catch (error) {
      // The audit gets both reasons, the failure of the migration and the cause inside the undo
      // error. The caller gets the undo error, as the state of the source now matters more.
      this.#audit(transition, 'migration_recovery_failed', `${migration} and recovery failed`, {
        ...detail,
        recoveryError: errorMessage((error as Error).cause),
      })
      return error
    }
    this.#audit(transition, 'migration_failed', `${migration} rolled back`, detail)
    const message = `Design migration failed verification and was rolled back: ${detail.error}`
    // This code is carried over so that callers can still tell a missing model provider from a
    // failed migration. Other causes end in a plain Error.
    if (hasErrorCode(cause, 'NO_MODEL_PROVIDER'))
      return new CodedError('NO_MODEL_PROVIDER', message, { cause })
    return new Error(message, { cause })
  }

  #record(pack: DesignPack, checkpointId: string, previousDesignPack: string | null) {
    const { workspaceDir, workspaceId, registry } = this.#options
    // Written to the source before the registry, which merely follows it.
    const active = recordDesignMigration(workspaceDir, checkpointId, previousDesignPack)
    registry.setActiveDesignPack(workspaceId, pack.id)
    this.#announce()
    return { designPack: pack.id, previousDesignPack, active }
  }

  /** The answer when a newer action of the person's has decided what the app's source is. */
  #superseded(): DesignChange {
    return { ...this.#options.life.status(), active: this.#active() }
  }

  #active() {
    return readActiveDesignPack(this.#options.workspaceDir)
  }

  #announce(): void {
    this.#options.sendEvent('design-packs-changed', this.catalog())
  }

  #audit({ targetId, sourceId }: DesignTransition, operation: string, message: string, detail: object): void {
    this.#options.audit('design-packs', operation, message, { id: targetId, sourceId, ...detail })
  }
}
