import { existsSync } from 'node:fs'
import { setImmediate, setTimeout } from 'node:timers/promises'
import {
  fields,
  isSafeInteger,
  matches,
  type PlainObject,
  SHA256,
} from '../../../runtime/app-sync/protocol/values.mts'
import { backOffMs, isBackedOff } from '../../core/async/back-off.ts'
import { SerialQueue } from '../../core/async/serial-queue.ts'
import { hasErrorCode } from '../../core/coded-error.ts'
import {
  chunkMismatch,
  IncomingBundle,
  parseShapeChunk,
  pathInside,
  StagedChunks,
} from './incoming-bundle.ts'
import { ReceivedShapes } from './received-shapes.ts'
import { METADATA_FILE } from './shape-files.ts'
import { invalidTransfer, type ShapeTransferManifest } from './shape-transfer.ts'
import { shapeWork } from './shape-work.ts'

const FAILED_START_PAUSE = { baseMs: 30_000, maxMs: 3_600_000 }

interface ReadyShape {
  shapeId: string
  syncSchemaVersion: number
  manifestDigest: string
  bundleDir: string
}

interface ActivationSteps {
  /** Throws for a bundle that the owner has not signed as it is. */
  verifyIncomingBundle(bundle: { manifest: ShapeTransferManifest; bundleDir: string }): unknown
  /** Makes the bundle the app's source and starts the app. */
  onReady(shape: ReadyShape): Promise<{ sourceDigest?: string; activated?: string; runtimeReady?: boolean }>
  /** Whether this very bundle is recorded as activated, and is the app that runs now. */
  isActive(shape: ShapeTransferManifest): boolean | Promise<boolean>
  /** Records the activation. */
  onActivated(shape: ShapeTransferManifest): unknown
}

type ActivationOutcome = { superseded: true } | { alreadyActivated: boolean }

export interface ShapeReceiverOptions extends ActivationSteps {
  root: string
  workspaceId: string
  dataGeneration: () => number
}

/** `recovered`: the bundle was complete before this frame. */
type ReadyResult = { ready: true; recovered: boolean; shapeId: string; bundleDir: string } & ActivationOutcome

/** Null: the frame was ignored, or there is nothing to activate yet. */
export type ShapeReceipt = ReadyResult | { ready: false; superseded: true; shapeId: string } | null

interface Transfer {
  bundle: IncomingBundle
  /** The chunk that asked for the activation; null when the manifest frame did. */
  trigger?: string | null
}

/** An activation that has been queued. It is wrapped, so that the next frame need not wait for it. */
type Stored = { receipt: ShapeReceipt | Promise<ShapeReceipt> }

/** Turns the owner's `shape` frames, in any order and however often they come, into a verified and active bundle. */
export class ShapeReceiver {
  readonly #shapes: ReceivedShapes
  readonly #activations: ShapeActivations
  readonly #chunks = new StagedChunks()
  readonly #transfers = new Map<string, Transfer>()
  readonly #frames = new SerialQueue()

  constructor(options: ShapeReceiverOptions) {
    if (!options.root || !options.workspaceId) throw new Error('Shape receiver input is incomplete')
    this.#shapes = new ReceivedShapes(options.root, options.workspaceId, options.dataGeneration)
    this.#activations = new ShapeActivations(this.#shapes, options)
  }

  /** The frame that completes a bundle resolves only when the bundle is active, and fails when its activation does. */
  async receive(payload: unknown): Promise<ShapeReceipt> {
    const frame = fields(payload)
    const { receipt } = await this.#frames.run(async () => {
      // A chunk is written without waiting, and thousands may be queued.
      await setImmediate()
      return frame.kind === 'manifest' ? this.#takeManifest(frame) : this.#takeChunk(frame)
    })
    return receipt
  }

  async #takeManifest({ manifest: sent, activationRevision }: PlainObject): Promise<Stored> {
    const manifest = this.#shapes.validate(sent)
    if (!isSafeInteger(activationRevision, 1)) throw invalidTransfer('Shape transfer revision is invalid')
    const latest = await this.#shapes.latestPublication()
    // Checking a long manifest, recording it and staging its files are a turn of the loop each.
    await setTimeout()
    if (!latest || activationRevision > latest.activationRevision) {
      this.#shapes.setLatestPublication({ activationRevision, manifest })
      await setTimeout()
    } else if (manifest.manifestDigest !== latest.manifest.manifestDigest) {
      return { receipt: { ready: false, superseded: true, shapeId: manifest.shapeId } }
    }
    return this.#advance(await this.#open(manifest), null)
  }

  async #takeChunk(frame: PlainObject): Promise<Stored> {
    const shapes = this.#shapes
    const { kind, shapeId, workspaceId, dataGeneration } = frame
    const inScope = workspaceId === shapes.workspaceId && dataGeneration === shapes.dataGeneration()
    if (kind !== 'chunk' || !matches(shapeId, SHA256) || !inScope) return { receipt: null }
    const chunk = parseShapeChunk(frame)
    const transfer = await this.#transferOf(shapeId)
    if (transfer?.bundle.lists(chunk)) {
      await transfer.bundle.add(chunk, this.#chunks)
      return this.#advance(transfer, `${chunk.path}:${chunk.offset}`)
    }
    // Metadata that was signed again may arrive before the manifest that lists it.
    if (chunk.path === METADATA_FILE) {
      this.#chunks.write(pathInside(shapes.metadataDir(shapeId), chunk.sha256), chunk)
    } else if (transfer) throw chunkMismatch()
    else if (!existsSync(shapes.bundleDir(shapeId))) {
      this.#chunks.write(pathInside(shapes.stagingDir(shapeId), chunk.path), chunk)
    }
    return { receipt: null }
  }

  async #transferOf(shapeId: string): Promise<Transfer | null> {
    const known = this.#transfers.get(shapeId)
    if (known && this.#shapes.isCurrent(known.bundle.manifest)) return known
    const manifest = await this.#shapes.findManifest(shapeId)
    return manifest && this.#open(manifest)
  }

  async #open(manifest: ShapeTransferManifest): Promise<Transfer> {
    this.#transfers.delete(manifest.shapeId)
    const transfer = { bundle: await IncomingBundle.open(this.#shapes, manifest) }
    this.#transfers.set(manifest.shapeId, transfer)
    return transfer
  }

  /**
   * Only one frame of a transfer answers for the activation, and the Mesh delivers that frame again until it has
   * succeeded. Otherwise every chunk of a repeated transfer would verify the whole bundle, or restart the app.
   */
  async #advance(transfer: Transfer, trigger: string | null): Promise<Stored> {
    const { bundle } = transfer
    const { manifest, complete: recovered } = bundle
    await bundle.finish((stagingDir) => this.#activations.verify(manifest, stagingDir))
    const taken = transfer.trigger !== undefined && transfer.trigger !== trigger
    if (!bundle.complete || taken) return { receipt: null }
    transfer.trigger = trigger
    const { shapeId } = manifest
    const ready = { ready: true as const, recovered, shapeId, bundleDir: this.#shapes.bundleDir(shapeId) }
    const activation = this.#activations.activate(manifest).then(async (outcome) => {
      if (!('superseded' in outcome)) {
        await this.#frames
          .run(() => this.#removeEarlier(shapeId))
          .catch(() => {
            // The next activation tries again.
          })
      }
      return { ...ready, ...outcome }
    })
    return { receipt: activation }
  }

  async #removeEarlier(activeId: string): Promise<void> {
    const latest = await this.#shapes.latestPublication()
    for (const shapeId of await this.#shapes.removeOthers([activeId, latest?.manifest.shapeId ?? activeId])) {
      this.#transfers.delete(shapeId)
      this.#chunks.forget(this.#shapes.stagingDir(shapeId))
    }
  }
}

/** Activates complete bundles one after another. A kill before the record is made up for by the frame that comes again. */
class ShapeActivations {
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
