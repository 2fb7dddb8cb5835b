/*
 * Turns a published bundle folder into a manifest and a stream of chunk frames, and stores them in
 * a mesh's outbox for other devices. A send builds the manifest from the folder, picks the devices
 * that still need the frames, announces the Shape to each listed device and then queues the frames
 * batch by batch. A manifest can also be checked as unknown input, with its scope, file order,
 * sizes and digest tested again. Builder and check must hash the same fields, or no manifest would
 * pass.
 */
import { open } from 'node:fs/promises'
import { basename, join, posix, resolve } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { z } from 'zod'
import { isSafeInteger, SHA256 } from '../../../runtime/app-sync/protocol/values.mts'
import { SerialQueue } from '../../core/async/serial-queue.ts'
import { canonicalSha256 } from '../../core/canonical-json.ts'
import { meshRejected } from '../../mesh/mesh-error.ts'
import { readShapeMetadata } from './shape-bundle.ts'
import {
  collatePaths,
  SHAPE_CHUNK_BYTES,
  SHAPE_MAX_FILE_BYTES,
  SHAPE_MAX_FILES,
  SHAPE_MAX_TOTAL_BYTES,
  type ShapeFile,
} from './shape-files.ts'
import { shapeWork } from './shape-work.ts'

const MAX_PATH_LENGTH = 1024

/** One transaction of the outbox seals this much, which keeps the main loop free in between. */
const BATCH = { frames: 8, characters: SHAPE_CHUNK_BYTES / 2 }

/** In canonical order, as the digest would else copy thousands of files to sort their members. */
const manifestSchema = z.object({
  dataGeneration: z.int(),
  files: z
    .array(z.object({ bytes: z.number(), path: z.string(), sha256: z.string() }))
    .min(1)
    .max(SHAPE_MAX_FILES),
  manifestDigest: z.string().regex(SHA256),
  shapeId: z.string().regex(SHA256),
  syncSchemaVersion: z.int().min(1),
  totalBytes: z.int().min(0).max(SHAPE_MAX_TOTAL_BYTES),
  version: z.literal(2),
  workspaceId: z.string(),
})

/**
 * Zod strips keys that the schema doesn't name, so other fields of a bundle's metadata reach
 * neither the manifest nor its digest.
 */
const bundleIdentity = manifestSchema.pick({ shapeId: true, workspaceId: true, syncSchemaVersion: true })

export type ShapeTransferManifest = z.output<typeof manifestSchema>

export const invalidTransfer = (message: string) => meshRejected('INVALID_SHAPE_TRANSFER', message)

export const totalBytesOf = (files: ShapeFile[]) => files.reduce((sum, { bytes }) => sum + bytes, 0)

/**
 * Accepts a path only in its normalized form, so `a//b`, `./a` and `a/../b` all fail. Lone
 * surrogates fail too, since UTF-8 can't carry them, and so does a backslash, which separates
 * folders on Windows but is a plain character elsewhere.
 */
export function isShapePath(path: unknown): path is string {
  return (
    typeof path === 'string' &&
    path.length <= MAX_PATH_LENGTH &&
    path.isWellFormed() &&
    !/[\\\0]/.test(path) &&
    !posix.isAbsolute(path) &&
    posix.normalize(path) === path &&
    !path.startsWith('../')
  )
}

export function normalizeShapePath(path: unknown): string {
  if (!isShapePath(path)) throw invalidTransfer('Shape transfer path is invalid')
  return path
}

/**
 * The digest covers every field but itself, which is why the validator takes it out before
 * hashing. An extra key in `scope` would be hashed here but stripped by the schema there, and the
 * digests would differ.
 */
export function shapeTransferManifest(
  scope: z.output<typeof bundleIdentity> & { dataGeneration: number },
  files: ShapeFile[],
): ShapeTransferManifest {
  const header = { version: 2 as const, ...scope, files, totalBytes: totalBytesOf(files) }
  return { ...header, manifestDigest: canonicalSha256(header) }
}

export async function buildShapeTransferManifest(
  bundleDir: string,
  dataGeneration = 1,
): Promise<ShapeTransferManifest> {
  const root = resolve(bundleDir)
  const files = await shapeWork.run('bundleFiles', root)
  for (const { path } of files) normalizeShapePath(path)
  const { data: identity } = bundleIdentity.safeParse(await readShapeMetadata(root))
  // The folder must bear the Shape id as its name. Metadata that doesn't parse leaves `identity`
  // undefined, which equals no name and so ends here too.
  if (identity?.shapeId !== basename(root)) throw new Error('Shape bundle metadata is invalid')
  return shapeTransferManifest({ ...identity, dataGeneration }, files)
}

export function validateShapeTransferManifest(
  value: unknown,
  workspaceId: string,
  dataGeneration: number,
): ShapeTransferManifest {
  const { data: manifest } = manifestSchema.safeParse(value)
  if (manifest?.workspaceId !== workspaceId || manifest.dataGeneration !== dataGeneration) {
    throw invalidTransfer('Shape transfer manifest is invalid')
  }
  const { manifestDigest, ...header } = manifest
  for (const [index, { path, bytes, sha256 }] of header.files.entries()) {
    normalizeShapePath(path)
    const previous = header.files[index - 1]
    // Strictly below zero, so a repeated path fails like a misplaced one: after `b`, both `a` and
    // a second `b` are rejected.
    const inOrder = !previous || collatePaths(previous.path, path) < 0
    if (!inOrder || !isSafeInteger(bytes, 0) || bytes > SHAPE_MAX_FILE_BYTES || !SHA256.test(sha256)) {
      throw invalidTransfer('Shape transfer file metadata is invalid')
    }
  }
  if (totalBytesOf(header.files) !== header.totalBytes || canonicalSha256(header) !== manifestDigest) {
    throw invalidTransfer('Shape transfer manifest digest or byte total is invalid')
  }
  return manifest
}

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

/**
 * The part of a mesh that sending uses. The object is also the key of its queue, so two wrappers
 * around one mesh would not wait for each other.
 */
export interface ShapeSendingMesh {
  currentGeneration(): number
  peers: { get(peerId: string): { closed?: boolean } | undefined }
  shapes: {
    expect(peerId: string, scope: ShapeTransferManifest): { state: string }
    runsUnknownShape(peerId: string): boolean
  }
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
    // An empty file has no chunk, as `parseShapeChunk` refuses empty content. Only the manifest
    // tells of it.
    if (totalBytes === 0) continue
    await using file = await open(join(bundleDir, path))
    for (let offset = 0; offset < totalBytes; offset += SHAPE_CHUNK_BYTES) {
      // With chunks of C bytes, a file of 2.5 C goes out at offsets 0, C and 2 C, the last with
      // half a chunk. One of exactly 2 C ends after two frames.
      const content = Buffer.allocUnsafe(Math.min(SHAPE_CHUNK_BYTES, totalBytes - offset))
      const { bytesRead } = await file.read(content, 0, content.length, offset)
      // The buffer starts with whatever the memory held, so one that a shrunken file didn't fill
      // must not go out.
      if (bytesRead < content.length) throw new Error('Shape bundle changed while it was being sent')
      const bytes = content.toString('base64url')
      yield { kind: 'chunk', shapeId, workspaceId, dataGeneration, path, offset, totalBytes, sha256, bytes }
    }
  }
}

/**
 * The limits are tested after a frame is added, so a batch can run over them. The manifest counts
 * as a full batch and goes alone. A full chunk of C bytes also closes its batch, as base64url
 * makes it about 1.33 C characters against a limit of 0.5 C. Small files are what fills a batch up
 * to eight frames.
 */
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
    const { peers, shapes, shapeDeliveries } = mesh
    const unconfirmed = new Set(
      peerIds.filter((peerId) => shapes.expect(peerId, manifest).state === 'expected'),
    )
    const wasSent = (peerId: string) => shapeDeliveries.shapeDelivery(peerId) === shapeId
    const isWaiting = (peerId: string) => wasSent(peerId) && shapeDeliveries.holdsShapeFrames(peerId)
    // A device whose outbox still holds frames of this same Shape keeps them and gets just a new
    // announcement. Any other device gets the whole bundle.
    const needing = new Set(peerIds.filter((peerId) => !isWaiting(peerId)))
    // It may know of a later publication, which a backup has taken from this device, and pass over this one.
    const mayKnowLater = (peerId: string) =>
      shapes.runsUnknownShape(peerId) ||
      // Nor does a device say so whose app is no version that it can name.
      peers.get(peerId)?.closed === true ||
      (wasSent(peerId) && unconfirmed.has(peerId))
    // Everyone shares one announcement, so a single such device decides for all. For example, a
    // device in `needing` that was sent this Shape has no frames waiting any more, and if it is
    // still `expected`, the frames left without the Shape being confirmed.
    const outbid = [...needing].some(mayKnowLater)
    const announcement = mesh.announcements.localShapeAnnouncement(manifest, { outbid })
    // Comes after `outbid` and the announcement, which may throw: until then, frames from an
    // earlier transfer stay queued.
    for (const peerId of needing) shapeDeliveries.dropShapeFrames(peerId)

    for (const peerId of peerIds) {
      mesh.outbox.queueDurableAll([{ type: 'sync-control', payload: announcement, peerId }])
      if (needing.has(peerId)) {
        const deliveries: Delivery[] = []
        const frames = shapeTransferFrames(manifest, bundleDir, announcement.activationRevision)
        for await (const batch of inBatches(frames)) {
          deliveries.push(
            ...mesh.outbox.queueDurableAll(batch.map((payload) => ({ type: 'shape', payload, peerId }))),
          )
        }
        // The generation was read before many awaits, and every frame carries it. If it has moved
        // on, the throw keeps this delivery from being recorded and ends the send for the devices
        // after it.
        if (mesh.currentGeneration() !== manifest.dataGeneration) {
          throw new Error('The data generation changed while the Shape was being sent')
        }
        // Only now: a transfer that was cut short must still count as an unpublished change.
        shapeDeliveries.recordShapeDelivery(shapeId, deliveries)
      }
      // Within the loop, so the first device needn't wait until the bundle is stored for the last.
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
