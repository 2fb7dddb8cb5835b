import { backOffMs, isBackedOff } from '../../core/async/back-off.ts'
import { SerialQueue } from '../../core/async/serial-queue.ts'
import { hasErrorCode } from '../../core/coded-error.ts'
import type { ReceivedShapes } from './received-shapes.ts'
import type { ShapeTransferManifest } from './shape-transfer.ts'
import { shapeWork } from './shape-work.ts'

const FAILED_START_PAUSE = { baseMs: 30_000, maxMs: 3_600_000 }

export interface ReadyShape {
  shapeId: string
  syncSchemaVersion: number
  manifestDigest: string
  bundleDir: string
}

export interface ActivationSteps {
  /** Throws for a bundle that the owner has not signed as it is. */
  verifyIncomingBundle(bundle: { manifest: ShapeTransferManifest; bundleDir: string }): unknown
  /** Makes the bundle the app's source and starts the app. */
  onReady(shape: ReadyShape): Promise<{ sourceDigest?: string; activated?: string; runtimeReady?: boolean }>
  /** Whether this very bundle is recorded as activated, and is the app that runs now. */
  isActive(shape: ShapeTransferManifest): boolean | Promise<boolean>
  /** Records the activation. */
  onActivated(shape: ShapeTransferManifest): unknown
}

export type ActivationOutcome = { superseded: true } | { alreadyActivated: boolean }

/** Activates complete bundles one after another. A kill before the record is made up for by the frame that comes again. */
export class ShapeActivations {
  readonly #shapes: ReceivedShapes
  readonly #steps: ActivationSteps
  readonly #queue = new SerialQueue()
  /** The bundle whose app did not start here. */
  #putBack: { manifestDigest: string; times: number; retryAt: number; error: unknown } | null = null

  constructor(shapes: ReceivedShapes, steps: ActivationSteps) {
    this.#shapes = shapes
    this.#steps = steps
  }

  async verify(manifest: ShapeTransferManifest, bundleDir: string): Promise<void> {
    if (!this.#shapes.isCurrent(manifest)) this.#shapes.validate(manifest)
    if ((await shapeWork.run('mismatchingFiles', bundleDir, manifest.files)).length > 0) {
      throw new Error('Activated Shape bundle no longer matches its manifest')
    }
    if ((await this.#steps.verifyIncomingBundle({ manifest, bundleDir })) === false) {
      throw new Error('Shape authority verification failed')
    }
  }

  activate(manifest: ShapeTransferManifest): Promise<ActivationOutcome> {
    return this.#queue.run(async () => {
      const { shapeId, manifestDigest } = manifest
      const latest = await this.#shapes.latestPublication()
      if (latest?.manifest.manifestDigest !== manifestDigest) return { superseded: true }
      if (this.#putBack?.manifestDigest !== manifestDigest) this.#putBack = null
      else if (isBackedOff(this.#putBack.retryAt, Date.now(), FAILED_START_PAUSE)) throw this.#putBack.error
      const bundleDir = this.#shapes.bundleDir(shapeId)
      await this.verify(manifest, bundleDir)

      const alreadyActivated = await this.#steps.isActive(manifest)
      if (!alreadyActivated) await this.#install(manifest, bundleDir)
      await this.#steps.onActivated(manifest)
      return { alreadyActivated }
    })
  }

  async #install(manifest: ShapeTransferManifest, bundleDir: string): Promise<void> {
    const { shapeId, syncSchemaVersion, manifestDigest } = manifest
    const result = await this.#start({ shapeId, syncSchemaVersion, manifestDigest, bundleDir })
    if ((result.sourceDigest ?? result.activated ?? shapeId) !== shapeId || result.runtimeReady === false) {
      throw new Error('Shape activation attestation is invalid')
    }
    // Starting the app takes long enough for the metadata to be renewed, or the generation to change.
    await this.verify(manifest, bundleDir)
  }

  /** The Mesh repeats a failed frame for ever, and each attempt stops the version that works. So they get rarer. */
  async #start(shape: ReadyShape) {
    try {
      return await this.#steps.onReady(shape)
    } catch (error) {
      if (hasErrorCode(error, 'PROJECT_ACTIVATION_FAILED', 'PROJECT_RECOVERY_FAILED')) {
        const before = this.#putBack?.times ?? 0
        const retryAt = Date.now() + backOffMs(before, FAILED_START_PAUSE)
        this.#putBack = { manifestDigest: shape.manifestDigest, times: before + 1, retryAt, error }
      }
      throw error
    }
  }
}
