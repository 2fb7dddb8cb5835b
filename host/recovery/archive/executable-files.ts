import { chmod, lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { encodePath } from '../../core/files/file-names.ts'
import { plainObject } from '../../core/loose-values.ts'
import { pointEntries } from '../points/point-folder.ts'
import type { RecoveryPointManifest } from '../points/point-manifest.ts'
import type { RecoveryArchivePayloadManifest } from './archive-format.ts'

/** File records have no mode, and an app may start from a script: the archive's metadata lists the executable files. */

const OWNER_EXECUTES = 0o100
const ARCHIVED_SOURCE = 'point/source/'

/** Paths below the point's source. */
export async function listExecutables(directory: string, point: RecoveryPointManifest): Promise<string[]> {
  const executables: string[] = []
  for (const { path } of point.source.files) {
    const { mode } = await lstat(encodePath(join(pointEntries(directory).source, path)))
    if (mode & OWNER_EXECUTES) executables.push(path)
  }
  return executables
}

/** The list is a stranger's: it only selects among the source files that were extracted. */
export async function markExecutables(
  directory: string,
  { metadata, files }: RecoveryArchivePayloadManifest,
): Promise<void> {
  const { executables } = plainObject(metadata)
  if (!Array.isArray(executables)) return
  const listed = new Set(executables)
  for (const file of files) {
    const path = file.path.slice(ARCHIVED_SOURCE.length)
    if (!file.path.startsWith(ARCHIVED_SOURCE) || !listed.has(path)) continue
    await chmod(encodePath(join(pointEntries(directory).source, path)), 0o700)
  }
}
