import { setTimeout } from 'node:timers/promises'
import { z } from 'zod'
import { TimeSlice } from '../../../runtime/app-sync/store/time-slice.mts'
import { SingleFlight } from '../../core/async/single-flight.ts'
import { untilAborted } from '../../core/async/until-aborted.ts'
import { CodedError } from '../../core/coded-error.ts'
import { nonEmptyString, plainObject, tryParseJson } from '../../core/loose-values.ts'
import {
  peerSyncProtocol,
  type SyncCapability,
  syncCapability,
} from '../../mesh/app-bridge/sync-capability.ts'
import { type RevocationSnapshot, verifyRevocationSnapshot } from '../authority/revocation-snapshot.ts'
import type { ConnectClient } from './connect-client.ts'
import { connectDisposed } from './connect-errors.ts'
import { connectObject } from './connect-records.ts'

export interface MeshControl {
  currentEpoch?(): number
  currentGeneration?(): number
  assertCurrent?(): Promise<{ keyEpoch: number }>
}

export interface ConnectMeshAdapterOptions {
  client: ConnectClient
  workspaceId: string
  deviceId: string
  syncProtocol?: number
  connectPublicKeyPem?: string | null
  onRevoked?(deviceIds: readonly string[]): unknown
  onRevocationSnapshot?(snapshot: RevocationSnapshot): unknown
  mailboxDelivery?: () => boolean
  control?: MeshControl
  now?: () => number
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
  /** Whatever its sender uploaded; empty when that was not a JSON object. */
  envelope: Record<string, unknown>
}

const mailboxPage = z.object({
  entries: z.array(z.unknown()),
  nextCursor: z.string().nullable().default(null),
})
const mailboxEntry = z.looseObject({
  id: z.string(),
  workspaceId: z.string(),
  senderDeviceId: z.string(),
  envelope: z.string(),
})

/** What one workspace's Mesh needs of Connect, bound to the key epoch in which that Mesh was started. */
export class ConnectMeshAdapter {
  readonly mailboxDelivery: () => boolean
  readonly #options: ConnectMeshAdapterOptions
  readonly #client: ConnectClient
  readonly #workspaceId: string
  readonly #mountedEpoch: number
  readonly #capability: SyncCapability
  readonly #controlCheck = new SingleFlight<{ keyEpoch: number }>()
  readonly #disposal = new AbortController()

  constructor(options: ConnectMeshAdapterOptions) {
    if (!options.client || !options.workspaceId || !options.deviceId)
      throw new Error('Connect Mesh adapter is incomplete')
    this.mailboxDelivery = options.mailboxDelivery ?? (() => true)
    this.#options = options
    this.#client = options.client
    this.#workspaceId = options.workspaceId
    this.#mountedEpoch = options.control?.currentEpoch?.() ?? 1
    this.#capability = syncCapability(options.syncProtocol)
  }

  /** Fails the calls that still wait for an answer, and all later ones. */
  dispose(): void {
    this.#disposal.abort(connectDisposed())
  }

  assertControl(): Promise<{ keyEpoch: number }> {
    const { control } = this.#options
    const check = this.#controlCheck.run(async () => {
      if (!control?.assertCurrent) return { keyEpoch: this.#mountedEpoch }
      const answer = await control.assertCurrent()
      if ((control.currentEpoch?.() ?? 1) === this.#mountedEpoch) return answer
      throw new CodedError(
        'MESH_CONTROL_RESTART_REQUIRED',
        'Mesh is mounted with an obsolete membership epoch',
      )
    })
    return this.#answer(check)
  }

  async heartbeat(endpointInfo: object): Promise<Record<string, unknown>> {
    const { deviceId, workspaceId, connectPublicKeyPem, now = Date.now } = this.#options
    const kind = nonEmptyString(plainObject(endpointInfo).transport, 'iroh')
    const endpoint = { transport: { [kind]: endpointInfo }, capabilities: { sync: this.#capability } }
    const answer = connectObject(
      await this.#answer(this.#client.heartbeat({ ...this.#scope(), deviceId, endpoint })),
    )
    if (answer.revocations && connectPublicKeyPem) {
      const snapshot = verifyRevocationSnapshot(answer.revocations, {
        connectPublicKeyPem,
        workspaceId,
        now: now(),
      })
      await this.#options.onRevocationSnapshot?.(snapshot)
      await this.#options.onRevoked?.(snapshot.revokedDeviceIds)
    }
    return answer
  }

  async discover(): Promise<DiscoveredPeer[]> {
    const answer = await this.#answer(this.#client.discover(this.#scope()))
    if (!Array.isArray(answer)) throw new Error('Connect discovery response is malformed')
    return answer.map(connectObject).map(({ deviceId, endpoint }) => {
      if (typeof deviceId !== 'string') throw new Error('Connect peer device ID is invalid')
      const { transport } = connectObject(endpoint)
      return { deviceId, transport, syncProtocol: peerSyncProtocol(endpoint), capabilitySource: 'connect' }
    })
  }

  dataGenerationStatus(): Promise<unknown> {
    return this.#answer(this.#client.dataGenerationStatus({ workspaceId: this.#workspaceId }))
  }

  pendingDataGenerations(afterGeneration: number): Promise<unknown> {
    return this.#answer(
      this.#client.pendingDataGenerations({ workspaceId: this.#workspaceId, afterGeneration }),
    )
  }

  commitDataGeneration(certificate: unknown, baseline: unknown): Promise<unknown> {
    return this.#client.commitDataGeneration({ certificate, baseline })
  }

  acknowledgeDataGeneration({
    transitionId,
    digest,
    replicaIncarnationId,
  }: {
    transitionId: string
    digest: string
    replicaIncarnationId: string
  }): Promise<unknown> {
    const { workspaceId, deviceId } = this.#options
    return this.#client.acknowledgeDataGeneration({
      workspaceId,
      deviceId,
      transitionId,
      digest,
      replicaIncarnationId,
    })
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
      senderDeviceId: this.#options.deviceId,
      recipientDeviceId,
      envelope: Buffer.from(JSON.stringify(envelope)),
      idempotencyKey,
    })
    return this.#answer(upload)
  }

  async listMailboxPage({
    limit,
    cursor,
  }: {
    limit?: number
    cursor?: string | null
  } = {}): Promise<{ entries: MailboxEntry[]; nextCursor: string | null }> {
    const answer = await this.#answer(
      this.#client.listMailboxPage({ workspaceId: this.#workspaceId, limit, cursor }),
    )
    const page = mailboxPage.safeParse(connectObject(answer)).data
    if (!page) throw new Error('Connect mailbox page is malformed')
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

  #answer<T>(call: Promise<T>): Promise<T> {
    return untilAborted(call, this.#disposal.signal)
  }

  #scope() {
    const dataGeneration = this.#options.control?.currentGeneration?.() ?? 1
    return { workspaceId: this.#workspaceId, keyEpoch: this.#mountedEpoch, dataGeneration }
  }
}

function decodeMailboxEntry(value: unknown): MailboxEntry {
  const entry = mailboxEntry.safeParse(value).data
  if (!entry) throw new Error('Connect mailbox entry is malformed')
  // Junk is handed on, to be quarantined and acknowledged: failing the page would let one member block another's mail.
  return {
    ...entry,
    envelope: plainObject(tryParseJson(Buffer.from(entry.envelope, 'base64url').toString())),
  }
}
