import type { MembershipCertificate } from '../../../runtime/app-sync/protocol/membership.mts'
import { setAsidePeer } from '../database/set-aside.ts'
import type { MeshFileSync } from '../files/mesh-file-sync.ts'
import type { ReplicaIdentities } from '../generations/replica-identities.ts'
import type { MeshContext } from '../mesh-context.ts'
import type { SnapshotTransfers } from '../repair/snapshot-transfers.ts'
import type { ShapeActivationStore } from '../shapes/shape-activation-store.ts'
import type { ShapeAnnouncements } from '../shapes/shape-announcements.ts'
import type { SyncTransport } from '../transport/sync-transport.ts'
import type { MeshPeers, PeerIntroduction } from './mesh-peers.ts'
import type { PeerLinks } from './peer-links.ts'
import type { RemoteAuthority } from './remote-authority.ts'

type Dependencies = MeshContext & {
  transport: SyncTransport
  peers: MeshPeers
  links: PeerLinks
  authority: RemoteAuthority
  snapshotTransfers: SnapshotTransfers
  shapes: ShapeActivationStore
  announcements: ShapeAnnouncements
  identities: ReplicaIdentities
  files: MeshFileSync | null
  wakeInbound(): void
  refresh(): Promise<void>
}

/** Devices that join or are removed while the Mesh runs. */
export class MemberChanges {
  readonly #deps: Dependencies

  constructor(deps: Dependencies) {
    this.#deps = deps
  }

  addMember(value: unknown, options: Partial<PeerIntroduction> = {}): MembershipCertificate {
    const { crypto, identity, authority, peers, links, report, defer, refresh } = this.#deps
    const certificate = crypto.addMember(value)
    const { deviceId } = certificate
    authority.refreshAuthority()
    this.#deps.wakeInbound()
    if (deviceId === identity.deviceId) return certificate
    const isNew = !peers.members.has(deviceId)
    peers.ensure({ ...options, deviceId, certificate }, certificate.issuedAt)
    peers.recordCapability(deviceId, options.syncProtocol, options.capabilitySource ?? 'membership')
    // Only Connect knows where a new member can be dialled.
    if (isNew || !links.transportStarted) defer(() => links.ensureTransportStarted().then(refresh))
    defer(() => this.introduceSelf(deviceId), report.noteError)
    return certificate
  }

  blockPeer(deviceId: string, reason = 'revoked') {
    const { db, crypto, peers, authority, transport, snapshotTransfers, files, emit } = this.#deps
    db.transaction(() => {
      setAsidePeer(this.#deps, deviceId, reason)
      snapshotTransfers.retirePeer(deviceId)
    })
    const wasMember = peers.members.delete(deviceId)
    crypto.revoke(deviceId)
    authority.refreshAuthority()
    transport.disconnect?.(deviceId)
    // Every heartbeat lists all revoked devices again, which must not keep cutting off the downloads.
    if (wasMember) files?.abortPeer(deviceId)
    emit('peer-revoked', { deviceId, reason })
    return { deviceId, blocked: true, committedHistoryPreserved: true } as const
  }

  /** Says under which incarnation this device writes, and which Shape it runs. */
  async introduceSelf(deviceId: string): Promise<void> {
    const { shapes, identities, announcements, currentGeneration } = this.#deps
    const attestation = shapes.localAttestation()
    if (!attestation && currentGeneration() === 1) return
    if (identities.settled()) await identities.announceReplicaIncarnation(deviceId)
    if (attestation) await announcements.announceLocalShapeActivation(deviceId, attestation)
  }
}
