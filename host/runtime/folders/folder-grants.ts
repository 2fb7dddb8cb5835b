/*
 * Checks a list of folder grants of unknown shape and turns it into frozen, normalized records,
 * and finds out which of those folders can no longer be used. The first step stops at the first
 * bad entry, while the second collects each failure and does not reject.
 */
import { isAbsolute, resolve } from 'node:path'
import { UUID_PATTERN } from '../../workspaces/paths.ts'
import { ExecutionContractError, requireThat } from '../contract/execution-contract.ts'
import { canonicalGrantFolder } from './folder-inspection.ts'

const GUEST_PATH = /^\/grants\/[0-9a-f]{32}$/

/** A folder of the person's that the guest sees. */
export interface FolderGrant {
  readonly id: string
  readonly hostPath: string
  readonly guestPath: string
  readonly mode: 'read' | 'write'
}

export type OnFolderLost = (grantId: string, reason: unknown) => void

export function normalizeFolderGrants(value: unknown): readonly FolderGrant[] {
  if (!Array.isArray(value)) throw new ExecutionContractError('Folder grants must be an array')
  const guestPaths = new Set<string>()
  const grants = value.map((item: unknown) => {
    requireThat(typeof item === 'object' && item !== null, 'Folder grant must be an object')
    const { id, hostPath, guestPath, mode } = item as Record<string, unknown>
    // Tested before the casts below are relied on, so the pattern and the path functions get real
    // strings.
    const texts = [id, hostPath, guestPath].every((text) => typeof text === 'string')
    requireThat(
      texts && UUID_PATTERN.test(id as string) && isAbsolute(hostPath as string),
      'Folder grant identity/path is invalid',
    )
    // Built field by field, so extra properties of the input are dropped. `/a/b/../c` becomes
    // `/a/c`, and a mode other than `write` becomes `read`.
    const grant: FolderGrant = {
      id: id as string,
      hostPath: resolve(hostPath as string),
      guestPath: guestPath as string,
      mode: mode === 'write' ? 'write' : 'read',
    }
    // Two grants at one guest path would hide one folder behind the other, so the second is
    // refused.
    requireThat(
      GUEST_PATH.test(grant.guestPath) && !guestPaths.has(grant.guestPath),
      'Folder grant guest path is invalid or duplicated',
    )
    guestPaths.add(grant.guestPath)
    return Object.freeze(grant)
  })
  return Object.freeze(grants)
}

/** Those that aren't where they were granted any more, each with the reason. */
export async function findLostFolders(grants: readonly FolderGrant[]): Promise<Map<FolderGrant, unknown>> {
  const lost = new Map<FolderGrant, unknown>()
  // The catch turns a failure into an entry of the map, so `Promise.all` waits for the whole list.
  // The folders are looked at together, so silent drives share one wait.
  const look = (grant: FolderGrant) =>
    canonicalGrantFolder(grant.hostPath).catch((reason) => lost.set(grant, reason))
  await Promise.all(grants.map(look))
  return lost
}
