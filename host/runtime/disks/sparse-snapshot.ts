/*
 * Copies a disk image without spending room on its empty parts, and reports the length of the copy
 * and the room it takes. A forced clone is tried first; if that fails, the source is read chunk by
 * chunk and chunks of zeros are left as holes. Both ways end in the same steps: access rights, an
 * optional flush of the folder, and a measurement whose length must equal the source's. The caller
 * has to keep the source unchanged meanwhile, since the final check compares lengths and not
 * content.
 */
import { constants } from 'node:fs'
import { chmod, copyFile, type FileHandle, mkdir, open, rm, stat } from 'node:fs/promises'
import { dirname, isAbsolute, resolve } from 'node:path'
import { CodedError } from '../../core/coded-error.ts'
import { markSparseWindows } from './windows-sparse-file.ts'

const CHUNK_BYTES = 1024 * 1024
/**
 * Both bounds are allowed values. The plain copy holds two buffers of the chosen size, so the
 * upper one limits them to 32 MiB together.
 */
const CHUNK_RANGE = [64 * 1024, 16 * 1024 * 1024] as const

export interface Allocation {
  logicalBytes: number
  /**
   * Room taken on the disk, which for a file with holes can be far below `logicalBytes`.
   */
  storedBytes: number
}

export interface SparseSnapshot extends Allocation {
  method: 'reflink' | 'sparse-copy'
}

export interface SparseSnapshotOptions {
  signal?: AbortSignal
  /** Whether the copy must outlive a power cut. */
  durable?: boolean
  chunkBytes?: number
  /** Makes a copy fail where the file system can't clone; absent where the platform knows no such copy. */
  cloneFlag?: number
  copy?: typeof copyFile
  measure?: typeof measureAllocation
  markSparse?: (path: string) => Promise<unknown>
}

type CopyOptions = Pick<SparseSnapshotOptions, 'signal'> &
  Required<Pick<SparseSnapshotOptions, 'durable' | 'chunkBytes' | 'markSparse'>>

export async function measureAllocation(path: string): Promise<Allocation> {
  const file = await stat(path)
  if (!file.isFile()) throw new Error('Sparse-file allocation source is not a regular file')
  if (!Number.isSafeInteger(file.size)) throw new Error('Sparse-file logical size is invalid')
  // `blocks` counts units of 512 bytes, whatever the file system's own block size: 6144 blocks are
  // 3 MiB. Without a usable count the file is taken as fully stored.
  const storedBytes = Number.isSafeInteger(file.blocks) && file.blocks >= 0 ? file.blocks * 512 : file.size
  if (!Number.isSafeInteger(storedBytes)) throw new Error('Sparse-file stored size is invalid')
  return { logicalBytes: file.size, storedBytes }
}

/** Writes only what isn't zero: the copy of a mostly empty disk costs the data in it. */
async function sparseCopy(
  source: string,
  destination: string,
  { signal, durable, chunkBytes, markSparse }: CopyOptions,
): Promise<'sparse-copy'> {
  await using input = await open(source, 'r')
  const file = await input.stat()
  if (!file.isFile()) throw new Error('Sparse snapshot source is not a regular file')
  if (!Number.isSafeInteger(file.size)) throw new Error('Sparse snapshot logical size is invalid')
  // `wx` insists on a new file. Skipped chunks are never written, so old content would show
  // through there.
  await using output = await open(destination, 'wx', 0o600)
  // Comes before the length is set, because NTFS reserves room for the whole length of a file that
  // isn't sparse yet.
  await markSparse(destination)
  // Gives the full length at once, so skipped chunks read as zeros, also at the very end.
  await output.truncate(file.size)

  const chunk = Buffer.alloc(chunkBytes)
  const zeros = Buffer.alloc(chunkBytes)
  for (let offset = 0; offset < file.size; ) {
    signal?.throwIfAborted()
    const { bytesRead } = await input.read(chunk, 0, Math.min(chunkBytes, file.size - offset), offset)
    // `offset` would stand still on an empty read, and the loop would never end.
    if (bytesRead === 0) throw new Error('Sparse snapshot source ended before its logical size')
    const content = chunk.subarray(0, bytesRead)
    // One byte that isn't zero gets the whole chunk written, so smaller chunks leave more holes.
    if (!content.equals(zeros.subarray(0, bytesRead))) await writeFully(output, content, offset)
    offset += bytesRead
  }
  if (durable) await output.sync()
  return 'sparse-copy'
}

async function writeFully(output: FileHandle, content: Buffer, offset: number): Promise<void> {
  for (let done = 0; done < content.length; ) {
    // A write may take fewer bytes than offered; the rest follows from where it stopped.
    const { bytesWritten } = await output.write(content, done, content.length - done, offset + done)
    if (bytesWritten === 0) throw new Error('Sparse snapshot write made no progress')
    done += bytesWritten
  }
}

async function flush(path: string, flags: string): Promise<void> {
  await using handle = await open(path, flags)
  await handle.sync()
}

/** Copies a disk image: as a clone where the file system can, else sparsely. Leaves a whole copy or none. */
export async function createSparseSnapshot(
  source: string,
  destination: string,
  {
    signal,
    durable = true,
    chunkBytes = CHUNK_BYTES,
    cloneFlag = constants.COPYFILE_FICLONE_FORCE,
    copy = copyFile,
    measure = measureAllocation,
    markSparse = markSparseWindows,
  }: SparseSnapshotOptions = {},
): Promise<SparseSnapshot> {
  // Must come before the `rm` below, which would otherwise delete the source itself.
  if (!isAbsolute(source) || !isAbsolute(destination) || resolve(source) === resolve(destination)) {
    throw new Error('Sparse snapshot requires distinct absolute paths')
  }
  if (!Number.isInteger(chunkBytes) || chunkBytes < CHUNK_RANGE[0] || chunkBytes > CHUNK_RANGE[1]) {
    throw new Error('Sparse snapshot chunk size is invalid')
  }
  const folder = dirname(destination)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  await rm(destination, { force: true })
  try {
    let method: SparseSnapshot['method'] = 'reflink'
    try {
      // With a flag of 0, `copyFile` would make an ordinary full copy and it would be reported as
      // a reflink.
      if (!cloneFlag) throw new CodedError('ENOTSUP', 'Forced reflink is unavailable')
      await copy(source, destination, cloneFlag)
      if (durable) await flush(destination, 'r+')
    } catch {
      // Most file systems can't clone; whatever else went wrong shows again in the plain copy.
      await rm(destination, { force: true })
      method = await sparseCopy(source, destination, { signal, durable, chunkBytes, markSparse })
    }
    if (process.platform !== 'win32') {
      await chmod(destination, 0o600)
      // Syncing the file doesn't secure its name; the folder entry needs a flush of its own.
      if (durable) await flush(folder, 'r')
    }
    const allocation = await measure(destination)
    if (allocation.logicalBytes !== (await stat(source)).size) {
      throw new Error('Sparse snapshot logical size does not match its source')
    }
    return { ...allocation, method }
  } catch (error) {
    await rm(destination, { force: true })
    throw error
  }
}
