import { timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import type { MeshContext } from '../mesh-context.ts'
import type { MeshOutbox } from '../outbox/mesh-outbox.ts'
import { holdsShapeFrames } from '../outbox/shape-frames.ts'
import type { MeshPeers } from '../peers/mesh-peers.ts'
import type { ShapeActivationStore } from './shape-activation-store.ts'
import { checkShapeScope, type ShapeScope, sameScope } from './shape-scope.ts'

const SHAPE_CONFIRMATION_OVERDUE_MS = 60_000

type Dependencies = MeshContext & { shapes: ShapeActivationStore; peers: MeshPeers; outbox: MeshOutbox }

/** Tells the peers which Shape runs here, and notices those that don't answer in kind. */
export class ShapeAnnouncements {
  readonly #deps: Dependencies

  constructor(deps: Dependencies) {
    this.#deps = deps
  }

  /** Activates the Shape as running here, and gives the message that says so. */
  localShapeAnnouncement(value: unknown) {
    const scope = checkShapeScope(value, true)
    this.#deps.shapes.activateLocal({ ...scope, sourceDigest: scope.shapeId, runtimeReady: true })
    return this.#announcement(scope)
  }

  async announceLocalShapeActivation(deviceId: string, scope: unknown) {
    const payload = this.localShapeAnnouncement(scope)
    await this.#deps.outbox.sendDurable('sync-control', payload, deviceId)
    return payload
  }

  async announceShapeActivation(value: unknown): Promise<ShapeScope & { recipients: string[] }> {
    const { peers, outbox } = this.#deps
    const scope = checkShapeScope(value, true)
    const recipients = peers.ids()
    await outbox.sendToAll('sync-control', this.#announcement(scope), recipients)
    return { recipients, ...scope }
  }

  awaitingShapeConfirmation(deviceId: string): boolean {
    const { life, shapes, peers, now } = this.#deps
    const member = peers.members.get(deviceId)
    if (!life.started || !member || !shapes.currentScope() || shapes.activeForPeer(deviceId)) return false
    const times = [shapes.peerState(deviceId)?.updatedAt, member.firstKnownAt].map(
      (time) => timestampMs(time) || 0,
    )
    return now() - Math.max(life.startedAtMs, ...times) > SHAPE_CONFIRMATION_OVERDUE_MS
  }

  /** True for a peer that runs another Shape than this device, while none is on its way to it. */
  missesShape(deviceId: string): boolean {
    const { db, shapes, peers } = this.#deps
    const scope = shapes.currentScope()
    if (!scope || !peers.protocolCurrent(deviceId) || shapes.activeForPeer(deviceId, scope)) return false
    // What the peer was last given may be newer than the source here, which its owner has not shared again.
    const given = shapes.peerState(deviceId)
    if (shapes.runsUnknownShape(deviceId)) return false
    if (holdsShapeFrames(db, deviceId) || (given && given.shapeId !== scope.shapeId)) return false
    const silent = peers.members.get(deviceId)?.online && this.awaitingShapeConfirmation(deviceId)
    return silent || shapes.leftItsShape(deviceId)
  }

  #announcement(scope: ShapeScope) {
    const attestation = this.#deps.shapes.localAttestation(scope)
    if (!attestation || !sameScope(attestation, scope))
      throw new Error('Local Shape activation is not ready to announce')
    return this.#deps.outbox.control('shape-activated', attestation)
  }
}
