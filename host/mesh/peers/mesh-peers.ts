import type { MembershipCertificate } from '../../../runtime/app-sync/protocol/membership.mts'
import { isSafeInteger, timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import { SYNC_PROTOCOL_VERSION } from '../../../runtime/app-sync/protocol.mts'
import { backOffMs, isBackedOff } from '../../core/async/back-off.ts'
import type { MeshContext } from '../mesh-context.ts'
import type { TransportPeer } from '../transport/sync-transport.ts'

/** History is kept for a member this long after the last contact. */
export const MESH_ACTIVE_MEMBER_MS = 30 * 86_400_000
const CONNECT_FORGETS_MS = 90_000
const DIAL_BACKOFF = { baseMs: 10_000, maxMs: 300_000 }

export interface PeerIntroduction extends TransportPeer {
  deviceId: string
  certificate?: MembershipCertificate
  syncProtocol?: number | null
  capabilitySource?: string | null
}

export interface MeshPeer extends PeerIntroduction {
  syncProtocol: number | null
  capabilitySource: string | null
  firstKnownAt: string | null
  lastCompatibleAt: string | null
  /** The peer was away for so long that the history it needs may be gone. */
  repairRequired: boolean
  updatedAt: string
  online: boolean
  /** It has said that it can take no edits at present. */
  closed?: boolean
  /** When it has said goodbye, unless it has come back since. */
  leftAtMs?: number | undefined
}

export type PeerProtocolState = Omit<
  MeshPeer,
  keyof TransportPeer | 'certificate' | 'online' | 'closed' | 'leftAtMs'
> & {
  deviceId: string
  compatible: boolean
}

type Dependencies = Pick<MeshContext, 'db' | 'now' | 'timestamp'> & {
  onCompatible(deviceId: string): void
  onRepairRequired(deviceId: string): void
}

/** The other members: what they speak, whether they are online, and when to dial them again. */
export class MeshPeers {
  readonly members = new Map<string, MeshPeer>()
  readonly #deps: Dependencies
  readonly #dialBackOff = new Map<string, { failures: number; until: number }>()

  constructor(deps: Dependencies) {
    this.#deps = deps
  }

  ensure(peer: PeerIntroduction, firstKnownAt = this.#deps.timestamp()): MeshPeer {
    const { syncProtocol: _protocol, capabilitySource: _source, ...introduced } = peer
    const known = this.members.get(peer.deviceId)
    if (known) return Object.assign(known, introduced)
    const stored = this.#deps.db.selectOne(
      'mesh_peer_state WHERE device_id = ?',
      {
        syncProtocol: 'integer?',
        capabilitySource: 'text?',
        firstKnownAt: 'text?',
        lastCompatibleAt: 'text?',
        repairRequired: 'integer',
        updatedAt: 'text',
      },
      peer.deviceId,
    )
    const member: MeshPeer = {
      ...introduced,
      syncProtocol: null,
      capabilitySource: null,
      firstKnownAt,
      lastCompatibleAt: null,
      updatedAt: this.#deps.timestamp(),
      ...stored,
      repairRequired: stored?.repairRequired === 1,
      online: false,
    }
    if (!stored) this.#store(member)
    this.members.set(peer.deviceId, member)
    return member
  }

  ids(): string[] {
    return [...this.members.keys()]
  }

  /** The member that a message may be addressed to. */
  recipient(deviceId: string): MeshPeer {
    const member = this.members.get(deviceId)
    if (!member) throw new Error('Mesh recipient is not an active member')
    return member
  }

  setOnline(deviceId: string, online: boolean): void {
    const member = this.members.get(deviceId)
    if (!member) return
    member.online = online
    if (online) member.leftAtMs = undefined
  }

  noteLeft(deviceId: string): void {
    const member = this.members.get(deviceId)
    if (member) member.leftAtMs = this.#deps.now()
  }

  /** For as long as Connect may still call it online. Afterwards Connect knows better: it may be back, and out of reach. */
  hasJustLeft(deviceId: string): boolean {
    const leftAtMs = this.members.get(deviceId)?.leftAtMs
    return leftAtMs !== undefined && Math.abs(this.#deps.now() - leftAtMs) < CONNECT_FORGETS_MS
  }

  online(): MeshPeer[] {
    return this.#where(({ online }) => online)
  }

  onlineCount(): number {
    return this.online().length
  }

  noteDialFailed(deviceId: string): void {
    const failures = this.#dialBackOff.get(deviceId)?.failures ?? 0
    const delay = backOffMs(failures, DIAL_BACKOFF)
    this.#dialBackOff.set(deviceId, { failures: failures + 1, until: this.#deps.now() + delay })
  }

  noteReachable(deviceId: string): void {
    this.#dialBackOff.delete(deviceId)
  }

  dialDeferred(deviceId: string): boolean {
    return isBackedOff(this.#dialBackOff.get(deviceId)?.until ?? 0, this.#deps.now(), DIAL_BACKOFF)
  }

  protocolCurrent(deviceId: string): boolean {
    return this.members.get(deviceId)?.syncProtocol === SYNC_PROTOCOL_VERSION
  }

  repairRequired(deviceId: string): boolean {
    return this.members.get(deviceId)?.repairRequired ?? false
  }

  compatible(deviceId: string): boolean {
    return this.protocolCurrent(deviceId) && !this.repairRequired(deviceId)
  }

  /** True when the peer was closed until now. */
  noteClosed(deviceId: string, closed: unknown): boolean {
    const member = this.members.get(deviceId)
    const opened = member?.closed === true && closed !== true
    if (member) member.closed = closed === true
    return opened
  }

  /** What an online peer can't take would be sent in vain, again and again. One that is away gets it by the mailbox. */
  takesOperations(deviceId: string): boolean {
    const { closed = false, online = false } = this.members.get(deviceId) ?? {}
    return this.compatible(deviceId) && !(closed && online)
  }

  upgradeRequiredCount(): number {
    return this.#where(({ deviceId }) => !this.protocolCurrent(deviceId)).length
  }

  repairRequiredCount(): number {
    return this.#where(({ repairRequired }) => repairRequired).length
  }

  /** Returns whether the peer is compatible now. */
  recordCapability(deviceId: string, protocol: unknown, source?: string | null): boolean {
    const member = this.members.get(deviceId)
    if (!member || !isSafeInteger(protocol)) return false
    const wasCompatible = this.compatible(deviceId)
    const current = protocol === SYNC_PROTOCOL_VERSION
    const returned = current && member.lastCompatibleAt !== null && this.stale(member)
    member.syncProtocol = protocol
    member.capabilitySource = (source || 'unknown').slice(0, 40)
    member.updatedAt = this.#deps.timestamp()
    if (current) member.lastCompatibleAt = member.updatedAt
    member.repairRequired ||= returned
    this.#deps.db.unsynced(() => this.#store(member))
    if (returned) this.#deps.onRepairRequired(deviceId)
    else if (!wasCompatible && this.compatible(deviceId)) this.#deps.onCompatible(deviceId)
    return this.compatible(deviceId)
  }

  clearRepairRequired(deviceId: string): { deviceId: string; repairRequired: false } {
    const { timestamp, onCompatible } = this.#deps
    const member = this.members.get(deviceId)
    if (member?.syncProtocol !== SYNC_PROTOCOL_VERSION) {
      throw new Error('Cannot clear repair for an incompatible or inactive member')
    }
    const now = timestamp()
    Object.assign(member, { repairRequired: false, lastCompatibleAt: now, updatedAt: now })
    this.#store(member)
    onCompatible(deviceId)
    return { deviceId, repairRequired: false }
  }

  stale(member: MeshPeer): boolean {
    return this.#absence(member) > MESH_ACTIVE_MEMBER_MS
  }

  /** For how long nothing has been heard of the device; endless for one that is no member. */
  awayMs(deviceId: string): number {
    const member = this.members.get(deviceId)
    if (!member) return Number.POSITIVE_INFINITY
    return member.online ? 0 : this.#absence(member)
  }

  /** The members for which history must still be kept. */
  activeForCompaction(): MeshPeer[] {
    return this.#where((member) => !member.repairRequired && this.#absence(member) <= MESH_ACTIVE_MEMBER_MS)
  }

  protocolStates(): PeerProtocolState[] {
    return [...this.members.values()].map((member) => {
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

  #absence({ lastCompatibleAt, firstKnownAt }: MeshPeer): number {
    return this.#deps.now() - timestampMs(lastCompatibleAt ?? firstKnownAt)
  }

  #where(test: (member: MeshPeer) => boolean): MeshPeer[] {
    return [...this.members.values()].filter(test)
  }

  #store(member: MeshPeer): void {
    this.#deps.db.run(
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
