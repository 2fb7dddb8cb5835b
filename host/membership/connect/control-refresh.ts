/*
 * Carries key changes between the owner, Connect and this device until the local authority and
 * Connect's control record name the same epoch. An owner first drives its unfinished transition
 * jobs through their states; then any device fetches the transitions after its own epoch, applies
 * them in order and acknowledges them. The steps share one authority field, which is replaced when
 * a transition is applied, so code must read it again after such a step. A refresh ends by
 * comparing both sides and fails if they differ.
 */
import { join } from 'node:path'
import type { WorkspaceKeyEpoch } from '../../../runtime/app-sync/protocol/membership.mts'
import type { MembershipTransition } from '../../../runtime/app-sync/protocol/membership-transition.mts'
import { userError } from '../../core/coded-error.ts'
import type { WorkspaceEntry } from '../../workspaces/registry/workspace-registry.ts'
import { CONTROL_JOBS_FOLDER } from '../authority/authority-file.ts'
import { applyMembershipTransition, holdsTransition, ownerEpochKey } from '../authority/epoch-transition.ts'
import {
  advanceMembershipTransitionJob,
  listTransitionJobPaths,
  type MembershipTransitionJob,
  readMembershipTransitionJob,
  unfinishedTransitionJobs,
} from '../authority/transition-jobs.ts'
import type { WorkspaceMeshAuthority } from '../authority/workspace-authority.ts'
import type { DeviceIdentity } from '../device-identity.ts'
import { type ConnectClient, TRANSITION_PAGE } from './connect-client.ts'
import { isRefusedForGood } from './connect-errors.ts'
import { type MembershipControl, unacknowledged } from './connect-records.ts'
import type { ConnectAvailability } from './service-status.ts'

export interface RefreshContext {
  client: ConnectClient
  service: ConnectAvailability
  identity: DeviceIdentity
  now: () => number
}

/**
 * The authority is a new object if a transition was applied. The mesh adapter compares it by
 * identity to learn that its key is out of date.
 */
export interface RefreshedControl {
  authority: WorkspaceMeshAuthority
  control: MembershipControl
}

export const transitionJobsFolder = ({ paths }: WorkspaceEntry) =>
  join(paths.workspaceRoot, CONTROL_JOBS_FOLDER)

/**
 * Brings one workspace's authority into agreement with Connect. All progress lives in the job files and the authority
 * file, so a refresh may be cut off at any step and repeated. It runs on the workspace's control chain.
 */
export class ControlRefresh {
  /** Why Connect refused the transitions that this refresh has abandoned, by their id. */
  readonly refusals = new Map<string, unknown>()
  readonly #context: RefreshContext
  readonly #client: ConnectClient
  readonly #workspaceId: string
  readonly #jobsFolder: string
  #authority: WorkspaceMeshAuthority

  constructor(context: RefreshContext, entry: WorkspaceEntry, authority: WorkspaceMeshAuthority) {
    this.#context = context
    this.#client = context.client
    this.#workspaceId = entry.workspaceId
    this.#jobsFolder = transitionJobsFolder(entry)
    this.#authority = authority
  }

  async refreshMembershipControl(): Promise<RefreshedControl> {
    // The owner's own jobs go first, so that a transition it prepared is committed and applied
    // here before later history is fetched.
    if (this.#authority.certificate.role === 'owner') await this.driveOwnerTransitionJobs()
    const control = await this.#catchUp()
    // Read after catching up, which may have replaced the object.
    const authority = this.#authority
    // Nothing from the control record, neither policy nor key, is taken over before both sides
    // agree.
    if (!agrees(authority, control)) {
      throw new Error('Local membership authority is stale or conflicts with Connect control state')
    }
    if (control.deliveryPolicy) authority.adoptDeliveryPolicy(control.deliveryPolicy)
    const { keyEpoch: epoch, transitionId, transitionDigest: digest } = control
    // Keeps the key already known when the service has none to offer.
    authority.connectPublicKeyPem = this.#context.service.signingKey ?? authority.connectPublicKeyPem
    authority.markControlChecked({ epoch, transitionId, digest })
    // This device was cut off between applying the transition and saying so, and the owner still waits.
    if (transitionId && digest && unacknowledged([this.#context.identity], control).length > 0) {
      await this.#client.acknowledgeMembershipTransition({
        workspaceId: this.#workspaceId,
        transitionId,
        digest,
      })
    }
    return { authority, control }
  }

  async driveOwnerTransitionJobs(): Promise<WorkspaceMeshAuthority> {
    for (const { path, job } of unfinishedTransitionJobs(this.#jobsFolder)) await this.#drive(path, job)
    return this.#authority
  }

  /**
   * Takes one job as far as it can go. The checks run in state order on the updated job, so a
   * single pass may lead from prepared to completed, while a job found halfway resumes at its
   * recorded state. An abandoned job matches none of the later checks.
   */
  async #drive(path: string, found: MembershipTransitionJob): Promise<void> {
    const { transition } = found
    const time = () => new Date(this.#context.now()).toISOString()
    let job = found
    if (job.state === 'prepared') {
      job = (await this.#commit(transition))
        ? advanceMembershipTransitionJob(path, job, 'connect-committed', { connectCommittedAt: time() })
        : advanceMembershipTransitionJob(path, job, 'abandoned')
    }
    if (job.state === 'connect-committed') {
      // If an earlier run was cut off after applying but before recording it, the epoch has
      // already moved on. Applying is then skipped, and the check below confirms that the
      // authority holds this very transition.
      if (this.#authority.workspace.epoch === transition.priorEpoch) this.#apply(transition, ownerKeyOf(job))
      if (!holdsTransition(this.#authority, transition)) {
        throw new Error('Local authority conflicts with a committed membership transition')
      }
      job = advanceMembershipTransitionJob(path, job, 'local-activated', { localActivatedAt: time() })
    }
    if (job.state === 'local-activated') {
      // Sent before the state is recorded, so a cut-off in between repeats the acknowledgement
      // instead of losing it.
      await this.#client.acknowledgeMembershipTransition(transition)
      job = advanceMembershipTransitionJob(path, job, 'awaiting-acks', { ownerAcknowledgedAt: time() })
    }
    if (job.state === 'awaiting-acks') {
      // Asks about this transition by id, as a newer one may be current by now.
      const waiting = unacknowledged(transition.members, await this.#control(transition.transitionId))
      // Revoked devices are not waited for. With nobody left waiting the condition holds at once;
      // otherwise the job stays in this state for the next refresh.
      if (waiting.every((deviceId) => this.#authority.revoked.has(deviceId))) {
        advanceMembershipTransitionJob(path, job, 'completed', { completedAt: time() })
      }
    }
  }

  /** False when Connect will never take the transition: left prepared, it would fail every later refresh. */
  async #commit(transition: MembershipTransition): Promise<boolean> {
    try {
      await this.#client.commitMembershipTransition({ transition })
    } catch (error) {
      if (!isRefusedForGood(error)) throw error
      // What was refused may be the repetition of a commit whose answer got lost.
      if ((await this.#control()).transitionId === transition.transitionId) return true
      // Kept for the caller, because the abandoned job itself does not record the reason.
      this.refusals.set(transition.transitionId, error)
      return false
    }
    return true
  }

  /**
   * Repeats until local and remote epochs meet. With epoch 3 here and 5 at Connect, a page with
   * the steps 3 to 4 and 4 to 5 is adopted, the control record then says 5, and the loop ends. It
   * may also return while still behind, which the comparison in the refresh turns into an error.
   */
  async #catchUp(): Promise<MembershipControl> {
    let emptyPages = 0
    for (;;) {
      const afterEpoch = this.#authority.workspace.epoch
      const page = await this.#client.pendingMembershipTransitions({
        workspaceId: this.#workspaceId,
        afterEpoch,
      })
      for (const transition of page) await this.#adopt(transition)
      const control = await this.#control()
      // A full page may have more behind it, even if the epochs already match. The epoch is read
      // anew because adopting has moved it.
      const behind = page.length >= TRANSITION_PAGE || control.keyEpoch > this.#authority.workspace.epoch
      // One empty page is a removal committed between the two requests; a second means that none will come.
      emptyPages = page.length === 0 ? emptyPages + 1 : 0
      if (!behind || emptyPages === 2) return control
    }
  }

  async #adopt(transition: MembershipTransition): Promise<void> {
    // Transitions form a chain, so one that doesn't start at the current epoch can't be applied.
    if (transition.priorEpoch !== this.#authority.workspace.epoch) {
      throw new Error('Membership control history is not adjacent to local authority')
    }
    const isOwn = transition.ownerDeviceId === this.#context.identity.deviceId
    // A transition made by another device gets no owner key here. Acknowledging comes after
    // applying, so a failure to apply leaves the owner waiting for this device.
    this.#apply(transition, isOwn ? this.#ownKey(transition) : null)
    await this.#client.acknowledgeMembershipTransition(transition)
  }

  /** A disk that was put back to a backup knows nothing of the removals since. */
  #ownKey(transition: MembershipTransition): WorkspaceKeyEpoch {
    // The job file is the first source of the key. Without one the key is sought through this
    // device's identity and the transition, and if that gives nothing the user is told that it is
    // lost.
    const job = this.#findJob(transition.transitionId)
    const key = job ? ownerKeyOf(job) : ownerEpochKey(this.#context.identity, transition)
    if (key) return key
    throw userError(
      'WORKSPACE_KEY_LOST',
      'This computer was put back to a backup from before a device was removed from this app. The key that the app got then is lost, so it no longer syncs here. Export a Recovery point, import it while another app is open, and share the new app.',
    )
  }

  #findJob(transitionId: string): MembershipTransitionJob | null | undefined {
    // Goes through all job files, finished ones too, but lazily: reading stops at the first match.
    const jobs = listTransitionJobPaths(this.#jobsFolder).values().map(readMembershipTransitionJob)
    return jobs.find((job) => job?.transition.transitionId === transitionId)
  }

  #apply(transition: MembershipTransition, ownerWorkspace: WorkspaceKeyEpoch | null): void {
    const [authority, { identity }] = [this.#authority, this.#context]
    // Uses the client's clock, while the job files are stamped with the context's.
    const now = this.#client.time()
    this.#authority = applyMembershipTransition({ authority, transition, identity, ownerWorkspace, now })
  }

  /**
   * Without an id this asks for the workspace's current control record.
   */
  #control(transitionId?: string): Promise<MembershipControl> {
    return this.#client.membershipControl({ workspaceId: this.#workspaceId, transitionId })
  }
}

/**
 * Also takes a missing job, and fails when there is no stored key rather than letting the owner go
 * on without one.
 */
function ownerKeyOf(job: MembershipTransitionJob | null | undefined): WorkspaceKeyEpoch {
  if (typeof job?.ownerWorkspaceKey !== 'string')
    throw new Error('Owner membership transition key is unavailable')
  // The stored key belongs to the epoch that the transition leads to, not to the one it replaces.
  const { workspaceId, newEpoch: epoch } = job.transition
  return { workspaceId, epoch, key: Buffer.from(job.ownerWorkspaceKey, 'base64url') }
}

function agrees(
  { workspace, verifiedTransition: last }: WorkspaceMeshAuthority,
  control: MembershipControl,
): boolean {
  const { keyEpoch, transitionId, transitionDigest } = control
  // An id without a digest, or the reverse, is never agreement, even if the epochs match.
  if (keyEpoch !== workspace.epoch || !transitionId !== !transitionDigest) return false
  // The epoch alone decides when Connect names no transition or none has been verified here.
  // Otherwise both id and digest must match: the same id with another digest is a conflict.
  return !transitionId || !last || (last.transitionId === transitionId && last.digest === transitionDigest)
}
