/*
 * Publishes the app's Shape and audits the outcome, then returns the published details to the page
 * or rethrows the failure.
 */
import { errorMessage, errorStack, userError } from '../../core/coded-error.ts'
import type { ValidatedIpc } from '../../core/ipc/validated-ipc.ts'
import type { WorkspaceKernel } from '../kernel/workspace-kernel.ts'

export function registerShapeChannels(ipc: ValidatedIpc, { collaboration, audit }: WorkspaceKernel): void {
  ipc.handle('shape-publish', async () => {
    // Stands before the try, so a refusal is not audited as a failed publication.
    if (collaboration.membershipCertificate.role !== 'owner') {
      throw userError('SHAPE_PUBLISH_FORBIDDEN', 'Only the app’s owner or a publisher can publish its Shape.')
    }
    try {
      // Takes root out of the result so the host path does not reach the page.
      const { root: _hostPath, ...shape } = await collaboration.publishSharingShape()
      audit('shapes', 'publish', 'Shape published', { id: shape.shapeId, outcome: 'succeeded' })
      return { shape }
    } catch (error) {
      audit('shapes', 'publish_failed', 'Shape publication failed', {
        error: errorMessage(error),
        stack: errorStack(error) ?? null,
        outcome: 'failed',
      })
      throw error
    }
  })
}
