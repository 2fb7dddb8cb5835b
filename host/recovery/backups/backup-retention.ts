/** Null stands for "unknown": then any backup may be in use. */
export type BackupIds = readonly string[] | null

/** A backup that may be in use and no longer says which chunks it needs forbids removing any. */
export function findBlockingBackup<D extends { id: string; stateManifest: unknown }>(
  damaged: readonly D[],
  ...references: BackupIds[]
): D | undefined {
  return damaged.find(
    ({ id, stateManifest }) => !stateManifest && references.some((ids) => ids === null || ids.includes(id)),
  )
}
