/*
 * Stands between a Mesh and an app bridge that may come later. Each forwarded call is a small
 * closure that first reaches for the target and then calls the method of the same name on it.
 * `setTarget` settles the one shared promise behind the waiting calls and starts to pass
 * 'operations' events on. File calls look at the present target instead, and fail at once when
 * there is none.
 */
import { EventEmitter } from 'node:events'
import { CodedError } from '../../core/coded-error.ts'
import type { SyncBridgeClient } from '../../mesh/app-bridge/sync-bridge-client.ts'
import type { AppFileBridge } from '../../mesh/files/file-peers.ts'
import type { MeshAppBridge } from '../../mesh/mesh-context.ts'

type Call = Exclude<keyof MeshAppBridge | keyof AppFileBridge, 'ready' | 'appIsWaiting' | 'on' | 'off'>

/** Lets a joining device's Mesh run before its app exists. Data calls wait for the app; file calls don't. */
export class DeferredAppBridge extends EventEmitter implements MeshAppBridge, AppFileBridge {
  readonly #signal: AbortSignal
  readonly #arrival = Promise.withResolvers<SyncBridgeClient>()
  #target: SyncBridgeClient | null = null

  /**
   * These initialisers run before the constructor body has set `#signal`. That works because they
   * only create closures, which read the private fields when called.
   */
  readonly frontier = this.#waiting('frontier')
  readonly syncStatus = this.#waiting('syncStatus')
  readonly operations = this.#waiting('operations')
  readonly range = this.#waiting('range')
  readonly apply = this.#waiting('apply')
  readonly compact = this.#waiting('compact')
  readonly forgetReceipts = this.#waiting('forgetReceipts')
  readonly recordsDigest = this.#waiting('recordsDigest')
  readonly snapshot = this.#waiting('snapshot')
  readonly applySnapshot = this.#waiting('applySnapshot')
  readonly snapshotManifest = this.#waiting('snapshotManifest')
  readonly snapshotChunk = this.#waiting('snapshotChunk')
  readonly releaseSnapshot = this.#waiting('releaseSnapshot')
  readonly beginSnapshotImport = this.#waiting('beginSnapshotImport')
  readonly importSnapshotChunk = this.#waiting('importSnapshotChunk')
  readonly finalizeSnapshotImport = this.#waiting('finalizeSnapshotImport')
  readonly confirmSnapshotImport = this.#waiting('confirmSnapshotImport')
  readonly discardSnapshotImport = this.#waiting('discardSnapshotImport')

  readonly fileInventory = this.#immediate('fileInventory')
  readonly fileStatus = this.#immediate('fileStatus')
  readonly readFile = this.#immediate('readFile')
  readonly writeFile = this.#immediate('writeFile')
  readonly publishFile = this.#immediate('publishFile')
  readonly discardFile = this.#immediate('discardFile')

  /** An abort before the app has arrived fails every call with the signal's reason. */
  constructor(signal: AbortSignal) {
    super()
    this.#signal = signal
    // Once the bridge has arrived the promise is settled, so a later abort changes nothing here.
    signal.addEventListener('abort', () => this.#arrival.reject(signal.reason))
    // Without a handler, an abort while no call waits would be an unhandled rejection. Waiting
    // calls still get the reason.
    this.#arrival.promise.catch(() => {
      // Only the calls that wait have to hear of it.
    })
  }

  get ready(): boolean {
    return this.#target !== null
  }

  get appIsWaiting(): boolean {
    return this.#target?.appIsWaiting ?? false
  }

  /** The first target stays, and is what this returns. */
  setTarget(bridge: SyncBridgeClient): SyncBridgeClient {
    if (this.#target) return this.#target
    this.#signal.throwIfAborted()
    this.#target = bridge
    // Attached before the promise resolves, so the batches that a released call sets off are
    // passed on too.
    bridge.on('operations', (batch) => this.emit('operations', batch))
    this.#arrival.resolve(bridge)
    return bridge
  }

  #waiting<Name extends Call>(name: Name): SyncBridgeClient[Name] {
    return forward(name, () => this.#arrival.promise)
  }

  #immediate<Name extends Call>(name: Name): SyncBridgeClient[Name] {
    return forward(name, async () => {
      if (this.#target) return this.#target
      this.#signal.throwIfAborted()
      throw new CodedError('APP_BRIDGE_NOT_READY', 'The app is not running yet')
    })
  }
}

function forward<Name extends Call>(name: Name, reach: () => Promise<SyncBridgeClient>) {
  const call = async (...args: unknown[]) => {
    const target = await reach()
    // The method runs with the bridge as `this`, not with this wrapper.
    return Reflect.apply(target[name], target, args)
  }
  return call as SyncBridgeClient[Name]
}
