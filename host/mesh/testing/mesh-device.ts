import assert from 'node:assert/strict'
import { copyFileSync, cpSync, mkdtempSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import type { SyncStore } from '../../../runtime/app-sync/store.mts'
import {
  type ServedStore,
  type ServeOptions,
  serveStore,
} from '../../../runtime/app-sync/testing/served-store.ts'
import type { MeshMessageType } from '../../membership/envelopes/mesh-envelope.ts'
import type { Device } from '../../membership/testing/sharing-devices.ts'
import { SyncBridgeClient } from '../app-bridge/sync-bridge-client.ts'
import { ensureLocalReplicaIncarnation } from '../generations/replica-incarnations.ts'
import type { MeshServiceOptions } from '../mesh-context.ts'
import { MeshService } from '../mesh-service.ts'
import { meshMessage } from '../peers/peer-link.ts'
import type { SyncTransport } from '../transport/sync-transport.ts'
import { SYNC_DECLARATION } from './app-files.ts'

export interface Surroundings {
  now(): number
  transport(device: MeshDevice): SyncTransport
  options?(device: MeshDevice): Partial<MeshServiceOptions>
}

/** The store of an app that runs in another thread is out of reach. */
export type ServedApp = Pick<ServedStore, 'url' | 'token' | 'stop'> & { store?: SyncStore }

type Running = { mesh: MeshService; bridge: SyncBridgeClient; app: ServedApp; transport: SyncTransport }

/** One device of a shared app: a MeshService over the real data store, which is served on loopback. */
export class MeshDevice {
  readonly membership: Device
  readonly id: string
  readonly dbPath: string
  /** The app waits for its first snapshot, as after joining. */
  joining = false
  /** The owner's key epoch has changed, and the Mesh must be started anew. */
  outdated = false
  options: Partial<MeshServiceOptions> = {}
  serve: (name: string, options: ServeOptions) => Promise<ServedApp> = serveStore
  /** The snapshots that are pinned in the app. */
  readonly pins = new Set<string>()
  readonly #surroundings: Surroundings
  #running: Running | null = null

  constructor(membership: Device, surroundings: Surroundings) {
    this.membership = membership
    this.id = membership.deviceId
    this.dbPath = membership.workspace.paths.meshDbPath
    this.#surroundings = surroundings
  }

  get running(): boolean {
    return this.#running !== null
  }

  get mesh(): MeshService {
    return this.#parts.mesh
  }

  get bridge(): SyncBridgeClient {
    return this.#parts.bridge
  }

  get store(): SyncStore {
    return this.#parts.app.store ?? assert.fail('The app runs in another thread')
  }

  /** In an order that is the same on every device. */
  records(collection = 'notes') {
    return this.store.list(collection).toSorted((left, right) => left.id.localeCompare(right.id))
  }

  reasons(): string[] {
    return this.mesh.diagnostics.quarantine().map(({ reason }) => reason)
  }

  write(count: number, fields: Record<string, unknown> = {}): void {
    this.store.transaction(() => {
      for (let number = 0; number < count; number++) this.store.create('notes', { number, ...fields })
    })
  }

  /** A message of this device that its outbox knows nothing of. */
  seal(type: MeshMessageType, payload: unknown, id?: string) {
    return meshMessage(this.mesh.crypto.seal({ type, payload, id, senderIdentity: this.membership.identity }))
  }

  /** Without `live`, the Mesh hears nothing of the app's writes and must find them by catch-up. */
  async start({ live = true } = {}): Promise<void> {
    const { membership, dbPath, id: deviceId } = this
    const { connect, workspace, identity } = membership
    // A start without Connect goes on with what is stored.
    await connect.prepareWorkspace(workspace).catch(() => {})
    const { generation, replicaIncarnationId } = ensureLocalReplicaIncarnation({ dbPath, deviceId })
    const environment = {
      QUORLIN_WORKSPACE_ID: workspace.workspaceId,
      QUORLIN_DEVICE_ID: deviceId,
      QUORLIN_DATA_GENERATION: String(generation),
      QUORLIN_REPLICA_INCARNATION_ID: replicaIncarnationId,
      QUORLIN_SYNC_BOOTSTRAP: this.joining ? 'initial-snapshot' : undefined,
    }
    const app = await this.serve(deviceId, { directory: join(membership.root, 'app-data'), environment })
    const listening = Promise.withResolvers<void>()
    const fetchImpl: typeof fetch = async (url, request) => {
      const response = await fetch(url, request)
      if (String(url).endsWith(SYNC_DECLARATION.eventsPath)) listening.resolve()
      return response
    }
    const bridge = this.#watchPins(
      new SyncBridgeClient({
        fetchImpl,
        baseUrl: app.url,
        declaration: SYNC_DECLARATION,
        token: app.token,
        requestTimeoutMs: 120_000,
      }),
    )
    const authority = membership.authority()
    const transport = this.#surroundings.transport(this)
    const given = { ...this.#surroundings.options?.(this), ...this.options }
    this.outdated = false
    const mesh: MeshService = new MeshService({
      ...{ dbPath, identity, authority, appBridge: bridge },
      transport,
      now: () => new Date(this.#surroundings.now()),
      connect: connect.meshAdapter(workspace, authority, {
        currentGeneration: () => mesh.currentGeneration(),
        onMembershipTransition: () => {
          this.outdated = true
        },
      }),
      ...given,
      settings: {
        transportTimeoutMs: 120_000,
        keepHistoryMs: 0,
        // A test says when a pass runs.
        maintenanceIntervalMs: 2 ** 31 - 1,
        ...given.settings,
      },
      handlers: {
        deliveryPolicy: (policy) => authority.adoptDeliveryPolicy(policy),
        ...given.handlers,
      },
    })
    this.#running = { mesh, bridge, app, transport }
    mesh.on('operations', ({ snapshotApplied }) => {
      if (snapshotApplied) this.joining = false
    })
    if (mesh.generationJobs.incomplete().length > 0) mesh.quiesceForGeneration()
    if (live) {
      // The app announces only what it writes after the stream has opened.
      bridge.start()
      await listening.promise
    }
    await mesh.start()
  }

  async stop(): Promise<void> {
    const running = this.#running
    this.#running = null
    running?.bridge.stop()
    // The store tells its listeners of a write in the next turn, and must still be open then.
    await Promise.all([running?.mesh.stop(), setImmediate().then(running?.app.stop)])
  }

  /** Keeps a copy of the app's data and of the Mesh's, and returns what puts it back. The device must be off. */
  backUp(): () => void {
    const { root } = this.membership
    const backup = mkdtempSync(join(root, 'backup-'))
    const kept = [this.dbPath, join(root, 'app-data')]
    for (const [index, path] of kept.entries()) cpSync(path, join(backup, String(index)), { recursive: true })
    return () => {
      for (const suffix of ['-wal', '-shm']) rmSync(`${this.dbPath}${suffix}`, { force: true })
      for (const [index, path] of kept.entries()) {
        rmSync(path, { recursive: true })
        cpSync(join(backup, String(index)), path, { recursive: true })
      }
    }
  }

  /** The Mesh's files stay as they are at this instant, whatever its orderly stop would still have written. */
  async kill(): Promise<void> {
    const files = [this.dbPath, `${this.dbPath}-wal`]
    for (const file of files) copyFileSync(file, `${file}.killed`)
    const { mesh, transport } = this.#parts
    const silence = () => Promise.reject(new Error('A killed device says no goodbye'))
    transport.send = silence
    if (mesh.connect) mesh.connect.uploadMailbox = silence
    await this.stop()
    rmSync(`${this.dbPath}-shm`, { force: true })
    for (const file of files) renameSync(`${file}.killed`, file)
  }

  get #parts(): Running {
    assert(this.#running, 'The device is off')
    return this.#running
  }

  #watchPins(bridge: SyncBridgeClient): SyncBridgeClient {
    const [pin, release] = [bridge.snapshotManifest.bind(bridge), bridge.releaseSnapshot.bind(bridge)]
    bridge.snapshotManifest = async () => {
      const manifest = await pin()
      this.pins.add(manifest.id)
      return manifest
    }
    bridge.releaseSnapshot = (snapshotId) => release(snapshotId).finally(() => this.pins.delete(snapshotId))
    return bridge
  }
}
