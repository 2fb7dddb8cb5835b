import { existsSync, mkdirSync } from 'node:fs'
import { readdir, readFile, stat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { fields, SHA256 } from '../../../runtime/app-sync/protocol/values.mts'
import { writeJsonAtomic } from '../../core/files/json-file.ts'
import { removeTreeAtOnce } from '../../core/files/remove-tree.ts'
import { type ShapeTransferManifest, validateShapeTransferManifest } from './shape-transfer.ts'

export const STAGED_MANIFEST = '.manifest.json'
/** As long as a message can wait in the mailbox. */
const MANIFEST_OVERDUE_MS = 7 * 86_400_000

export type LatestShapePublication = { activationRevision: number; manifest: ShapeTransferManifest }

/** Undefined for a file that is missing or damaged: the owner's next transfer writes it again. */
const readRecord = (path: string): Promise<unknown> =>
  readFile(path, 'utf8')
    .then(JSON.parse)
    .catch(() => undefined)

/** The folder in which a member keeps the Shapes that it was sent, and its records about them. */
export class ReceivedShapes {
  readonly workspaceId: string
  readonly dataGeneration: () => number
  readonly #root: string
  readonly #latestPath: string
  #latest: Promise<LatestShapePublication | null> | undefined

  constructor(root: string, workspaceId: string, dataGeneration: () => number) {
    this.workspaceId = workspaceId
    this.dataGeneration = dataGeneration
    this.#root = resolve(root)
    this.#latestPath = join(this.#root, 'latest-publication.json')
    mkdirSync(this.#root, { recursive: true, mode: 0o700 })
  }

  bundleDir(shapeId: string): string {
    return join(this.#root, shapeId)
  }

  stagingDir(shapeId: string): string {
    return join(this.#root, `${shapeId}.staging`)
  }

  /** Holds each incoming `shape.json` under its digest, until a manifest asks for it. */
  metadataDir(shapeId: string): string {
    return join(this.#root, `${shapeId}.metadata`)
  }

  validate(manifest: unknown): ShapeTransferManifest {
    return validateShapeTransferManifest(manifest, this.workspaceId, this.dataGeneration())
  }

  isCurrent({ dataGeneration }: { dataGeneration: number }): boolean {
    return dataGeneration === this.dataGeneration()
  }

  async latestPublication(): Promise<LatestShapePublication | null> {
    this.#latest ??= readRecord(this.#latestPath).then((record) => {
      const { activationRevision, manifest: stored } = fields(record)
      const manifest = this.#storedManifest(stored)
      return manifest && typeof activationRevision === 'number' ? { activationRevision, manifest } : null
    })
    const latest = await this.#latest
    return latest && this.isCurrent(latest.manifest) ? latest : null
  }

  setLatestPublication(publication: LatestShapePublication): void {
    writeJsonAtomic(this.#latestPath, publication)
    this.#latest = Promise.resolve(publication)
  }

  /** The manifest under which a Shape was being received before this process began. */
  async findManifest(shapeId: string): Promise<ShapeTransferManifest | null> {
    const latest = await this.latestPublication()
    if (latest?.manifest.shapeId === shapeId) return latest.manifest
    const staged = this.#storedManifest(await readRecord(join(this.stagingDir(shapeId), STAGED_MANIFEST)))
    return staged?.shapeId === shapeId && this.isCurrent(staged) ? staged : null
  }

  /**
   * Removes all other Shapes, and answers their ids. Chunks without a manifest stay for a while: they may be of the next
   * publication, or late ones of an earlier.
   */
  async removeOthers(kept: readonly string[]): Promise<string[]> {
    const removed = new Set<string>()
    for (const name of await readdir(this.#root)) {
      const [shapeId = '', ending] = name.split('.', 2)
      if (!SHA256.test(shapeId) || kept.includes(shapeId)) continue
      const folder = join(this.#root, name)
      const mayBeNext = ending !== undefined && !existsSync(join(folder, STAGED_MANIFEST))
      if (mayBeNext && (await stat(folder)).mtimeMs > Date.now() - MANIFEST_OVERDUE_MS) continue
      await removeTreeAtOnce(folder, join(this.#root, '.removed'))
      removed.add(shapeId)
    }
    return [...removed]
  }

  /** Of whichever generation it names. */
  #storedManifest(value: unknown): ShapeTransferManifest | null {
    try {
      return validateShapeTransferManifest(value, this.workspaceId, Number(fields(value).dataGeneration))
    } catch {
      // A damaged record counts as absent.
      return null
    }
  }
}
