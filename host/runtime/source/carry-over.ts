import { chmodSync, existsSync, lstatSync, mkdirSync, unlinkSync } from 'node:fs'
import { join } from 'node:path'
import { copyEntry } from '../../core/files/copy-tree.ts'
import { encodePath, type FolderEntry } from '../../core/files/file-names.ts'
import { removeTree } from '../../core/files/remove-tree.ts'
import { SourceFolder } from '../../core/files/source-folder.ts'
import { isEnvFileName, isExcludedName } from './portable-source.ts'

export interface CarryRule {
  /** Whether the entry is carried over; a folder with all that is in it. */
  carries(entry: FolderEntry): boolean
  /** Whether a folder of this name is not searched for such entries. */
  skips(name: string): boolean
}

/** What no checkpoint holds and nothing can rebuild: secrets and version history. */
const SECRETS_AND_HISTORY: CarryRule = {
  carries: ({ name, kind }) => name === '.git' || (kind === 'file' && isEnvFileName(name)),
  skips: isExcludedName,
}

/**
 * Copies what must outlive a replacement of the source into the tree that is about to replace it, at the same paths
 * and in place of whatever is there. The source is only read, so `staged` can be thrown away after a failure or a
 * kill without losing anything.
 */
export function carryOver(sourceDir: string, staged: string, rule = SECRETS_AND_HISTORY): void {
  if (!existsSync(sourceDir)) return
  /** The staged folders that were made writable, parents first, with the mode that each gets afterwards. */
  const modes = new Map<string, number>()

  const visit = (folder: SourceFolder, target: string, prepareParent?: () => void) => {
    const prepare = () => {
      if (modes.has(target)) return
      prepareParent?.()
      modes.set(target, makeWritableFolder(target) ?? folder.mode)
    }
    for (const entry of folder.entries()) {
      const to = join(target, entry.name)
      if (rule.carries(entry)) {
        prepare()
        removeTree(to)
        copyEntry(folder, entry, to)
      } else if (entry.kind === 'folder' && !rule.skips(entry.name)) {
        using child = folder.folder(entry.name, { unlock: true })
        if (child) visit(child, to, prepare)
      }
    }
  }
  using source = SourceFolder.open(sourceDir, { unlock: true })
  visit(source, staged)
  for (const [folder, mode] of [...modes].reverse()) chmodSync(encodePath(folder), mode)
}

/** Replaces a file or link at the path, which a write must not follow. Gives the mode of a folder that was there. */
function makeWritableFolder(path: string): number | null {
  const encoded = encodePath(path)
  const found = lstatSync(encoded, { throwIfNoEntry: false })
  if (found?.isDirectory()) {
    chmodSync(encoded, 0o700)
    return found.mode & 0o777
  }
  if (found) unlinkSync(encoded)
  mkdirSync(encoded, { mode: 0o700 })
  return null
}
