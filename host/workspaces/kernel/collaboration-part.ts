import { createUnsharedCollaboration } from '../../collaboration/unshared-collaboration.ts'
import { createWorkspaceIdentity } from '../registry/workspace-identity.ts'
import type { KernelContext } from './kernel-context.ts'

export async function buildCollaboration({ registry, record, deviceId, sendEvent, stopIn }: KernelContext) {
  const collaboration = createUnsharedCollaboration({ deviceId })
  const identity = createWorkspaceIdentity({
    registry,
    record,
    sendEvent,
    nameChanged: () => collaboration.shareNames(),
  })
  stopIn('pause-schedules', () => collaboration.pause())
  stopIn('stop-collaboration', () => collaboration.stop())
  await collaboration.initialize()
  return { identity, collaboration }
}
