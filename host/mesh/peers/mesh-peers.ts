import { isSafeInteger, timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import { SYNC_PROTOCOL_VERSION } from '../../../runtime/app-sync/protocol.mts'
import { setAsidePeer } from '../database/set-aside.ts'
import type { MeshService } from '../mesh-service.ts'
import type { TransportPeer } from '../transport/sync-transport.ts'
import { type MeshMessage, PeerLink } from './peer-link.ts'

/** History is kept for a member this long after the last contact. */
export const MESH_ACTIVE_MEMBER_MS = 30 * 86_400_000

/** What is known of another member, and the way to it. */
export interface MeshPeer extends TransportPeer {
  deviceId: string
  syncProtocol: number | null
  capabilitySource: string | null
  firstKnownAt: string | null
  lastCompatibleAt: string | null
  /** The peer was away for so long that the history it needs may be gone. */
  repairRequired: boolean
  updatedAt: string
  readonly link: PeerLink
  /** It has said that it can take no edits at present. */
  closed?: boolean
}

export type PeerProtocolState = Omit<MeshPeer, keyof TransportPeer | 'link' | 'closed'> & {
  deviceId: string
  compatible: boolean
}

/** The other members, as the authority has them: what they speak, what they can take, and the way to each. */
export class MeshPeers {
  readonly #mesh: MeshService
  /** Those that were asked for since the Mesh was built, also when they are members no longer. */
  readonly #met = new Map<string, MeshPeer>()

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  has(deviceId: string): boolean {
    return deviceId !== this.#mesh.identity.deviceId && this.#mesh.authority.members.has(deviceId)
  }

  get(deviceId: string): MeshPeer | undefined {
    return this.has(deviceId)
      ? this.#met.getOrInsertComputed(deviceId, () => this.#recall(deviceId))
      : undefined
  }

  ids(): string[] {
    return [...this.#mesh.authority.members.keys()].filter((deviceId) => this.has(deviceId))
  }

  all(): MeshPeer[] {
    return this.ids().map((deviceId) => this.recipient(deviceId))
  }

  get count(): number {
    return this.ids().length
  }

  /** The member that a message may be addressed to. */
  recipient(deviceId: string): MeshPeer {
    const member = this.get(deviceId)
    if (!member) throw new Error('Mesh recipient is not an active member')
    return member
  }

  async sendDirect(deviceId: string, message: MeshMessage, patienceMs?: number): Promise<void> {
    await this.recipient(deviceId).link.send(message, patienceMs)
  }

  /** Call when the authority has got a certificate, with what its device speaks. */
  memberAdded(deviceId: string, syncProtocol: unknown, capabilitySource: string): void {
    const { remoteAuthority, transportLife, presence, inbound, report, defer } = this.#mesh
    remoteAuthority.refreshAuthority()
    inbound.wake()
    const peer = this.get(deviceId)
    if (!peer) return
    const isNew = peer.syncProtocol === null
    this.recordCapability(deviceId, syncProtocol, capabilitySource)
    // Only Connect knows where a new member can be dialled.
    if (isNew || !transportLife.started)
      defer(() => transportLife.ensureTransportStarted().then(() => this.#mesh.refreshAnew()))
    defer(() => presence.introduceSelf(deviceId), report.noteError)
  }

  /** Ends what still goes on with devices that Connect has blocked. When the owner removes one, a new Mesh is built. */
  endWithBlocked(reason: string): void {
    const { db, remoteAuthority, transport, snapshotTransfers, files } = this.#mesh
    for (const deviceId of this.#blocked()) {
      db.transaction(() => {
        setAsidePeer(this.#mesh, deviceId, reason)
        snapshotTransfers.retirePeer(deviceId)
      })
      this.#met.delete(deviceId)
      remoteAuthority.refreshAuthority()
      transport.disconnect?.(deviceId)
      files?.abortPeer(deviceId)
      this.#mesh.emit('peer-revoked', { deviceId, reason })
    }
  }

  online(): MeshPeer[] {
    return this.#where(({ link }) => link.online)
  }

  onlineCount(): number {
    return this.online().length
  }

  protocolCurrent(deviceId: string): boolean {
    return this.get(deviceId)?.syncProtocol === SYNC_PROTOCOL_VERSION
  }

  repairRequired(deviceId: string): boolean {
    return this.get(deviceId)?.repairRequired ?? false
  }

  compatible(deviceId: string): boolean {
    return this.protocolCurrent(deviceId) && !this.repairRequired(deviceId)
  }

  /** True when the peer was closed until now. */
  noteClosed(deviceId: string, closed: unknown): boolean {
    const member = this.get(deviceId)
    const opened = member?.closed === true && closed !== true
    if (member) member.closed = closed === true
    return opened
  }

  /** What an online peer can't take would be sent in vain, again and again. One that is away gets it by the mailbox. */
  takesOperations(deviceId: string): boolean {
    const member = this.get(deviceId)
    return this.compatible(deviceId) && !(member?.closed && member.link.online)
  }

  upgradeRequiredCount(): number {
    return this.#where(({ deviceId }) => !this.protocolCurrent(deviceId)).length
  }

  repairRequiredCount(): number {
    return this.#where(({ repairRequired }) => repairRequired).length
  }

  /** Returns whether the peer is compatible now. */
  recordCapability(deviceId: string, protocol: unknown, source?: string | null): boolean {
    const member = this.get(deviceId)
    if (!member || !isSafeInteger(protocol)) return false
    const wasCompatible = this.compatible(deviceId)
    const current = protocol === SYNC_PROTOCOL_VERSION
    const returned = current && member.lastCompatibleAt !== null && this.stale(member)
    member.syncProtocol = protocol
    member.capabilitySource = (source || 'unknown').slice(0, 40)
    member.updatedAt = this.#mesh.timestamp()
    if (current) member.lastCompatibleAt = member.updatedAt
    member.repairRequired ||= returned
    this.#mesh.db.unsynced(() => this.#store(member))
    if (returned || (!wasCompatible && this.compatible(deviceId))) this.#mesh.catchUp.resume(deviceId)
    return this.compatible(deviceId)
  }

  /** A device that is never on together with this one is there all the same, as long as its messages come by mail. */
  noteMail(deviceId: string, createdAt: string): void {
    const member = this.get(deviceId)
    if (!member) return
    const wroteAt = Math.min(timestampMs(createdAt), this.#mesh.now())
    if (wroteAt <= timestampMs(member.lastCompatibleAt ?? member.firstKnownAt)) return
    member.lastCompatibleAt = new Date(wroteAt).toISOString()
    this.#mesh.db.unsynced(() => this.#store(member))
  }

  clearRepairRequired(deviceId: string): { deviceId: string; repairRequired: false } {
    const { catchUp, presence, report, defer } = this.#mesh
    const member = this.get(deviceId)
    if (member?.syncProtocol !== SYNC_PROTOCOL_VERSION) {
      throw new Error('Cannot clear repair for an incompatible or inactive member')
    }
    const now = this.#mesh.timestamp()
    Object.assign(member, { repairRequired: false, lastCompatibleAt: now, updatedAt: now })
    this.#store(member)
    catchUp.resume(deviceId)
    // Its own edits wait there until it hears that they are taken again: if it is away now, by the next pass's greeting.
    if (member.link.online) defer(() => presence.sendCapability(deviceId), report.noteError)
    return { deviceId, repairRequired: false }
  }

  stale(member: MeshPeer): boolean {
    return this.#absence(member) > MESH_ACTIVE_MEMBER_MS
  }

  /** For how long nothing has been heard of the device; endless for one that is no member. */
  awayMs(deviceId: string): number {
    const member = this.get(deviceId)
    if (!member) return Number.POSITIVE_INFINITY
    return member.link.online ? 0 : this.#absence(member)
  }

  /** The members for which history must still be kept. */
  activeForCompaction(): MeshPeer[] {
    return this.#where((member) => !member.repairRequired && this.#absence(member) <= MESH_ACTIVE_MEMBER_MS)
  }

  protocolStates(): PeerProtocolState[] {
    return this.all().map((member) => {
      const {
        deviceId,
        syncProtocol,
        capabilitySource,
        firstKnownAt,
        lastCompatibleAt,
        repairRequired,
        updatedAt,
      } = member
      const compatible = this.compatible(deviceId)
      return {
        deviceId,
        compatible,
        syncProtocol,
        capabilitySource,
        firstKnownAt,
        lastCompatibleAt,
        repairRequired,
        updatedAt,
      }
    })
  }

  /** Those that are members no longer, until they are forgotten. */
  #blocked(): string[] {
    return [...this.#met.keys()].filter((deviceId) => !this.has(deviceId))
  }

  #recall(deviceId: string): MeshPeer {
    const { db, authority, timestamp } = this.#mesh
    const stored = db.selectOne(
      'mesh_peer_state WHERE device_id = ?',
      {
        syncProtocol: 'integer?',
        capabilitySource: 'text?',
        firstKnownAt: 'text?',
        lastCompatibleAt: 'text?',
        repairRequired: 'integer',
        updatedAt: 'text',
      },
      deviceId,
    )
    const member: MeshPeer = {
      deviceId,
      syncProtocol: null,
      capabilitySource: null,
      firstKnownAt: authority.members.get(deviceId)?.issuedAt ?? null,
      lastCompatibleAt: null,
      updatedAt: timestamp(),
      ...stored,
      repairRequired: stored?.repairRequired === 1,
      link: new PeerLink(this.#mesh, deviceId),
    }
    if (!stored) this.#store(member)
    return member
  }

  #absence({ lastCompatibleAt, firstKnownAt }: MeshPeer): number {
    return this.#mesh.now() - timestampMs(lastCompatibleAt ?? firstKnownAt)
  }

  #where(test: (member: MeshPeer) => boolean): MeshPeer[] {
    return this.all().filter(test)
  }

  #store(member: MeshPeer): void {
    this.#mesh.db.run(
      `INSERT OR REPLACE INTO mesh_peer_state
        (device_id, sync_protocol, capability_source, first_known_at, last_compatible_at, repair_required, updated_at)
        VALUES (?, ?, ?, ?, ?, ?, ?)`,
      member.deviceId,
      member.syncProtocol,
      member.capabilitySource,
      member.firstKnownAt,
      member.lastCompatibleAt,
      Number(member.repairRequired),
      member.updatedAt,
    )
  }
}
