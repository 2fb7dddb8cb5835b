import type { Replica } from '../replica.mts'
import type { ContentFolder } from './content-folder.mts'
import { addressedIn, FILE_ADDRESS_PREFIX } from './file-mentions.mts'

const DAY_MS = 86_400_000
const KEPT_UNUSED_MS = 30 * DAY_MS
const KEPT_UNFINISHED_MS = 7 * DAY_MS
// Not while the app is starting.
const FIRST_LOOK_MS = 60_000

/** Frees what no record refers to any more, late enough for a deleted record to come back with its files. */
export async function removeUnusedFiles(
  content: ContentFolder,
  replica: Replica,
  now = Date.now(),
): Promise<void> {
  const { database } = replica
  // Which files are needed, only the records tell that are still to come.
  if (replica.memory.waiting) return
  await content.discardBefore(now - KEPT_UNFINISHED_MS)
  const stored = await content.list()
  const hashes = (sql: string, ...values: number[]) =>
    new Set(database.all<{ hash: string }>(sql, ...values).map(({ hash }) => hash))
  const used = hashes('SELECT DISTINCT hash FROM file_references')
  if (stored.some((hash) => !used.has(hash))) {
    // A merge may leave one device's text with a file's address, and take the reference as another device did.
    for (const { document } of replica.records.containing(FILE_ADDRESS_PREFIX)) {
      for (const hash of addressedIn(document)) used.add(hash)
    }
  }
  const known = hashes('SELECT hash FROM unused_files')
  const unused = new Set(stored.filter((hash) => !used.has(hash)))
  const expired = hashes('SELECT hash FROM unused_files WHERE since < ?', now - KEPT_UNUSED_MS).intersection(
    unused,
  )
  // Removing many takes a while, in which a record may come back, or the same file be stored once more.
  const stillUnused =
    'SELECT 1 FROM unused_files WHERE hash = ? AND hash NOT IN (SELECT hash FROM file_references)'
  for (const hash of expired) if (database.get(stillUnused, hash)) await content.remove(hash)
  const added = unused.difference(known)
  const removed = known.difference(unused).union(expired)
  // Without a change nothing is written: the store stays at rest.
  if (added.size + removed.size === 0) return
  replica.change(() => {
    for (const hash of removed) database.run('DELETE FROM unused_files WHERE hash = ?', hash)
    for (const hash of added) database.run('INSERT INTO unused_files VALUES (?, ?)', hash, now)
  })
}

export function removeUnusedFilesDaily(content: ContentFolder, replica: Replica): void {
  const look = () => {
    if (replica.database.isOpen) removeUnusedFiles(content, replica).catch(console.error)
  }
  setTimeout(look, FIRST_LOOK_MS).unref()
  setInterval(look, DAY_MS).unref()
}
