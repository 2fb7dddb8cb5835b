import { createHash } from 'node:crypto'
import { closeSync, createReadStream, existsSync, fsyncSync, openSync, rmSync, statSync } from 'node:fs'
import { type FileHandle, mkdir, open, readdir, rename, rm, stat, statfs } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { Readable } from 'node:stream'
import { MAX_FILE_BYTES } from '../../protocol/file-reference.mts'
import { matches, SHA256 } from '../../protocol/values.mts'
import { SyncStoreError, storageError } from '../store-error.mts'

const READ_BYTES = 1_048_576
// The records need room for new ones, and for a snapshot of all of them beside the present.
const RECORDS_ROOM = { bytes: 268_435_456, share: 1 / 8 }

/**
 * Files by the SHA-256 of their bytes. A file stands under its hash only when it is whole and right; until
 * then its bytes grow in `incoming`, where a later piece finds them again.
 */
export class ContentFolder {
  readonly #folder: string
  readonly #turns = new Map<string, Promise<unknown>>()

  constructor(folder: string) {
    this.#folder = folder
  }

  #path(hash: string): string {
    return join(this.#folder, hash.slice(0, 2), hash)
  }

  #incoming(key: string): string {
    return join(this.#folder, 'incoming', key)
  }

  has(hash: string): boolean {
    return existsSync(this.#path(hash))
  }

  /** The size of a whole file, or null. */
  size(hash: string): number | null {
    return statSync(this.#path(hash), { throwIfNoEntry: false })?.size ?? null
  }

  read(hash: string, range: { start?: number; end?: number } = {}): Readable {
    return createReadStream(this.#path(hash), range)
  }

  /** How many bytes of an unfinished file are here, or null when it was never begun. */
  received(key: string): number | null {
    return statSync(this.#incoming(key), { throwIfNoEntry: false })?.size ?? null
  }

  /** Other devices' files may not take the last room on the app's disk: without any, no record could be saved. */
  async requireRoom(bytes: number): Promise<void> {
    if (bytes <= 0) return
    // The folder itself comes with its first file.
    const { blocks, bavail, bsize } = await statfs(dirname(this.#folder))
    const kept = Math.min(RECORDS_ROOM.bytes, blocks * bsize * RECORDS_ROOM.share)
    if (bavail * bsize - bytes >= kept) return
    throw new SyncStoreError('DISK_FULL', "The last room on the app's disk is kept for its records", 507)
  }

  /** Pieces of one file are taken one after the other, also when a broken request is still ending. */
  async #inTurn<Result>(key: string, work: () => Promise<Result>): Promise<Result> {
    const turn = (this.#turns.get(key) ?? Promise.resolve()).then(work, work)
    this.#turns.set(key, turn)
    try {
      return await turn
    } catch (error) {
      throw storageError(error)
    } finally {
      if (this.#turns.get(key) === turn) this.#turns.delete(key)
    }
  }

  /** Stores the bytes at the offset, and nothing after them; what arrived before an interruption stays. */
  write(
    key: string,
    offset: number,
    pieces: Iterable<Uint8Array> | AsyncIterable<Uint8Array>,
  ): Promise<number> {
    return this.#inTurn(key, async () => {
      const path = this.#incoming(key)
      const received = this.received(key) ?? 0
      if (offset > received) {
        throw new SyncStoreError('FILE_GAP', `The next piece of this file begins at byte ${received}`, 409)
      }
      await mkdir(dirname(path), { recursive: true })
      await using file = await open(path, received === 0 ? 'w' : 'r+')
      await file.truncate(offset)
      let end = offset
      for await (const piece of pieces) {
        if (end + piece.byteLength > MAX_FILE_BYTES) {
          throw new SyncStoreError('FILE_TOO_LARGE', 'A file may have at most 100 MB', 413)
        }
        await writeAll(file, piece, end)
        end += piece.byteLength
      }
      return end
    })
  }

  /** Puts a finished file under its hash. Bytes that aren't what was announced are discarded. */
  publish(key: string, bytes: number, expectedHash?: string): Promise<string> {
    return this.#inTurn(key, async () => {
      if (expectedHash !== undefined && this.size(expectedHash) === bytes) return expectedHash
      const received = this.received(key) ?? 0
      if (received < bytes) {
        throw new SyncStoreError('FILE_INCOMPLETE', `Only ${received} of ${bytes} bytes have arrived`, 409)
      }
      const incoming = this.#incoming(key)
      // Nothing needs to arrive of an empty file.
      if (bytes === 0) await mkdir(dirname(incoming), { recursive: true })
      const hash = await flushAndHash(incoming)
      if (received !== bytes || hash !== (expectedHash ?? hash)) {
        await rm(incoming, { force: true })
        throw new SyncStoreError(
          'FILE_MISMATCH',
          'The bytes were not those of this file and were discarded',
          422,
        )
      }
      const path = this.#path(hash)
      await mkdir(dirname(path), { recursive: true })
      await rename(incoming, path)
      syncFolder(dirname(path))
      syncFolder(this.#folder)
      return hash
    })
  }

  /** The bytes from `start` to `end`, both included. */
  async readRange(hash: string, start: number, end: number): Promise<Buffer> {
    const size = this.size(hash)
    if (size === null) throw new SyncStoreError('FILE_NOT_HERE', 'This file is not on this device', 404)
    if (end >= size) throw new SyncStoreError('INVALID_RANGE', `The file has ${size} bytes`, 416)
    const bytes = Buffer.allocUnsafe(end - start + 1)
    await using file = await open(this.#path(hash))
    for (let filled = 0; filled < bytes.length; ) {
      const { bytesRead } = await file.read(bytes, filled, bytes.length - filled, start + filled)
      if (bytesRead === 0) throw new SyncStoreError('INVALID_RANGE', 'The file ended early', 416)
      filled += bytesRead
    }
    return bytes
  }

  /** The hashes of all whole files. */
  async list(): Promise<string[]> {
    const names = await readdir(this.#folder, { recursive: true }).catch(() => [])
    return names.map((name) => basename(name)).filter((name) => matches(name, SHA256) && this.has(name))
  }

  async remove(hash: string): Promise<void> {
    await rm(this.#path(hash), { force: true })
  }

  /** Ends uploads and downloads that nobody has gone on with since. */
  async discardBefore(time: number): Promise<void> {
    const folder = this.#incoming('')
    for (const key of await readdir(folder).catch(() => [])) {
      if ((await stat(join(folder, key))).mtimeMs < time) await this.discard(key)
    }
  }

  discard(key: string): Promise<boolean> {
    return this.#inTurn(key, async () => {
      const begun = this.received(key) !== null
      rmSync(this.#incoming(key), { force: true })
      return begun
    })
  }
}

/** A disk that is nearly full may take a part of the bytes, without a failure. */
export async function writeAll(file: FileHandle, piece: Uint8Array, position: number): Promise<void> {
  for (let written = 0; written < piece.byteLength; ) {
    const { bytesWritten } = await file.write(piece, written, piece.byteLength - written, position + written)
    written += bytesWritten
  }
}

async function flushAndHash(path: string): Promise<string> {
  await using file = await open(path, 'a+')
  await file.sync()
  const digest = createHash('sha256')
  const buffer = Buffer.allocUnsafe(READ_BYTES)
  for (;;) {
    const { bytesRead } = await file.read(buffer, 0, buffer.length, null)
    if (bytesRead === 0) return digest.digest('hex')
    digest.update(buffer.subarray(0, bytesRead))
  }
}

/** A new name is durable only once its folder is. */
export function syncFolder(path: string): void {
  const folder = openSync(path, 'r')
  try {
    fsyncSync(folder)
  } finally {
    closeSync(folder)
  }
}
