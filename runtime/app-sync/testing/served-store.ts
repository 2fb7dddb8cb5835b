import { hash } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { serveOnLoopback } from '../../../tests/support/loopback-server.ts'
import { createSyncBridge, serverOptions } from '../bridge.mts'
import { openSyncStore, type SyncStore } from '../store.mts'

export const TOKEN = 'a-token-of-the-host-for-this-app'
export const WORKSPACE = 'shared-app'

/** The environment of a device whose first snapshot is still to come. */
export const JOINING = { QUORLIN_SYNC_BOOTSTRAP: 'initial-snapshot' }

export type ServeOptions = {
  /** Without one, the store gets a temporary folder that goes with it. */
  directory?: string
  token?: string
  /** The host's `QUORLIN_*` variables, over those of a device in generation 1 of `WORKSPACE`. */
  environment?: NodeJS.ProcessEnv
}

/** A real store with its bridge on a loopback port, as an app's server has it. */
export type ServedStore = AsyncDisposable & {
  store: SyncStore
  url: string
  token: string
  /** Also the store's first incarnation. */
  device: string
  directory: string
  /** Ends the server and keeps the folder, so that the store can be served again from `directory`. */
  stop: () => Promise<void>
}

/** The device's id is the SHA-256 of `name`, unless the environment gives one. */
export async function serveStore(name: string, options: ServeOptions = {}): Promise<ServedStore> {
  const { directory = mkdtempSync(join(tmpdir(), 'quorlin-store-')), token = TOKEN, environment } = options
  const device = environment?.QUORLIN_DEVICE_ID ?? hash('sha256', name)
  const store = openSyncStore({
    directory,
    environment: {
      QUORLIN_WORKSPACE_ID: WORKSPACE,
      QUORLIN_DEVICE_ID: device,
      QUORLIN_REPLICA_INCARNATION_ID: device,
      QUORLIN_DATA_GENERATION: '1',
      ...environment,
    },
  })
  const server = await serveOnLoopback(createSyncBridge(store, { token }), serverOptions)
  const stop = async () => {
    void server.stop()
    store.close()
  }
  return {
    store,
    url: server.url,
    token,
    device,
    directory,
    stop,
    async [Symbol.asyncDispose]() {
      await stop()
      if (!options.directory) rmSync(directory, { recursive: true, force: true })
    },
  }
}
