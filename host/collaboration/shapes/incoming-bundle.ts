/*
 * Receives the files of a Shape in chunks and puts them in place as one bundle. `open` compares
 * the disk with the manifest and either finds the bundle complete or prepares a staging folder and
 * a set of missing paths. `add` writes chunks through `StagedChunks` and drops a path from that
 * set once its digest fits; `finish` has the staging folder verified and moves it into place.
 * `add` compares with the digest that the chunk itself names, so a chunk must have passed `lists`
 * first.
 */
import { hash } from 'node:crypto'
import {
  closeSync,
  constants,
  existsSync,
  fstatSync,
  ftruncateSync,
  mkdirSync,
  openSync,
  writeSync,
} from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { dirname, join, resolve, sep } from 'node:path'
import {
  isSafeInteger,
  matches,
  type PlainObject,
  SHA256,
} from '../../../runtime/app-sync/protocol/values.mts'
import { TimeSlice } from '../../../runtime/app-sync/store/time-slice.mts'
import { stableStringify } from '../../core/canonical-json.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { fileSha256 } from '../../core/files/file-digest.ts'
import { prettyJsonChunks } from '../../core/files/pretty-json-chunks.ts'
import { removeTreeInPieces } from '../../core/files/remove-tree.ts'
import { type ReceivedShapes, STAGED_MANIFEST } from './received-shapes.ts'
import {
  METADATA_FILE,
  SHAPE_CHUNK_BYTES,
  SHAPE_MAX_FILE_BYTES,
  type ShapeFile,
  SOURCE_FOLDER,
} from './shape-files.ts'
import { invalidTransfer, normalizeShapePath, type ShapeTransferManifest } from './shape-transfer.ts'
import { shapeWork } from './shape-work.ts'

export const chunkMismatch = () => invalidTransfer('Shape transfer chunk does not match its manifest')

/**
 * Canonical text without `shape.json`, so that two listings can be compared as strings.
 */
const sourceListing = (files: ShapeFile[]) =>
  stableStringify(files.filter(({ path }) => path !== METADATA_FILE))

/** The bundle of one manifest, from its first staged file until it lies verified under its Shape id. */
export class IncomingBundle {
  readonly manifest: ShapeTransferManifest
  readonly #files: Map<string, ShapeFile>
  readonly #bundleDir: string
  readonly #stagingDir: string
  readonly #metadataDir: string
  /**
   * `missing` holds the paths whose staged file does not match yet. The initial `complete` holds
   * good only if `open` finds no mismatch; otherwise `#beginStaging` replaces it.
   */
  #state: { phase: 'staging'; missing: Set<string> } | { phase: 'complete' } = { phase: 'complete' }

  private constructor(shapes: ReceivedShapes, manifest: ShapeTransferManifest) {
    this.manifest = manifest
    this.#files = new Map(manifest.files.map((file) => [file.path, file]))
    this.#bundleDir = shapes.bundleDir(manifest.shapeId)
    this.#stagingDir = shapes.stagingDir(manifest.shapeId)
    this.#metadataDir = shapes.metadataDir(manifest.shapeId)
  }

  /** Takes stock of what is on disk already. */
  static async open(shapes: ReceivedShapes, manifest: ShapeTransferManifest): Promise<IncomingBundle> {
    const bundle = new IncomingBundle(shapes, manifest)
    const mismatching = existsSync(bundle.#bundleDir)
      ? await shapeWork.run('mismatchingFiles', bundle.#bundleDir, manifest.files)
      : null
    // An empty list means that the stored bundle matches. `null`, for no bundle at all, fails this
    // test and the next one, and so takes the removal branch.
    if (mismatching?.length === 0) return bundle
    if (mismatching?.every((path) => path === METADATA_FILE)) await bundle.#stageStoredSource()
    // A power cut can leave files without their content. Each transfer brings all of them.
    else await removeTreeInPieces(bundle.#bundleDir)
    await bundle.#beginStaging()
    return bundle
  }

  get complete(): boolean {
    return this.#state.phase === 'complete'
  }

  lists({ path, totalBytes, sha256 }: ShapeChunk): boolean {
    const file = this.#files.get(path)
    return file?.bytes === totalBytes && file.sha256 === sha256
  }

  /** Takes a chunk that the manifest lists. A file that is whole already is left alone. */
  async add(chunk: ShapeChunk, chunks: StagedChunks): Promise<void> {
    if (this.#state.phase === 'complete' || !this.#state.missing.has(chunk.path)) return
    const target = pathInside(this.#stagingDir, chunk.path)
    const coverage = chunks.write(target, chunk)
    if (coverage === 'partial') return
    // A chunk as long as its file can only start at offset 0, so it is digested from memory
    // without reading the file back.
    const isOneChunk = chunk.content.length === chunk.totalBytes
    const sha256 = isOneChunk ? hash('sha256', chunk.content) : await fileSha256(target)
    // Under `unknown` a wrong digest is no error yet, because old bytes may still wait for their
    // chunks. Under `whole` the counted chunks cover the entire file, so a mismatch means that the
    // content is wrong.
    if (sha256 === chunk.sha256) this.#state.missing.delete(chunk.path)
    else if (coverage === 'whole') throw chunkMismatch()
  }

  /** Once no file is missing, moves the bundle into place, provided that `verify` accepts it. */
  async finish(verify: (stagingDir: string) => Promise<void>): Promise<void> {
    if (this.#state.phase === 'complete' || this.#state.missing.size > 0) return
    await verify(this.#stagingDir)
    // When `open` has kept the stored bundle, `shape.json` alone differed, so renaming that one
    // file renews it. Otherwise the whole staging folder becomes the bundle.
    if (existsSync(this.#bundleDir)) {
      await rename(join(this.#stagingDir, METADATA_FILE), join(this.#bundleDir, METADATA_FILE))
    } else await rename(this.#stagingDir, this.#bundleDir)
    this.#state = { phase: 'complete' }
    // The staged manifest moved along with the folder but is not part of the bundle. After a
    // renewal it stayed in staging, hence `force`.
    await rm(join(this.#bundleDir, STAGED_MANIFEST), { force: true })
    await removeTreeInPieces(this.#stagingDir)
  }

  /** For a stored bundle that differs in `shape.json` alone: the owner has signed it again. */
  async #stageStoredSource(): Promise<void> {
    const stored = await shapeWork.run('bundleFiles', this.#bundleDir)
    // `stored` lists everything on disk, so an added, absent or changed source file makes the two
    // texts differ.
    if (sourceListing(stored) !== sourceListing(this.manifest.files)) {
      throw new Error('Renewed Shape source inventory differs from its cached bundle')
    }
    const [from, to] = [join(this.#bundleDir, SOURCE_FOLDER), join(this.#stagingDir, SOURCE_FOLDER)]
    await removeTreeInPieces(to)
    await shapeWork.run('copyShapeSource', from, to)
  }

  async #beginStaging(): Promise<void> {
    const { files } = this.manifest
    await mkdir(join(this.#stagingDir, SOURCE_FOLDER), { recursive: true, mode: 0o700 })
    // Lets `ReceivedShapes.findManifest` take up this transfer again after a restart.
    await writeFileAtomic(join(this.#stagingDir, STAGED_MANIFEST), prettyJsonChunks(this.manifest))
    const slice = new TimeSlice()
    for (const { path, bytes } of files) {
      if (slice.used) await slice.next()
      const target = pathInside(this.#stagingDir, path)
      // `parseShapeChunk` refuses empty content, so no chunk can create an empty file. Without
      // this line its path would stay in `missing` and `finish` would never move the bundle.
      if (bytes === 0) writeStaged(target, { offset: 0, content: Buffer.alloc(0), totalBytes: 0 })
    }
    const metadata = this.#files.get(METADATA_FILE)
    // Metadata waits under its digest, so the name picks the very version that this manifest
    // lists. The move has to precede the check below, or `shape.json` would count as missing.
    if (metadata && existsSync(join(this.#metadataDir, metadata.sha256))) {
      await rename(join(this.#metadataDir, metadata.sha256), join(this.#stagingDir, METADATA_FILE))
    }
    const missing = new Set(await shapeWork.run('mismatchingFiles', this.#stagingDir, files))
    this.#state = { phase: 'staging', missing }
  }
}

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
  // The end is bounded too: 1,000 bytes at offset 262,144 need a `totalBytes` of at least 263,144.
  // A `bytes` that is no string becomes empty content and fails the first test.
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
  // `resolve` folds `..` away, and the added separator keeps `/a/b-other` from counting as inside
  // `/a/b`. `folder` must be absolute and normalized, since `target` is.
  const target = resolve(folder, path)
  if (!target.startsWith(folder + sep)) throw invalidTransfer('Shape chunk escaped staging')
  return target
}

/** Gives the file its full length, and answers whether it had content before. */
function writeStaged(
  target: string,
  { offset, content, totalBytes }: Pick<ShapeChunk, 'offset' | 'content' | 'totalBytes'>,
): boolean {
  mkdirSync(dirname(target), { recursive: true, mode: 0o700 })
  // Opened without `O_TRUNC`, because other chunks of the file may lie there already.
  const file = openSync(target, constants.O_WRONLY | constants.O_CREAT, 0o600)
  try {
    // Read before `ftruncateSync`, after which the size no longer tells whether anything was
    // there.
    const hadContent = fstatSync(file).size > 0
    ftruncateSync(file, totalBytes)
    // `writeSync` may write less than it was asked to, so the loop goes on from where it stopped.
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
    // Only the first chunk's `inherited` is kept. For later chunks `writeStaged` finds the file at
    // full length and would report bytes of this very run as old.
    const written = this.#files.get(target) ?? { ranges: new Map<number, number>(), inherited }
    this.#files.set(target, written)
    // Keyed by offset, so a chunk that comes twice is counted once.
    written.ranges.set(offset, offset + content.length)

    let reached = 0
    // Ranges 0–100, 50–200 and 200–300 reach 100, 200 and 300. Without the middle one `reached`
    // stops at 100, because 200 lies beyond it.
    for (const [start, end] of [...written.ranges].sort(([a], [b]) => a - b)) {
      if (start <= reached) reached = Math.max(reached, end)
    }
    if (reached < totalBytes) return written.inherited ? 'unknown' : 'partial'
    this.#files.delete(target)
    return 'whole'
  }

  /** For files that have been removed. */
  forget(folder: string): void {
    // Ranges left behind would count towards a new file at the same path and call it whole too
    // early.
    for (const target of this.#files.keys()) {
      if (target.startsWith(folder + sep)) this.#files.delete(target)
    }
  }
}
