import { closeSync, constants, fstatSync, ftruncateSync, mkdirSync, openSync, writeSync } from 'node:fs'
import { dirname, resolve, sep } from 'node:path'
import {
  isSafeInteger,
  matches,
  type PlainObject,
  SHA256,
} from '../../../runtime/app-sync/protocol/values.mts'
import { SHAPE_CHUNK_BYTES, SHAPE_MAX_FILE_BYTES } from './bundle-files.ts'
import { invalidTransfer, normalizeShapePath } from './shape-manifest.ts'

export interface ShapeChunk {
  path: string
  offset: number
  content: Buffer
  /** Size and digest of the whole file. */
  totalBytes: number
  sha256: string
}

/** `unknown`: the file has bytes from before, so only its digest can tell. */
export type Coverage = 'partial' | 'whole' | 'unknown'

export function parseShapeChunk(frame: PlainObject): ShapeChunk {
  const { offset, totalBytes, sha256, bytes } = frame
  const path = normalizeShapePath(frame.path)
  const content = Buffer.from(typeof bytes === 'string' ? bytes : '', 'base64url')
  if (
    content.length === 0 ||
    content.length > SHAPE_CHUNK_BYTES ||
    !isSafeInteger(offset, 0) ||
    !isSafeInteger(totalBytes, offset + content.length) ||
    totalBytes > SHAPE_MAX_FILE_BYTES ||
    !matches(sha256, SHA256)
  ) {
    throw invalidTransfer('Shape transfer chunk is invalid')
  }
  return { path, offset, content, totalBytes, sha256 }
}

export function pathInside(folder: string, path: string): string {
  const target = resolve(folder, path)
  if (!target.startsWith(folder + sep)) throw invalidTransfer('Shape chunk escaped staging')
  return target
}

/** Gives the file its full length, and answers whether it had content before. */
export function writeStaged(
  target: string,
  { offset, content, totalBytes }: Pick<ShapeChunk, 'offset' | 'content' | 'totalBytes'>,
): boolean {
  mkdirSync(dirname(target), { recursive: true, mode: 0o700 })
  const file = openSync(target, constants.O_WRONLY | constants.O_CREAT, 0o600)
  try {
    const hadContent = fstatSync(file).size > 0
    ftruncateSync(file, totalBytes)
    for (let done = 0; done < content.length; ) {
      done += writeSync(file, content, done, content.length - done, offset + done)
    }
    return hadContent
  } finally {
    closeSync(file)
  }
}

/** Writes chunks into their files and counts them, so that a file is digested once, after its last chunk. */
export class StagedChunks {
  /** For each unfinished file, the end of every written range by its offset. */
  readonly #files = new Map<string, { ranges: Map<number, number>; inherited: boolean }>()

  write(target: string, chunk: ShapeChunk): Coverage {
    const { offset, content, totalBytes } = chunk
    const inherited = writeStaged(target, chunk)
    const written = this.#files.get(target) ?? { ranges: new Map<number, number>(), inherited }
    this.#files.set(target, written)
    written.ranges.set(offset, offset + content.length)

    let reached = 0
    for (const [start, end] of [...written.ranges].sort(([a], [b]) => a - b)) {
      if (start <= reached) reached = Math.max(reached, end)
    }
    if (reached < totalBytes) return written.inherited ? 'unknown' : 'partial'
    this.#files.delete(target)
    return 'whole'
  }

  /** For files that have been removed. */
  forget(folder: string): void {
    for (const target of this.#files.keys()) {
      if (target.startsWith(folder + sep)) this.#files.delete(target)
    }
  }
}
