import { hasErrorCode } from '../../core/coded-error.ts'
import type { FolderEntry } from '../../core/files/file-names.ts'
import { type OpenOptions, SourceFolder } from '../../core/files/source-folder.ts'
import { ExecutionContractError } from '../contract/execution-contract.ts'

/** What an entry takes at least: an empty file uses up the disk's places for files all the same. */
const LEAST_ENTRY_BYTES = 4096
const BLOCK_BYTES = 512
const WALK_ATTEMPTS = 3
const COUNTED_ENOUGH = new Error('The source is large enough')

export interface SourceSize {
  bytes: number
  /** False when the count ended at `enough`: then there is more. */
  isWhole: boolean
  /** How long the count took. */
  tookMs: number
}

/** The guest mounts its package disk over this folder, so it never sees what the host has there. */
const MOUNTED_OVER = 'node_modules'

type Visit = (folder: SourceFolder, entry: FolderEntry) => void

/** Visits a folder's entries, and gives those that are folders themselves. */
function look(folder: SourceFolder, visit: Visit): string[] {
  const folders: string[] = []
  for (const entry of folder.entries()) {
    visit(folder, entry)
    if (entry.kind === 'folder') folders.push(entry.name)
  }
  return folders
}

/**
 * Visits all of a source, however deep its folders are nested: it keeps no path, and only the folder that it is in
 * open. False when the app has moved that folder meanwhile, so that there is no way back.
 */
function walk(root: string, unlock: boolean, visit: Visit): boolean {
  const options: OpenOptions = { unlock, anyDepth: true }
  let here = SourceFolder.open(root, options)
  const above: { identity: string; left: string[] }[] = []
  try {
    let left = look(here, visit).filter((name) => name !== MOUNTED_OVER)
    for (;;) {
      const name = left.pop()
      if (name === undefined) {
        const back = above.pop()
        if (!back) return true
        const parent = here.parent()
        if (!parent) return false
        here.close()
        here = parent
        if (here.ownIdentity !== back.identity) return false
        left = back.left
        continue
      }
      let child: SourceFolder | null = null
      try {
        child = here.folder(name, options)
        const folders = child ? look(child, visit) : []
        if (!child || folders.length === 0) continue
        above.push({ identity: here.ownIdentity, left })
        left = folders
        ;[here, child] = [child, here]
      } catch (error) {
        // What can't be read can't be counted; but the app could open it, and reach a hard link inside.
        if (unlock || !hasErrorCode(error, 'EACCES')) throw error
      } finally {
        child?.close()
      }
    }
  } finally {
    here.close()
  }
}

function walkWhole(root: string, unlock: boolean, visit: Visit, startOver: () => void): boolean {
  for (let attempt = 1; attempt <= WALK_ATTEMPTS; attempt++) {
    startOver()
    if (walk(root, unlock, visit)) return true
  }
  return false
}

/**
 * What a source takes on the disk; at least that much, when its folders move too fast to be counted. The count ends as
 * soon as it is beyond `enough`.
 */
export function measureSource(root: string, enough = Number.POSITIVE_INFINITY): SourceSize {
  const start = performance.now()
  let bytes = 0
  const count: Visit = (folder, { name }) => {
    if (bytes > enough) throw COUNTED_ENOUGH
    const blocks = folder.stat(name)?.blocks ?? 0
    bytes += Math.max(LEAST_ENTRY_BYTES, blocks * BLOCK_BYTES)
  }
  let isWhole = true
  try {
    walkWhole(root, false, count, () => {
      bytes = 0
    })
  } catch (error) {
    if (error === COUNTED_ENOUGH) isWhole = false
    else if (!hasErrorCode(error, 'ENOENT')) throw error
  }
  return { bytes, isWhole, tookMs: performance.now() - start }
}

/**
 * A file with a second name would let the guest write to that name, wherever on this computer it is. One
 * whose names all lie in the source gives nothing away: package managers and `git` make such files there.
 */
export function refuseHardLinks(root: string): void {
  const namesElsewhere = new Map<string, { name: string; count: number }>()
  const check: Visit = (folder, { name, kind }) => {
    const nlink = kind === 'file' ? (folder.stat(name)?.nlink ?? 0) : 0
    const identity = nlink > 1 && folder.identity(name)
    if (!identity) return
    const { count } = namesElsewhere.get(identity) ?? { count: nlink }
    namesElsewhere.set(identity, { name, count: count - 1 })
  }
  if (!walkWhole(root, true, check, () => namesElsewhere.clear())) {
    throw new ExecutionContractError('Workspace changed while it was verified')
  }
  const reachable = namesElsewhere.values().find(({ count }) => count > 0)
  if (reachable) {
    throw new ExecutionContractError(
      `Workspace contains a hard-linked file that cannot be safely mounted: ${reachable.name}`,
    )
  }
}
