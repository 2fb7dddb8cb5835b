import { copyFileSync, existsSync, mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { pathToFileURL } from 'node:url'
import { ContentFolder } from './store/files/content-folder.mts'
import { FILES_FOLDER, STORE_FILE, storeDirectory } from './store/layout.mts'

/**
 * How many files the app's records refer to whose bytes are not here. Runs beside the stopped app as
 * another user, so it leaves everything in the app's folder as it is.
 */
export function countMissingFiles(): number {
  const directory = storeDirectory()
  const path = join(directory, STORE_FILE)
  if (!existsSync(path)) return 0
  const content = new ContentFolder(join(directory, FILES_FOLDER))
  return referencedFiles(path).filter((hash) => !content.has(hash)).length
}

function referencedFiles(path: string): string[] {
  const unfinished = ['-wal', '-journal'].filter(
    (end) => statSync(path + end, { throwIfNoEntry: false })?.size,
  )
  if (unfinished.length === 0) {
    const url = pathToFileURL(path)
    url.searchParams.set('immutable', '1')
    return readReferences(url)
  }
  // The app ended in the middle of its work: reading it to the end would change its files, so a copy is read.
  const copy = mkdtempSync(join(tmpdir(), 'quorlin-file-check-'))
  try {
    for (const end of ['', ...unfinished]) copyFileSync(path + end, join(copy, STORE_FILE + end))
    return readReferences(join(copy, STORE_FILE))
  } finally {
    rmSync(copy, { recursive: true, force: true })
  }
}

function readReferences(path: string | URL): string[] {
  const database = new DatabaseSync(path, { readOnly: path instanceof URL })
  try {
    const rows = database.prepare('SELECT DISTINCT hash FROM file_references').all() as { hash: string }[]
    return rows.map(({ hash }) => hash)
  } finally {
    database.close()
  }
}
