import { createHash } from 'node:crypto'
import { type FileHandle, open } from 'node:fs/promises'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { abortError } from '../../core/coded-error.ts'
import { flushFolder } from '../../core/files/atomic-file.ts'
import { ensure } from '../stored-values.ts'
import { BlockWindow } from './block-window.ts'
import type { ChunkLayout } from './chunk-files.ts'
import { chunkWork } from './chunk-work.ts'
import { EXTENT_FORMAT, type RecoveryExtent, type RecoveryExtentManifest } from './extent-manifest.ts'

/** Whole images to chunks and back. Workers handle the chunks; the image's digest is taken here, block by block. */

const WINDOW_BLOCKS = 4 * chunkWork.size

/** The file's blocks in order. Each is valid until the next is asked for, and the next is read meanwhile. */
async function* blocksOf(file: FileHandle, fileBytes: number, blockBytes: number) {
  const buffers = [Buffer.allocUnsafe(blockBytes), Buffer.allocUnsafe(blockBytes)]
  const read = (offset: number) => {
    const buffer = buffers[(offset / blockBytes) % 2]!
    const reading = file.read(buffer, 0, Math.min(blockBytes, fileBytes - offset), offset)
    reading.catch(() => {
      // It is thrown when its block is asked for, if that ever happens.
    })
    return reading
  }
  let reading = read(0)
  for (let offset = 0; offset < fileBytes; offset += blockBytes) {
    const { buffer, bytesRead } = await reading
    ensure(
      bytesRead === Math.min(blockBytes, fileBytes - offset),
      'Recovery capture source ended unexpectedly',
    )
    if (offset + blockBytes < fileBytes) reading = read(offset + blockBytes)
    yield { offset, content: buffer.subarray(0, bytesRead) }
  }
}

export async function captureImage(
  layout: ChunkLayout,
  path: string,
  signal?: AbortSignal,
): Promise<{ manifest: RecoveryExtentManifest; addedBytes: number }> {
  const { chunkBytes } = layout
  await using file = await open(path, 'r')
  const source = await file.stat()
  ensure(source.isFile(), 'Recovery capture source is not a regular file')
  ensure(source.size > 0, 'Recovery capture size is invalid')

  const extents: RecoveryExtent[] = []
  // By hash: two threads that meet the same new block at once both report it as added.
  const added = new Map<string, number>()
  await using window = new BlockWindow<RecoveryExtent>(chunkBytes, WINDOW_BLOCKS, (extent) =>
    extents.push(extent),
  )
  const digest = createHash('sha256')
  const zeros = Buffer.alloc(chunkBytes)
  for await (const { offset, content } of blocksOf(file, source.size, chunkBytes)) {
    if (signal?.aborted) throw abortError('Recovery chunk capture was canceled')
    const { length } = content
    digest.update(content)
    if (content.equals(zeros.subarray(0, length))) continue
    await window.start(async (block) => {
      block.set(content)
      const stored = await chunkWork.run('storeChunk', layout, block.subarray(0, length))
      if (stored.added) added.set(stored.hash, stored.compressedBytes)
      return { offset, length, hash: stored.hash, compressedBytes: stored.compressedBytes }
    })
  }
  await window.finish()
  if (added.size > 0) await flushFolder(layout.chunksDir)
  const rawSha256 = digest.digest('hex')
  return {
    manifest: { ...EXTENT_FORMAT, chunkBytes, logicalBytes: source.size, rawSha256, extents },
    addedBytes: added.values().reduce((sum, bytes) => sum + bytes, 0),
  }
}

/** Checks every chunk and the digest of the whole. With `image`, the chunks are written into it on the way. */
export async function rebuildImage(
  layout: ChunkLayout,
  manifest: RecoveryExtentManifest,
  image: FileHandle | null,
  signal?: AbortSignal,
): Promise<void> {
  const { chunkBytes } = layout
  const stopIfCanceled = () => {
    if (signal?.aborted) throw abortError('Recovery chunk restore was canceled')
  }
  const digest = createHash('sha256')
  const zeros = Buffer.alloc(chunkBytes)
  let position = 0
  const hashZerosUpTo = async (end: number) => {
    while (position < end) {
      stopIfCanceled()
      const length = Math.min(chunkBytes, end - position)
      digest.update(zeros.subarray(0, length))
      position += length
      await nextTurn()
    }
  }

  await using window = new BlockWindow<RecoveryExtent>(chunkBytes, WINDOW_BLOCKS, async (extent, block) => {
    await hashZerosUpTo(extent.offset)
    digest.update(block.subarray(0, extent.length))
    position += extent.length
  })
  for (const extent of manifest.extents) {
    stopIfCanceled()
    await window.start(async (block) => {
      await chunkWork.run('restoreChunk', layout, extent, block, image?.fd ?? null)
      return extent
    })
    // Each round may start a thread or hash a block, and neither waits for anything.
    await nextTurn()
  }
  await window.finish()
  await Promise.all([image?.sync(), hashZerosUpTo(manifest.logicalBytes)])
  ensure(digest.digest('hex') === manifest.rawSha256, 'Recovery reconstruction integrity failed')
}
