import { chmodSync, lstatSync, mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { encodePath, type FolderEntry } from '../../core/files/file-names.ts'
import { SourceFolder } from '../../core/files/source-folder.ts'

type NameFilter = (name: string) => boolean

const everything: NameFilter = () => true

/**
 * Copies files, folders and links (as links) into the new folder `target`. Left out are pipes, sockets, names that
 * `accepts` refuses, at any depth, and whatever vanishes during the copy. A file that `known`, an earlier copy that
 * nobody writes to, holds alike takes no space of its own.
 */
export function copySource(root: string, target: string, accepts = everything, known?: string): void {
  using source = SourceFolder.open(root)
  copyFolder(source, target, accepts, known)
}

export function copyEntry(
  source: SourceFolder,
  { name, kind }: FolderEntry,
  target: string,
  accepts = everything,
  known?: string,
): void {
  if (kind === 'folder') {
    using folder = source.folder(name)
    if (folder) copyFolder(folder, target, accepts, known)
  } else if (kind === 'link') {
    const destination = source.link(name)
    if (destination) symlinkSync(destination, encodePath(target))
  } else if (kind === 'file') {
    source.copyFile(name, target, known)
  }
}

function copyFolder(source: SourceFolder, target: string, accepts: NameFilter, known?: string): void {
  mkdirSync(encodePath(target), { mode: 0o700 })
  // What was a file or a link has nothing to share, and a link could lead to the person's own files.
  const wasFolder = known && lstatSync(encodePath(known), { throwIfNoEntry: false })?.isDirectory()
  const earlier = wasFolder ? known : undefined
  for (const entry of source.entries()) {
    const { name } = entry
    if (accepts(name)) copyEntry(source, entry, join(target, name), accepts, earlier && join(earlier, name))
  }
  chmodSync(encodePath(target), source.mode)
}
