/*
 * Defines the metadata record of a state backup and turns untyped JSON into it, or throws with a
 * message that tells which part was wrong. The parser checks field by field and builds a new
 * object, so unknown fields do not get through. A separate, looser check tells data of a newer
 * format from data that is merely broken, and works on a record that has not been parsed.
 * Summaries flatten a parsed record for callers and leave out the fields that are internal to
 * storage.
 */
import { plainObject } from '../../core/loose-values.ts'
import type { MICROSANDBOX_VERSION } from '../../runtime/sandbox/sandbox-assets.ts'
import { UUID_PATTERN } from '../../workspaces/paths.ts'
import { ensureKnown, recoveryFailure } from '../recovery-failures.ts'
import { ensure, isDigest, isTime, readInteger, readObject } from '../stored-values.ts'

export const BACKUP_ID_PATTERN = UUID_PATTERN
export const BACKUP_SCHEMA_VERSION = 3
/** Only backups of this runtime can be restored. */
export const STATE_RUNTIME_VERSION: `microsandbox@${typeof MICROSANDBOX_VERSION}` = 'microsandbox@0.7.8'
/**
 * Counted in UTF-16 code units, as `length` does: 240 passes and 241 is refused.
 */
export const MAX_REASON_LENGTH = 240
const STATE_BACKUP_KINDS = ['automatic', 'manual', 'pre-operation'] as const

export type StateBackupKind = (typeof STATE_BACKUP_KINDS)[number]

export interface BackupVolume {
  name: string
  diskFormat: string
  filesystem: string
  logicalBytes: number
  storedBytes: number
  /** Of the image's bytes, which every mount changes. */
  rawSha256: string
  /** Of the files inside it. */
  contentSha256: string
  /**
   * Absent when the record did not give it, which is different from a count of 0.
   */
  missingFiles?: number
}

export interface StateBackupMetadata {
  schemaVersion: typeof BACKUP_SCHEMA_VERSION
  id: string
  instanceId: string
  kind: StateBackupKind
  reason: string
  createdAt: string
  imageManifestDigest: string
  runtimeVersion: string
  volume: BackupVolume
}

export type StateBackupSummary = Omit<StateBackupMetadata, 'schemaVersion' | 'instanceId' | 'volume'> &
  Omit<BackupVolume, 'name'>

const NOT_A_RECORD = 'State backup metadata record is invalid'

/**
 * Refuses the empty string and any string with a NUL character, which file system calls do not
 * accept in a path.
 */
export function readName(value: unknown, message: string): string {
  ensure(typeof value === 'string' && value !== '' && !value.includes('\0'), message)
  return value
}

export function isBackupKind(value: unknown): value is StateBackupKind {
  // The cast is for the type checker alone, since `includes` on this tuple accepts just its
  // members; at run time any value may be compared.
  return STATE_BACKUP_KINDS.includes(value as StateBackupKind)
}

function parseVolume(value: unknown): BackupVolume {
  const given = readObject(value, NOT_A_RECORD)
  const volume: BackupVolume = {
    name: readName(given.name, 'State backup volume name is invalid'),
    diskFormat: readName(given.diskFormat, 'State backup disk format is invalid'),
    filesystem: readName(given.filesystem, 'State backup filesystem is invalid'),
    logicalBytes: readInteger(given.logicalBytes, 'State backup logical size is invalid', 1),
    storedBytes: readInteger(given.storedBytes, 'State backup stored size is invalid'),
    rawSha256: readName(given.rawSha256, 'State backup digest is invalid'),
    contentSha256: readName(given.contentSha256, 'State backup content digest is invalid'),
  }
  // `readName` has proved no more than non-empty strings, so the form of both digests is checked
  // here.
  ensure(
    isDigest(volume.rawSha256) && isDigest(volume.contentSha256),
    'State backup digest metadata is invalid',
  )
  // The key is left out rather than set to undefined, so a parsed record has the same keys as the
  // one it came from.
  if (given.missingFiles === undefined) return volume
  return { ...volume, missingFiles: readInteger(given.missingFiles, 'State backup missing files is invalid') }
}

/**
 * Numeric collation compares runs of digits as numbers: 0.7.10 counts as later than 0.7.8, though
 * plain text order would put it first. An equal version gives 0 and passes, and a name with
 * another prefix does not.
 */
const isEarlierRuntime = (runtime: string) =>
  runtime.startsWith('microsandbox@') &&
  runtime.localeCompare(STATE_RUNTIME_VERSION, 'en', { numeric: true }) <= 0

/** For the app data of an archive, before any other check: a newer version may have changed all else. */
export function refuseNewerBackup({ schemaVersion, runtimeVersion, volume }: Record<string, unknown>): void {
  const { diskFormat = 'raw', filesystem = 'ext4' } = plainObject(volume)
  // A missing schema version becomes NaN, and NaN > 3 is false, so absence does not count as
  // newer. A runtime version that is not a string is passed over as well, and a missing disk
  // format or filesystem takes the default above.
  const isNewer =
    Number(schemaVersion) > BACKUP_SCHEMA_VERSION ||
    (typeof runtimeVersion === 'string' && !isEarlierRuntime(runtimeVersion)) ||
    diskFormat !== 'raw' ||
    filesystem !== 'ext4'
  if (isNewer) throw recoveryFailure('RECOVERY_NEEDS_UPDATE', 'Recovery app data is in a newer format')
}

/**
 * The backup must belong to `instanceId`. Its runtime version and image digest need just be
 * non-empty here; restore and import call `isCompatible` for the rest.
 */
export function parseBackupMetadata(value: unknown, instanceId: string): StateBackupMetadata {
  const given = readObject(value, NOT_A_RECORD)
  ensureKnown(given.schemaVersion, BACKUP_SCHEMA_VERSION, 'State backup schema is unsupported')
  const id = readName(given.id, 'State backup identity is invalid')
  ensure(
    BACKUP_ID_PATTERN.test(id) && given.instanceId === instanceId,
    'State backup identity does not match this instance',
  )
  const { kind, reason } = given
  // Unlike the named fields, a reason may be empty.
  ensure(typeof reason === 'string' && reason.length <= MAX_REASON_LENGTH, 'State backup reason is invalid')
  const createdAt = readName(given.createdAt, 'State backup timestamp is invalid')
  ensure(isBackupKind(kind) && isTime(createdAt), 'State backup lifecycle metadata is invalid')
  return {
    schemaVersion: BACKUP_SCHEMA_VERSION,
    id,
    instanceId,
    kind,
    reason,
    createdAt,
    imageManifestDigest: readName(given.imageManifestDigest, 'State backup image digest is invalid'),
    runtimeVersion: readName(given.runtimeVersion, 'State backup runtime version is invalid'),
    volume: parseVolume(given.volume),
  }
}

export function summarizeBackup({ metadata }: { metadata: StateBackupMetadata }): StateBackupSummary {
  const { id, kind, reason, createdAt, imageManifestDigest, runtimeVersion } = metadata
  // Takes the volume's name out, so that the spread below does not put it in the summary.
  const { name: _, ...volume } = metadata.volume
  return { id, kind, reason, createdAt, ...volume, imageManifestDigest, runtimeVersion }
}
