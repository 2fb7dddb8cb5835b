/*
 * Turns a root folder into a chunk store and guards what goes in and out of it. Manifests and
 * paths are checked here before the image code copies any data, and chunk files are found through
 * their hash alone. Collecting and measuring walk the chunk folders or the hashes that manifests
 * name, so the disk is the only state. A collection must not overlap a capture, whose new chunks
 * no manifest names yet.
 */
import { mkdirSync } from 'node:fs'
import { lstat, mkdir, open, readdir, rm, rmdir } from 'node:fs/promises'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { hasErrorCode } from '../../core/coded-error.ts'
import { removeEntries } from '../disk-entries.ts'
import { ensure, readInteger } from '../stored-values.ts'
import { type ChunkLayout, chunkPath, rethrowAsMissingChunk, trustedChunkSize } from './chunk-files.ts'
import { captureImage, rebuildImage } from './chunk-images.ts'
import { type RecoveryExtentManifest, validateExtentManifest } from './extent-manifest.ts'

const MIB = 1024 * 1024
const CHUNK_FILE = /^([0-9a-f]{64})\.deflate$/
const LOOKUPS_AT_ONCE = 128

export interface RecoveryChunkStoreOptions {
  root: string
  chunkBytes?: number
  compressionLevel?: number
}

type Manifests = readonly RecoveryExtentManifest[]

/**
 * A file that is gone counts as zero, so measuring goes on when a chunk is missing.
 */
async function sizeOf(path: string): Promise<number> {
  try {
    return (await lstat(path)).size
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return 0
    throw error
  }
}

/**
 * Bounds how many lookups are open at once: 300 items run as 128, 128 and 44. The first failure
 * rejects the whole sum.
 */
async function sumInBatches<T>(items: readonly T[], measure: (item: T) => Promise<number>): Promise<number> {
  let sum = 0
  for (let start = 0; start < items.length; start += LOOKUPS_AT_ONCE) {
    for (const size of await Promise.all(items.slice(start, start + LOOKUPS_AT_ONCE).map(measure)))
      sum += size
  }
  return sum
}

/**
 * Keeps disk images as compressed chunks, each distinct one once and none for zeros. It has no index and no lock:
 * the manifests that its owner passes say what is live, and the owner runs one changing operation at a time.
 */
export function createRecoveryChunkStore({
  root,
  chunkBytes = MIB,
  compressionLevel = 6,
}: RecoveryChunkStoreOptions) {
  ensure(isAbsolute(root), 'Recovery chunk storage requires a trusted absolute root')
  const layout: ChunkLayout = {
    chunksDir: resolve(root, 'chunks'),
    stagingDir: resolve(root, 'staging'),
    chunkBytes: readInteger(chunkBytes, 'Recovery chunk size is invalid', 64 * 1024, 16 * MIB),
    compressionLevel: readInteger(compressionLevel, 'Recovery compression level is invalid', 1, 9),
  }
  for (const folder of [layout.chunksDir, layout.stagingDir])
    mkdirSync(folder, { recursive: true, mode: 0o700 })

  // Compares the file's type, link count and size with what the extent says, without reading its
  // content.
  async function lookUp(hash: string, expectedBytes: number): Promise<number> {
    const file = await lstat(chunkPath(layout, hash)).catch(rethrowAsMissingChunk)
    return trustedChunkSize(layout, file, expectedBytes)
  }

  // A folder is listed only when its turn comes, and the caller may remove it before asking for
  // the next.
  async function* chunkFolders() {
    for (const entry of await readdir(layout.chunksDir, { withFileTypes: true })) {
      if (!entry.isDirectory()) continue
      const folder = join(layout.chunksDir, entry.name)
      yield { folder, entries: await readdir(folder, { withFileTypes: true }) }
    }
  }

  // One invalid manifest throws, so a collection stops before it has deleted anything. The pause
  // after each manifest lets other work on the main loop run.
  async function referencedHashes(manifests: Manifests): Promise<Set<string>> {
    const hashes = new Set<string>()
    for (const manifest of manifests) {
      for (const { hash } of validateExtentManifest(manifest, chunkBytes).extents) hashes.add(hash)
      await nextTurn()
    }
    return hashes
  }

  async function garbageCollect(manifests: Manifests) {
    const live = await referencedHashes(manifests)
    let removedChunks = 0
    let reclaimedBytes = 0
    for await (const { folder, entries } of chunkFolders()) {
      // Files with other names, and entries that are not regular files, are never garbage.
      const garbage = entries.filter((entry) => {
        const hash = CHUNK_FILE.exec(entry.name)?.[1]
        return hash !== undefined && entry.isFile() && !live.has(hash)
      })
      for (const { name } of garbage) {
        // The size has to be read before the file is removed.
        reclaimedBytes += await sizeOf(join(folder, name))
        await rm(join(folder, name))
      }
      removedChunks += garbage.length
      // Equal counts mean that nothing else was listed, which also holds for a folder that was
      // empty from the start.
      if (garbage.length === entries.length) await rmdir(folder)
    }
    // Clears temporary files that an interrupted write left behind. A capture running now would
    // lose its own.
    await removeEntries(layout.stagingDir, () => true)
    // `retainedChunks` counts the distinct hashes that the manifests name, whether or not their
    // files exist.
    return { removedChunks, reclaimedBytes, retainedChunks: live.size }
  }

  return Object.freeze({
    chunkBytes,
    chunkPath: (hash: string) => chunkPath(layout, hash),
    referencedHashes,
    garbageCollect,
    // Without manifests nothing is live, so every chunk file is removed.
    reconcile: (manifests: Manifests = []) => garbageCollect(manifests),

    async captureFile(path: string, { signal }: { signal?: AbortSignal } = {}) {
      ensure(isAbsolute(path), 'Recovery capture requires a trusted absolute file')
      return captureImage(layout, path, signal)
    },

    /** Rebuilds the image, sparsely, as a new file. This is a full verification too. */
    async restoreFile(
      given: RecoveryExtentManifest,
      destination: string,
      { signal }: { signal?: AbortSignal } = {},
    ) {
      const manifest = validateExtentManifest(given, chunkBytes)
      ensure(isAbsolute(destination), 'Recovery restore requires a trusted absolute destination')
      await mkdir(dirname(destination), { recursive: true, mode: 0o700 })
      // Stays outside the `try`: when the destination exists, `wx` fails here, and the cleanup
      // below must not delete a file that this call did not create.
      const created = await open(destination, 'wx', 0o600)
      try {
        // Bound inside the `try`, so that the file is closed before the `catch` removes it.
        await using image = created
        // Gives the file its full length first. Ranges that no extent writes then read as zeros.
        await image.truncate(manifest.logicalBytes)
        await rebuildImage(layout, manifest, image, signal)
      } catch (error) {
        await rm(destination, { force: true })
        throw error
      }
      return { logicalBytes: manifest.logicalBytes, rawSha256: manifest.rawSha256 }
    },

    // By default only the presence and size of each chunk are checked. Damage that keeps the size
    // shows up only with `full`, which inflates and hashes everything but writes no image.
    async verify(given: RecoveryExtentManifest, { full = false } = {}): Promise<true> {
      const manifest = validateExtentManifest(given, chunkBytes)
      if (full) await rebuildImage(layout, manifest, null)
      else await sumInBatches(manifest.extents, (extent) => lookUp(extent.hash, extent.compressedBytes))
      return true
    },

    /** The space that the manifests take together. A damaged chunk is only measured: apps are opened with this. */
    async storedBytes(manifests: Manifests): Promise<number> {
      // The hashes form a set, so a chunk that several manifests share counts once.
      return sumInBatches([...(await referencedHashes(manifests))], (hash) => sizeOf(chunkPath(layout, hash)))
    },

    // Counts every regular file in the chunk folders, also those that are not chunks, but nothing
    // in staging.
    async totalBytes(): Promise<number> {
      let total = 0
      for await (const { folder, entries } of chunkFolders()) {
        const files = entries.filter((entry) => entry.isFile())
        total += await sumInBatches(files, ({ name }) => sizeOf(join(folder, name)))
      }
      return total
    },
  })
}

export type RecoveryChunkStore = ReturnType<typeof createRecoveryChunkStore>
