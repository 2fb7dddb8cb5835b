import { existsSync } from 'node:fs'
import { backOffMs, isBackedOff } from '../../core/async/back-off.ts'
import { SerialQueue } from '../../core/async/serial-queue.ts'
import { hasErrorCode } from '../../core/coded-error.ts'
import {
  isShapeActivationMarker,
  type ReceivedShapes,
  type ShapeActivationMarker,
} from './received-shapes.ts'
import { buildShapeTransferManifest, type ShapeTransferManifest } from './shape-manifest.ts'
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
  /** Whether the app that runs now is the one that the marker names. */
  validateActivation(marker: ShapeActivationMarker): boolean | Promise<boolean>
  onActivated(marker: ShapeActivationMarker, how: { recovered: boolean }): unknown
}

export type ActivationOutcome =
  { superseded: true } | { activation: ShapeActivationMarker; alreadyActivated: boolean }

/** Activates complete bundles one after another, and records each activation in a marker file. */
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

      const stored = await this.#shapes.readMarker(shapeId)
      const alreadyActivated =
        this.#isCurrentMarker(stored, shapeId) &&
        stored.bundleManifestDigest === manifestDigest &&
        (await this.#steps.validateActivation(stored))
      const activation = alreadyActivated ? stored : await this.#install(manifest, bundleDir)
      await this.#steps.onActivated(activation, { recovered: alreadyActivated })
      return { activation, alreadyActivated }
    })
  }

  /** The marker of an earlier run, once the stored bundle and the running app have been found to match it. */
  async recover(
    shapeId: string,
    verifyBundle: (bundleDir: string) => unknown,
  ): Promise<ShapeActivationMarker | null> {
    const marker = await this.#shapes.readMarker(shapeId)
    if (marker === undefined) return null
    if (!this.#isCurrentMarker(marker, shapeId)) {
      throw new Error('Shape activation marker is not for the current Shape and data generation')
    }
    const bundleDir = this.#shapes.bundleDir(shapeId)
    // Of an earlier version, to which the person has gone back, only the marker is left.
    if (existsSync(bundleDir)) {
      const { manifestDigest, syncSchemaVersion } = await buildShapeTransferManifest(
        bundleDir,
        marker.dataGeneration,
      )
      if (manifestDigest !== marker.bundleManifestDigest || syncSchemaVersion !== marker.syncSchemaVersion) {
        throw new Error('Activated Shape bundle no longer matches its marker')
      }
      await verifyBundle(bundleDir)
    }
    if (!(await this.#steps.validateActivation(marker))) {
      throw new Error('Shape activation marker does not match the running app')
    }
    return marker
  }

  async #install(manifest: ShapeTransferManifest, bundleDir: string): Promise<ShapeActivationMarker> {
    const { workspaceId, dataGeneration, shapeId, syncSchemaVersion, manifestDigest } = manifest
    const result = await this.#start({ shapeId, syncSchemaVersion, manifestDigest, bundleDir })
    if ((result.sourceDigest ?? result.activated ?? shapeId) !== shapeId || result.runtimeReady === false) {
      throw new Error('Shape activation attestation is invalid')
    }
    // Starting the app takes long enough for the metadata to be renewed, or the generation to change.
    await this.verify(manifest, bundleDir)
    const marker = {
      version: 2,
      workspaceId,
      dataGeneration,
      shapeId,
      syncSchemaVersion,
      bundleManifestDigest: manifestDigest,
      sourceDigest: shapeId,
      runtimeReady: true,
      activatedAt: new Date().toISOString(),
    }
    this.#shapes.writeMarker(marker)
    return marker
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

  #isCurrentMarker(marker: unknown, shapeId: string): marker is ShapeActivationMarker {
    return (
      isShapeActivationMarker(marker) &&
      marker.version === 2 &&
      marker.workspaceId === this.#shapes.workspaceId &&
      marker.shapeId === shapeId &&
      marker.sourceDigest === shapeId &&
      marker.runtimeReady &&
      this.#shapes.isCurrent(marker)
    )
  }
}
