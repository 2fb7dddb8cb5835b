import { timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import type { Payload } from '../mesh-context.ts'
import type { MeshService } from '../mesh-service.ts'
import { checkShapeScope, type ShapeScope, sameScope } from './shape-scope.ts'

const SHAPE_CONFIRMATION_OVERDUE_MS = 60_000

/** Tells the peers which Shape runs here, and notices those that don't answer in kind. */
export class ShapeAnnouncements {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /** Activates the Shape as running here, and gives the message that says so. */
  localShapeAnnouncement(value: unknown, { outbid = false } = {}) {
    const { shapes } = this.#mesh
    const scope = checkShapeScope(value, true)
    shapes.activateLocal(scope)
    if (outbid) shapes.outbidAttestation()
    return this.#announcement(scope)
  }

  /** Tells one peer which Shape runs here now, if there is one. */
  async announceLocalShapeActivation(deviceId: string): Promise<void> {
    const { shapes, outbox } = this.#mesh
    const attestation = shapes.localAttestation()
    if (attestation) await outbox.sendDurable('sync-control', this.#announcement(attestation), deviceId)
  }

  /** The peer has refused the announcement. */
  async onRefused(deviceId: string, announcement: Payload): Promise<void> {
    const { shapes, shapeDeliveries, transfers } = this.#mesh
    if (!shapes.isOutdatedFor(deviceId, announcement)) return
    // It may have joined since a backup of this device, and run a later Shape. Its greeting tells.
    if (transfers.isAdding(deviceId) && !shapes.isHeard(deviceId)) return
    // The peer also passes over a Shape that was sent with this revision, so that counts as not sent.
    shapeDeliveries.clear(deviceId)
    if (shapes.outbidAttestation()) await this.announceLocalShapeActivation(deviceId)
  }

  async announceShapeActivation(value: unknown): Promise<ShapeScope & { recipients: string[] }> {
    const { appBridge, peers, outbox, presence, defer } = this.#mesh
    const scope = checkShapeScope(value, true)
    const recipients = peers.ids()
    await outbox.sendToAll('sync-control', this.#announcement(scope), recipients)
    // Whoever can give it its data does so only now that both run the same version.
    if (appBridge.appIsWaiting) defer(() => presence.greetOnline())
    return { recipients, ...scope }
  }

  awaitingShapeConfirmation(deviceId: string): boolean {
    const { life, shapes, peers, now } = this.#mesh
    const member = peers.get(deviceId)
    if (!life.started || !member || !shapes.currentScope() || shapes.activeForPeer(deviceId)) return false
    const times = [shapes.peerState(deviceId)?.updatedAt, member.firstKnownAt].map(
      (time) => timestampMs(time) || 0,
    )
    return now() - Math.max(life.startedAtMs, ...times) > SHAPE_CONFIRMATION_OVERDUE_MS
  }

  /** True for a peer that runs another Shape than this device, while none is on its way to it. */
  missesShape(deviceId: string): boolean {
    const { shapeDeliveries, shapes, peers } = this.#mesh
    const scope = shapes.currentScope()
    if (!scope || !peers.protocolCurrent(deviceId) || shapes.activeForPeer(deviceId, scope)) return false
    // What the peer was last given may be newer than the source here, which its owner has not shared again.
    const given = shapes.peerState(deviceId)
    if (shapes.runsUnknownShape(deviceId)) return false
    if (shapeDeliveries.holdsShapeFrames(deviceId) || (given && given.shapeId !== scope.shapeId)) return false
    const silent = peers.get(deviceId)?.link.online && this.awaitingShapeConfirmation(deviceId)
    return silent || shapes.runsAnotherShape(deviceId)
  }

  #announcement(scope: ShapeScope) {
    const attestation = this.#mesh.shapes.localAttestation(scope)
    if (!attestation || !sameScope(attestation, scope))
      throw new Error('Local Shape activation is not ready to announce')
    return this.#mesh.outbox.control('shape-activated', attestation)
  }
}
