import { runCleanUps } from '../../core/async/clean-up.ts'
import { runStage, type StageError } from '../shutdown-stage.ts'

/** The stages in which an app's services end, whoever they are. */
export const SHUTDOWN_STAGES = [
  'pause-schedules',
  'stop-assistant',
  'stop-collaboration',
  'stop-bridges',
  'stop-recovery',
  'drain-backups',
  'stop-app',
  'stop-vm',
  'flush-state',
  'close-preview',
  'close-journal',
  'close-database',
] as const

export type ShutdownStage = (typeof SHUTDOWN_STAGES)[number]

/** Has the step run in this stage of the shut-down, also when a later service could not be built. */
export type StopIn = (stage: ShutdownStage, step: () => unknown) => void

export interface ShutdownReport {
  stages: ShutdownStage[]
  errors: StageError[]
}

/** Collects how each service ends while the services are built. */
export class ShutdownPlan {
  readonly #steps = new Map<ShutdownStage, (() => unknown)[]>()

  readonly stopIn: StopIn = (stage, step) => {
    this.#steps.getOrInsert(stage, []).push(step)
  }

  async run(): Promise<ShutdownReport> {
    const errors: StageError[] = []
    for (const stage of SHUTDOWN_STAGES) {
      const stop = () => runCleanUps(this.#steps.get(stage) ?? [], `Several services failed in ${stage}`)
      await runStage('[workspace-shutdown]', stage, stop, errors)
    }
    return { stages: [...SHUTDOWN_STAGES], errors }
  }
}
