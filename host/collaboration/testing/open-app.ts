/*
 * Runs one device's copy of a shared app inside the test process, with a served store standing
 * where the app's own server process would be. Opening builds the app life, then collaboration,
 * then Recovery, each reaching the others through callbacks; it doesn't itself start the app.
 * Starting the life leads to the store being served from a state folder inside the workspace, and
 * stopping it clears that server, which is what the getters for notes and store go by. Closing
 * takes the parts down again, after which the same object can be opened anew or its files backed
 * up.
 */
import assert from 'node:assert/strict'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { type ServedStore, serveStore } from '../../../runtime/app-sync/testing/served-store.ts'
import type { Device } from '../../membership/testing/sharing-devices.ts'
import { SYNC_DECLARATION } from '../../mesh/testing/app-files.ts'
import { createAppHooks } from '../../recovery/app-hooks.ts'
import { openRecoverableApp, type RecoverableApp } from '../../recovery/testing/recoverable-app.ts'
import { AppLife } from '../../runtime/app-life.ts'
import type { ProjectLifecycle } from '../../runtime/source/project-lifecycle.ts'
import { guestAppEnvironment } from '../../workspaces/kernel/guest-environment.ts'
import type { WorkspaceEntry } from '../../workspaces/registry/workspace-registry.ts'
import { type CollaborationOptions, WorkspaceCollaboration } from '../collaboration.ts'

/**
 * The target goes first because a copy merges into an existing folder, so files that the source
 * lacks would otherwise survive. A target that doesn't exist yet is fine.
 */
function replaceFolder(from: string, to: string): void {
  rmSync(to, { recursive: true, force: true })
  cpSync(from, to, { recursive: true })
}

/**
 * Gives a JSON list of relative path and base64 content, so binary files survive as text: a file
 * a/b holding "hi" becomes [["a/b","aGk="]]. Only files are listed, so empty folders are not kept.
 */
function packFiles(folder: string): string {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
  return JSON.stringify(files.map((file) => [relative(folder, file), readFileSync(file, 'base64')]))
}

/**
 * The reverse of packFiles. It throws if the folder doesn't exist, since the removal isn't forced,
 * and an empty list leaves no folder behind.
 */
function unpackFiles(packed: string, folder: string): void {
  rmSync(folder, { recursive: true })
  for (const [name, content] of JSON.parse(packed)) {
    // The whole tree has just been removed, so each file's parents have to be made again before it
    // is written.
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), content, 'base64')
  }
}

/** A device's app with its real collaboration, Mesh, Recovery and data store. The store is the whole app. */
export class OpenApp {
  readonly device: Device
  entry: WorkspaceEntry
  readonly diagnostics: string[] = []
  /**
   * Set by open, as is life; before the first open both are undefined despite their types.
   */
  collaboration!: WorkspaceCollaboration
  /** The version that can't start on this device. */
  brokenVersion: string | null = null
  /**
   * Awaited at each start of the server, before the store is served, so a test can make an app
   * slow to start.
   */
  beforeStart: () => unknown = () => {}
  life!: AppLife
  /**
   * It lies under the workspace root, so a backup of the workspace carries the store's data along
   * with the source.
   */
  readonly #stateDir: string
  #recoverable: RecoverableApp | null = null
  #server: ServedStore | null = null

  constructor(device: Device) {
    this.device = device
    this.entry = device.workspace
    this.#stateDir = join(this.entry.paths.workspaceRoot, 'test-state')
    mkdirSync(this.#stateDir, { recursive: true })
  }

  get recovery() {
    return this.#recoverable?.recovery ?? assert.fail('The app is not open')
  }

  get store() {
    return this.#server?.store ?? assert.fail('The app is not running')
  }

  /** The ids of its records; null while it doesn't run. */
  get notes(): string[] | null {
    // Without a server the chain ends in undefined, which becomes null, while a running store with
    // no records gives an empty list. Sorting makes the lists of two devices comparable.
    return (
      this.#server?.store
        .list('notes')
        .map(({ id }) => id)
        .sort() ?? null
    )
  }

  /** Empty on a device that is still joining. */
  get version(): string {
    const file = join(this.entry.paths.sourceDir, 'version')
    return existsSync(file) ? readFileSync(file, 'utf8') : ''
  }

  /**
   * Writes to the source folder only; a running server goes on as it is, and the new value counts
   * against brokenVersion at the next start.
   */
  set version(version: string) {
    const config = { version: 2, app: { command: ['node'] }, sync: SYNC_DECLARATION }
    writeFileSync(join(this.entry.paths.sourceDir, 'quorlin.json'), JSON.stringify(config))
    writeFileSync(join(this.entry.paths.sourceDir, 'version'), version)
    this.#markShaped()
  }

  async open(changes: Partial<CollaborationOptions> = {}): Promise<this> {
    // Taken afresh, since the device may have been restarted, or its registry changed, since the
    // last opening.
    this.entry = this.device.workspace
    const { entry, device } = this
    const life = new AppLife()
    this.life = life
    life.attach({
      installPackages: async () => {},
      startServer: (signal) => this.#serve(signal),
      stopAll: () => this.#stopServer(),
      processStatus: () => ({}),
      outputTail: () => '',
    })
    const onShaped = () => this.#markShaped()
    const project = {
      coordinatedRecovery: async () => ({ checkpoint: {} }),
      installSource: async (tree: string) => replaceFolder(tree, entry.paths.sourceDir),
      // The source is swapped while the life is held and the app is stopped. If the step or the
      // new start throws, the source isn't marked as shaped.
      replace: (_name: string, step: () => Promise<unknown>) =>
        life.hold('replaced source', async (app) => {
          await app.stop()
          await step()
          app.wantRunning()
          await app.start()
          onShaped()
        }),
    }
    this.collaboration = await WorkspaceCollaboration.open({
      paths: entry.paths,
      record: entry,
      identity: device.identity,
      connect: device.connect,
      diagnostics: { record: ({ kind, message }) => this.diagnostics.push(`${kind}: ${message}`) as never },
      sendEvent: () => {},
      life,
      getProject: () => project as unknown as ProjectLifecycle,
      // A callback, because Recovery is opened only after collaboration; reading the getter here
      // would fail the assertion.
      getRecovery: () => this.recovery,
      onShaped,
      onBootstrapped: () => {},
      adoptSharedNames: ({ appName }) => Object.assign(entry, { name: appName?.name }),
      quiesceLocalRuntime: () => {},
      stopLocalRuntime: () => life.stop(),
      ...changes,
    })
    this.#recoverable = await this.#openRecovery()
    // The bridge is connected each time the life reports that the app is ready, not once at
    // opening.
    life.onReady = () => this.collaboration.connectAppBridge()
    return this
  }

  /** Asks Connect, as the Share dialog does. */
  async status() {
    return this.collaboration.reconcileSharingStatus(await this.device.connect.status(this.entry))
  }

  /** For the message of a test that has waited in vain. */
  describe() {
    const { mesh } = this.collaboration
    const waiting = mesh?.diagnostics.inboundQueue().filter(({ state }) => state === 'received')
    // One row for each peer and message type: three messages of one type to one peer show as a
    // count of 3. The error is the greatest as text, not the latest, and null if none has one.
    const unsent = mesh?.db.all(
      'SELECT peer_id, type, count(*) AS count, max(last_error) AS last_error FROM mesh_outbox GROUP BY peer_id, type',
      { peer_id: 'text', type: 'text', count: 'integer', last_error: 'text?' },
    )
    return {
      notes: this.notes,
      app: this.life.state.name,
      joining: this.collaboration.bootstrap.joining,
      diagnostics: [...new Set(this.diagnostics)],
      sync: mesh?.diagnostics.status(),
      jobs: mesh?.generationJobs.incomplete().map(({ state, lastError }) => [state, lastError]),
      unsent,
      waiting: waiting?.map(({ lastError }) => lastError),
      refused: mesh?.diagnostics.quarantine().map(({ reason }) => reason),
    }
  }

  /**
   * Copies all of the app's files and what the registry says of them, and returns what puts them back and starts Quorlin
   * anew. The app must be closed.
   */
  backUp(): () => Promise<void> {
    // The source state is read now, so that putting back restores the registry to the moment of
    // the backup.
    const { localWorkspaceId, paths, sourceState } = this.device.workspace
    const { workspaceRoot } = paths
    const copy = mkdtempSync(join(this.device.root, 'backup-'))
    replaceFolder(workspaceRoot, copy)
    return async () => {
      // The copy itself stays untouched, so the same backup can be put back more than once.
      replaceFolder(copy, workspaceRoot)
      this.device.registry.setSourceState(localWorkspaceId, sourceState)
      await this.device.restart()
    }
  }

  async close(): Promise<void> {
    this.life.close()
    await this.collaboration.pause()
    await this.collaboration.stop()
    this.collaboration.stopBridge()
    // Recovery goes after collaboration has stopped, because collaboration reaches it through
    // getRecovery. It is null if opening failed before it was there.
    await this.#recoverable?.[Symbol.asyncDispose]()
    this.#recoverable = null
    await this.life.dispose()
  }

  /**
   * Both are set, so that the entry in use agrees with the registry without being read again.
   */
  #markShaped(): void {
    this.device.registry.setSourceState(this.entry.localWorkspaceId, 'shaped')
    this.entry.sourceState = 'shaped'
  }

  async #stopServer(): Promise<void> {
    const server = this.#server
    // Cleared before the wait, so the app counts as not running while the server is still
    // stopping, and a second call finds nothing to stop.
    this.#server = null
    await server?.stop()
  }

  async #serve(signal: AbortSignal): Promise<string> {
    // Compared at each start: with 'version 7' broken, the app crashes while its version file says
    // that, and starts once another version is written.
    if (this.brokenVersion !== null && this.version === this.brokenVersion) {
      throw new Error('The app has crashed')
    }
    const { collaboration, entry, device } = this
    const environment = guestAppEnvironment({
      workspaceId: entry.workspaceId,
      deviceId: device.deviceId,
      collaboration,
      appSyncRuntimeRoot: '',
      connectionsBridgeToken: '',
    })
    const token = collaboration.syncBridgeToken
    await this.beforeStart()
    // The start may have been called off during beforeStart; without this check a server would
    // come up after the stop, with nobody to end it.
    signal.throwIfAborted()
    this.#server = await serveStore('', { directory: this.#stateDir, token, environment })
    return this.#server.url
  }

  /** Recovery takes one file for the data disk, so the store's files are packed into it around each of its steps. */
  async #openRecovery(): Promise<RecoverableApp> {
    const { device, entry, collaboration } = this
    const { generations } = collaboration
    const nothing = () => {}
    const hooks = createAppHooks({
      life: this.life,
      runtime: { invalidateDependencies: nothing, backend: { stopProject: async () => undefined as never } },
      getAssistant: () => null,
      applyDeclaredPackages: nothing,
      captureSyncIdentity: (app) => generations.captureSyncIdentity(app),
      onPreferencesRestored: nothing,
    })
    const opened: RecoverableApp = await openRecoverableApp(device.root, {
      id: entry.localWorkspaceId,
      workspace: entry,
      // Asked anew each time, as the role and the sharing can change while the app is open.
      role: () => collaboration.membershipCertificate.role,
      isShared: () => collaboration.isSharedWorkspace(),
      sharedRestoreCoordinator: ({ id }) => collaboration.restoreSharedGeneration(id),
      protectedPointIds: () => generations.referencedRecoveryPointIds(),
      hooks: {
        ...hooks,
        quiesce: async () => {
          await hooks.quiesce()
          // Packed only once the app's own hook has quiesced it, so the files aren't changing
          // meanwhile. The closure names opened before it is assigned, which works because it runs
          // only after the opening has returned.
          opened.disk.data = packFiles(this.#stateDir)
        },
        // Writes back whatever the data disk then holds, replacing the store's files before they
        // are served again.
        afterActivate: () => unpackFiles(opened.disk.data, this.#stateDir),
      },
    })
    return opened
  }
}
