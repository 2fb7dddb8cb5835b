import { setImmediate } from 'node:timers/promises'
import { isSharedWorkspace } from '../../runtime/app-sync/protocol/membership.mts'
import { runCleanUps } from '../core/async/clean-up.ts'
import { errorMessage, hasErrorCode } from '../core/coded-error.ts'
import type { WorkspaceAccessState } from '../core/records/app-records.ts'
import { openWorkspaceMeshAuthority } from '../membership/authority/load-authority.ts'
import type { WorkspaceMeshAuthority } from '../membership/authority/workspace-authority.ts'
import { storedRestriction, workspaceAccessState } from '../membership/connect/workspace-access.ts'
import type { WorkspaceStanding } from '../membership/desktop-connect.ts'
import { dropAppBridge } from './app-bridge.ts'
import type { SharedBootstrap } from './joining/shared-bootstrap.ts'
import type { MeshLifecycle } from './mesh-lifecycle.ts'
import type { SharingSession, SharingSessionOptions } from './sharing-session.ts'

export interface LocalRuntimeControl {
  /** Ends the assistant's turn and the Recovery schedule. */
  quiesceLocalRuntime(): unknown
  /** Stops the app and whatever talks to it. */
  stopLocalRuntime(): unknown
}

interface Parts extends LocalRuntimeControl {
  meshes: MeshLifecycle
  bootstrap: SharedBootstrap
}

const COMPARED = ['code', 'state', 'remoteSyncAllowed', 'runtimeAllowed'] as const

export function isShared(authority: WorkspaceMeshAuthority): boolean {
  const { certificate } = authority
  return isSharedWorkspace({ certificate, authority, localDeviceId: certificate.deviceId })
}

/** Who belongs to an app and what this device may do with it, as it opens. Only a shared app waits for Connect. */
export async function standingAtOpening(options: SharingSessionOptions): Promise<WorkspaceStanding> {
  const { connect, record, diagnostics } = options
  if (!connect) return standingWithoutConnect(options)
  const local = connect.localStanding(record)
  if (!isShared(local.authority)) return local
  try {
    return await connect.prepareWorkspaceForSession(record)
  } catch (error) {
    if (hasErrorCode(error, 'CONNECT_IDENTITY_MISMATCH')) throw error
    // An app also opens while Connect is silent, so no other failure of Connect's may keep it closed.
    diagnostics.record({ kind: 'mesh', level: 'error', message: errorMessage(error) })
    return connect.localStanding(record)
  }
}

function standingWithoutConnect({ paths, record, identity }: SharingSessionOptions): WorkspaceStanding {
  const entry = { ...record, paths }
  const authority = openWorkspaceMeshAuthority(entry, identity)
  const unverified = isShared(authority) ? 'WORKSPACE_CONTROL_UNAVAILABLE' : 'WORKSPACE_ACCESS_ACTIVE'
  const access = storedRestriction(entry, identity.deviceId) ?? workspaceAccessState(unverified)
  return { authority, access }
}

/** Takes what Connect says of this device's access, and stops or resumes what depends on it. A removal is final. */
export function observeWorkspaceAccess(
  session: SharingSession,
  parts: Parts,
  next: WorkspaceAccessState,
): void {
  const previous = session.access
  if (session.paused || previous.detached || COMPARED.every((name) => previous[name] === next[name])) return
  session.access = next
  session.sendEvent('workspace-access-changed', { ...next })
  if (!next.runtimeAllowed) {
    session.inBackground('workspace-access', () => block(session, parts))
  } else if (!next.remoteSyncAllowed) {
    session.inBackground('mesh', () => parts.meshes.stopMesh('Workspace remote access changed'))
  } else if (previous.runtimeAllowed && (parts.bootstrap.meshBootstrapping || session.life.url)) {
    session.inBackground('mesh', () => parts.meshes.connectAppBridge())
  }
}

async function block(session: SharingSession, parts: Parts): Promise<void> {
  // The news may have come through the Mesh that is about to be stopped.
  await setImmediate()
  const steps = [
    () => parts.bootstrap.cancelSharedBootstrap(),
    parts.quiesceLocalRuntime,
    () => parts.meshes.stopMesh('Workspace access was removed'),
    () => dropAppBridge(session),
    parts.stopLocalRuntime,
  ]
  await runCleanUps(steps, 'The removed app could not be stopped cleanly')
}
