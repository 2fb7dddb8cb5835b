/*
 * Turns facts that the caller has gathered already into the one status object for a client;
 * nothing is read from the disk here. `describeRecovery` sets the damaged points apart first,
 * because both the last success and the tiers that `viewOf` works out count sound points alone,
 * while the list itself still shows the damaged ones.
 */
import type {
  AvailableRecoveryStatus,
  RecoveryPointView,
  RecoveryRole,
} from '../../core/records/recovery-records.ts'
import type { StorageUsage } from '../backups/backup-storage.ts'
import { RECOVERY_TIER_COUNTS, recoveryPointTier } from '../retention/retention-plan.ts'
import type { RecoveryPointSummary } from './point-summary.ts'

interface StatusFacts {
  points: RecoveryPointSummary[]
  usage: StorageUsage
  lastFailure: AvailableRecoveryStatus['protection']['lastFailure']
  role: RecoveryRole
  shared: boolean
  canRunApps: boolean
}

/**
 * Drops `stateBackupId` from what is shown. A damaged point, or one without a tier, gets no `tier`
 * key at all instead of an undefined one.
 */
function viewOf(point: RecoveryPointSummary, sound: RecoveryPointSummary[]): RecoveryPointView {
  const { stateBackupId: _, ...shown } = point
  const tier = point.damaged ? undefined : recoveryPointTier(point, sound)
  return { ...shown, ownerCreated: point.kind === 'manual', ...(tier && { tier }) }
}

export function describeRecovery({
  points,
  usage,
  lastFailure,
  role,
  shared,
  canRunApps,
}: StatusFacts): AvailableRecoveryStatus {
  // Keeps the order of `points`, so `sound[0]` is the latest success as long as the caller passes
  // the newest first.
  const sound = points.filter(({ damaged }) => !damaged)
  const owner = role === 'owner'
  const ownerOfRunningApp = owner && canRunApps
  return {
    available: true,
    protection: {
      state: usage.protectionState,
      lastSuccessfulAt: sound[0]?.createdAt ?? null,
      lastFailure,
      schedule: RECOVERY_TIER_COUNTS,
    },
    storage: {
      usedBytes: usage.totalStoredBytes,
      limitBytes: usage.quotaBytes,
      withinLimit: usage.withinQuota,
      hostFreeBytes: usage.hostFreeBytes,
      hostFreeReserveBytes: usage.hostFreeReserveBytes,
      hostFreeSpaceSafe: usage.hostFreeSpaceSafe,
    },
    role,
    shared,
    capabilities: {
      manage: owner,
      create: ownerOfRunningApp,
      delete: owner,
      export: owner,
      import: ownerOfRunningApp,
      openPrivateCopy: owner,
      publishShape: owner,
      restore: ownerOfRunningApp,
    },
    points: points.map((point) => viewOf(point, sound)),
  }
}
