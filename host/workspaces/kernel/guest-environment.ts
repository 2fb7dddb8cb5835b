/*
 * Turns the app's identifiers, its sync identity and two bridge tokens into environment variables
 * for the guest. Values are strings throughout, so numbers are converted and objects become JSON.
 * A variable that doesn't apply is left out altogether.
 */
import type { WorkspaceCollaboration } from '../../collaboration/collaboration.ts'

export interface GuestEnvironmentOptions {
  workspaceId: string
  deviceId: string
  collaboration: Pick<WorkspaceCollaboration, 'runtimeSyncIdentity' | 'syncBridgeToken' | 'startsEmpty'>
  appSyncRuntimeRoot: string
  connectionsBridgeToken: string
}

/** What a generated app learns of itself at each start. */
export function guestAppEnvironment({
  workspaceId,
  deviceId,
  collaboration,
  appSyncRuntimeRoot,
  connectionsBridgeToken,
}: GuestEnvironmentOptions): Record<string, string> {
  // Read anew at each call, so a start after the identity has changed gets the current one.
  const identity = collaboration.runtimeSyncIdentity
  // Only undefined drops the name; an empty string would still set the variable. The result is
  // spread into the object, where `{}` adds nothing.
  const optional = (name: string, value: string | undefined) => (value === undefined ? {} : { [name]: value })
  // Null becomes undefined here and so leaves the variable out, where `JSON.stringify` alone would
  // give the text `null`.
  const json = (value: unknown) => (value ? JSON.stringify(value) : undefined)
  return {
    QUORLIN_WORKSPACE_ID: workspaceId,
    QUORLIN_DEVICE_ID: deviceId,
    QUORLIN_REPLICA_INCARNATION_ID: identity.replicaIncarnationId,
    QUORLIN_DATA_GENERATION: String(identity.dataGeneration),
    ...optional('QUORLIN_RECOVERY_BOOTSTRAP', json(identity.recoveryBootstrap)),
    ...optional('QUORLIN_REPLICA_ACTIVATION', json(identity.replicaActivation)),
    QUORLIN_SYNC_BRIDGE_TOKEN: collaboration.syncBridgeToken,
    QUORLIN_CONNECTIONS_BRIDGE_TOKEN: connectionsBridgeToken,
    QUORLIN_APP_SYNC_RUNTIME_ROOT: appSyncRuntimeRoot,
    ...optional('QUORLIN_SYNC_BOOTSTRAP', collaboration.startsEmpty ? 'initial-snapshot' : undefined),
  }
}
