import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type ServedStore, serveStore } from '../../../runtime/app-sync/testing/served-store.ts'
import type { AppRuntimeStatus } from '../../core/records/runtime-records.ts'
import type { Device } from '../../membership/testing/sharing-devices.ts'
import { SYNC_DECLARATION } from '../../mesh/testing/app-files.ts'
import type { RecoveryPointManifest } from '../../recovery/points/point-manifest.ts'
import type { ProjectLifecycle } from '../../runtime/source/project-lifecycle.ts'
import { guestAppEnvironment } from '../../workspaces/kernel/guest-environment.ts'
import type { WorkspaceEntry } from '../../workspaces/registry/workspace-registry.ts'
import { type CollaborationOptions, WorkspaceCollaboration } from '../collaboration.ts'

type Recovery = NonNullable<ReturnType<CollaborationOptions['getRecovery']>>

function replaceFolder(from: string, to: string): void {
  rmSync(to, { recursive: true, force: true })
  cpSync(from, to, { recursive: true })
}

/** A device's app with its real collaboration, Mesh and data store. The store is the whole app, and points are copies. */
export class OpenApp {
  readonly device: Device
  readonly entry: WorkspaceEntry
  readonly diagnostics: string[] = []
  collaboration!: WorkspaceCollaboration
  readonly #stateDir: string
  readonly #points = new Map<string, RecoveryPointManifest>()
  #server: ServedStore | null = null

  readonly runtime = {
    status: () =>
      ({
        state: this.#server ? 'live' : 'stopped',
        rawState: this.#server ? 'running' : 'stopped',
        url: this.#server?.url ?? null,
        error: null,
      }) as AppRuntimeStatus,
    start: async () => {
      if (!this.#server) await this.#serve()
      return this.runtime.status()
    },
    stop: async () => {
      const server = this.#server
      this.#server = null
      await server?.stop()
      return this.runtime.status()
    },
  }

  readonly recovery: Recovery = {
    capture: () => this.#capture().finally(this.runtime.start),
    verify: async (id) => this.#points.get(id) ?? assert.fail('Unknown Recovery point'),
    verifyGenerationPoint: (id) => this.recovery.verify(id),
    prepareGenerationRestore: async (id) => ({
      target: await this.recovery.verify(id),
      rollback: await this.#capture(),
    }),
    activateGenerationPoint: async (id) => {
      await this.runtime.stop()
      for (const [copy, folder] of this.#foldersOf(id)) replaceFolder(copy, folder)
      return this.recovery.verify(id)
    },
    rollbackGenerationPoint: (id) => this.recovery.activateGenerationPoint(id).finally(this.runtime.start),
    completeGenerationRestore: async (point) => point,
  }

  constructor(device: Device) {
    this.device = device
    this.entry = device.workspace
    this.#stateDir = join(this.entry.paths.workspaceRoot, 'test-state')
    mkdirSync(this.#stateDir, { recursive: true })
  }

  get store() {
    return this.#server?.store ?? assert.fail('The app is not running')
  }

  /** The ids of its records; null while it doesn't run. */
  get notes(): string[] | null {
    return (
      this.#server?.store
        .list('notes')
        .map(({ id }) => id)
        .sort() ?? null
    )
  }

  get version(): string {
    return readFileSync(join(this.entry.paths.sourceDir, 'version'), 'utf8')
  }

  set version(version: string) {
    const config = { version: 2, app: { command: ['node'] }, sync: SYNC_DECLARATION }
    writeFileSync(join(this.entry.paths.sourceDir, 'quorlin.json'), JSON.stringify(config))
    writeFileSync(join(this.entry.paths.sourceDir, 'version'), version)
    this.entry.sourceState = 'shaped'
  }

  async open(changes: Partial<CollaborationOptions> = {}): Promise<this> {
    const { entry, device, runtime } = this
    const onShaped = () => Object.assign(entry, { sourceState: 'shaped' })
    const project = {
      coordinatedRecovery: async () => ({ checkpoint: {} }),
      installSource: async (tree: string) => replaceFolder(tree, entry.paths.sourceDir),
      async replace(_name: string, step: () => Promise<unknown>) {
        await runtime.stop()
        await step()
        await runtime.start()
        onShaped()
      },
    }
    this.collaboration = await WorkspaceCollaboration.open({
      paths: entry.paths,
      record: entry,
      identity: device.identity,
      connect: device.connect,
      diagnostics: { record: ({ kind, message }) => this.diagnostics.push(`${kind}: ${message}`) as never },
      sendEvent: () => {},
      getRuntime: () => runtime,
      getProject: () => project as unknown as ProjectLifecycle,
      getRecovery: () => this.recovery,
      onShaped,
      onBootstrapped: () => {},
      adoptSharedNames: ({ appName }) => Object.assign(entry, { name: appName?.name }),
      quiesceLocalRuntime: () => {},
      stopLocalRuntime: runtime.stop,
      ...changes,
    })
    return this
  }

  /** Asks Connect, as the Share dialog does. */
  async status() {
    return this.collaboration.reconcileSharingStatus(await this.device.connect.status(this.entry))
  }

  async close(): Promise<void> {
    await this.collaboration.pause()
    await this.collaboration.stop()
    this.collaboration.stopBridge()
    await this.runtime.stop()
  }

  async #serve(): Promise<void> {
    const { collaboration, entry, device } = this
    const environment = guestAppEnvironment({
      workspaceId: entry.workspaceId,
      deviceId: device.deviceId,
      collaboration,
      appSyncRuntimeRoot: '',
      connectionsBridgeToken: '',
    })
    const token = collaboration.syncBridgeToken
    this.#server = await serveStore('', { directory: this.#stateDir, token, environment })
    if (!collaboration.syncBootstrapPending) collaboration.connectAppBridge()
  }

  async #capture(): Promise<RecoveryPointManifest> {
    const syncIdentity = await this.collaboration.generations.captureSyncIdentity()
    const point = { id: randomUUID(), state: { syncIdentity } } as RecoveryPointManifest
    await this.runtime.stop()
    for (const [copy, folder] of this.#foldersOf(point.id)) replaceFolder(folder, copy)
    this.#points.set(point.id, point)
    return point
  }

  #foldersOf(pointId: string): [copy: string, folder: string][] {
    const { recoveryDir, sourceDir } = this.entry.paths
    return [
      [join(recoveryDir, pointId, 'source'), sourceDir],
      [join(recoveryDir, pointId, 'state'), this.#stateDir],
    ]
  }
}
