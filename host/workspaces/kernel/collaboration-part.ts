import { createUnsharedCollaboration } from '../../collaboration/unshared-collaboration.ts'
import { createWorkspaceIdentity } from '../registry/workspace-identity.ts'
import type { WorkspaceKernel } from './workspace-kernel.ts'

export async function collaborationPart(kernel: WorkspaceKernel): Promise<void> {
  const { options, record, sendEvent } = kernel
  kernel.identity = createWorkspaceIdentity({
    registry: options.registry,
    record,
    sendEvent,
    nameChanged: () => kernel.collaboration.shareNames(),
  })
  const collaboration = createUnsharedCollaboration({ deviceId: options.deviceId })
  kernel.collaboration = collaboration
  kernel.stopIn('pause-schedules', () => collaboration.pause())
  kernel.stopIn('stop-collaboration', () => collaboration.stop())
  await collaboration.initialize()
}
