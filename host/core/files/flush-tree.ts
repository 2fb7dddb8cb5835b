import { execFileSync } from 'node:child_process'
import { closeSync, fsyncSync, lstatSync, openSync } from 'node:fs'
import { join } from 'node:path'
import { flushFolderSync } from './atomic-file.ts'
import { encodePath, type FolderEntry, listFolder } from './file-names.ts'

/** Each takes a commit of the disk's journal: 5,000 of them 6 s, where the whole file system takes 0.1 s. */
const MOST_ONE_BY_ONE = 500

/**
 * A power cut would leave files empty that are only in memory yet. One with several names was flushed under the first.
 * For workers: it takes as long as the disk needs.
 */
export function flushTree(root: string): void {
  // Windows flushes neither folders nor files that are open for reading.
  if (process.platform === 'win32') return
  const entries = [...entriesIn(root)]
  if (entries.length > MOST_ONE_BY_ONE && flushFileSystem(root)) return
  for (const { path, kind } of entries) {
    if (kind === 'folder') flushFolderSync(encodePath(path))
    else withOpen(path, fsyncSync)
  }
}

function* entriesIn(folder: string): Generator<{ path: string; kind: FolderEntry['kind'] }> {
  for (const { name, kind } of listFolder(folder)) {
    const path = join(folder, name)
    if (kind === 'folder') yield* entriesIn(path)
    else if (kind === 'file' && lstatSync(encodePath(path)).nlink === 1) yield { path, kind }
  }
  yield { path: folder, kind: 'folder' }
}

/** False where that can't be done, or has failed: then the files tell why. */
function flushFileSystem(root: string): boolean {
  if (process.platform !== 'linux') return false
  return withOpen(root, (folder) => {
    try {
      execFileSync('sync', ['--file-system', '/dev/stdin'], { stdio: [folder, 'pipe', 'pipe'] })
      return true
    } catch {
      return false
    }
  })
}

function withOpen<T>(path: string, use: (file: number) => T): T {
  const file = openSync(encodePath(path), 'r')
  try {
    return use(file)
  } finally {
    closeSync(file)
  }
}
