import { lstat, readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { hasErrorCode } from '../core/coded-error.ts'
import { removeTreeInPieces } from '../core/files/remove-tree.ts'

export async function exists(path: string): Promise<boolean> {
  try {
    await lstat(path)
    return true
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return false
    throw error
  }
}

/** Creates a private file that must not exist yet, and flushes it. */
export function writeNewFile(path: string, content: string): Promise<void> {
  return writeFile(path, content, { flag: 'wx', mode: 0o600, flush: true })
}

export async function removeEntries(folder: string, matches: (name: string) => boolean): Promise<void> {
  for (const name of (await readdir(folder)).filter(matches)) await removeTreeInPieces(join(folder, name))
}

export function removeEntriesStartingWith(folder: string, prefixes: readonly string[]): Promise<void> {
  return removeEntries(folder, (name) => prefixes.some((prefix) => name.startsWith(prefix)))
}

/** A path that is removed, with all below it, at the end of an `await using` scope. */
export function scratchPath(path: string): AsyncDisposable & { path: string } {
  return { path, [Symbol.asyncDispose]: () => removeTreeInPieces(path) }
}
