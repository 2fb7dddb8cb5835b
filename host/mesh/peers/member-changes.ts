import type { MembershipCertificate } from '../../../runtime/app-sync/protocol/membership.mts'
import { setAsidePeer } from '../database/set-aside.ts'
import type { MeshService } from '../mesh-service.ts'
import type { PeerIntroduction } from './mesh-peers.ts'

/** Devices that join or are removed while the Mesh runs. */
export class MemberChanges {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  addMember(value: unknown, options: Partial<PeerIntroduction> = {}): MembershipCertificate {
    const { crypto, identity, authority, peers, links, inbound, report, defer } = this.#mesh
    const certificate = crypto.addMember(value)
    const { deviceId } = certificate
    authority.refreshAuthority()
    inbound.wake()
    if (deviceId === identity.deviceId) return certificate
    const isNew = !peers.members.has(deviceId)
    peers.ensure({ ...options, deviceId, certificate }, certificate.issuedAt)
    peers.recordCapability(deviceId, options.syncProtocol, options.capabilitySource ?? 'membership')
    // Only Connect knows where a new member can be dialled.
    if (isNew || !links.transportStarted)
      defer(() => links.ensureTransportStarted().then(() => this.#mesh.refreshAnew()))
    defer(() => this.introduceSelf(deviceId), report.noteError)
    return certificate
  }

  blockPeer(deviceId: string, reason = 'revoked') {
    const { db, crypto, peers, authority, transport, snapshotTransfers, files } = this.#mesh
    db.transaction(() => {
      setAsidePeer(this.#mesh, deviceId, reason)
      snapshotTransfers.retirePeer(deviceId)
    })
    const wasMember = peers.members.delete(deviceId)
    crypto.revoke(deviceId)
    authority.refreshAuthority()
    transport.disconnect?.(deviceId)
    // Every heartbeat lists all revoked devices again, which must not keep cutting off the downloads.
    if (wasMember) files?.abortPeer(deviceId)
    this.#mesh.emit('peer-revoked', { deviceId, reason })
    return { deviceId, blocked: true, committedHistoryPreserved: true } as const
  }

  /** Says under which incarnation this device writes, and which Shape it runs. */
  async introduceSelf(deviceId: string): Promise<void> {
    const { shapes, identities, announcements, currentGeneration } = this.#mesh
    const attestation = shapes.localAttestation()
    if (!attestation && currentGeneration() === 1) return
    if (identities.settled()) await identities.announceReplicaIncarnation(deviceId)
    if (attestation) await announcements.announceLocalShapeActivation(deviceId, attestation)
  }
}
