import { readMembershipTransitionJob, transitionJobPath } from './transition-jobs.ts'
import type { WorkspaceMeshAuthority } from './workspace-authority.ts'

/**
 * The devices that only Connect's word keeps out. They still hold the present key, and can read whatever reaches them:
 * a device is removed when the owner has changed the key without it.
 */
export function devicesOnlyBlocked(authority: WorkspaceMeshAuthority, jobsFolder: string): string[] {
  const { revoked, blocked, lastMembershipTransition: last } = authority
  const jobOf = (transitionId: string) =>
    readMembershipTransitionJob(transitionJobPath(jobsFolder, transitionId))
  // An authority file of an earlier version doesn't name those that the owner removed, and neither does Connect.
  const removed = last
    ? (last.revokedDeviceIds ??
      jobOf(last.transitionId)?.transition.revokedDeviceIds ?? [...revoked.difference(blocked)])
    : []
  return [...revoked].filter((deviceId) => !removed.includes(deviceId))
}
