/*
 * Builds Recovery points and a Recovery status for tests, from defaults that the caller can
 * override.
 */
import type { AvailableRecoveryStatus, RecoveryPointView } from '../../host/core/records/recovery-records.ts'

/**
 * `ownerCreated` follows the kind, so passing `kind: 'automatic'` alone makes it false. Each call
 * gets a new random id.
 */
export function samplePoint(more: Partial<RecoveryPointView> = {}): RecoveryPointView {
  const { kind = 'manual' } = more
  const point = { id: crypto.randomUUID(), reason: 'user-requested', createdAt: '2026-03-01T09:00:00.000Z' }
  return { ...point, kind, ownerCreated: kind === 'manual', missingFiles: 0, ...more }
}

/**
 * The role decides the rest: a member gets `shared: true` and every capability false, an owner the
 * reverse. Overrides replace whole top-level fields, so a partial `storage` would lose its other
 * figures.
 */
export function sampleRecovery(more: Partial<AvailableRecoveryStatus> = {}): AvailableRecoveryStatus {
  const { role = 'owner', points = [] } = more
  const owner = role === 'owner'
  return {
    available: true,
    protection: {
      state: 'active',
      lastSuccessfulAt: points[0]?.createdAt ?? null,
      lastFailure: null,
      schedule: { daily: 14, weekly: 8, monthly: 12 },
    },
    storage: {
      usedBytes: 48_500_000,
      limitBytes: 2 ** 31,
      withinLimit: true,
      hostFreeBytes: 2 ** 36,
      hostFreeReserveBytes: 2 ** 31,
      hostFreeSpaceSafe: true,
    },
    role,
    shared: !owner,
    capabilities: {
      ...{ manage: owner, create: owner, delete: owner, export: owner },
      ...{ import: owner, openPrivateCopy: owner, publishShape: owner, restore: owner },
    },
    points,
    ...more,
  }
}
