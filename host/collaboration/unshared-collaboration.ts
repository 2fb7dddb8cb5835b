import { randomBytes } from 'node:crypto'
import type { WorkspaceAccessState } from '../core/records/app-records.ts'
import { registerSecretValue } from '../core/redaction.ts'
import type { WorkspaceCollaboration } from './collaboration.ts'

const ACTIVE: WorkspaceAccessState = Object.freeze({
  state: 'active',
  code: 'WORKSPACE_ACCESS_ACTIVE',
  message: null,
  remoteSyncAllowed: true,
  runtimeAllowed: true,
  detached: false,
  detachedAt: null,
})

/** An app that lives on this device alone: its person owns it, and nobody else has a say. */
export function createUnsharedCollaboration({ deviceId }: { deviceId: string }): WorkspaceCollaboration {
  const syncBridgeToken = randomBytes(32).toString('base64url')
  registerSecretValue(syncBridgeToken)
  return {
    workspaceAccess: ACTIVE,
    membershipCertificate: { role: 'owner' },
    runtimeSyncIdentity: { replicaIncarnationId: deviceId, dataGeneration: 1 },
    syncBridgeToken,
    syncBootstrapPending: false,
    initialize: async () => {},
    workspaceAccessStatus: () => ({ ...ACTIVE }),
    shownRuntimeStatus: (status) => status,
    shareNames: () => {},
    pause: () => {},
    stop: () => {},
  }
}
