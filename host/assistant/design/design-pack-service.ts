import { CodedError, errorMessage } from '../../core/coded-error.ts'
import type { SendShellEvent } from '../../core/ipc/channels.ts'
import type { DesignChange, DesignPackCatalog } from '../../core/records/design-records.ts'
import type { RuntimeService } from '../../runtime/runtime-service.ts'
import type { ProjectLifecycle } from '../../runtime/source/project-lifecycle.ts'
import type { WorkspaceRegistry } from '../../workspaces/registry/workspace-registry.ts'
import { applyDesignPack } from './apply-design-pack.ts'
import { designPackById, designPackCatalogView } from './design-catalog.ts'
import { readActiveDesignPack, recordDesignMigration } from './design-manifest.ts'

const VERIFICATION_TIMEOUT_MS = 180_000
const MAX_BUILD_OUTPUT = 1200

export interface DesignPackServiceOptions {
  /** The app's source. */
  workspaceDir: string
  workspaceId: string
  starterDir: string
  project: Pick<ProjectLifecycle, 'paths' | 'replace' | 'coordinatedRecovery' | 'restoreSource' | 'restore'>
  runtime: Pick<RuntimeService, 'restart' | 'workspaceCommands'>
  registry: Pick<WorkspaceRegistry, 'get' | 'setActiveDesignPack'>
  sendEvent: SendShellEvent
}

/** The design of one open app. Which pack is active stands in the app's source alone. */
export class DesignPackService {
  readonly #options: DesignPackServiceOptions

  constructor(options: DesignPackServiceOptions) {
    this.#options = options
  }

  catalog(): DesignPackCatalog {
    return { packs: designPackCatalogView(), active: this.#active() }
  }

  #active() {
    return readActiveDesignPack(this.#options.workspaceDir)
  }

  /** The first design of a new app. Nothing of the person's is in it yet, so any pack is applied as it comes. */
  async initializeSelection(packId: string): Promise<DesignChange> {
    const { workspaceDir, workspaceId, starterDir, project, runtime, registry } = this.#options
    if (registry.get(workspaceId).onboardingCompletedAt)
      throw new Error('Initial design selection is only available during first-app onboarding')
    const pack = designPackById(packId)
    const previous = this.#active()
    if (previous?.id === pack.id) return { noop: true, active: previous }

    const change = await project.replace('initialize-design-pack', async () => {
      const { checkpoint } = await project.coordinatedRecovery(`before selecting ${pack.label}`)
      const rollback = () =>
        project.restoreSource(workspaceDir, project.paths.checkpointsDir, checkpoint.id, {
          snapshotFirst: false,
        })
      try {
        applyDesignPack(workspaceDir, pack.id, { starterDir })
      } catch (error) {
        await rollback().catch(restoreFailed)
        throw error
      }
      return {
        designPack: pack.id,
        previousDesignPack: previous?.id ?? null,
        recoveryCheckpointId: checkpoint.id,
        rollback,
      }
    })
    // A newer wish of the person's came first: the app keeps the design it has.
    if (!('recoveryCheckpointId' in change)) return { ...change, active: this.#active() }

    try {
      await this.#verifyBuild()
      await runtime.restart()
    } catch (error) {
      await project.restore(change.recoveryCheckpointId).catch(restoreFailed)
      throw new Error(`Initial design selection failed and was rolled back: ${errorMessage(error)}`, {
        cause: error,
      })
    }
    const active = recordDesignMigration(workspaceDir, change.recoveryCheckpointId, change.previousDesignPack)
    registry.setActiveDesignPack(workspaceId, pack.id)
    this.#announce()
    return { ...change, active }
  }

  async #verifyBuild(): Promise<void> {
    const result = await this.#options.runtime.workspaceCommands.runWorkspaceShell({
      command: 'npm run build',
      cwd: '.',
      timeoutMs: VERIFICATION_TIMEOUT_MS,
    })
    if (result.exitCode === 0 && result.status === 'succeeded') return
    const output = (result.stderr.trim() || result.stdout.trim() || result.error || '').slice(
      -MAX_BUILD_OUTPUT,
    )
    const reason = `Design verification failed (${result.exitCode ?? result.status})`
    throw new Error(output ? `${reason}: ${output}` : reason)
  }

  /** Undoes a change with the checkpoint that was taken before it. */
  async rollback(checkpointId: string): Promise<DesignChange> {
    const { project, registry, workspaceId } = this.#options
    const restored = await project.restore(checkpointId)
    const active = this.#active()
    registry.setActiveDesignPack(workspaceId, active?.id ?? null)
    this.#announce()
    return { ...restored, active }
  }

  #announce(): void {
    this.#options.sendEvent('design-packs-changed', this.catalog())
  }
}

function restoreFailed(error: unknown): never {
  throw new CodedError(
    'DESIGN_RESTORE_FAILED',
    `The design change failed and the source before it could not be put back: ${errorMessage(error)}`,
    {
      cause: error,
      userMessage:
        'The new design failed, and Quorlin could not put the previous one back. Restore a checkpoint in Settings, under “Recovery & checkpoints”.',
    },
  )
}
