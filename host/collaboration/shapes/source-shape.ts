import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fields, isSafeInteger } from '../../../runtime/app-sync/protocol/values.mts'
import { SingleFlight } from '../../core/async/single-flight.ts'
import type { ShapeVersion } from '../../mesh/shapes/shape-scope.ts'
import type { WorkspacePaths } from '../../workspaces/paths.ts'
import { METADATA_FILE } from './bundle-files.ts'
import { markerPath } from './received-shapes.ts'
import {
  type KnownFiles,
  readShapeSource,
  shapeIdOf,
  shapeSourceSignature,
  signatureOf,
} from './shape-source.ts'
import { shapeWork } from './shape-work.ts'

type Paths = Pick<WorkspacePaths, 'sourceDir' | 'publishedShapesDir' | 'receivedShapesDir'>

/** Walking this many files holds the main loop, so a burst of messages shares one walk. No app reloads an edit faster. */
const LARGE_SOURCE = { files: 500, walkValidMs: 100 }

/** Knows which Shape the app's source is. Only files that were touched since the last look are read. */
export class SourceShape {
  readonly #paths: Paths
  #known: KnownFiles = new Map()
  #active: ShapeVersion | null = null
  #identified: { signature: string; shapeId: string | null } | null = null
  #walkedAt = 0
  readonly #walkAhead = new SingleFlight<void>()
  /** The answer of this turn of the event loop: the Mesh asks several times for one message. */
  #resolved: { scope: ShapeVersion | null } | null = null

  constructor(paths: Paths) {
    this.#paths = paths
  }

  get active(): ShapeVersion | null {
    return this.#active
  }

  set active(scope: ShapeVersion | null) {
    this.#active = scope && { shapeId: scope.shapeId, syncSchemaVersion: scope.syncSchemaVersion }
    this.#resolved = null
  }

  /** The source's Shape id, read off the main loop. It leaves `resolve` nothing to read. */
  async digest(): Promise<string> {
    const { files, shapeId } = await shapeWork.run('readShapeSource', this.#paths.sourceDir, this.#known)
    this.#known = files
    this.#identified = { signature: signatureOf(files.keys()), shapeId }
    this.#walkedAt = performance.now()
    this.#resolved = null
    return shapeId
  }

  /** Walks a large source off the main loop, if the next `resolve` would do it there. */
  async prepare(): Promise<void> {
    if (this.#known.size < LARGE_SOURCE.files || this.#isFresh()) return
    const walk = this.#walkAhead.run(async () => {
      const signature = await shapeWork.run('shapeSourceSignature', this.#paths.sourceDir)
      if (signature === this.#identified?.signature) this.#walkedAt = performance.now()
      else await this.digest()
    })
    // What a source that can't be read means is for `resolve` to say.
    await walk.catch(() => {})
  }

  /** Null when the source is no Shape that this device has published or activated. */
  resolve(): ShapeVersion | null {
    if (!this.#resolved) {
      const shapeId = this.#presentId()
      this.#resolved = { scope: shapeId === null ? null : this.#scopeOf(shapeId) }
      setImmediate(() => {
        this.#resolved = null
      })
    }
    return this.#resolved.scope
  }

  #isFresh(): boolean {
    const isRecent = performance.now() - this.#walkedAt < LARGE_SOURCE.walkValidMs
    return isRecent && this.#known.size >= LARGE_SOURCE.files
  }

  #presentId(): string | null {
    if (this.#identified && this.#isFresh()) return this.#identified.shapeId
    try {
      const signature = shapeSourceSignature(this.#paths.sourceDir)
      if (this.#identified?.signature !== signature) {
        this.#identified = { signature, shapeId: null }
        this.#known = readShapeSource(this.#paths.sourceDir, this.#known)
        this.#identified.shapeId = shapeIdOf(this.#known.values())
      }
      this.#walkedAt = performance.now()
      return this.#identified.shapeId
    } catch {
      // A source that can't be read, or has a link in it, is no Shape.
      return null
    }
  }

  #scopeOf(shapeId: string): ShapeVersion | null {
    if (this.#active?.shapeId === shapeId) return this.#active
    const { receivedShapesDir, publishedShapesDir } = this.#paths
    return (
      storedScope(markerPath(receivedShapesDir, shapeId), shapeId) ??
      storedScope(join(publishedShapesDir, shapeId, METADATA_FILE), shapeId)
    )
  }
}

function storedScope(path: string, shapeId: string): ShapeVersion | null {
  try {
    const { shapeId: named, syncSchemaVersion } = fields(JSON.parse(readFileSync(path, 'utf8')))
    return named === shapeId && isSafeInteger(syncSchemaVersion, 1) ? { shapeId, syncSchemaVersion } : null
  } catch {
    // An edited source has neither a marker nor a bundle.
    return null
  }
}
