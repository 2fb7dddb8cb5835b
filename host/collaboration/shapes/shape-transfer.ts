import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { SerialQueue } from '../../core/async/serial-queue.ts'
import { SHAPE_CHUNK_BYTES } from './shape-files.ts'
import { buildShapeTransferManifest, type ShapeTransferManifest } from './shape-manifest.ts'

/** One transaction of the outbox seals this much, which keeps the main loop free in between. */
const BATCH = { frames: 8, characters: SHAPE_CHUNK_BYTES / 2 }

export type ShapeTransferFrame =
  | { kind: 'manifest'; manifest: ShapeTransferManifest; activationRevision: number }
  | {
      kind: 'chunk'
      shapeId: string
      workspaceId: string
      dataGeneration: number
      path: string
      offset: number
      /** Size and digest of the whole file. */
      totalBytes: number
      sha256: string
      bytes: string
    }

type Delivery = { id: string; peerId: string }

export interface ShapeSendingMesh {
  currentGeneration(): number
  shapes: { expect(peerId: string, scope: ShapeTransferManifest): unknown }
  announcements: {
    localShapeAnnouncement(
      scope: ShapeTransferManifest,
      how: { outbid: boolean },
    ): { activationRevision: number }
  }
  outbox: {
    queueDurableAll(
      messages: { type: 'shape' | 'sync-control'; payload: unknown; peerId: string }[],
    ): Delivery[]
    flushSoon(): void
  }
  shapeDeliveries: {
    recordShapeDelivery(shapeId: string, deliveries: Delivery[]): void
    shapeDelivery(peerId: string): string | null
    holdsShapeFrames(peerId: string): boolean
    dropShapeFrames(peerId: string): void
  }
}

export async function* shapeTransferFrames(
  manifest: ShapeTransferManifest,
  bundleDir: string,
  activationRevision: number,
): AsyncGenerator<ShapeTransferFrame> {
  yield { kind: 'manifest', manifest, activationRevision }
  const { shapeId, workspaceId, dataGeneration } = manifest
  for (const { path, bytes: totalBytes, sha256 } of manifest.files) {
    if (totalBytes === 0) continue
    await using file = await open(join(bundleDir, path))
    for (let offset = 0; offset < totalBytes; offset += SHAPE_CHUNK_BYTES) {
      const content = Buffer.allocUnsafe(Math.min(SHAPE_CHUNK_BYTES, totalBytes - offset))
      const { bytesRead } = await file.read(content, 0, content.length, offset)
      if (bytesRead < content.length) throw new Error('Shape bundle changed while it was being sent')
      const bytes = content.toString('base64url')
      yield { kind: 'chunk', shapeId, workspaceId, dataGeneration, path, offset, totalBytes, sha256, bytes }
    }
  }
}

async function* inBatches(frames: AsyncIterable<ShapeTransferFrame>): AsyncGenerator<ShapeTransferFrame[]> {
  let batch: ShapeTransferFrame[] = []
  let characters = 0
  for await (const frame of frames) {
    batch.push(frame)
    characters += frame.kind === 'chunk' ? frame.bytes.length : BATCH.characters
    if (batch.length < BATCH.frames && characters < BATCH.characters) continue
    yield batch
    batch = []
    characters = 0
  }
  if (batch.length > 0) yield batch
}

/** A transfer drops the waiting frames of the one before, so two must never queue side by side. */
const transfers = new WeakMap<ShapeSendingMesh, SerialQueue>()

/** Queues the bundle for each device. It resolves once the frames are stored, long before they arrive. */
export function sendShapeBundle({
  mesh,
  peerIds,
  bundleDir,
}: {
  mesh: ShapeSendingMesh
  peerIds: string[]
  bundleDir: string
}) {
  const queue = transfers.get(mesh) ?? new SerialQueue()
  transfers.set(mesh, queue)
  return queue.run(async () => {
    const manifest = await buildShapeTransferManifest(bundleDir, mesh.currentGeneration())
    // Digesting a long manifest and sealing it are a turn of the loop each.
    await setTimeout()
    const { shapeId, syncSchemaVersion, manifestDigest } = manifest
    for (const peerId of peerIds) mesh.shapes.expect(peerId, manifest)
    const { shapeDeliveries } = mesh
    const wasSent = (peerId: string) => shapeDeliveries.shapeDelivery(peerId) === shapeId
    const isWaiting = (peerId: string) => wasSent(peerId) && shapeDeliveries.holdsShapeFrames(peerId)
    const needing = new Set(peerIds.filter((peerId) => !isWaiting(peerId)))
    // One that needs again what it was sent may know of a later publication, which a backup has taken from this device.
    const outbid = [...needing].some(wasSent)
    const announcement = mesh.announcements.localShapeAnnouncement(manifest, { outbid })
    for (const peerId of needing) shapeDeliveries.dropShapeFrames(peerId)

    for (const peerId of peerIds) {
      const deliveries = mesh.outbox.queueDurableAll([
        { type: 'sync-control', payload: announcement, peerId },
      ])
      if (needing.has(peerId)) {
        const frames = shapeTransferFrames(manifest, bundleDir, announcement.activationRevision)
        for await (const batch of inBatches(frames)) {
          deliveries.push(
            ...mesh.outbox.queueDurableAll(batch.map((payload) => ({ type: 'shape', payload, peerId }))),
          )
        }
        if (mesh.currentGeneration() !== manifest.dataGeneration) {
          throw new Error('The data generation changed while the Shape was being sent')
        }
        // Only now: a transfer that was cut short must still count as an unpublished change.
        mesh.shapeDeliveries.recordShapeDelivery(shapeId, deliveries)
      }
      mesh.outbox.flushSoon()
    }
    return {
      shapeId,
      syncSchemaVersion,
      manifestDigest,
      files: manifest.files.length,
      bytes: manifest.totalBytes,
    }
  })
}
