import { chmodSync, lstatSync, mkdirSync, type Stats, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { copyFileSparsely, linkIfSame } from './copy-file.ts'
import { encodePath, type FolderEntry } from './file-names.ts'
import { SourceFolder } from './source-folder.ts'

export interface CopyRules {
  /** Names that are copied, at any depth. */
  accepts?(name: string): boolean
  /** Throws for an entry that can't be copied. Files come with their status. */
  check?(path: string, kind: FolderEntry['kind'], stats?: Stats): void
}

/**
 * Copies folders, files and links (as links) with their permissions, whatever the bytes of their names, into the folder
 * `target`, which may be there already. Left out are pipes, sockets, and whatever vanishes during the copy. A file that
 * `known`, an earlier copy that nobody writes to, holds alike takes no space of its own. What the app has locked is
 * unlocked: else it could keep its person from every checkpoint.
 */
export function copyTree(root: string, target: string, rules: CopyRules = {}, known?: string): void {
  using source = SourceFolder.open(root, { unlock: true })
  copyFolder(source, target, rules, '', known)
}

export function copyEntry(
  source: SourceFolder,
  { name, kind }: FolderEntry,
  target: string,
  rules: CopyRules = {},
  path = name,
  known?: string,
): void {
  if (kind !== 'file') rules.check?.(path, kind)
  if (kind === 'folder') {
    using folder = source.folder(name, { unlock: true })
    if (folder) copyFolder(folder, target, rules, `${path}/`, known)
  } else if (kind === 'link') {
    const destination = source.link(name)
    if (destination) symlinkSync(destination, encodePath(target))
  } else if (kind === 'file') {
    source.withFile(name, (file, stats) => {
      rules.check?.(path, kind, stats)
      const to = encodePath(target)
      if (known && linkIfSame(encodePath(known), file, to, stats)) return
      copyFileSparsely(file, to, stats)
    })
  }
}

function copyFolder(
  source: SourceFolder,
  target: string,
  rules: CopyRules,
  prefix: string,
  known?: string,
): void {
  const isNew = mkdirSync(encodePath(target), { recursive: true, mode: 0o700 }) !== undefined
  // What was a file or a link has nothing to share, and a link could lead to the person's own files.
  const wasFolder = known && lstatSync(encodePath(known), { throwIfNoEntry: false })?.isDirectory()
  const earlier = wasFolder ? known : undefined
  for (const entry of source.entries()) {
    const { name } = entry
    if (rules.accepts && !rules.accepts(name)) continue
    copyEntry(source, entry, join(target, name), rules, prefix + name, earlier && join(earlier, name))
  }
  if (isNew) chmodSync(encodePath(target), source.mode)
}
