/*
 * Works out, as an app opens, which authority governs it and what access this device has. With
 * Connect, the local standing first decides whether the app is shared; only then is Connect asked,
 * with the local standing as the fallback. Without Connect, the answer comes from the opened
 * authority and any stored restriction.
 */
import { isSharedWorkspace } from '../../runtime/app-sync/protocol/membership.mts'
import { errorMessage, hasErrorCode } from '../core/coded-error.ts'
import { openWorkspaceMeshAuthority } from '../membership/authority/load-authority.ts'
import type { WorkspaceMeshAuthority } from '../membership/authority/workspace-authority.ts'
import { storedRestriction, workspaceAccessState } from '../membership/connect/workspace-access.ts'
import type { WorkspaceStanding } from '../membership/desktop-connect.ts'
import type { SharingSessionOptions } from './sharing-session.ts'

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
    // A mismatch of identity is the one failure that stops the opening; the local standing must
    // not stand in for it.
    if (hasErrorCode(error, 'CONNECT_IDENTITY_MISMATCH')) throw error
    // An app that opens while Connect is silent must open whatever it answers.
    diagnostics.record({ kind: 'mesh', level: 'error', message: errorMessage(error) })
    // Asked anew, since `local` was taken before the attempt.
    return connect.localStanding(record)
  }
}

function standingWithoutConnect({ paths, record, identity }: SharingSessionOptions): WorkspaceStanding {
  const entry = { ...record, paths }
  const authority = openWorkspaceMeshAuthority(entry, identity)
  const unverified = isShared(authority) ? 'WORKSPACE_CONTROL_UNAVAILABLE' : 'WORKSPACE_ACCESS_ACTIVE'
  // A stored restriction wins over the code chosen above, even for an app that is not shared.
  const access = storedRestriction(entry, identity.deviceId) ?? workspaceAccessState(unverified)
  return { authority, access }
}
