/*
 * Translates membership outcomes into what a workspace may do on this device, and keeps the one
 * outcome that lasts, detachment, in a file in the workspace's folder. `detachWorkspace` writes
 * that file once. Later readers turn it into a detached state, or into a blocked one if it can't
 * be read or doesn't fit this workspace and device.
 */
import { join } from 'node:path'
import { z } from 'zod'
import { errorMessage } from '../../core/coded-error.ts'
import { readJsonFile, writeJsonAtomic } from '../../core/files/json-file.ts'
import type { WorkspaceAccessState } from '../../core/records/app-records.ts'
import type { WorkspaceEntry } from '../../workspaces/registry/workspace-registry.ts'

const UNVERIFIED =
  'Workspace membership could not be verified. Local work remains available, but remote synchronization is disabled until current access is verified.'
export const ACCESS_REMOVED =
  'Access removed by the workspace owner. This app is no longer available on this device, and synchronization is permanently disabled.'

/**
 * The state decides the permissions below: `active` runs and syncs, `control-unavailable` runs
 * without sync, `detached` and `blocked` do neither. An unreachable service and a rejection that
 * isn't final thus both leave local work possible.
 */
const ACCESS_STATES = {
  WORKSPACE_ACCESS_ACTIVE: { state: 'active', message: null },
  WORKSPACE_CONTROL_UNAVAILABLE: { state: 'control-unavailable', message: UNVERIFIED },
  WORKSPACE_CONTROL_REJECTED: { state: 'control-unavailable', message: UNVERIFIED },
  WORKSPACE_ACCESS_REMOVED: { state: 'detached', message: ACCESS_REMOVED },
  WORKSPACE_ACCESS_STATE_INVALID: { state: 'blocked', message: null },
} as const

export interface DetachedAccessRecord {
  version: 1
  workspaceId: string
  deviceId: string
  state: 'detached'
  reason: 'membership-revoked'
  lastVerifiedEpoch: number
  detachedAt: string
}

export function workspaceAccessState(
  code: keyof typeof ACCESS_STATES,
  detail: { message?: string; detachedAt?: string } = {},
): WorkspaceAccessState {
  const { state, message } = ACCESS_STATES[code]
  return Object.freeze({
    state,
    code,
    message: detail.message ?? message,
    remoteSyncAllowed: state === 'active',
    runtimeAllowed: state === 'active' || state === 'control-unavailable',
    detached: state === 'detached',
    detachedAt: detail.detachedAt ?? null,
  })
}

export function detachedAccessState({ detachedAt }: DetachedAccessRecord): WorkspaceAccessState {
  return workspaceAccessState('WORKSPACE_ACCESS_REMOVED', { detachedAt })
}

const accessFile = ({ paths }: WorkspaceEntry) => join(paths.workspaceRoot, 'mesh-access.json')

function readAccessFile(entry: WorkspaceEntry): { value: unknown } | null {
  try {
    // The wrapper tells a missing file from one that holds the JSON value null. The latter arrives
    // as `{ value: null }` and is then refused as invalid, where a bare null would pass for "no
    // restriction".
    return readJsonFile(
      accessFile(entry),
      z.unknown().transform((value) => ({ value })),
    )
  } catch (cause) {
    throw new Error('Workspace sharing access state is unreadable', { cause })
  }
}

export function readDetachedAccess(entry: WorkspaceEntry, deviceId: string): DetachedAccessRecord | null {
  const file = readAccessFile(entry)
  if (!file) return null
  // The literals bind the record to this workspace and this device, so a file carried over from
  // another fails. `reason` and `lastVerifiedEpoch` aren't checked, so don't rely on them in a
  // record that was read back.
  const record = z.object({
    version: z.literal(1),
    workspaceId: z.literal(entry.workspaceId),
    deviceId: z.literal(deviceId),
    state: z.literal('detached'),
    detachedAt: z.string().refine((time) => !Number.isNaN(Date.parse(time))),
  })
  if (!record.safeParse(file.value).success) throw new Error('Workspace sharing access state is invalid')
  return file.value as DetachedAccessRecord
}

/** Detached or blocked; null when nothing on this device stands against the workspace. */
export function storedRestriction(entry: WorkspaceEntry, deviceId: string): WorkspaceAccessState | null {
  try {
    const record = readDetachedAccess(entry, deviceId)
    return record && detachedAccessState(record)
  } catch (error) {
    // Fails closed: a damaged file blocks the workspace, since it may have recorded a removal.
    return workspaceAccessState('WORKSPACE_ACCESS_STATE_INVALID', { message: errorMessage(error) })
  }
}

/** Final: the record is never rewritten or removed. */
export function detachWorkspace(
  entry: WorkspaceEntry,
  { deviceId, epoch, now }: { deviceId: string; epoch: number; now: number },
): DetachedAccessRecord {
  // The first record wins, with its epoch and time. A damaged file throws here, before the write,
  // and so isn't overwritten.
  const earlier = readDetachedAccess(entry, deviceId)
  if (earlier) return earlier
  const record: DetachedAccessRecord = {
    version: 1,
    workspaceId: entry.workspaceId,
    deviceId,
    state: 'detached',
    reason: 'membership-revoked',
    lastVerifiedEpoch: epoch,
    detachedAt: new Date(now).toISOString(),
  }
  writeJsonAtomic(accessFile(entry), record)
  return record
}
