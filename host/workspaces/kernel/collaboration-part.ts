import { createUnsharedCollaboration } from '../../collaboration/unshared-collaboration.ts'
import { createWorkspaceIdentity } from '../workspace-identity.ts'
import type { StopSteps, WorkspaceKernel } from './workspace-kernel.ts'

export async function collaborationPart(kernel: WorkspaceKernel): Promise<StopSteps> {
  const { options, record, sendEvent } = kernel
  kernel.identity = createWorkspaceIdentity({
    registry: options.registry,
    record,
    sendEvent,
    nameChanged: () => kernel.collaboration.shareNames(),
  })
  const collaboration = createUnsharedCollaboration({ deviceId: options.deviceId })
  kernel.collaboration = collaboration
  await collaboration.initialize()
  return {
    'pause-schedules': () => collaboration.pause(),
    'stop-collaboration': () => collaboration.stop(),
  }
}
