import { loadAppRuntimeConfig } from '../core/app-config/app-runtime-config.ts'
import { untilAborted } from '../core/async/until-aborted.ts'
import { SyncBridgeClient } from '../mesh/app-bridge/sync-bridge-client.ts'
import { appIsGone } from '../mesh/mesh-error.ts'
import type { SharingSession } from './sharing-session.ts'

/** Stands for the endpoint of an app that can't start, whose configuration may be the fault. No request is sent there. */
const NOWHERE = {
  baseUrl: 'http://127.0.0.1',
  declaration: {
    protocol: 1,
    eventsPath: '/.well-known/quorlin-sync/v1/none',
    applyPath: '/.well-known/quorlin-sync/v1/none',
  },
}

/** Null before the app's first start, and for one that doesn't sync. */
async function syncEndpoint({ paths, life }: SharingSession) {
  if (life.state.name === 'crashed') return NOWHERE
  const { sync: declaration } = await loadAppRuntimeConfig(paths.sourceDir)
  return declaration && life.url ? { baseUrl: life.url, declaration } : null
}

/** A client of the app, with its event stream not yet started. */
export async function createAppBridge(session: SharingSession): Promise<SyncBridgeClient | null> {
  const endpoint = await syncEndpoint(session)
  if (!endpoint) return null
  const fetchImpl: typeof fetch = async (target, request) => {
    const isThere = () => {
      const { url } = session.life
      return url !== null && new URL(url).origin === new URL(String(target)).origin
    }
    // Any local program can take a port that isn't the running app's, and would be given the token and the peers' data.
    if (!isThere()) throw appIsGone()
    const { signal } = session.patience
    return untilAborted(fetch(target, request), signal).catch((error) => {
      throw signal.aborted || isThere() ? error : appIsGone(error)
    })
  }
  const bridge = new SyncBridgeClient({ ...endpoint, token: session.syncBridgeToken, fetchImpl })
  bridge.on('open', () => {
    const { mesh } = session
    // The Mesh asks this only once it can run.
    session.inBackground('mesh', () => bridge.syncStatus())
    for (const peerId of mesh?.peers.ids() ?? [])
      session.inBackground('mesh', () => mesh?.catchUp.catchUpPeer(peerId))
  })
  bridge.on('waiting', () => {
    session.mesh?.report.settle()
    session.life.announce()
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
export async function startApp({ life }: SharingSession, failure: string): Promise<void> {
  if (life.url) return
  await life.start()
  if (!life.url) throw new Error(life.status().error ?? failure)
}
