import type { StateBackupMetadata } from './backup-metadata.ts'

/** Null stands for "unknown": then any backup may be in use. */
export type BackupIds = readonly string[] | null

type Dated = { id: string; metadata: Pick<StateBackupMetadata, 'kind' | 'createdAt'> }

/** The automatic backups beyond the newest of each of `retentionDays` UTC days. `backups` are newest first. */
export function expiredBackups<B extends Dated>(
  backups: readonly B[],
  retentionDays: number,
  protectedIds: ReadonlySet<string>,
): B[] {
  const days = new Set<string>()
  return backups.filter(({ id, metadata: { kind, createdAt } }) => {
    if (kind !== 'automatic') return false
    const day = createdAt.slice(0, 10)
    if (days.has(day) || days.size >= retentionDays) return !protectedIds.has(id)
    days.add(day)
    return false
  })
}

/** The backups that may make room when the quota is exceeded, oldest first. */
export function expendableBackups<B extends Dated>(
  backups: readonly B[],
  protectedIds: ReadonlySet<string>,
): B[] {
  return backups.filter(({ id, metadata }) => metadata.kind !== 'manual' && !protectedIds.has(id)).reverse()
}

/** A backup that may be in use and no longer says which chunks it needs forbids removing any. */
export function findBlockingBackup<D extends { id: string; stateManifest: unknown }>(
  damaged: readonly D[],
  ...references: BackupIds[]
): D | undefined {
  return damaged.find(
    ({ id, stateManifest }) => !stateManifest && references.some((ids) => ids === null || ids.includes(id)),
  )
}
