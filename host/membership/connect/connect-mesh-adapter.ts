import { setTimeout } from 'node:timers/promises'
import { z } from 'zod'
import { mailboxDeliveryAllowed } from '../../../runtime/app-sync/protocol/delivery-policy.mts'
import { nestedTooDeep } from '../../../runtime/app-sync/protocol.mts'
import { TimeSlice } from '../../../runtime/app-sync/store/time-slice.mts'
import { SingleFlight } from '../../core/async/single-flight.ts'
import { untilAborted } from '../../core/async/until-aborted.ts'
import { CodedError, errorMessage, hasErrorCode } from '../../core/coded-error.ts'
import { nonEmptyString, plainObject, tryParseJson } from '../../core/loose-values.ts'
import type { WorkspaceAccessState } from '../../core/records/app-records.ts'
import { peerSyncProtocol, syncCapability } from '../../mesh/app-bridge/sync-capability.ts'
import type { WorkspaceEntry } from '../../workspaces/registry/workspace-registry.ts'
import type { WorkspaceMeshAuthority } from '../authority/workspace-authority.ts'
import { classifyConnectError, connectDisposed } from './connect-errors.ts'
import type { MembershipControl } from './connect-records.ts'
import type { WorkspaceControl } from './workspace-control.ts'

export interface MeshCallbacks {
  /** The workspace has got a new key, under which the Mesh must be built anew. */
  onMembershipTransition?(): unknown
  onAccessRemoved?(access: WorkspaceAccessState): unknown
  /** Connect lets members in again that it had shut out. */
  onBlocksLifted?(): unknown
  currentGeneration?(): number
}

export interface DiscoveredPeer {
  deviceId: string
  transport: unknown
  syncProtocol: number | null
  capabilitySource: 'connect'
}

export interface MailboxEntry {
  id: string
  workspaceId: string
  senderDeviceId: string
  /** Whatever its sender uploaded; empty when that was not a JSON object, or one that is nested too deeply. */
  envelope: Record<string, unknown>
}

const mailboxEntry = z.looseObject({
  id: z.string(),
  workspaceId: z.string(),
  senderDeviceId: z.string(),
  envelope: z.string(),
})

/** What one workspace's Mesh needs of Connect, bound to the key under which that Mesh runs. */
export class ConnectMeshAdapter {
  readonly #workspaces: WorkspaceControl
  readonly #entry: WorkspaceEntry
  readonly #callbacks: MeshCallbacks
  readonly #authority: WorkspaceMeshAuthority
  readonly #controlCheck = new SingleFlight<MembershipControl>()
  readonly #disposal = new AbortController()

  constructor(
    workspaces: WorkspaceControl,
    entry: WorkspaceEntry,
    authority: WorkspaceMeshAuthority,
    callbacks: MeshCallbacks,
  ) {
    this.#workspaces = workspaces
    this.#entry = entry
    this.#authority = authority
    this.#callbacks = callbacks
  }

  /** Fails the calls that still wait for an answer, and all later ones. */
  dispose(): void {
    this.#disposal.abort(connectDisposed())
  }

  /** Connect's time as of its last answer, and this device's own before the first. */
  time(): number {
    return this.#client.time()
  }

  /** Fails when this device has lost its access, or when the workspace has got a new key since the Mesh was started. */
  assertControl(): Promise<MembershipControl> {
    return this.#answer(this.#controlCheck.run(() => this.#checkControl()))
  }

  /** Tells Connect where this device is. The answer has the list of those that Connect shuts out. */
  async heartbeat(endpointInfo: object): Promise<void> {
    const kind = nonEmptyString(plainObject(endpointInfo).transport, 'iroh')
    const endpoint = { transport: { [kind]: endpointInfo }, capabilities: { sync: syncCapability() } }
    const { deviceId } = this.#workspaces.identity
    const heartbeat = this.#client.heartbeat({ ...this.#scope(), deviceId, endpoint })
    const { revocations } = await this.#underKey(heartbeat)
    if (!revocations || !this.#authority.connectPublicKeyPem) return
    try {
      this.#authority.applyRevocations(revocations)
    } catch (error) {
      // A list that is older than the last blocks nobody. Failing would let one wrong number end all sync.
      if (!hasErrorCode(error, 'CONNECT_AUTHORITY_STALE')) await this.#detachIfRejected(error)
    }
    if (this.#authority.liftBlocks(revocations)) this.#callbacks.onBlocksLifted?.()
  }

  async discover(): Promise<DiscoveredPeer[]> {
    const peers = await this.#underKey(this.#client.discover(this.#scope()))
    return peers.map(({ deviceId, endpoint }) => ({
      deviceId,
      transport: endpoint.transport,
      syncProtocol: peerSyncProtocol(endpoint),
      capabilitySource: 'connect',
    }))
  }

  dataGenerationStatus(): Promise<unknown> {
    return this.#answer(this.#client.dataGenerationStatus(this.#entry))
  }

  pendingDataGenerations(afterGeneration: number): Promise<unknown> {
    const { workspaceId } = this.#entry
    return this.#answer(this.#client.pendingDataGenerations({ workspaceId, afterGeneration }))
  }

  commitDataGeneration(certificate: unknown, baseline: unknown): Promise<unknown> {
    return this.#client.commitDataGeneration({ certificate, baseline })
  }

  acknowledgeDataGeneration(acknowledgement: {
    transitionId: string
    digest: string
    replicaIncarnationId: string
  }): Promise<unknown> {
    const { workspaceId } = this.#entry
    const { deviceId } = this.#workspaces.identity
    return this.#client.acknowledgeDataGeneration({ ...acknowledgement, workspaceId, deviceId })
  }

  /** As the owner's policy has it at this moment. */
  mailboxDelivery(): boolean {
    return mailboxDeliveryAllowed(this.#authority.newest.deliveryPolicy)
  }

  async uploadMailbox({
    recipientDeviceId,
    envelope,
    idempotencyKey,
  }: {
    recipientDeviceId: string
    envelope: unknown
    idempotencyKey: string
  }): Promise<unknown> {
    if (!this.mailboxDelivery()) {
      throw new CodedError(
        'MAILBOX_DELIVERY_OFF',
        'The owner turned off delivery through Quorlin Connect for this app',
      )
    }
    const upload = this.#client.uploadMailbox({
      ...this.#scope(),
      senderDeviceId: this.#workspaces.identity.deviceId,
      recipientDeviceId,
      envelope: Buffer.from(JSON.stringify(envelope)),
      idempotencyKey,
    })
    return this.#underKey(upload)
  }

  async listMailboxPage({
    limit,
    cursor,
  }: {
    limit?: number
    cursor?: string | null
  } = {}): Promise<{ entries: MailboxEntry[]; nextCursor: string | null }> {
    const { workspaceId } = this.#entry
    const page = await this.#answer(this.#client.listMailboxPage({ workspaceId, limit, cursor }))
    // A page holds megabytes: parsing it, decoding it and the caller's storing it must not add up in one turn.
    const entries: MailboxEntry[] = []
    await setTimeout()
    const slice = new TimeSlice()
    for (const entry of page.entries) {
      if (slice.used) await slice.next()
      entries.push(decodeMailboxEntry(entry))
    }
    await setTimeout()
    return { entries, nextCursor: page.nextCursor }
  }

  acknowledgeMailbox(ids: readonly string[]): Promise<unknown> {
    return this.#answer(this.#client.acknowledgeMailbox({ ids }))
  }

  get #client() {
    return this.#workspaces.client
  }

  #answer<T>(call: Promise<T>): Promise<T> {
    return untilAborted(call, this.#disposal.signal)
  }

  /** The refusal of a call that names the key may be the first that this device hears of a new one. */
  async #underKey<T>(call: Promise<T>): Promise<T> {
    return this.#answer(call).catch(async (error) => {
      if (hasErrorCode(error, 'MESH_CONTROL_RESTART_REQUIRED')) await this.assertControl()
      throw error
    })
  }

  #scope() {
    const dataGeneration = this.#callbacks.currentGeneration?.() ?? 1
    return { workspaceId: this.#entry.workspaceId, keyEpoch: this.#authority.workspace.epoch, dataGeneration }
  }

  async #checkControl(): Promise<MembershipControl> {
    const { authority, control } = await this.#workspaces
      .refreshWorkspaceControl(this.#entry)
      .catch((error) => this.#detachIfRejected(error))
    if (authority === this.#authority) return control
    await this.#callbacks.onMembershipTransition?.()
    throw new CodedError(
      'MESH_CONTROL_RESTART_REQUIRED',
      'Workspace membership epoch changed; restarting Mesh before remote synchronization',
    )
  }

  async #detachIfRejected(error: unknown): Promise<never> {
    if (classifyConnectError(error) !== 'rejected' && !hasErrorCode(error, 'WORKSPACE_ACCESS_REMOVED'))
      throw error
    const access = this.#workspaces.accessAfter(this.#entry, error)
    if (!access.detached) throw error
    await this.#callbacks.onAccessRemoved?.(access)
    throw new CodedError('WORKSPACE_ACCESS_REMOVED', errorMessage(error))
  }
}

function decodeMailboxEntry(value: unknown): MailboxEntry {
  const entry = mailboxEntry.safeParse(value).data
  if (!entry) throw new Error('Connect mailbox entry is malformed')
  // Junk is handed on, to be quarantined and acknowledged: failing the page would let one member block another's mail.
  const envelope = plainObject(tryParseJson(Buffer.from(entry.envelope, 'base64url').toString()))
  return { ...entry, envelope: nestedTooDeep(envelope) ? {} : envelope }
}
