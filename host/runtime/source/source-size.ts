import { join } from 'node:path'
import { hasErrorCode } from '../../core/coded-error.ts'
import { SourceFolder } from '../../core/files/source-folder.ts'
import { ExecutionContractError } from '../contract/execution-contract.ts'

const MAX_ENTRIES = 250_000

/** The guest mounts its package disk over this folder, so it never sees what the host has there. */
function isMountedOver(path: string): boolean {
  return path === 'node_modules'
}

/** What the regular files take; counting ends as soon as the sum passes the cut-off. */
export function sourceBytes(root: string, cutOff = Number.POSITIVE_INFINITY): number {
  let bytes = 0
  const visit = (folder: SourceFolder, path: string) => {
    for (const entry of folder.entries()) {
      if (bytes > cutOff) return
      const relative = join(path, entry.name)
      if (isMountedOver(relative)) continue
      try {
        if (entry.kind === 'folder') {
          using child = folder.folder(entry.name)
          if (child) visit(child, relative)
        } else if (entry.kind === 'file') {
          bytes += folder.stat(entry.name)?.size ?? 0
        }
      } catch {
        // An unreadable folder must not keep the others from being counted.
      }
    }
  }
  try {
    using source = SourceFolder.open(root)
    visit(source, '')
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) throw error
  }
  return bytes
}

/**
 * A file with a second name would let the guest write to that name, wherever on this computer it is. One
 * whose names all lie in the source gives nothing away: package managers and `git` make such files there.
 */
export function refuseHardLinks(root: string): void {
  let entries = 0
  const namesElsewhere = new Map<string, { name: string; count: number }>()
  const visit = (folder: SourceFolder, path: string) => {
    for (const entry of folder.entries()) {
      const { name } = entry
      const relative = join(path, name)
      if (isMountedOver(relative)) continue
      entries++
      if (entries > MAX_ENTRIES) {
        throw new ExecutionContractError('Workspace is too large to verify hard-link isolation safely')
      }
      if (entry.kind === 'folder') {
        // Never skipped for lack of permission: the guest could `chmod` it and reach a hard link inside.
        using child = folder.folder(name, { unlock: true })
        if (child) visit(child, relative)
      } else if (entry.kind === 'file') {
        const nlink = folder.stat(name)?.nlink ?? 0
        const identity = nlink > 1 && folder.identity(name)
        if (!identity) continue
        const { count } = namesElsewhere.get(identity) ?? { count: nlink }
        namesElsewhere.set(identity, { name, count: count - 1 })
      }
    }
  }
  using source = SourceFolder.open(root, { unlock: true })
  visit(source, '')
  const reachable = namesElsewhere.values().find(({ count }) => count > 0)
  if (reachable) {
    throw new ExecutionContractError(
      `Workspace contains a hard-linked file that cannot be safely mounted: ${reachable.name}`,
    )
  }
}
