import { chmodSync, mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { encodePath, type FolderEntry } from '../../core/files/file-names.ts'
import { SourceFolder } from '../../core/files/source-folder.ts'

type NameFilter = (name: string) => boolean

const everything: NameFilter = () => true

/**
 * Copies files, folders and links (as links) into the new folder `target`. Left out are pipes, sockets, names that
 * `accepts` refuses, at any depth, and whatever vanishes during the copy.
 */
export function copySource(root: string, target: string, accepts = everything): void {
  using source = SourceFolder.open(root)
  copyFolder(source, target, accepts)
}

export function copyEntry(
  source: SourceFolder,
  { name, kind }: FolderEntry,
  target: string,
  accepts = everything,
): void {
  if (kind === 'folder') {
    using folder = source.folder(name)
    if (folder) copyFolder(folder, target, accepts)
  } else if (kind === 'link') {
    const destination = source.link(name)
    if (destination) symlinkSync(destination, encodePath(target))
  } else if (kind === 'file') {
    source.copyFile(name, target)
  }
}

function copyFolder(source: SourceFolder, target: string, accepts: NameFilter): void {
  mkdirSync(encodePath(target), { mode: 0o700 })
  for (const entry of source.entries()) {
    if (accepts(entry.name)) copyEntry(source, entry, join(target, entry.name), accepts)
  }
  chmodSync(encodePath(target), source.mode)
}
