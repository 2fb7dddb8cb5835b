import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'

const runtime = process.env.QUORLIN_APP_SYNC_RUNTIME_ROOT || '/opt/quorlin/app-sync'
if (!existsSync(join(runtime, 'store.mjs'))) {
  throw new Error(`The data store is not at ${runtime}. Start this app in Quorlin, which brings it.`)
}
const load = (file) => import(pathToFileURL(join(runtime, file)).href)
const { openSyncStore } = await load('store.mjs')
const { createSyncBridge, isOwnAddress, serverOptions } = await load('bridge.mjs')

export const syncStore = openSyncStore()
export const files = syncStore.files
/** Answers the page's requests for records and files, and Quorlin's own: server.mjs gives it every request first. */
export const sync = createSyncBridge(syncStore)
export { isOwnAddress, serverOptions }
