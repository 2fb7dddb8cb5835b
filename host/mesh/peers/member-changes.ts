import { setAsidePeer } from '../database/set-aside.ts'
import type { MeshService } from '../mesh-service.ts'

/** Devices that join or are blocked while the Mesh runs. */
export class MemberChanges {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /** Call when the authority has got a certificate, with what its device speaks. */
  memberAdded(deviceId: string, syncProtocol: unknown, capabilitySource: string): void {
    const { remoteAuthority, peers, links, inbound, report, defer } = this.#mesh
    remoteAuthority.refreshAuthority()
    inbound.wake()
    const peer = peers.get(deviceId)
    if (!peer) return
    const isNew = peer.syncProtocol === null
    peers.recordCapability(deviceId, syncProtocol, capabilitySource)
    // Only Connect knows where a new member can be dialled.
    if (isNew || !links.transportStarted)
      defer(() => links.ensureTransportStarted().then(() => this.#mesh.refreshAnew()))
    defer(() => this.introduceSelf(deviceId), report.noteError)
  }

  /** Ends what still goes on with devices that Connect has blocked. When the owner removes one, a new Mesh is built. */
  endWithBlocked(reason: string): void {
    const { db, peers, remoteAuthority, transport, snapshotTransfers, files } = this.#mesh
    for (const deviceId of peers.blocked()) {
      db.transaction(() => {
        setAsidePeer(this.#mesh, deviceId, reason)
        snapshotTransfers.retirePeer(deviceId)
      })
      peers.forget(deviceId)
      remoteAuthority.refreshAuthority()
      transport.disconnect?.(deviceId)
      files?.abortPeer(deviceId)
      this.#mesh.emit('peer-revoked', { deviceId, reason })
    }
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
