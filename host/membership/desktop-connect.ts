/*
 * Gathers one device's dealings with shared workspaces behind a single object: opening them with
 * an authority and an access state, inviting, joining, approving and removing. Methods that take a
 * workspace accept a record, an entry or null, and #resolve turns that into a registry entry
 * before it goes to WorkspaceControl, the Connect client or a helper for members. The one
 * WorkspaceControl also serves the background removals. Calling initialize starts those removals,
 * and dispose ends them together with the control and the client.
 */
import { existsSync } from 'node:fs'
import { userError } from '../core/coded-error.ts'
import type { WorkspaceAccessState, WorkspaceRecord } from '../core/records/app-records.ts'
import type { SharingStatus } from '../core/records/sharing-records.ts'
import { syncCapability } from '../mesh/app-bridge/sync-capability.ts'
import type { WorkspaceEntry, WorkspaceRegistry } from '../workspaces/registry/workspace-registry.ts'
import type { WorkspaceMeshAuthority } from './authority/workspace-authority.ts'
import type { ConnectClient } from './connect/connect-client.ts'
import { classifyConnectError, WRONG_CLOCK } from './connect/connect-errors.ts'
import { ConnectMeshAdapter, type MeshCallbacks } from './connect/connect-mesh-adapter.ts'
import type { InviteResult, JoinResult } from './connect/connect-records.ts'
import { RemovalCoordinator, type RemovalPass } from './connect/removal-coordinator.ts'
import type { ConnectServiceStatus } from './connect/service-status.ts'
import {
  type DetachedAccessRecord,
  readDetachedAccess,
  storedRestriction,
  workspaceAccessState,
} from './connect/workspace-access.ts'
import { WorkspaceControl } from './connect/workspace-control.ts'
import type { DeviceIdentity } from './device-identity.ts'
import {
  commitJoinApproval,
  openJoinPackage,
  type PreparedJoinApproval,
  prepareJoinApproval,
} from './members/join-approval.ts'
import { setMailboxDelivery } from './members/mailbox-delivery.ts'
import { type RemovalResult, removeMember } from './members/member-removal.ts'
import { readSharingStatus } from './members/membership-status.ts'

/**
 * The constructor refuses to start without client, identity or registry. Without now the clock is
 * Date.now, and a missing removalIntervalMs is passed on as undefined, which leaves the interval
 * to the coordinator.
 */
export interface DesktopConnectOptions {
  client: ConnectClient
  identity: DeviceIdentity
  registry: Pick<WorkspaceRegistry, 'list' | 'get'>
  removalIntervalMs?: number
  now?: () => number
}

/**
 * The authority to run a workspace under, paired with the state whose runtimeAllowed says whether
 * it may run.
 */
export interface WorkspaceStanding {
  authority: WorkspaceMeshAuthority
  access: WorkspaceAccessState
}

/**
 * Null stands for no open workspace. Callers may pass it unchecked, because #resolve turns it into
 * an error.
 */
type Workspace = WorkspaceRecord | WorkspaceEntry | null

/** As when the identity under which the app was first opened has been lost. */
const notItsOwner = (cause: unknown) =>
  userError(
    'APP_OF_ANOTHER_IDENTITY',
    'Quorlin Connect doesn’t know this device as the app’s owner, so the app can’t be shared. Export a Recovery point, import it while another app is open, and share the new app.',
    { cause },
  )

/** This device's part in every shared workspace: who belongs to it, inviting and removing. One for each process. */
export class DesktopConnect {
  readonly client: ConnectClient
  readonly identity: DeviceIdentity
  readonly #registry: DesktopConnectOptions['registry']
  /**
   * One instance for the public methods and the removal passes, so that they share one service
   * state.
   */
  readonly #workspaces: WorkspaceControl
  readonly #removals: RemovalCoordinator<WorkspaceRecord>

  constructor({ client, identity, registry, removalIntervalMs, now = Date.now }: DesktopConnectOptions) {
    if (!client || !identity || !registry) throw new Error('Desktop Connect dependencies are incomplete')
    this.client = client
    this.identity = identity
    this.#registry = registry
    this.#workspaces = new WorkspaceControl({ client, identity, now })
    this.#removals = new RemovalCoordinator({
      // Read anew on each call, so workspaces added after construction are covered. Trashed ones
      // are included, so moving an app to the trash does not keep it out of the removals.
      records: () => registry.list({ includeTrash: true }),
      processRecord: (record) => this.#refreshIfOwned(this.#resolve(record)),
      intervalMs: removalIntervalMs,
    })
  }

  get serviceStatus(): ConnectServiceStatus {
    return this.#workspaces.service.status
  }

  /** Fails only with `CONNECT_IDENTITY_MISMATCH`. Every other method may be called while it still runs. */
  async initialize(): Promise<this> {
    // Awaited before start, so an identity mismatch leaves the coordinator unstarted. Being
    // offline does not: the coordinator starts all the same and can get to the removals later.
    const online = await this.#workspaces.service.tryOnline()
    this.#removals.start()
    // Not awaited, as a pass over the workspaces would hold up the start of the app.
    if (online) void this.#removals.run()
    return this
  }

  localAuthority(record: Workspace): WorkspaceMeshAuthority {
    return this.#workspaces.localAuthority(this.#resolve(record))
  }

  /** Fails for an app of an identity that this device has lost: whether that one was removed says nothing of this one. */
  workspaceAccess(record: Workspace): DetachedAccessRecord | null {
    const entry = this.#resolve(record)
    // Called for its failure alone, and its result is dropped. It has to come before the read,
    // which would otherwise look up this device's id in an app that belongs to a lost identity.
    this.localAuthority(entry)
    return readDetachedAccess(entry, this.identity.deviceId)
  }

  /** What this device knows without asking Connect: enough to open an app that is not shared. */
  localStanding(record: Workspace): WorkspaceStanding {
    const entry = this.#resolve(record)
    // A stored restriction wins. Without one the access is WORKSPACE_CONTROL_UNAVAILABLE and not
    // active, since only prepareWorkspaceForSession, after Connect has been asked, reports it as
    // active.
    return {
      authority: this.#workspaces.localAuthority(entry),
      access:
        storedRestriction(entry, this.identity.deviceId) ??
        workspaceAccessState('WORKSPACE_CONTROL_UNAVAILABLE'),
    }
  }

  /** Devices refuse what is sent at a wrong time. The person may have set the clock since Connect last answered. */
  async assertClock(): Promise<void> {
    // With a clock last known to be right, no request is made. The answer to status is not used
    // here: the call matters because the client may change clockIsWrong by it, which is then read
    // a second time.
    if (this.client.clockIsWrong) {
      await this.client.status().catch(() => {
        // Without an answer, the last one counts.
      })
    }
    if (this.client.clockIsWrong) throw userError('CLOCK_WRONG', WRONG_CLOCK)
  }

  /**
   * Unlike prepareWorkspaceForSession, this lets a failure of the preparation reach the caller.
   */
  async prepareWorkspace(record: Workspace): Promise<WorkspaceMeshAuthority> {
    return (await this.#workspaces.prepare(this.#resolve(record))).authority
  }

  /** Never fails because Connect is unreachable or refuses: the access state says so instead. */
  async prepareWorkspaceForSession(record: Workspace): Promise<WorkspaceStanding> {
    const entry = this.#resolve(record)
    // Stands outside the try, so a null record or an authority that can't be loaded still throws.
    // Only failures of the preparation below become an access state.
    const local = this.localStanding(entry)
    // When the local state already forbids running, it is the answer, and no preparation is tried.
    if (!local.access.runtimeAllowed) return local
    try {
      const { authority, control } = await this.#workspaces.prepare(entry)
      // Without a control there is nothing to confirm the access by, so the local state stays.
      return { authority, access: control ? workspaceAccessState('WORKSPACE_ACCESS_ACTIVE') : local.access }
    } catch (error) {
      const access = this.#workspaces.accessAfter(entry, error)
      // The refresh may have moved to a later epoch before it failed.
      return { authority: this.localAuthority(entry), access }
    }
  }

  /** For a Mesh that runs under this authority. */
  meshAdapter(
    record: Workspace,
    authority: WorkspaceMeshAuthority,
    callbacks: MeshCallbacks = {},
  ): ConnectMeshAdapter {
    // The authority is passed on as given and not loaded again, so the adapter gets the same
    // object as the Mesh.
    return new ConnectMeshAdapter(this.#workspaces, this.#resolve(record), authority, callbacks)
  }

  async createInvite(record: Workspace): Promise<InviteResult> {
    const entry = this.#resolve(record)
    const refusal = new Error('Only the workspace owner can invite devices')
    const invited = this.#workspaces.asOwner(entry, refusal, () => this.client.createInvite(entry))
    // A rejection means that Connect does not accept this device as owner, although it acted as
    // one here. It becomes APP_OF_ANOTHER_IDENTITY with the original error as cause, and other
    // errors pass unchanged.
    const invite = await invited.catch((error) => {
      throw classifyConnectError(error) === 'rejected' ? notItsOwner(error) : error
    })
    if (!invite.expiresAt) return invite
    // Connect goes by its own clock, and the window by this computer's.
    const lifetimeMs = Date.parse(invite.expiresAt) - this.client.time()
    // If Connect's clock says 12:00 and the invite ends at 12:10, 600000 ms are left. On a
    // computer whose clock says 11:57 the result is 12:07, so a countdown there still shows ten
    // minutes.
    return { ...invite, expiresAt: new Date(this.#workspaces.now() + lifetimeMs).toISOString() }
  }

  async redeemCode(code: string): Promise<JoinResult> {
    // Space around a pasted code is cut off, as it would otherwise be sent as part of the token.
    return this.client.redeemInvite({ token: code.trim(), capabilities: { sync: syncCapability() } })
  }

  async joinStatus(requestId: string): Promise<JoinResult> {
    return this.client.joinStatus({ requestId })
  }

  /**
   * The result is to be handed to commitJoinApproval for the same workspace. With two calls, a
   * caller can stop in between.
   */
  async prepareJoinApproval(record: Workspace, requestId: string): Promise<PreparedJoinApproval> {
    return prepareJoinApproval(this.#workspaces, this.#resolve(record), requestId)
  }

  async commitJoinApproval(record: Workspace, prepared: PreparedJoinApproval) {
    return commitJoinApproval(this.#workspaces, this.#resolve(record), prepared)
  }

  /**
   * Needs no workspace, only the request's id and this device's identity. A failure to get online
   * ends the call before the package is fetched.
   */
  async consumeJoinPackage(requestId: string) {
    await this.#workspaces.service.ensureOnline()
    return openJoinPackage(await this.client.fetchJoinPackage({ requestId }), this.identity)
  }

  async removeMember(record: Workspace, deviceId: string): Promise<RemovalResult> {
    return removeMember(this.#workspaces, this.#resolve(record), deviceId)
  }

  async setMailboxDelivery(record: Workspace, enabled: boolean): Promise<{ mailboxDelivery: boolean }> {
    return setMailboxDelivery(this.#workspaces, this.#resolve(record), enabled)
  }

  async status(record: Workspace): Promise<SharingStatus> {
    return readSharingStatus(this.#workspaces, this.#resolve(record))
  }

  /**
   * Runs a pass without waiting for the interval, and gives its result to the caller, which
   * initialize does not.
   */
  processPendingRemovals(): Promise<RemovalPass> {
    return this.#removals.run()
  }

  async dispose(): Promise<void> {
    // Both begin to end before the client goes, but are awaited only after it. Awaiting them first
    // could mean waiting for a request that the client still has under way.
    const ending = [this.#workspaces.dispose(), this.#removals.dispose()]
    this.client.dispose()
    await Promise.all(ending)
  }

  /**
   * An entry is told from a record by its paths and used as it is, while a record is looked up by
   * localWorkspaceId. The error for null is thrown at once by the synchronous methods and is a
   * rejection from the async ones.
   */
  #resolve(record: Workspace): WorkspaceEntry {
    if (!record) throw new Error('No workspace is open')
    return 'paths' in record ? record : this.#registry.get(record.localWorkspaceId)
  }

  async #refreshIfOwned(entry: WorkspaceEntry): Promise<void> {
    // The file is looked for first, so a workspace without a stored authority is skipped before
    // localAuthority is called for it. Where this device is not the owner, the pass does nothing.
    if (
      existsSync(entry.paths.meshAuthorityPath) &&
      this.localAuthority(entry).certificate.role === 'owner'
    ) {
      await this.#workspaces.refreshWorkspaceControl(entry)
    }
  }
}
