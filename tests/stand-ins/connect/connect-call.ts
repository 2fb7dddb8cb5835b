import { z } from 'zod'
import { errorMessage } from '../../../host/core/coded-error.ts'
import { formatSchemaError } from '../../../host/core/schema-checks.ts'
import type { DevicePublicKeys, MeshRole } from '../../../runtime/app-sync/protocol/membership.mts'
import { SYNC_WIRE_LIMITS } from '../../../runtime/app-sync/protocol/wire.mts'
import type { ConnectStore } from './connect-store.ts'

/** A device that sends a heartbeat every 30 s may miss two. */
export const ONLINE_MS = 90_000

export class Refusal extends Error {
  readonly status: number
  readonly code: string

  constructor(status: number, code: string, message: string) {
    super(message)
    this.status = status
    this.code = code
  }
}

export interface Call {
  store: ConnectStore
  now: number
  /** The query of a GET, the body of a POST. */
  input: unknown
  /** The device whose token came with the request; empty for the two calls that need none. */
  deviceId: string
}

/** Handlers by operation, such as "GET /v1/members". */
export type Routes = Record<string, (call: Call) => unknown>

export interface Workspace {
  workspaceId: string
  ownerDeviceId: string
  ownerPublicKeyPem: string
  keyEpoch: number
  generation: number
  deliveryPolicy: string | null
}

export type Member = DevicePublicKeys & { role: MeshRole; acknowledgedEpoch: number; seenAt: number }

export const id = z.string().min(1).max(256)
export const count = z.coerce.number().int().min(0)

export function inputOf<Shape extends z.ZodRawShape>(call: Call, shape: Shape) {
  const result = z.object(shape).safeParse(call.input)
  if (!result.success) throw new Refusal(400, 'INVALID_REQUEST', formatSchemaError(result.error))
  return result.data
}

/** Runs a verification that the devices use too; its failure is the caller's fault. */
export function verified<T>(code: string, verify: () => T): T {
  try {
    return verify()
  } catch (error) {
    throw new Refusal(400, code, errorMessage(error))
  }
}

export function findWorkspace(
  store: ConnectStore,
  workspaceId: string,
  memberId: string,
): Workspace | undefined {
  return store.get<Workspace>(
    `SELECT workspaces.*, devices.publicKeyPem AS ownerPublicKeyPem FROM workspaces
     JOIN devices ON devices.deviceId = ownerDeviceId JOIN members USING (workspaceId)
     WHERE workspaceId = ? AND members.deviceId = ? AND NOT revoked`,
    workspaceId,
    memberId,
  )
}

/** An unknown workspace is refused like a foreign one, so that nobody learns which exist. */
export function asMember(
  call: Call,
  workspaceId = inputOf(call, { workspaceId: id }).workspaceId,
): Workspace {
  const workspace = findWorkspace(call.store, workspaceId, call.deviceId)
  if (!workspace)
    throw new Refusal(403, 'WORKSPACE_MEMBERSHIP_REQUIRED', 'This device is not a member of the workspace.')
  return workspace
}

export function asOwner(call: Call, workspaceId?: string): Workspace {
  const workspace = asMember(call, workspaceId)
  if (workspace.ownerDeviceId !== call.deviceId)
    throw new Refusal(403, 'OWNER_REQUIRED', 'Only the owner can do this.')
  return workspace
}

export function activeMembers({ store }: Call, { workspaceId }: Workspace): Member[] {
  return store.all<Member>(
    `SELECT deviceId, publicKeyPem, keyAgreementPublicKeyPem, role, acknowledgedEpoch, seenAt
     FROM members JOIN devices USING (deviceId) WHERE workspaceId = ? AND NOT revoked ORDER BY members.rowid`,
    workspaceId,
  )
}

export function revokedDeviceIds({ store }: Call, { workspaceId }: Workspace): string[] {
  const query = 'SELECT deviceId FROM members WHERE workspaceId = ? AND revoked ORDER BY deviceId'
  return store.all<{ deviceId: string }>(query, workspaceId).map(({ deviceId }) => deviceId)
}

/** As many rows as the limit and the size of a page allow, and at least one. */
export function takePage<Row>(rows: Iterable<Row>, limit: number): { page: Row[]; more: boolean } {
  const page: Row[] = []
  let bytes = 0
  for (const row of rows) {
    bytes += JSON.stringify(row).length
    if (page.length > 0 && (page.length >= limit || bytes > SYNC_WIRE_LIMITS.mailboxPageBytes))
      return { page, more: true }
    page.push(row)
  }
  return { page, more: false }
}
