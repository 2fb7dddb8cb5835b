import { hash } from 'node:crypto'
import { join } from 'node:path'
import type { Labels } from '../../../platform/sandbox/sandbox.ts'

const OWNER = 'tech.vesk.quorlin.owner'
const INSTANCE = 'tech.vesk.quorlin.instance'
const RUNTIME = 'tech.vesk.quorlin.runtime'
export const ROLE_LABEL = 'tech.vesk.quorlin.role'

/** What one app's guest is called in the library's home; short, since sockets lie below a folder of this name. */
export function sandboxNameOf(instanceId: string): string {
  return `tq-${hash('sha256', instanceId).slice(0, 16)}`
}

export function ownerLabels(instanceId: string): Labels {
  return { [OWNER]: 'quorlin', [INSTANCE]: instanceId, [RUNTIME]: '1' }
}

export function isOwnedBy(labels: Labels, instanceId: string): boolean {
  return labels[OWNER] === 'quorlin' && labels[INSTANCE] === instanceId
}

export function systemSnapshotRootOf(msbHome: string, instanceId: string): string {
  return join(msbHome, 'snapshots', 'quorlin-system', instanceId)
}
