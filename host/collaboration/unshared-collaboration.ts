/*
 * Builds the collaboration object of an app that is not shared. Its state is fixed: full access
 * with the owner role, data generation 1 and no bootstrap pending. The lifecycle methods do
 * nothing, so callers can treat it like any other collaboration.
 */
import { createBridgeToken } from '../core/bridge-token.ts'
import type { WorkspaceAccessState } from '../core/records/app-records.ts'
import type { WorkspaceCollaboration } from './collaboration.ts'

/**
 * Frozen, because one object serves every unshared app in the process.
 */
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
  return {
    workspaceAccess: ACTIVE,
    membershipCertificate: { role: 'owner' },
    runtimeSyncIdentity: { replicaIncarnationId: deviceId, dataGeneration: 1 },
    syncBridgeToken: createBridgeToken(),
    syncBootstrapPending: false,
    initialize: async () => {},
    // A fresh copy, which a caller may change without touching the frozen original.
    workspaceAccessStatus: () => ({ ...ACTIVE }),
    shownRuntimeStatus: (status) => status,
    shareNames: () => {},
    pause: () => {},
    stop: () => {},
  }
}
