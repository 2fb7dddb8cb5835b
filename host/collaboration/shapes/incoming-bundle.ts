import { hash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { TimeSlice } from '../../../runtime/app-sync/store/time-slice.mts'
import { stableStringify } from '../../core/canonical-json.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { fileSha256 } from '../../core/files/file-digest.ts'
import { prettyJsonChunks } from '../../core/files/pretty-json-chunks.ts'
import { removeTreeInPieces } from '../../core/files/remove-tree.ts'
import { METADATA_FILE, SOURCE_FOLDER } from './bundle-files.ts'
import { type ReceivedShapes, STAGED_MANIFEST } from './received-shapes.ts'
import { invalidTransfer, type ShapeTransferManifest } from './shape-manifest.ts'
import type { ShapeFile } from './shape-source.ts'
import { shapeWork } from './shape-work.ts'
import { pathInside, type ShapeChunk, type StagedChunks, writeStaged } from './staged-chunks.ts'

export const chunkMismatch = () => invalidTransfer('Shape transfer chunk does not match its manifest')

const sourceListing = (files: ShapeFile[]) =>
  stableStringify(files.filter(({ path }) => path !== METADATA_FILE))

/** The bundle of one manifest, from its first staged file until it lies verified under its Shape id. */
export class IncomingBundle {
  readonly manifest: ShapeTransferManifest
  readonly #files: Map<string, ShapeFile>
  readonly #bundleDir: string
  readonly #stagingDir: string
  readonly #metadataDir: string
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
    const isOneChunk = chunk.content.length === chunk.totalBytes
    const sha256 = isOneChunk ? hash('sha256', chunk.content) : await fileSha256(target)
    if (sha256 === chunk.sha256) this.#state.missing.delete(chunk.path)
    else if (coverage === 'whole') throw chunkMismatch()
  }

  /** Once no file is missing, moves the bundle into place, provided that `verify` accepts it. */
  async finish(verify: (stagingDir: string) => Promise<void>): Promise<void> {
    if (this.#state.phase === 'complete' || this.#state.missing.size > 0) return
    await verify(this.#stagingDir)
    if (existsSync(this.#bundleDir)) {
      await rename(join(this.#stagingDir, METADATA_FILE), join(this.#bundleDir, METADATA_FILE))
    } else await rename(this.#stagingDir, this.#bundleDir)
    this.#state = { phase: 'complete' }
    await rm(join(this.#bundleDir, STAGED_MANIFEST), { force: true })
    await removeTreeInPieces(this.#stagingDir)
  }

  /** For a stored bundle that differs in `shape.json` alone: the owner has signed it again. */
  async #stageStoredSource(): Promise<void> {
    const stored = await shapeWork.run('bundleFiles', this.#bundleDir)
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
    await writeFileAtomic(join(this.#stagingDir, STAGED_MANIFEST), prettyJsonChunks(this.manifest))
    const slice = new TimeSlice()
    for (const { path, bytes } of files) {
      if (slice.used) await slice.next()
      const target = pathInside(this.#stagingDir, path)
      if (bytes === 0) writeStaged(target, { offset: 0, content: Buffer.alloc(0), totalBytes: 0 })
    }
    const metadata = this.#files.get(METADATA_FILE)
    if (metadata && existsSync(join(this.#metadataDir, metadata.sha256))) {
      await rename(join(this.#metadataDir, metadata.sha256), join(this.#stagingDir, METADATA_FILE))
    }
    const missing = new Set(await shapeWork.run('mismatchingFiles', this.#stagingDir, files))
    this.#state = { phase: 'staging', missing }
  }
}
