/*
 * Verifies a signed list of revoked devices before it may be acted on. An unknown value passes
 * through checks of shape, signature, workspace, expiry, time bounds and revision, in that order,
 * and comes out as a frozen snapshot. A failure at any step throws, so there is no partly accepted
 * result. The caller supplies the lowest revision it will take, which keeps an older list from
 * undoing a newer one.
 */
import { verifiedRecord } from '../../../runtime/app-sync/protocol/signed-record.mts'
import { fields, isSafeInteger, timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import { ConnectHttpError } from '../connect/connect-errors.ts'

export const CONNECT_CLOCK_SKEW_MS = 5 * 60_000
/**
 * 10,080 minutes are seven days. It is the default limit; revocation snapshots are held to the
 * shorter one below.
 */
export const CONNECT_RECORD_MAX_LIFETIME_MS = 10_080 * 60_000
export const REVOCATION_LIFETIME_MS = 10 * 60_000
const MAX_REVOKED_DEVICES = 10_000
const INVALID_SIGNATURE = 'Connect authority signature is invalid'

interface ConnectAuthorityRecord {
  version: number
  workspaceId: string
  issuedAt: string
  expiresAt: string
  authorityRevision: number
  signature: string
}

/** Connect's signed list of a workspace's removed devices. */
export type RevocationSnapshot = Readonly<ConnectAuthorityRecord & { revokedDeviceIds: readonly string[] }>

function assertConnectAuthorityFields(value: unknown): asserts value is ConnectAuthorityRecord {
  const { signature, version, authorityRevision, workspaceId, issuedAt, expiresAt } = fields(value)
  if (typeof signature !== 'string') throw new Error(INVALID_SIGNATURE)
  if (
    [version, authorityRevision].some((field) => typeof field !== 'number') ||
    [workspaceId, issuedAt, expiresAt].some((field) => typeof field !== 'string')
  ) {
    throw new Error('Connect authority fields are invalid')
  }
}

/**
 * The signature is split off and everything else is verified as the body. At runtime that includes
 * `revokedDeviceIds`, though the type here doesn't mention it. Without a known key the record is
 * refused.
 */
function verifyConnectSignature(
  { signature, ...body }: ConnectAuthorityRecord,
  publicKeyPem: string | null,
): void {
  if (!publicKeyPem) throw new Error(INVALID_SIGNATURE)
  verifiedRecord(body, signature, { publicKeyPem, failure: INVALID_SIGNATURE })
}

function checkConnectAuthorityBounds(
  record: ConnectAuthorityRecord,
  {
    now,
    minimumRevision,
    maxLifetimeMs = CONNECT_RECORD_MAX_LIFETIME_MS,
  }: { now: number; minimumRevision: number; maxLifetimeMs?: number },
): void {
  const issuedAt = timestampMs(record.issuedAt)
  const lifetime = timestampMs(record.expiresAt) - issuedAt
  // Written as a negated whole so that a NaN time fails too. Issued at 12:00, a snapshot may
  // expire at 12:10 but not at 12:11, and its issue time may be up to five minutes ahead of this
  // clock.
  if (!(issuedAt <= now + CONNECT_CLOCK_SKEW_MS && lifetime > 0 && lifetime <= maxLifetimeMs)) {
    throw new Error('Connect authority time bounds are invalid')
  }
  if (!isSafeInteger(record.authorityRevision, 1)) throw new Error('Connect authority revision is invalid')
  // An equal revision passes, so the same snapshot can be taken twice. A lower one has a code of
  // its own, by which a caller can tell it from a malformed record.
  if (record.authorityRevision < minimumRevision) {
    throw new ConnectHttpError(409, 'CONNECT_AUTHORITY_STALE', 'Connect authority revision is stale')
  }
}

export function verifyRevocationSnapshot(
  snapshot: unknown,
  {
    connectPublicKeyPem,
    workspaceId,
    now = Date.now(),
    minimumRevision = 0,
  }: {
    connectPublicKeyPem: string | null
    workspaceId: string
    now?: Date | number
    minimumRevision?: number
  },
): RevocationSnapshot {
  assertConnectAuthorityFields(snapshot)
  const { revokedDeviceIds: ids } = fields(snapshot)
  if (
    snapshot.version !== 1 ||
    !Array.isArray(ids) ||
    ids.some((id) => typeof id !== 'string' || id === '')
  ) {
    throw new Error('Revocation snapshot fields are invalid')
  }
  verifyConnectSignature(snapshot, connectPublicKeyPem)
  if (snapshot.workspaceId !== workspaceId || ids.length > MAX_REVOKED_DEVICES) {
    throw new Error('Revocation snapshot scope is invalid')
  }
  // No allowance for clock skew here: a snapshot that expires at this very moment has already
  // expired.
  if (!(timestampMs(snapshot.expiresAt) > Number(now))) throw new Error('Revocation snapshot has expired')
  checkConnectAuthorityBounds(snapshot, {
    now: Number(now),
    minimumRevision,
    maxLifetimeMs: REVOCATION_LIFETIME_MS,
  })
  // The list is copied before it is frozen, so later changes to the caller's array can't reach the
  // verified result.
  return Object.freeze({ ...snapshot, revokedDeviceIds: Object.freeze([...ids]) })
}
