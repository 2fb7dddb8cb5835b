import { existsSync } from 'node:fs'
import { KeyedQueue } from '../../core/async/keyed-queue.ts'
import { userError } from '../../core/coded-error.ts'
import type { WorkspaceAccessState } from '../../core/records/app-records.ts'
import type { WorkspaceEntry } from '../../workspaces/registry/workspace-registry.ts'
import { openWorkspaceMeshAuthority } from '../authority/load-authority.ts'
import type { WorkspaceMeshAuthority } from '../authority/workspace-authority.ts'
import type { DeviceIdentity } from '../device-identity.ts'
import type { ConnectClient } from './connect-client.ts'
import {
  classifyConnectError,
  connectDisposed,
  isConnectUnavailable,
  isRefusedForGood,
} from './connect-errors.ts'
import type { MembershipControl } from './connect-records.ts'
import { ControlRefresh, type RefreshContext, type RefreshedControl } from './control-refresh.ts'
import { ConnectAvailability } from './service-status.ts'
import {
  ACCESS_REMOVED,
  detachedAccessState,
  detachWorkspace,
  readDetachedAccess,
  workspaceAccessState,
} from './workspace-access.ts'

export interface PreparedAuthority {
  authority: WorkspaceMeshAuthority
  /** Null when Connect is offline and the authority is only what this device knows. */
  control: MembershipControl | null
}

/** Keeps each workspace's authority in step with Connect, one task at a time for each workspace. */
export class WorkspaceControl implements RefreshContext {
  readonly client: ConnectClient
  readonly identity: DeviceIdentity
  readonly now: () => number
  readonly service: ConnectAvailability
  /** By workspace, the devices that the owner has asked to remove without knowing them, as after a backup. */
  readonly askedRemovals = new Map<string, Set<string>>()
  readonly #chains = new KeyedQueue()
  readonly #authorities = new Map<string, WorkspaceMeshAuthority>()
  #disposed = false

  constructor({ client, identity, now }: Omit<RefreshContext, 'service'>) {
    this.client = client
    this.identity = identity
    this.now = now
    this.service = new ConnectAvailability(client)
  }

  async runWorkspaceControlTask<T>({ workspaceId }: WorkspaceEntry, task: () => Promise<T>): Promise<T> {
    if (this.#disposed) throw connectDisposed()
    return this.#chains.run(workspaceId, task)
  }

  /** The present one. Makes this device the owner of a workspace that has none yet, unless it joined that workspace. */
  localAuthority(entry: WorkspaceEntry): WorkspaceMeshAuthority {
    const known = this.#authorities.get(entry.localWorkspaceId)?.newest
    // In the trash, the file lies elsewhere.
    const isThere = known?.file === entry.paths.meshAuthorityPath && existsSync(known.file)
    const authority = isThere ? known : openWorkspaceMeshAuthority(entry, this.identity, this.now)
    this.#authorities.set(entry.localWorkspaceId, authority)
    return authority
  }

  prepare(entry: WorkspaceEntry): Promise<PreparedAuthority> {
    return this.withPrepared(entry, async (prepared) => prepared)
  }

  /** Prepares the authority and runs `task` with it, both as one task of the workspace's chain. */
  withPrepared<T>(entry: WorkspaceEntry, task: (prepared: PreparedAuthority) => Promise<T>): Promise<T> {
    return this.runWorkspaceControlTask(entry, async () => {
      this.#assertAttached(entry)
      if (!(await this.service.tryOnline()))
        return task({ authority: this.localAuthority(entry), control: null })
      const prepared = await this.#refresh(entry).catch((error) => {
        if (isConnectUnavailable(error)) this.service.goOffline(error)
        throw error
      })
      return task(prepared)
    })
  }

  /** Runs `task` on the workspace's chain with the prepared authority. Any device but the owner gets `refusal`. */
  async asOwner<T>(
    entry: WorkspaceEntry,
    refusal: Error,
    task: (authority: WorkspaceMeshAuthority) => Promise<T>,
  ): Promise<T> {
    if (this.localAuthority(entry).certificate.role !== 'owner') throw refusal
    await this.service.ensureOnline()
    return this.withPrepared(entry, ({ authority }) => task(authority))
  }

  refreshWorkspaceControl(entry: WorkspaceEntry): Promise<RefreshedControl> {
    return this.runWorkspaceControlTask(entry, async () => {
      this.#assertAttached(entry)
      return this.#refresh(entry)
    })
  }

  /** What a failed exchange with Connect means for this device's access. A failure that says nothing about it is rethrown. */
  accessAfter(entry: WorkspaceEntry, error: unknown): WorkspaceAccessState {
    const detached = readDetachedAccess(entry, this.identity.deviceId)
    if (detached) return detachedAccessState(detached)
    if (isConnectUnavailable(error)) {
      this.service.goOffline(error)
      return workspaceAccessState('WORKSPACE_CONTROL_UNAVAILABLE')
    }
    if (classifyConnectError(error) !== 'rejected') throw error
    const { certificate, workspace, connectPublicKeyPem } = this.localAuthority(entry)
    // A service with another key, as after the loss of the earlier one's file, knows none of its members.
    const isOtherService = connectPublicKeyPem !== null && connectPublicKeyPem !== this.service.signingKey
    if (certificate.role === 'owner' || isOtherService)
      return workspaceAccessState('WORKSPACE_CONTROL_REJECTED')
    const { deviceId } = this.identity
    return detachedAccessState(detachWorkspace(entry, { deviceId, epoch: workspace.epoch, now: this.now() }))
  }

  /** Refuses new tasks at once, and resolves when those that have begun are over. */
  async dispose(): Promise<void> {
    this.#disposed = true
    await this.#chains.settled()
  }

  #assertAttached(entry: WorkspaceEntry): void {
    if (readDetachedAccess(entry, this.identity.deviceId))
      throw userError('WORKSPACE_ACCESS_REMOVED', ACCESS_REMOVED)
  }

  /**
   * An owner's workspace is registered with Connect when Connect first says that it doesn't know it. Any other device is
   * shut out for good by that answer, so it must come twice.
   */
  async #refresh(entry: WorkspaceEntry): Promise<RefreshedControl> {
    const authority = this.localAuthority(entry)
    try {
      return await new ControlRefresh(this, entry, authority).refreshMembershipControl()
    } catch (error) {
      if (classifyConnectError(error) !== 'rejected') throw error
      // Past its first epoch a workspace has a history, which a new registration would lack.
      if (authority.certificate.role === 'owner' && authority.workspace.epoch === 1) {
        await this.client.createWorkspace(entry).catch((refusal) => {
          throw isRefusedForGood(refusal) ? error : refusal
        })
      }
      return new ControlRefresh(this, entry, this.localAuthority(entry)).refreshMembershipControl()
    }
  }
}
