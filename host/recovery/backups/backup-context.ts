import type { MaintenanceLease } from '../../runtime/disks/maintenance-lease.ts'
import { recoveryFailure } from '../recovery-failures.ts'
import { ensure } from '../stored-values.ts'
import type { StateBackup } from './backup-folder.ts'
import type { BackupAudit, BackupStorage } from './backup-storage.ts'
import type { HostLease } from './host-lease.ts'

export type StateDiskLease = Pick<
  MaintenanceLease,
  'captureTo' | 'restoreFrom' | 'commit' | 'rollback' | 'verify' | 'release'
>

/** The guest whose data disk is backed up. */
export interface ManagedStateBackend {
  withMaintenance<T>(
    operation: string,
    work: (lease: StateDiskLease) => Promise<T>,
    options?: { resume?: boolean },
  ): Promise<T>
  readStateContentDigest(): Promise<string>
}

/** What the operations of one backup service share. */
export interface BackupContext {
  instanceId: string
  imageManifestDigest: string
  runtimeVersion: string
  backend: ManagedStateBackend
  storage: BackupStorage
  hostLease: HostLease
  audit: BackupAudit
  now(): Date
  uuid(): string
}

/** The guest image is not compared: each computer builds its own, and it changes with Debian's packages. */
export function isCompatible({ runtimeVersion }: BackupContext, { metadata }: Pick<StateBackup, 'metadata'>) {
  return metadata.runtimeVersion === runtimeVersion
}

export async function findBackup({ storage }: BackupContext, id: string): Promise<StateBackup> {
  const { complete, damaged } = await storage.scan()
  const backup = complete.find((found) => found.id === id)
  const unknown = 'Unknown complete state backup'
  if (damaged.some((found) => found.id === id && found.newer))
    throw recoveryFailure('RECOVERY_NEEDS_UPDATE', unknown)
  ensure(backup, unknown)
  return backup
}
