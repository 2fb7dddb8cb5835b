import { existsSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { WorkspaceRecord } from '../../core/records/app-records.ts'
import { type GlobalPaths, UUID_PATTERN, workspacePaths } from '../paths.ts'

const DOOMED_PREFIX = '.deleted-'
const UNFINISHED_PREFIX = '.unfinished-'

type Identified = Pick<WorkspaceRecord, 'localWorkspaceId' | 'lifecycle'>

export function folderOf(paths: GlobalPaths, { localWorkspaceId, lifecycle }: Identified): string {
  return workspacePaths(paths, localWorkspaceId, { lifecycle }).workspaceRoot
}

/** Where a deleted app's folder waits for its removal. Its move there deletes the app, also while the list names it. */
export function doomedFolder(paths: GlobalPaths, id: string): string {
  return join(paths.trashDir, `${DOOMED_PREFIX}${id}`)
}

function unfinishedMark(paths: GlobalPaths, id: string): string {
  return join(paths.workspacesDir, `${UNFINISHED_PREFIX}${id}`)
}

/** Marks a folder that has no record yet; a mark that outlives its process dooms the folder. */
export function markUnfinished(paths: GlobalPaths, id: string): () => void {
  const mark = unfinishedMark(paths, id)
  writeFileSync(mark, '', { mode: 0o600 })
  return () => rmSync(mark, { force: true })
}

function idsAfter(prefix: string, folder: string): string[] {
  return readdirSync(folder)
    .filter((name) => name.startsWith(prefix))
    .map((name) => name.slice(prefix.length))
    .filter((id) => UUID_PATTERN.test(id))
}

/**
 * Puts folders back where the registry says, after a process that ended between moving one and
 * writing the other. Returns the ids of the apps that are deleted but not removed yet.
 */
export function reconcileFolders(paths: GlobalPaths, records: readonly Identified[]): string[] {
  const listed = new Set(records.map((record) => record.localWorkspaceId))
  for (const record of records) {
    const place = folderOf(paths, record)
    if (existsSync(place)) continue
    const elsewhere = folderOf(paths, {
      ...record,
      lifecycle: record.lifecycle === 'active' ? 'trash' : 'active',
    })
    if (existsSync(elsewhere)) renameSync(elsewhere, place)
  }
  for (const id of idsAfter(UNFINISHED_PREFIX, paths.workspacesDir)) {
    const folder = folderOf(paths, { localWorkspaceId: id, lifecycle: 'active' })
    if (!listed.has(id) && existsSync(folder)) renameSync(folder, doomedFolder(paths, id))
    rmSync(unfinishedMark(paths, id), { force: true })
  }
  return idsAfter(DOOMED_PREFIX, paths.trashDir)
}

/** The size of a folder and of all below it, following no link. What the app has locked counts as nothing. */
export async function folderBytes(folder: string, seen = new Set<string>()): Promise<number> {
  let bytes = await ownBytes(folder, seen)
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name)
    bytes += entry.isDirectory() ? await folderBytes(path, seen) : await ownBytes(path, seen)
  }
  return bytes
}

/** A file with several names counts once. */
async function ownBytes(path: string, seen: Set<string>): Promise<number> {
  const status = await lstat(path).catch(() => null)
  if (!status) return 0
  const { size, dev, ino, nlink } = status
  if (nlink === 1 || status.isDirectory()) return size
  const file = `${dev}:${ino}`
  if (seen.has(file)) return 0
  seen.add(file)
  return size
}
