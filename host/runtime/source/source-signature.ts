import { createHash } from 'node:crypto'
import { lstatSync, type Stats } from 'node:fs'
import { join } from 'node:path'
import { encodePath } from '../../core/files/file-names.ts'
import { SourceFolder } from '../../core/files/source-folder.ts'
import { isPortableSourcePath, isShownSourcePath } from './portable-source.ts'

/** Calls `note` with each file of the accepted tree, in order, and its size and time. False when the tree can't be read. */
function readTree(
  root: string,
  accepts: (relativePath: string) => boolean,
  note: (relativePath: string, state: string) => void,
): boolean {
  const visit = (folder: SourceFolder, path: string) => {
    const entries = folder.entries().sort((a, b) => (a.name < b.name ? -1 : 1))
    for (const entry of entries) {
      const relative = join(path, entry.name)
      if (!accepts(relative)) continue
      try {
        if (entry.kind === 'folder') {
          using child = folder.folder(entry.name)
          if (child) visit(child, relative)
        } else {
          const stats = folder.stat(entry.name)
          if (stats) note(relative, `${stats.size}:${Math.round(stats.mtimeMs)}`)
        }
      } catch {
        note(relative, 'unreadable')
      }
    }
  }
  try {
    using source = SourceFolder.open(root)
    visit(source, '')
    return true
  } catch {
    return false
  }
}

/**
 * Equal exactly when the accepted tree has the same paths, sizes and times; no content is read. It is a digest, since it
 * goes to the main loop, and the paths of many deep files are hundreds of megabytes.
 */
export function sourceTreeSignature(
  root: string,
  accepts: (relativePath: string) => boolean = isPortableSourcePath,
): string {
  const signature = createHash('sha256')
  const isRead = readTree(root, accepts, (path, state) => signature.update(encodePath(`${path}:${state}\0`)))
  return isRead ? signature.digest('base64url') : ''
}

/** Two signatures from one look at the source: of all of it, and of what the app's page can show. */
export interface TurnSignature {
  source: string
  shown: string
}

export function turnSignature(root: string): TurnSignature {
  const source = createHash('sha256')
  const shown = createHash('sha256')
  const isRead = readTree(root, isPortableSourcePath, (path, state) => {
    const entry = encodePath(`${path}:${state}\0`)
    source.update(entry)
    if (isShownSourcePath(path)) shown.update(entry)
  })
  return isRead
    ? { source: source.digest('base64url'), shown: shown.digest('base64url') }
    : { source: '', shown: '' }
}

/**
 * When the source was changed last, in milliseconds since 1970. A folder's time tells what was deleted, moved or
 * unpacked with an old time of its own.
 */
export function lastSourceChange(root: string): number {
  const now = Date.now()
  let last = 0
  const note = (stats: Stats | null) => {
    // A time that has yet to come was made up.
    if (stats && stats.mtimeMs <= now) last = Math.max(last, stats.mtimeMs)
  }
  const visit = (open: () => SourceFolder | null) => {
    try {
      using folder = open()
      for (const { name, kind } of folder?.entries() ?? []) {
        if (!isPortableSourcePath(name)) continue
        note(folder!.stat(name))
        if (kind === 'folder') visit(() => folder!.folder(name))
      }
    } catch {
      // What can't be read has no time to tell.
    }
  }
  visit(() => {
    note(lstatSync(root))
    return SourceFolder.open(root)
  })
  return last
}
