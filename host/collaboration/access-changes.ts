import { setImmediate } from 'node:timers/promises'
import { runCleanUps } from '../core/async/clean-up.ts'
import type { WorkspaceAccessState } from '../core/records/app-records.ts'
import { dropAppBridge } from './app-bridge.ts'
import type { SharedBootstrap } from './joining/shared-bootstrap.ts'
import type { MeshLifecycle } from './mesh-lifecycle.ts'
import type { SharingSession } from './sharing-session.ts'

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
