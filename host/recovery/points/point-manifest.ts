/*
 * Describes a point's manifest and rebuilds one from untyped JSON. `parseRecoveryPointMetadata`
 * settles the version first and then copies field by field through the small parsers, which throw
 * on a wrong type, so unknown fields are dropped. What `syncIdentity` contains passes through
 * unchecked. Ids and digests are only checked to be text; `PointStore` and the file checks compare
 * them with what is on disk.
 */
import type { RecoverySourceFile } from '../../runtime/source/recovery-source.ts'
import { recoveryFailure } from '../recovery-failures.ts'
import { ensure, isTime, readInteger, readObject } from '../stored-values.ts'

export const RECOVERY_POINT_VERSION = 4
/**
 * The first character can't be a dot, which keeps the store's transient folders from counting as
 * points, and a slash can't occur at all, so an id stays a single path segment. `a-1` passes;
 * `.staging-a` and `a/b` don't.
 */
export const RECOVERY_POINT_ID_PATTERN = /^[A-Za-z0-9][\w-]*$/

/** What a point never holds, for whoever reads one. */
export const POINT_EXCLUSIONS = [
  'provider-auth',
  'global-model-catalogs',
  'global-skills',
  'device-identity',
  'host-folder-authority',
  'conversations',
  'diagnostics',
  'node_modules',
  'caches',
  'runtime-images',
]

export type RecoveryPointKind = 'manual' | 'automatic' | 'pre-destructive'

export interface PointState {
  /**
   * A state without this still parses, but `backupIdOf` then refuses the point as damaged.
   */
  backupId?: string
  rawSha256?: string | null
  contentSha256?: string | null
  /** Only in a shared app. Whoever uses it checks it. */
  syncIdentity?: unknown
  missingFiles?: number
}

export interface RecoveryPointManifest {
  version: typeof RECOVERY_POINT_VERSION
  id: string
  /**
   * Any text, since the parser doesn't hold it to `RecoveryPointKind`.
   */
  kind: string
  reason: string
  createdAt: string
  workspace: { localWorkspaceId?: string; workspaceId: string; name?: string }
  source: { files: RecoverySourceFile[] }
  /** Null for a point without app data. */
  state?: PointState | null
  preferences: { sha256: string }
  systemPackages: { sha256: string }
  exclusions: string[]
}

const record = (value: unknown) => readObject(value, 'Recovery metadata record is invalid')

function text(value: unknown): string {
  ensure(typeof value === 'string', 'Recovery metadata text is invalid')
  return value
}

function parseFile(value: unknown): RecoverySourceFile {
  const { path, bytes, sha256 } = record(value)
  return {
    path: text(path),
    bytes: readInteger(bytes, 'Recovery source size is invalid'),
    sha256: text(sha256),
  }
}

function parseWorkspace(value: unknown): RecoveryPointManifest['workspace'] {
  // The defaults make an absent field and a null one the same: both leave the key out of the
  // result.
  const { localWorkspaceId = null, workspaceId, name = null } = record(value)
  return {
    ...(localWorkspaceId !== null && { localWorkspaceId: text(localWorkspaceId) }),
    workspaceId: text(workspaceId),
    ...(name !== null && { name: text(name) }),
  }
}

function parseState(value: unknown): PointState | null {
  if (value === null) return null
  const { backupId = null, rawSha256, contentSha256, syncIdentity, missingFiles } = record(value)
  // Here null and absent stay distinct: a null digest is kept as null, and an absent one leaves no
  // key.
  const digest = (given: unknown) => (given === null ? null : text(given))
  return {
    ...(backupId !== null && { backupId: text(backupId) }),
    ...(rawSha256 !== undefined && { rawSha256: digest(rawSha256) }),
    ...(contentSha256 !== undefined && { contentSha256: digest(contentSha256) }),
    ...(syncIdentity !== undefined && { syncIdentity }),
    ...(missingFiles !== undefined && {
      missingFiles: readInteger(missingFiles, 'Recovery metadata count is invalid'),
    }),
  }
}

export function parseRecoveryPointMetadata(value: unknown): RecoveryPointManifest {
  const given = record(value)
  // Checked before the other fields, whose shape may differ in another version. Version 5 asks for
  // an update. Version 3 is incompatible, and so is a missing one, because `Number(undefined)` is
  // NaN and compares as false.
  if (given.version !== RECOVERY_POINT_VERSION) {
    const isNewer = Number(given.version) > RECOVERY_POINT_VERSION
    const message = 'Recovery point format is incompatible; use a new workspace data root'
    throw recoveryFailure(isNewer ? 'RECOVERY_NEEDS_UPDATE' : 'RECOVERY_POINT_INCOMPATIBLE', message)
  }
  const { files } = record(given.source)
  ensure(Array.isArray(files), 'Recovery source inventory is invalid')
  ensure(Array.isArray(given.exclusions), 'Recovery metadata is invalid')
  const createdAt = text(given.createdAt)
  ensure(isTime(createdAt), 'Recovery point timestamp is invalid')
  // An absent `state` must stay absent and not become null: `backupIdOf` reads null as a point
  // without app data, but absence as damage.
  return {
    version: RECOVERY_POINT_VERSION,
    id: text(given.id),
    kind: text(given.kind),
    reason: text(given.reason),
    createdAt,
    workspace: parseWorkspace(given.workspace),
    source: { files: files.map(parseFile) },
    ...(given.state !== undefined && { state: parseState(given.state) }),
    preferences: { sha256: text(record(given.preferences).sha256) },
    systemPackages: { sha256: text(record(given.systemPackages).sha256) },
    exclusions: given.exclusions.map(text),
  }
}
