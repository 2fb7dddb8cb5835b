import { randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import type { Readable } from 'node:stream'
import {
  FILE_REFERENCE_KIND,
  type FileReference,
  isFileName,
  isMediaType,
  MAX_FILE_BYTES,
  MAX_FILE_NAME_LENGTH,
  validateFileReference,
} from '../../protocol/file-reference.mts'
import { matches, SHA256 } from '../../protocol/values.mts'
import type { Replica } from '../replica.mts'
import { SyncStoreError } from '../store-error.mts'
import { ContentFolder } from './content-folder.mts'
import { referenceIn } from './file-mentions.mts'

export type FileStatus = { state: 'ready' | 'partial' | 'missing'; bytes: number; referenced: boolean }

export type FileInventoryPage = {
  files: (FileReference & { collection: string; id: string; state: 'ready' | 'missing' })[]
  nextCursor: string | null
}

// At most this many entries stay below 1 MiB, whatever their names are.
const INVENTORY_PAGE = 250

const MEDIA_TYPES: Record<string, string> = {
  aac: 'audio/aac',
  avif: 'image/avif',
  csv: 'text/csv',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  flac: 'audio/flac',
  gif: 'image/gif',
  heic: 'image/heic',
  html: 'text/html',
  jpeg: 'image/jpeg',
  jpg: 'image/jpeg',
  json: 'application/json',
  m4a: 'audio/mp4',
  md: 'text/markdown',
  mov: 'video/quicktime',
  mp3: 'audio/mpeg',
  mp4: 'video/mp4',
  ogg: 'audio/ogg',
  opus: 'audio/ogg',
  pdf: 'application/pdf',
  png: 'image/png',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  svg: 'image/svg+xml',
  txt: 'text/plain',
  wav: 'audio/wav',
  webm: 'video/webm',
  webp: 'image/webp',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  zip: 'application/zip',
}

export type FileDescription = { name: string; mediaType?: string }

/** The files that records refer to. Their bytes are kept once each, whatever they are called. */
export class FileStore {
  readonly content: ContentFolder
  readonly #replica: Replica
  readonly #listeners = new Set<(hash: string) => void>()

  constructor(folder: string, replica: Replica) {
    this.content = new ContentFolder(folder)
    this.#replica = replica
  }

  /** Stores bytes and gives the reference to keep in a record. */
  async save(
    bytes: Uint8Array | AsyncIterable<Uint8Array>,
    description: FileDescription,
  ): Promise<FileReference> {
    const key = `save-${randomUUID()}`
    try {
      const size = await this.content.write(key, 0, bytes instanceof Uint8Array ? [bytes] : bytes)
      return await this.finish(key, size, description)
    } catch (error) {
      await this.content.discard(key)
      throw error
    }
  }

  /** Stores a copy of a file, for example from a folder that the person opened to the app. */
  async importPath(path: string, description: Partial<FileDescription> = {}): Promise<FileReference> {
    const found = await stat(path).catch(() => undefined)
    if (!found?.isFile()) throw new SyncStoreError('INVALID_FILE', `There is no file at ${path}`, 404)
    if (found.size > MAX_FILE_BYTES) {
      throw new SyncStoreError('FILE_TOO_LARGE', `${path} is larger than 100 MB`, 413)
    }
    return this.save(createReadStream(path), { name: basename(path), ...description })
  }

  /** True when the bytes are on this device; another device may still have to send them. */
  has({ hash }: FileReference): boolean {
    return this.content.has(hash)
  }

  /** The bytes, or those from `start` to `end`, both included. */
  read(reference: FileReference, range: { start?: number; end?: number } = {}): Readable {
    const { hash, name } = validateFileReference(referenceIn(reference))
    if (!this.content.has(hash)) {
      throw new SyncStoreError('FILE_NOT_HERE', `"${name}" has not arrived on this device yet`, 404)
    }
    return this.content.read(hash, range)
  }

  async finish(key: string, bytes: number, { name, mediaType }: FileDescription): Promise<FileReference> {
    const hash = await this.content.publish(key, bytes)
    this.#arrived(hash)
    const type = mediaType || MEDIA_TYPES[extname(name).slice(1).toLowerCase()]
    return {
      kind: FILE_REFERENCE_KIND,
      hash,
      bytes,
      name: fileName(name),
      // A browser may add parameters, which a reference doesn't carry.
      mediaType: mediaTypeOf(type),
    }
  }

  onArrival(listener: (hash: string) => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  #arrived(hash: string): void {
    const { database } = this.#replica
    // The record that will refer to it is still to come.
    if (database.get('SELECT 1 FROM unused_files WHERE hash = ?', hash)) {
      this.#replica.change(() => database.run('DELETE FROM unused_files WHERE hash = ?', hash))
    }
    for (const listener of this.#listeners) listener(hash)
  }

  status(hash: string): FileStatus {
    const size = this.content.size(hash)
    const received = size === null ? this.content.received(hash) : null
    return {
      state: size !== null ? 'ready' : received !== null ? 'partial' : 'missing',
      bytes: size ?? received ?? 0,
      referenced:
        this.#replica.database.get('SELECT 1 FROM file_references WHERE hash = ? LIMIT 1', hash) !==
        undefined,
    }
  }

  /** Another device's bytes are whole: they become the file if they are what its hash says. */
  async publish(hash: string, bytes: number): Promise<FileStatus> {
    await this.content.publish(hash, bytes, hash)
    this.#arrived(hash)
    return this.status(hash)
  }

  /** The files that records refer to, in the order of their hashes. */
  inventory(cursor: string | null): FileInventoryPage {
    if (cursor !== null && !matches(cursor, SHA256)) {
      throw new SyncStoreError('FILE_CURSOR_INVALID', 'File inventory cursor is invalid')
    }
    // With min(), SQLite takes the other columns from the same row. A record can name a wrong size, with which devices of
    // earlier versions don't send the file, so each has its turn.
    const rows = this.#replica.database.all<{
      hash: string
      collection: string
      id: string
      reference: string
    }>(
      `SELECT hash, collection, id, reference, min(random() % 1000000) FROM file_references
        WHERE hash > ? GROUP BY hash ORDER BY hash LIMIT ?`,
      cursor ?? '',
      INVENTORY_PAGE,
    )
    return {
      files: rows.map(({ hash, collection, id, reference }) => ({
        ...JSON.parse(reference),
        collection,
        id,
        state: this.content.has(hash) ? 'ready' : 'missing',
      })),
      nextCursor: rows.length === INVENTORY_PAGE ? (rows.at(-1)?.hash ?? null) : null,
    }
  }
}

function fileName(name: string): string {
  const cleaned = name.replace(/[\u0000-\u001f\u007f/\\]/g, '_').slice(-MAX_FILE_NAME_LENGTH)
  return isFileName(cleaned) ? cleaned : 'file'
}

function mediaTypeOf(type: string | undefined): string {
  const [plain = ''] = (type ?? '').split(';')
  return isMediaType(plain.trim()) ? plain.trim() : 'application/octet-stream'
}
