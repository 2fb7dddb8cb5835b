import { isSafeInteger } from '../../../runtime/app-sync/protocol/values.mts'
import { collectFailures } from '../../core/async/clean-up.ts'
import { SingleFlight } from '../../core/async/single-flight.ts'
import { untilAborted } from '../../core/async/until-aborted.ts'
import { CodedError, errorMessage, hasErrorCode } from '../../core/coded-error.ts'
import { explainFailure } from '../../core/environment-fault.ts'
import type { AppRuntimeStatus, SharedAppLate } from '../../core/records/runtime-records.ts'
import type { SyncBridgeClient } from '../../mesh/app-bridge/sync-bridge-client.ts'
import type { SharingView } from '../../runtime/app-status.ts'
import { createAppBridge, dropAppBridge, followRuntime, startApp } from '../app-bridge.ts'
import type { MeshLifecycle } from '../mesh-lifecycle.ts'
import { shapeSourceDigest } from '../shapes/shape-bundle.ts'
import { shapeWork } from '../shapes/shape-work.ts'
import type { SharingSession } from '../sharing-session.ts'
import { BootstrapMarker, type SharedBootstrapMarker } from './bootstrap-marker.ts'
import { DeferredAppBridge } from './deferred-app-bridge.ts'

const BOOTSTRAP_TIMEOUT_MS = 300_000

export interface SharedBootstrapOptions {
  meshes: Pick<MeshLifecycle, 'startForBootstrap' | 'endBootstrap' | 'stopMesh'>
  /** The source is no longer the blank template. */
  onShaped(): void
  /** The app has its data, and may be shown and used. */
  onBootstrapped(): void
}

type Phase =
  | { name: 'idle' }
  | {
      name: 'running'
      controller: AbortController
      firstData: PromiseWithResolvers<void>
      /** Fails when the app that an earlier run brought doesn't start. */
      start: PromiseWithResolvers<never>
    }
  | { name: 'failed'; error: string }

/** A joining device's first start: it waits for the owner's Shape, runs it, and waits for the first snapshot. */
export class SharedBootstrap {
  readonly #session: SharingSession
  readonly #options: SharedBootstrapOptions
  readonly #marker: BootstrapMarker
  readonly #run = new SingleFlight<AppRuntimeStatus>()
  #phase: Phase = { name: 'idle' }
  /** Why the owner's version has not started here in the present run. */
  #shapeFailure: unknown

  constructor(session: SharingSession, options: SharedBootstrapOptions) {
    this.#session = session
    this.#options = options
    this.#marker = new BootstrapMarker(session.paths.syncBootstrapPath, session.record.workspaceId)
    // A damaged marker keeps the app from opening, not from starting later.
    this.#marker.read()
  }

  get pending(): boolean {
    return this.#marker.pending
  }

  get meshBootstrapping(): boolean {
    return this.#phase.name === 'running'
  }

  get requiresSharedBootstrap(): boolean {
    const { access, isOwner } = this.#session
    return access.runtimeAllowed && !isOwner && (this.#isBlank || this.pending)
  }

  /** True while this device has neither the app nor its data, and may skip to the owner's data generation. */
  get initialEnrollmentPending(): boolean {
    const { appBridge, certificate } = this.#session
    return this.meshBootstrapping && this.#isBlank && !appBridge && certificate.role === 'member'
  }

  get #isBlank(): boolean {
    return this.#session.record.sourceState === 'blank'
  }

  get joining(): SharingView['joining'] {
    const phase = this.#phase
    if (phase.name === 'failed') return { error: phase.error }
    return phase.name === 'running' ? 'running' : null
  }

  bootstrapSharedWorkspace({ timeoutMs = BOOTSTRAP_TIMEOUT_MS } = {}): Promise<AppRuntimeStatus> {
    const { life } = this.#session
    // The app has crashed while it waited for its first data, and can't get that before it runs again.
    if (this.meshBootstrapping && !this.#isBlank && life.state.name === 'crashed') return life.start()
    const run = this.#run.run(() => (this.requiresSharedBootstrap ? this.#attempt(timeoutMs) : life.start()))
    // Who waits for the app hears of a crash at once. The run itself goes on: the owner may send a version that starts.
    return this.#phase.name === 'running' ? Promise.race([run, this.#phase.start.promise]) : run
  }

  /** Call when the app has become ready, perhaps at another address. */
  async followApp(): Promise<void> {
    const session = this.#session
    await followRuntime(session)
    // What has come while the app was away waits for the next pass, which is half a minute away.
    session.mesh?.inbound.replaySoon()
    await Promise.all([this.#lookForData({ recovered: true }), session.mesh?.refresh()])
  }

  /** Resolves when the run has cleaned up after itself. */
  async cancelSharedBootstrap(): Promise<void> {
    if (this.#phase.name !== 'running') return
    this.#phase.controller.abort(
      new CodedError('SYNC_BOOTSTRAP_CANCELLED', 'Shared app bootstrap was canceled'),
    )
    await Promise.allSettled([this.#run.current])
  }

  async #attempt(timeoutMs: number): Promise<AppRuntimeStatus> {
    if (!isSafeInteger(timeoutMs, 1_000)) throw new Error('Shared bootstrap timeout is invalid')
    const { record, certificate, keyEpoch } = this.#session
    const owner = { expectedOwnerDeviceId: certificate.issuerDeviceId, membershipKeyEpoch: keyEpoch }
    this.#marker.begin({ requestId: record.joinRequestId, ...owner })
    this.#marker.walkTo('shape-pending', owner)
    const controller = new AbortController()
    this.#shapeFailure = undefined
    const timedOut: SharedAppLate = 'Timed out waiting for the owner app Shape and initial state'
    const timer = setTimeout(
      () => controller.abort(this.#shapeFailure ?? new CodedError('SYNC_BOOTSTRAP_TIMEOUT', timedOut)),
      timeoutMs,
    )
    timer.unref()
    const firstData = Promise.withResolvers<void>()
    const start = Promise.withResolvers<never>()
    this.#move({ name: 'running', controller, firstData, start })
    try {
      await this.#session.connect?.assertClock()
      await untilAborted(
        this.#receive(controller.signal, start.reject).then(() => firstData.promise),
        controller.signal,
      )
      this.#options.onBootstrapped()
      this.#move({ name: 'idle' })
      return this.#session.life.status()
    } catch (error) {
      controller.abort(error)
      await this.#giveUp(error)
      throw error
    } finally {
      clearTimeout(timer)
      this.#options.meshes.endBootstrap()
    }
  }

  async #receive(signal: AbortSignal, onCrash: (error: unknown) => void): Promise<void> {
    const session = this.#session
    const { meshes, onShaped } = this.#options
    shapeWork.startAhead()
    const bridge = new DeferredAppBridge(signal)
    const attachApp = async (shapeId: string) => {
      this.#marker.walkTo('snapshot-pending', { shapeId })
      const opened = await createAppBridge(session)
      signal.throwIfAborted()
      if (!opened) throw new Error('Shared app started without its declared sync bridge')
      if (session.life.url) await this.#followRestores(opened)
      session.appBridge = bridge.setTarget(opened)
      // An earlier attempt may have got the data.
      if (session.life.url) session.inBackground('mesh', () => this.#lookForData({ recovered: true }))
    }

    await meshes.stopMesh('Shared bootstrap is replacing the runtime bridge')
    dropAppBridge(session)
    // An earlier attempt has activated the Shape.
    if (!this.#isBlank) {
      signal.throwIfAborted()
      await startApp(session, 'Shared app failed while resuming initial synchronization').catch((error) => {
        if (session.life.state.name !== 'crashed') throw error
        this.#shapeFailure = error
        onCrash(error)
      })
      await attachApp(await shapeSourceDigest(session.paths.sourceDir))
    }
    signal.throwIfAborted()
    await meshes.startForBootstrap({
      bridge,
      onShapeActivated: async (shapeId) => {
        signal.throwIfAborted()
        this.#shapeFailure = undefined
        // After a kill the source can already be this Shape while the record still says blank.
        onShaped()
        await attachApp(shapeId)
      },
      onShapeFailed: (error) => {
        this.#shapeFailure = error
      },
      onInitialStateApplied: ({ snapshotId, frontier }) => {
        const fields = { ...(snapshotId && { snapshotId }), snapshotFrontier: frontier ?? null }
        session.inBackground('mesh', () => this.#lookForData(fields))
      },
    })
  }

  /** Without an app, this device skips to the owner's generation. It may have done so while the app was starting. */
  async #followRestores(app: SyncBridgeClient): Promise<void> {
    const session = this.#session
    while ((await app.syncStatus()).dataGeneration < session.replica.dataGeneration) {
      const { dataGeneration, replicaIncarnationId } = session.replica
      await app.activateGeneration(dataGeneration, { replicaIncarnationId, preserveRecords: false })
    }
  }

  /** Ends the waiting once the app holds its first data. Each start of the app asks too: it may have missed the news. */
  async #lookForData(fields: Partial<SharedBootstrapMarker>): Promise<void> {
    const session = this.#session
    const { appBridge } = session
    const phase = this.#phase
    if (phase.name !== 'running' || !appBridge) return
    // A restore that has begun since the snapshot was made empties the app again, and brings data of its own.
    await session.mesh?.remoteAuthority.checkControl().catch(() => {})
    const { bootstrapInitialized } = await appBridge.syncStatus()
    if (!bootstrapInitialized || session.openGenerationJobs.length > 0 || phase.controller.signal.aborted)
      return
    // Only from here on do the app's own edits reach the Mesh.
    appBridge.start()
    this.#marker.walkTo('completed', fields)
    phase.firstData.resolve()
  }

  async #giveUp(error: unknown): Promise<void> {
    const session = this.#session
    const cancelled = hasErrorCode(error, 'SYNC_BOOTSTRAP_CANCELLED')
    const { meshes } = this.#options
    meshes.endBootstrap()
    // The app stops beside the Mesh, which may be waiting for an activation's install to end.
    await collectFailures([
      () => this.#marker.end(cancelled ? 'cancelled' : 'failed', error),
      () => Promise.allSettled([meshes.stopMesh('Shared bootstrap failed'), session.life.stop()]),
      () => dropAppBridge(session),
    ])
    this.#move(
      cancelled ? { name: 'idle' } : { name: 'failed', error: explainFailure(error, errorMessage(error)) },
    )
  }

  #move(phase: Phase): void {
    this.#phase = phase
    this.#session.life.announce()
  }
}
