/*
 * Lists, creates and restores project checkpoints. Creation and restoring run inside one wrapper
 * that audits a failure and rethrows it, while each step audits its own success.
 */
import { errorMessage, errorStack } from '../../core/coded-error.ts'
import { joinedCalls } from '../../core/ipc/joined-calls.ts'
import type { ValidatedIpc } from '../../core/ipc/validated-ipc.ts'
import type { WorkspaceKernel } from '../kernel/workspace-kernel.ts'

export function registerCheckpointChannels(ipc: ValidatedIpc, { project, audit }: WorkspaceKernel): void {
  async function audited<T>(
    step: () => Promise<T>,
    failure: { operation: string; message: string; detail?: Record<string, unknown> },
  ): Promise<T> {
    try {
      // The await matters: returning the bare promise would let a rejection bypass the catch, and
      // the failure would not be audited.
      return await step()
    } catch (error) {
      // The caller's detail is spread first, so outcome, error and stack win over fields of the
      // same name.
      audit('checkpoints', failure.operation, failure.message, {
        ...failure.detail,
        outcome: 'failed',
        error: errorMessage(error),
        stack: errorStack(error),
      })
      throw error
    }
  }

  ipc.handle('checkpoints-list', () => project.list())
  ipc.handle('checkpoint-create', (_event, { label }) =>
    audited(
      async () => {
        // An empty or absent label becomes 'manual checkpoint'; a label of 'before import' is
        // kept.
        const checkpoint = await project.create(label || 'manual checkpoint', false)
        audit('checkpoints', 'checkpoint', `Created checkpoint ${checkpoint.id}`, {
          id: checkpoint.id,
          label: checkpoint.label,
        })
        return { checkpoint }
      },
      { operation: 'checkpoint_failed', message: 'Checkpoint creation failed' },
    ),
  )
  joinedCalls(ipc).handle('checkpoint-restore', (_event, { id }) =>
    audited(
      async () => {
        await project.restore(id)
        audit('checkpoints', 'restore', `Restored project checkpoint ${id}`, { id })
        return { restored: id }
      },
      { operation: 'restore_failed', message: 'Checkpoint restore failed', detail: { id } },
    ),
  )
}
