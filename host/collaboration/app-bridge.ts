import { loadAppRuntimeConfig } from '../core/app-config/app-runtime-config.ts'
import { SyncBridgeClient } from '../mesh/app-bridge/sync-bridge-client.ts'
import type { SharingSession } from './sharing-session.ts'

/** Null while the app has no address, and for one that doesn't sync. */
async function syncEndpoint({ paths, getRuntime }: SharingSession) {
  const { sync: declaration } = await loadAppRuntimeConfig(paths.sourceDir)
  const baseUrl = getRuntime().status().url
  return declaration && baseUrl ? { baseUrl, declaration } : null
}

/** A client of the running app, with its event stream not yet started. */
export async function createAppBridge(session: SharingSession): Promise<SyncBridgeClient | null> {
  const endpoint = await syncEndpoint(session)
  if (!endpoint) return null
  // Once the app has ended, any local program can take its port, and would be given the token and the peers' data.
  const fetchImpl: typeof fetch = async (...request) => {
    if (session.getRuntime().status().rawState !== 'running') throw new Error('The app is not running')
    return fetch(...request)
  }
  const bridge = new SyncBridgeClient({ ...endpoint, token: session.syncBridgeToken, fetchImpl })
  bridge.on('open', () => {
    const { mesh } = session
    for (const peerId of mesh?.members.keys() ?? [])
      session.inBackground('mesh', () => mesh?.catchUpPeer(peerId))
  })
  return bridge.on('error', (error) => session.report('mesh', error))
}

/** Points the bridge at the app's present address. The running Mesh keeps its bridge. */
export async function followRuntime(session: SharingSession): Promise<void> {
  const endpoint = await syncEndpoint(session)
  const { appBridge } = session
  if (endpoint && appBridge && !appBridge.targets(endpoint.baseUrl, endpoint.declaration)) {
    appBridge.reconfigure(endpoint)
  }
}

export function dropAppBridge(session: SharingSession): void {
  session.appBridge?.stop()
  session.appBridge = null
}

/** Makes sure that the app runs; `failure` is for an app that names no error of its own. */
export async function startApp({ getRuntime }: SharingSession, failure: string): Promise<void> {
  if (getRuntime().status().state === 'live') return
  const { state, error } = await getRuntime().start()
  if (state !== 'live') throw new Error(error ?? failure)
}
