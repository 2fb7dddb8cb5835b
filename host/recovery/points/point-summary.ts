import { stat } from 'node:fs/promises'
import { plainObject } from '../../core/loose-values.ts'
import { isTime, readObject } from '../stored-values.ts'
import { readSealedManifest } from './point-folder.ts'
import type { RecoveryPointManifest } from './point-manifest.ts'

export const DAMAGED_POINT_MESSAGE = 'This Recovery point is damaged, so it cannot be restored'
const NEWER_POINT_MESSAGE = 'This Recovery point needs a newer version of Quorlin. It isn’t damaged.'
export const DAMAGED_DATA_MESSAGE = "This Recovery point's app data is damaged, so it cannot be restored"

export interface RecoveryPointSummary {
  id: string
  kind: string
  reason: string
  createdAt: string
  /** Null without app data. Absent when the manifest can't be trusted: then the point may use any backup. */
  stateBackupId?: string | null
  missingFiles?: number
  damaged?: string
  /** Not damaged at all, but of a newer version, which alone can use it. */
  newer?: true
}

export function summarizePoint({
  id,
  kind,
  reason,
  createdAt,
  state,
}: RecoveryPointManifest): RecoveryPointSummary {
  const missingFiles = state ? state.missingFiles : 0
  const stateBackupId = state?.backupId ?? null
  return { id, kind, reason, createdAt, stateBackupId, ...(missingFiles !== undefined && { missingFiles }) }
}

/** As much as can still be said of a point that can't be read. It never fails. */
export async function damagedPointSummary(
  directory: string,
  id: string,
  damaged: string,
): Promise<RecoveryPointSummary> {
  const manifest = await readSealedManifest(directory)
    .then(({ bytes }) => readObject(JSON.parse(bytes.toString()), damaged))
    .catch(() => null)
  const { kind, reason, createdAt, state } = manifest ?? {}
  const { backupId = null } = plainObject(state)
  const modifiedAt = async () =>
    ((await stat(directory).catch(() => null))?.mtime ?? new Date(0)).toISOString()
  return {
    id,
    kind: typeof kind === 'string' ? kind : 'unknown',
    reason: typeof reason === 'string' ? reason : '',
    createdAt: isTime(createdAt) ? createdAt : await modifiedAt(),
    ...(manifest && (backupId === null || typeof backupId === 'string') && { stateBackupId: backupId }),
    damaged,
  }
}

/** Unless it names a backup as points do today, it may use any. */
export function newerPointSummary({ stateBackupId, ...summary }: RecoveryPointSummary): RecoveryPointSummary {
  return { ...summary, ...(stateBackupId && { stateBackupId }), damaged: NEWER_POINT_MESSAGE, newer: true }
}
