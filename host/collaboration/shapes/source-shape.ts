import { SingleFlight } from '../../core/async/single-flight.ts'
import { type KnownFiles, readShapeSource, shapeIdOf, shapeSourceSignature } from './shape-files.ts'
import { shapeWork } from './shape-work.ts'

/** Walking this many files holds the main loop, so a burst of messages shares one walk. No app reloads an edit faster. */
const LARGE_SOURCE = { files: 500, walkValidMs: 100 }

/** Knows which Shape the app's source is. Only files that were touched since the last look are read. */
export class SourceShape {
  readonly #sourceDir: string
  #known: KnownFiles = new Map()
  #identified: { signature: string; shapeId: string | null } | null = null
  #walkedAt = 0
  readonly #walkAhead = new SingleFlight<void>()
  /** The answer of this turn of the event loop: the Mesh asks several times for one message. */
  #present: { shapeId: string | null } | null = null

  constructor(sourceDir: string) {
    this.#sourceDir = sourceDir
  }

  /** The source's Shape id, read off the main loop. It leaves `id` nothing to read. */
  async digest(): Promise<string> {
    const { files, shapeId, signature } = await shapeWork.run('readShapeSource', this.#sourceDir, this.#known)
    this.#known = files
    this.#identified = { signature, shapeId }
    this.#walkedAt = performance.now()
    this.#present = null
    return shapeId
  }

  /** Walks a large source off the main loop, if the next `id` would do it there. */
  async prepare(): Promise<void> {
    if (this.#known.size < LARGE_SOURCE.files || this.#isFresh()) return
    const walk = this.#walkAhead.run(async () => {
      const signature = await shapeWork.run('shapeSourceSignature', this.#sourceDir)
      if (signature === this.#identified?.signature) this.#walkedAt = performance.now()
      else await this.digest()
    })
    // What a source that can't be read means is for `id` to say.
    await walk.catch(() => {})
  }

  /** The Shape id of the source as it is now. Null for one that can't be a Shape. */
  id(): string | null {
    if (!this.#present) {
      this.#present = { shapeId: this.#look() }
      setImmediate(() => {
        this.#present = null
      })
    }
    return this.#present.shapeId
  }

  #isFresh(): boolean {
    const isRecent = performance.now() - this.#walkedAt < LARGE_SOURCE.walkValidMs
    return isRecent && this.#known.size >= LARGE_SOURCE.files
  }

  #look(): string | null {
    if (this.#identified && this.#isFresh()) return this.#identified.shapeId
    try {
      const signature = shapeSourceSignature(this.#sourceDir)
      if (this.#identified?.signature !== signature) {
        this.#identified = { signature, shapeId: null }
        this.#known = readShapeSource(this.#sourceDir, this.#known)
        this.#identified.shapeId = shapeIdOf(this.#known.values())
      }
      this.#walkedAt = performance.now()
      return this.#identified.shapeId
    } catch {
      // A source that can't be read, or has a link in it, is no Shape.
      return null
    }
  }
}
