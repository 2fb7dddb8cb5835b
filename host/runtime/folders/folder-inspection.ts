/*
 * Looks at a folder on disk before it is shared. One part makes sure that the path itself is a
 * real directory reached without links, within a time limit; the other walks the whole tree
 * beneath it and stops at the first link or when there are too many entries.
 */
import { lstat, opendir, realpath } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { withDeadline } from '../../core/async/deadline.ts'
import { CodedError, errorCode, errorMessage, userError } from '../../core/coded-error.ts'

const MAX_ENTRIES = 100_000
/** A network drive that is out of reach may never answer. */
const ANSWER_TIMEOUT_MS = 20_000

export function refusedFolder(reason: string): CodedError {
  return userError('FOLDER_GRANT_REFUSED', reason)
}

/** The absolute path of a real folder that no link leads to. */
export function canonicalGrantFolder(given: string): Promise<string> {
  // `resolve` only tidies the text of the path and follows no link, so links are still there to be
  // found. The deadline ends the waiting, not the file system call.
  const found = findRealFolder(resolve(given))
  return withDeadline(found, ANSWER_TIMEOUT_MS, 'Folder access', 'FOLDER_UNAVAILABLE')
}

async function findRealFolder(path: string): Promise<string> {
  // `lstat` describes a link itself, where `stat` would describe the folder behind it.
  const found = await lstat(path).catch((cause) => {
    const userMessage = 'Selected folder is unavailable'
    const message = `${userMessage}: ${errorCode(cause) ?? errorMessage(cause)}`
    throw new CodedError('FOLDER_UNAVAILABLE', message, { userMessage, cause })
  })
  // Comes before the directory test, which a link would fail as well, with a misleading reason.
  if (found.isSymbolicLink()) throw refusedFolder('Selected folder cannot be a symlink or reparse point')
  if (!found.isDirectory()) throw refusedFolder('Folder grants require a directory')
  // Finds a link higher up: with `way` linking to `real`, `way/inner` resolves to `real/inner` and
  // is refused.
  if ((await realpath(path)) !== path) {
    throw refusedFolder(
      'Selected folder resolves through an unexpected symlink, alias, reparse point, or non-canonical path',
    )
  }
  return path
}

/** Refuses a tree with a link of either kind: through it, files outside the folder could be reached. */
export async function scanGrantFolder(root: string, maxEntries = MAX_ENTRIES): Promise<void> {
  // Folders still to be read wait in this list, so a deep tree doesn't deepen the call stack.
  const folders = [root]
  let entries = 0
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    for await (const entry of await opendir(folder)) {
      // Counts over the whole tree, and exactly `maxEntries` entries still pass.
      if (++entries > maxEntries) throw refusedFolder('Selected folder is too large to verify safely')
      const path = join(folder, entry.name)
      if (entry.isSymbolicLink()) throw refusedFolder('Selected folder contains a symlink or reparse point')
      // Only files are tested for their link count, since directories commonly have more than one.
      if (entry.isDirectory()) folders.push(path)
      else if (entry.isFile() && (await lstat(path)).nlink > 1) {
        throw refusedFolder('Selected folder contains a hard-linked file')
      }
    }
  }
}
