/*
 * Takes an approval job along a fixed chain of stored states, with one action for each step. A
 * failure is stored on the job and thrown on; the next call clears it and repeats the action that
 * failed.
 */
import type { ApprovalTransferJob, TransferJobStore } from '../../mesh/repair/transfer-jobs.ts'

/**
 * The order counts: the loop passes once, so each `to` must be the `from` of the next row.
 */
export const APPROVAL_TRANSFER_STEPS = [
  { from: 'prepared', to: 'connect-approved', action: 'commitConnect' },
  { from: 'connect-approved', to: 'membership-queued', action: 'queueMembership' },
  { from: 'membership-queued', to: 'shape-queued', action: 'queueShape' },
  { from: 'shape-queued', to: 'shape-activated', action: 'awaitShapeActivation' },
  { from: 'shape-activated', to: 'snapshot-queued', action: 'queueSnapshot' },
  { from: 'snapshot-queued', to: 'completed', action: 'complete' },
] as const

export type ApprovalActions = Record<(typeof APPROVAL_TRANSFER_STEPS)[number]['action'], () => unknown>

/** Takes a job from its stored state to the end. A step is recorded after its action, so a kill repeats one at most. */
export async function runApprovalTransfer({
  store,
  jobId,
  actions,
  onAdvance,
}: {
  store: TransferJobStore
  jobId: string
  actions: ApprovalActions
  onAdvance(job: ApprovalTransferJob): void
}): Promise<ApprovalTransferJob> {
  let job = store.get(jobId)
  if (!job) throw new Error('Approval transfer job is unavailable')
  if (job.lastError) store.clearError(jobId)
  try {
    for (const { from, to, action } of APPROVAL_TRANSFER_STEPS) {
      // A job stored as 'shape-queued' skips three rows and starts with `awaitShapeActivation`; a
      // completed one matches no row and is returned unchanged.
      if (job.state !== from) continue
      await actions[action]()
      job = store.advance(jobId, to)
      onAdvance(job)
    }
    return job
  } catch (error) {
    store.fail(jobId, error)
    throw error
  }
}
