import { randomUUID } from 'node:crypto'
import { existsSync, lstatSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { flushFolderSync } from '../../core/files/atomic-file.ts'
import { flushTree } from '../../core/files/flush-tree.ts'
import { removeTree } from '../../core/files/remove-tree.ts'

/** What the names of the two folders beside the source begin with while it is exchanged. Both end alike. */
const PREFIXES = {
  checkpoint: () => ({ staged: '.workspace-restore-', previous: '.workspace-previous-' }),
  recovery: (source: string) => ({
    staged: `${source}.restore-source`,
    previous: `${source}.previous-source`,
  }),
}

type Occasion = keyof typeof PREFIXES

export function isMissingOrEmpty(folder: string): boolean {
  return !existsSync(folder) || readdirSync(folder).length === 0
}

/**
 * Has `build` make a tree beside the source, and exchanges the two by renames. A failure changes nothing. What a kill
 * leaves behind is settled by `settleSourceExchange`.
 */
export function exchangeSource(sourceDir: string, occasion: Occasion, build: (staged: string) => void): void {
  const root = dirname(sourceDir)
  mkdirSync(root, { recursive: true, mode: 0o700 })
  // The names for Recovery are always the same, and may be taken.
  settleSourceExchange(sourceDir)
  const ending = occasion === 'checkpoint' ? `${process.pid}-${randomUUID()}` : ''
  const prefixes = PREFIXES[occasion](basename(sourceDir))
  const staged = join(root, prefixes.staged + ending)
  const previous = join(root, prefixes.previous + ending)
  try {
    build(staged)
    flushTree(staged)
    const hadSource = existsSync(sourceDir)
    if (hadSource) renameSync(sourceDir, previous)
    try {
      renameSync(staged, sourceDir)
    } catch (error) {
      if (hadSource && !existsSync(sourceDir)) renameSync(previous, sourceDir)
      throw error
    }
  } finally {
    removeTree(staged)
  }
  flushFolderSync(root)
  removeQuietly(previous)
}

/**
 * Ends an exchange wherever it stopped. Between its two renames only the previous source has the secrets and the
 * version history, which no copy holds, so that one is put back before anything is removed.
 */
export function settleSourceExchange(sourceDir: string): void {
  const root = dirname(sourceDir)
  const names = readdirSync(root)
  const leftovers = Object.values(PREFIXES).flatMap((prefixesFor) => {
    const { staged, previous } = prefixesFor(basename(sourceDir))
    return names
      .filter((name) => name.startsWith(previous) || name.startsWith(staged))
      .map((name) => ({
        path: join(root, name),
        isPrevious: name.startsWith(previous),
        hasTwin: names.includes(name.replace(previous, staged)),
      }))
  })
  if (leftovers.length === 0) return
  const sources = leftovers.filter(({ isPrevious }) => isPrevious)
  // Opening an app may create the folders that it lacks, empty.
  if (sources.length > 0 && isMissingOrEmpty(sourceDir)) {
    const movedAt = ({ path }: { path: string }) => lstatSync(path).ctimeMs
    const last = sources.toSorted((a, b) => movedAt(b) - movedAt(a))[0]!
    rmSync(sourceDir, { recursive: true, force: true })
    renameSync((sources.find(({ hasTwin }) => hasTwin) ?? last).path, sourceDir)
  }
  flushFolderSync(root)
  for (const { path } of leftovers) removeQuietly(path)
}

export function removeQuietly(leftover: string): void {
  try {
    removeTree(leftover)
  } catch {
    // What counts is whole; the next opening of the app tries again.
  }
}
