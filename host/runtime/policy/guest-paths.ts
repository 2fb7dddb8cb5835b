import { posix } from 'node:path'
import { ExecutionContractError } from '../contract/execution-contract.ts'
import type { FolderGrant } from '../folders/folder-grants.ts'
import { GUEST_APP_SYNC, GUEST_WORKSPACE } from './guest-layout.ts'

const MAX_PATH = 4096
const GRANT_ROOT = /^\/grants\/[0-9a-f]{32}(?=\/|$)/

/** A path that a caller may use, and the root that allows it. */
export interface AuthorizedPath {
  readonly path: string
  readonly root: string
  readonly mode: 'read' | 'write'
  /** Whether it lies in the app's own source. */
  readonly workspace: boolean
}

export function accessDenied(): ExecutionContractError {
  return new ExecutionContractError('Guest filesystem access denied')
}

function rootOf(path: string): string | null {
  for (const root of [GUEST_WORKSPACE, GUEST_APP_SYNC]) {
    if (path === root || path.startsWith(`${root}/`)) return root
  }
  return GRANT_ROOT.exec(path)?.[0] ?? null
}

function withoutSlash(path: string): string {
  return path.length > 1 && path.endsWith('/') ? path.slice(0, -1) : path
}

/** The absolute guest path that a caller means; paths outside every root that can be granted are refused. */
export function resolveGuestPath(path: unknown, { cwd = GUEST_WORKSPACE }: { cwd?: string } = {}): string {
  // An engine may name a file as a person does in a chat: with an at sign before it.
  const given = typeof path === 'string' ? path.replace(/^@/, '') : ''
  const isPath = given !== '' && given.length <= MAX_PATH && !/[\0\\]|^~/.test(given)
  if (!isPath || !posix.isAbsolute(cwd) || withoutSlash(posix.normalize(cwd)) !== cwd) throw accessDenied()
  const resolved = posix.resolve(cwd, given)
  if (rootOf(resolved) === null) throw accessDenied()
  return resolved
}

export function authorizeGuestPath(
  path: unknown,
  grants: readonly FolderGrant[],
  { write = false }: { write?: boolean } = {},
): AuthorizedPath {
  const resolved = resolveGuestPath(path)
  const root = rootOf(resolved)!
  const mode =
    root === GUEST_WORKSPACE
      ? 'write'
      : root === GUEST_APP_SYNC
        ? 'read'
        : grants.find(({ guestPath }) => guestPath === root)?.mode
  if (!mode || (write && mode !== 'write')) throw accessDenied()
  return Object.freeze({ path: resolved, root, mode, workspace: root === GUEST_WORKSPACE })
}
