/*
 * Checks stored folder grants and derives from them the narrower shapes that different readers
 * need. parseGrantRecord turns unknown input into a record, and the other functions take that
 * record and either judge its state or copy some of its fields into a view, a mount or the
 * assistant's description. They keep no state and never change the record they are given.
 */
import { z } from 'zod'
import { CodedError } from '../../core/coded-error.ts'
import type { FolderGrantView } from '../../core/records/source-records.ts'
import { formatSchemaError } from '../../core/schema-checks.ts'
import type { FolderGrant } from './folder-grants.ts'

export const GRANT_SCHEMA_VERSION = 3

export type GrantMode = FolderGrant['mode']

/**
 * The loose object keeps keys that are not listed here, so parsing doesn't strip them. `status`
 * takes any string while `mode` takes just the two, so an unfamiliar status still parses and an
 * unfamiliar mode is refused.
 */
const grantRecordSchema = z.looseObject({
  schemaVersion: z.unknown().optional(),
  id: z.string(),
  localWorkspaceId: z.string().optional(),
  label: z.string(),
  hostPath: z.string(),
  guestPath: z.string(),
  mode: z.enum(['read', 'write']),
  platformAccessRef: z.string().nullish(),
  granted: z.boolean().optional(),
  status: z.string(),
  createdAt: z.string().nullish(),
  updatedAt: z.string().nullish(),
  revokedAt: z.string().nullish(),
  error: z.string().nullish(),
})

export type FolderGrantRecord = z.output<typeof grantRecordSchema>

export interface FolderGrantMount extends FolderGrant {
  platformAccessRef: string | null
}

/** A grant as the assistant sees it: where the folder lies on this computer is none of its business. */
export interface GrantedFolder {
  label: string
  guestPath: string
  mode: 'read-only' | 'read-write'
}

const WARNINGS: Record<GrantMode, string> = {
  write:
    'The app can read, change, rename, or delete files in this folder and can send their contents to arbitrary public internet services.',
  read: 'The app can read every accessible file in this folder and can send its contents to arbitrary public internet services. It cannot write through this grant.',
}

export function folderGrantWarning(mode: GrantMode): string {
  return WARNINGS[mode]
}

/**
 * Throws on a bad shape instead of returning null, with every complaint of the schema formatted
 * into one message.
 */
export function parseGrantRecord(stored: unknown): FolderGrantRecord {
  const record = grantRecordSchema.safeParse(stored)
  if (record.success) return record.data
  throw new CodedError('INVALID_FILE', `Folder grant is invalid: ${formatSchemaError(record.error)}`)
}

/**
 * The path depends on the id alone, so a grant keeps its place in the guest across remounts:
 * `ab-12` gives `/grants/ab12`.
 */
export function guestPathOf(grantId: string): string {
  return `/grants/${grantId.replaceAll('-', '')}`
}

export function isWithdrawn({ granted, status }: FolderGrantRecord): boolean {
  // Either sign is enough. A record without `granted` counts as granted, since only an explicit
  // false is tested; folderGrantView follows the same rule.
  return granted === false || status === 'revoked'
}

/** Mounted, or about to be. */
export function isActive(record: FolderGrantRecord): boolean {
  // The test works by exclusion, so a status that isn't named here counts as active.
  return !isWithdrawn(record) && record.status !== 'error' && record.status !== 'unavailable'
}

export function folderGrantView(record: FolderGrantRecord): FolderGrantView {
  const { id, localWorkspaceId, label, hostPath, guestPath, mode, status } = record
  // Absent optional values become null, and the platform reference is reduced to whether there is
  // one, so its text doesn't leave through this view.
  return {
    id,
    localWorkspaceId,
    label,
    hostPath,
    guestPath,
    mode,
    status: status as FolderGrantView['status'],
    granted: record.granted !== false,
    createdAt: record.createdAt ?? null,
    updatedAt: record.updatedAt ?? null,
    revokedAt: record.revokedAt ?? null,
    hasPlatformAccessReference: Boolean(record.platformAccessRef),
    error: record.error ?? null,
  }
}

export function folderGrantMount(record: FolderGrantRecord): FolderGrantMount {
  // The default replaces only undefined; a stored null passes through, so both end as null.
  const { id, hostPath, guestPath, mode, platformAccessRef = null } = record
  return { id, hostPath, guestPath, mode, platformAccessRef }
}

export function grantedFolder({ label, guestPath, mode }: FolderGrantRecord): GrantedFolder {
  return { label: label || 'Folder', guestPath, mode: mode === 'write' ? 'read-write' : 'read-only' }
}
