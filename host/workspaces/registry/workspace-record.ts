/*
 * Defines what the registry file may hold and what counts as a name. The same visibility check
 * serves `visibleText`, which trims and refuses what a person typed, and the schemas, which check
 * what is read from the file. `workspaceIdentityView` then narrows a stored record to a few
 * fields.
 */
import { z } from 'zod'
import { isDesignPackId } from '../../core/app-config/design-pack-id.ts'
import { userError } from '../../core/coded-error.ts'
import type { WorkspaceIdentityView, WorkspaceRecord } from '../../core/records/app-records.ts'
import { SHA256_HEX_PATTERN } from '../../core/schema-checks.ts'
import { UUID_PATTERN } from '../paths.ts'

export const MAX_NAME = 120
export const MAX_DEVICE_NAME = 60
export const MAX_NAMED_DEVICES = 1000
export const MAX_REQUEST_ID = 128

const CONTROL = /[\u0000-\u001f\u007f]/

/**
 * Trims before it measures and looks for control characters. A tab at the edge therefore does no
 * harm, a tab between two letters is refused, and text of spaces alone has length 0 and fails.
 */
function isVisible(text: string, max: number): boolean {
  const trimmed = text.trim()
  return trimmed.length >= 1 && trimmed.length <= max && !CONTROL.test(trimmed)
}

/** The trimmed text, or the refusal that tells a person what a name may be. */
export function visibleText(value: unknown, max: number, label: string): string {
  // Anything but a string counts as empty, and so gets the same refusal as an empty name.
  const text = typeof value === 'string' ? value : ''
  if (!isVisible(text, max)) {
    throw userError('INVALID_INPUT', `${label} must contain 1-${max} visible characters`)
  }
  return text.trim()
}

const visible = (max: number) => z.string().refine((text) => isVisible(text, max))
/**
 * Here spaces at the edges are refused, where `visible` alone lets them stand in the file.
 */
const trimmedVisible = (max: number) => visible(max).refine((text) => text === text.trim())
const timestamp = z.string().refine((text) => !Number.isNaN(Date.parse(text)), 'must be an ISO timestamp')
const uuid = z.string().regex(UUID_PATTERN)
/**
 * A record without this field reads as revision 0, so any real change counts as newer.
 */
const revision = z.int().min(0).default(0)
const optionalTime = timestamp.nullable().default(null)

const workspaceRecordSchema = z.object({
  version: z.literal(2),
  localWorkspaceId: uuid,
  workspaceId: uuid,
  name: visible(MAX_NAME),
  nameRevision: revision,
  joined: z.boolean().default(false),
  deviceNames: z.record(z.string().regex(SHA256_HEX_PATTERN), trimmedVisible(MAX_DEVICE_NAME)).default({}),
  deviceNamesRevision: revision,
  lifecycle: z.enum(['active', 'trash']),
  sourceState: z.enum(['blank', 'shaped']),
  activeDesignPackId: z
    .string()
    .refine(isDesignPackId, 'is not a known design pack')
    .nullable()
    .default(null),
  joinRequestId: z.string().nullable().default(null),
  createdAt: timestamp,
  updatedAt: timestamp,
  lastOpenedAt: optionalTime,
  trashedAt: optionalTime,
  onboardingCompletedAt: optionalTime,
})

export const REGISTRY_VERSION = 2

/**
 * A file without `joinRequests` is still valid and reads as an empty list.
 */
export const workspaceRegistrySchema = z.object({
  version: z.literal(REGISTRY_VERSION),
  workspaces: z.array(workspaceRecordSchema),
  joinRequests: z
    .array(z.object({ requestId: trimmedVisible(MAX_REQUEST_ID), createdAt: timestamp }))
    .default([]),
})

/**
 * The type after parsing, in which fields with a default are always present.
 */
export type WorkspaceRegistryFile = z.output<typeof workspaceRegistrySchema>
export type JoinRequest = WorkspaceRegistryFile['joinRequests'][number]

/** What the window may know of an app's record. */
export function workspaceIdentityView(record: WorkspaceRecord): WorkspaceIdentityView {
  return {
    id: record.localWorkspaceId,
    name: record.name,
    canRename: !record.joined,
    onboardingComplete: record.onboardingCompletedAt !== null,
    sourceKind: 'managed',
  }
}
