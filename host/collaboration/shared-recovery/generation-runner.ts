import { errorMessage } from '../../core/coded-error.ts'
import { withConnectReachability } from '../../membership/connect/connect-errors.ts'
import type {
  GenerationJobState,
  SharedGenerationCoordinator,
  SharedGenerationJob,
} from '../../mesh/generations/generation-coordinator.ts'
import { isUnpublished } from './generation-details.ts'

/** Each answers what it adds to the job's detail. */
type Action = (job: SharedGenerationJob) => Promise<object | undefined>

export interface GenerationActions {
  /** Has the app to itself during the steps that need it. */
  holdApp(steps: () => Promise<void>): Promise<void>
  activateLocal: Action
  pinBaseline: Action
  publish: Action
  distribute: Action
  isComplete(): boolean
  complete: Action
  rollback(job: SharedGenerationJob): Promise<void>
}

const BY_THE_APP = new Set(['prepared', 'local-activated'])

/**
 * Takes an owner's job as far as it can go. A failure before `published` undoes it; one after that leaves it for the
 * next run, since Connect and members may know the new generation by then.
 */
export async function runSharedGeneration({
  coordinator,
  jobId,
  actions,
}: {
  coordinator: SharedGenerationCoordinator
  jobId: string
  actions: GenerationActions
}): Promise<SharedGenerationJob> {
  let job = coordinator.require(jobId)
  if (job.state === 'rolled-back') return job
  const advance = (to: GenerationJobState, patch?: object) => {
    job = coordinator.advance(jobId, to, patch)
  }
  try {
    // A roll-back that was cut short has put back some of the old data: it can only be finished.
    if (typeof job.detail.rollbackReason === 'string') throw new Error(job.detail.rollbackReason)
    if (BY_THE_APP.has(job.state)) {
      await actions.holdApp(async () => {
        if (job.state === 'prepared') advance('local-activated', await actions.activateLocal(job))
        advance('baseline-pinned', await actions.pinBaseline(job))
      })
    }
    if (job.state === 'baseline-pinned')
      advance('published', { publicationStartedAt: new Date().toISOString() })
    if (job.state === 'published' && !job.detail.publicationCommitted) {
      const published = await withConnectReachability(() => actions.publish(job))
      advance('published', { ...published, publicationCommitted: true })
    }
    if (job.state === 'published') advance('waiting-for-peers', await actions.distribute(job))
    if (job.state === 'waiting-for-peers') {
      if (!actions.isComplete()) await actions.distribute(job)
      if (actions.isComplete()) advance('complete', await actions.complete(job))
    }
    return job
  } catch (error) {
    const undo = isUnpublished(job)
    if (undo) advance(job.state, { rollbackReason: errorMessage(error).slice(0, 500) })
    coordinator.recordError(jobId, error)
    if (!undo) throw error
    await actions.rollback(job).catch((cause) => {
      const message = 'Shared generation failed before publication and rollback also failed'
      throw new AggregateError([error, cause], message, { cause })
    })
    advance('rolled-back')
    throw error
  }
}
