import { randomUUID } from 'node:crypto'
import {
  lstatSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  type Stats,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { deflateRawSync, inflateRawSync } from 'node:zlib'
import { hasErrorCode, userError } from '../../core/coded-error.ts'
import { flushFolderSync } from '../../core/files/atomic-file.ts'
import { ensure, isDigest, sha256 } from '../stored-values.ts'
import { COMPRESSION_MARGIN_BYTES, type RecoveryExtent } from './extent-manifest.ts'

/** Single chunk files. Writing and reading them is synchronous and runs in worker threads. */

export interface ChunkLayout {
  chunksDir: string
  stagingDir: string
  chunkBytes: number
  compressionLevel: number
}

export function chunkPath({ chunksDir }: ChunkLayout, hash: string): string {
  ensure(isDigest(hash), 'Recovery chunk identity is invalid')
  return join(chunksDir, hash.slice(0, 2), `${hash}.deflate`)
}

export function rethrowAsMissingChunk(error: unknown): never {
  if (!hasErrorCode(error, 'ENOENT')) throw error
  const message = 'This Recovery point is missing some saved data. Try another Recovery point.'
  throw userError('RECOVERY_CHUNK_MISSING', message, { cause: error })
}

export function trustedChunkSize({ chunkBytes }: ChunkLayout, file: Stats, expected = file.size): number {
  ensure(file.isFile() && file.nlink === 1, 'Recovery chunk is not a trusted regular file')
  const { size } = file
  ensure(
    size >= 1 && size <= chunkBytes + COMPRESSION_MARGIN_BYTES && size === expected,
    'Recovery chunk size is invalid',
  )
  return size
}

/** Frees the bytes at the end of their scope. Left to the garbage collector, some 60 MB pile up in every thread. */
function freedAfterUse(bytes: Buffer<ArrayBuffer>): Buffer & Disposable {
  // Small buffers are slices of a shared pool, which is a little larger than `poolSize`.
  const ownsMemory = bytes.buffer.byteLength > Buffer.poolSize * 2
  return Object.assign(bytes, { [Symbol.dispose]: () => void (ownsMemory && bytes.buffer.transfer(0)) })
}

/**
 * Stores a block unless the store has it whole: every later backup would share the damage, also the safety point that a
 * failed restore goes back to. Another thread may be storing the same block.
 */
export function storeChunk(
  layout: ChunkLayout,
  block: Uint8Array,
): { hash: string; compressedBytes: number; added: boolean } {
  const hash = sha256(block)
  const path = chunkPath(layout, hash)
  const compressedBytes = lstatSync(path, { throwIfNoEntry: false })?.size
  if (compressedBytes !== undefined) {
    const extent = { offset: 0, length: block.length, hash, compressedBytes }
    if (canRestore(layout, extent, block)) return { hash, compressedBytes, added: false }
  }

  using compressed = freedAfterUse(
    deflateRawSync(block, {
      level: layout.compressionLevel,
      chunkSize: layout.chunkBytes + COMPRESSION_MARGIN_BYTES,
    }),
  )
  const temporary = join(layout.stagingDir, `${hash}-${randomUUID()}.tmp`)
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  try {
    writeFileSync(temporary, compressed, { flag: 'wx', mode: 0o600, flush: true })
    renameSync(temporary, path)
  } finally {
    rmSync(temporary, { force: true })
  }
  flushFolderSync(dirname(path))
  return { hash, compressedBytes: compressed.length, added: true }
}

function readChunkFile(layout: ChunkLayout, { hash, compressedBytes }: RecoveryExtent): Buffer<ArrayBuffer> {
  const path = chunkPath(layout, hash)
  try {
    trustedChunkSize(layout, lstatSync(path), compressedBytes)
    return readFileSync(path)
  } catch (error) {
    rethrowAsMissingChunk(error)
  }
}

function inflateChunk({ chunkBytes }: ChunkLayout, compressed: Buffer): Buffer<ArrayBuffer> {
  try {
    // One byte to spare tells zlib that it needs no second buffer.
    return inflateRawSync(compressed, { maxOutputLength: chunkBytes, chunkSize: chunkBytes + 1 })
  } catch (cause) {
    throw new Error('Recovery chunk decompression failed', { cause })
  }
}

/** Reads and checks an extent's chunk into `block`, and writes it to its place in the open image, if any. */
export function restoreChunk(
  layout: ChunkLayout,
  extent: RecoveryExtent,
  block: Uint8Array,
  image: number | null,
): void {
  using compressed = freedAfterUse(readChunkFile(layout, extent))
  using content = freedAfterUse(inflateChunk(layout, compressed))
  ensure(
    content.length === extent.length && sha256(content) === extent.hash,
    'Recovery chunk integrity failed',
  )
  block.set(content)
  if (image === null) return
  for (let done = 0; done < content.length; ) {
    const written = writeSync(image, content, done, content.length - done, extent.offset + done)
    ensure(written > 0, 'Recovery reconstruction made no progress')
    done += written
  }
}

/** `block` is what the chunk should hold. */
function canRestore(layout: ChunkLayout, extent: RecoveryExtent, block: Uint8Array): boolean {
  try {
    restoreChunk(layout, extent, block, null)
    return true
  } catch {
    // Whatever ails the file, a new one takes its place.
    return false
  }
}
