import { lstat, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import type { AgentProgram, RunningSandbox, SandboxLibrary } from '../../../platform/sandbox/sandbox.ts'
import { SHA256_HEX_PATTERN } from '../../core/schema-checks.ts'
import { requireThat } from '../contract/execution-contract.ts'
import { createGuestLayout, GUEST_APP_SYNC, GUEST_STATE, type GuestLayout } from '../policy/guest-layout.ts'
import { isOwnedBy, ROLE_LABEL } from '../sandbox/sandbox-identity.ts'
import { finishStateDiskRestore } from './state-disk-restore.ts'

const COUNT_MISSING_FILES = `import { countMissingFiles } from '${GUEST_APP_SYNC}/file-check.mjs'; console.log(countMissingFiles())`

/** An ordinary user's data disk is slow: reading 20,000 files there takes most of a minute. */
export const ROOT_WORK_TIMEOUT_MS = 600_000

export interface StateDisk {
  path: string
  volumeName: string
  diskFormat: string
  filesystem: string
}

async function outputAsRoot(
  sandbox: RunningSandbox,
  program: string | AgentProgram,
  args: string[],
  timeoutMs: number,
) {
  const { success, stdout } = await sandbox.execWith(program, { args, cwd: '/', user: 'root', timeoutMs })
  return success ? stdout.trim() : ''
}

/** Of names, owners, modes and content below `/state`. */
export async function hashStateContent(sandbox: RunningSandbox): Promise<string> {
  const digest = await outputAsRoot(sandbox, { agent: 'digest' }, [GUEST_STATE], ROOT_WORK_TIMEOUT_MS)
  requireThat(SHA256_HEX_PATTERN.test(digest), 'Could not hash managed state content')
  return digest
}

/** How many files the app's records refer to that this device doesn't have; null when that can't be told. */
export async function countMissingFiles(sandbox: RunningSandbox, timeoutMs: number): Promise<number | null> {
  try {
    const args = ['--input-type=module', '-e', COUNT_MISSING_FILES]
    const count = await outputAsRoot(sandbox, '/usr/local/bin/node', args, timeoutMs)
    return /^\d{1,15}$/.test(count) ? Number(count) : null
  } catch {
    // The count is only a remark on a copy, which is worth having without it.
    return null
  }
}

/** Ends what a kill has interrupted, before any guest can run: two disks may take too much room for one. */
export function settleStateDisk(msbHome: string, instanceId: string): Promise<void> {
  return finishStateDiskRestore(
    join(msbHome, 'volumes', createGuestLayout(instanceId).names.state, 'disk.raw'),
  )
}

/** Finds the image behind `/state`, and makes sure that it is this app's own. */
export async function locateStateDisk(
  { Volume }: SandboxLibrary,
  msbHome: string,
  { instanceId, volumes }: GuestLayout,
): Promise<StateDisk> {
  const volumeName = volumes.find(({ key }) => key === 'state')?.name
  requireThat(volumeName, 'Managed state volume is missing')
  const { kind, labels, diskFormat, filesystem } = await Volume.get(volumeName)
  requireThat(
    kind === 'disk' && isOwnedBy(labels, instanceId) && labels[ROLE_LABEL] === 'state',
    'Managed state volume ownership or format is invalid',
  )
  const folder = await realpath(join(msbHome, 'volumes', volumeName))
  requireThat(
    folder === join(await realpath(msbHome), 'volumes', volumeName),
    'Managed state volume path escaped MSB_HOME',
  )
  const path = join(folder, 'disk.raw')
  const image = await lstat(path).catch(() => null)
  requireThat(image?.isFile(), 'Managed state disk image is unavailable')
  return { path, volumeName, diskFormat: diskFormat ?? 'raw', filesystem: filesystem ?? 'ext4' }
}
