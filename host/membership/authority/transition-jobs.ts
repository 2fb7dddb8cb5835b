import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { MembershipTransition } from '../../../runtime/app-sync/protocol/membership-transition.mts'
import { hasErrorCode } from '../../core/coded-error.ts'
import { advanceDurableState, type DurableState, isDurableState } from '../../core/durable-state-machines.ts'
import { writeJsonAtomic } from '../../core/files/json-file.ts'
import { plainObject } from '../../core/loose-values.ts'
import { assertMembershipTransitionFields } from './epoch-transition.ts'

const JOB_FILE = /^membership-[A-Za-z0-9._:-]+\.secret\.json$/
const INVALID_JOB = 'Membership transition job is invalid'
const UNREADABLE_JOB = 'Membership transition job is unreadable'

type StepTimes = Partial<
  Record<'connectCommittedAt' | 'localActivatedAt' | 'ownerAcknowledgedAt' | 'completedAt', string>
>

/** The owner's durable record of one removal, from before Connect hears of it until every member has followed. */
export interface MembershipTransitionJob extends StepTimes {
  state: DurableState<'membershipEpoch'>
  workspaceId: string
  removedDeviceId: string
  transition: MembershipTransition
  /** The new epoch's key, base64url. */
  ownerWorkspaceKey: string
  preparedAt: string
}

export function transitionJobPath(folder: string, transitionId: string): string {
  return join(folder, `membership-${transitionId}.secret.json`)
}

export function listTransitionJobPaths(folder: string): string[] {
  const names = existsSync(folder) ? readdirSync(folder) : []
  return names
    .filter((name) => JOB_FILE.test(name))
    .sort()
    .map((name) => join(folder, name))
}

export function writeMembershipTransitionJob(path: string, job: MembershipTransitionJob): void {
  if (!path || !job.transition.transitionId || !job.state) throw new Error(INVALID_JOB)
  writeJsonAtomic(path, { version: 1, ...job, updatedAt: new Date().toISOString() })
}

export function parseMembershipTransitionJob(value: unknown): MembershipTransitionJob {
  const { version, state, transition } = plainObject(value)
  if (version !== 1 || !isDurableState('membershipEpoch', state)) throw new Error(INVALID_JOB)
  assertMembershipTransitionFields(transition)
  return value as MembershipTransitionJob
}

export function readMembershipTransitionJob(path: string): MembershipTransitionJob | null {
  let value: unknown
  try {
    value = JSON.parse(readFileSync(path, 'utf8'))
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return null
    // No cause: a parser's message quotes the text, which holds the workspace key.
    throw new Error(UNREADABLE_JOB)
  }
  return parseMembershipTransitionJob(value)
}

/** Ended jobs are kept for ever and each holds a whole roster: they are read once, not at every control check. */
const endedJobs = new Set<string>()

export function* unfinishedTransitionJobs(
  folder: string,
): Generator<{ path: string; job: MembershipTransitionJob }> {
  for (const path of listTransitionJobPaths(folder)) {
    const job = endedJobs.has(path) ? null : readMembershipTransitionJob(path)
    if (job?.state === 'completed' || job?.state === 'abandoned') endedJobs.add(path)
    else if (job) yield { path, job }
  }
}

export function advanceMembershipTransitionJob(
  path: string,
  job: MembershipTransitionJob,
  nextState: MembershipTransitionJob['state'],
  times: StepTimes = {},
): MembershipTransitionJob {
  const advanced = { ...job, ...times, state: advanceDurableState('membershipEpoch', job.state, nextState) }
  // The app was deleted or moved to the trash meanwhile, and a write would bring its folder back.
  if (!existsSync(path)) throw new Error(UNREADABLE_JOB)
  writeMembershipTransitionJob(path, advanced)
  return advanced
}
