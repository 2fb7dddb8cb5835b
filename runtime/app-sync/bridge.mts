/*
 * Turns a store into one request handler for Node's HTTP server. The path decides whether a
 * request goes to the host's endpoints, to the page's routes or on to `next`. The host's endpoints
 * share one set of services, made once for each bridge, and ask for the token before anything
 * else. Failures on either way end in `sendError`.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { join } from 'node:path'
import { answerApply, answerFiles, type HostServices, isHost } from './bridge/host-endpoints.mts'
import { sendError } from './bridge/http.mts'
import { streamOperations } from './bridge/operation-feed.mts'
import { answerPage, PAGE_PREFIX } from './bridge/page-routes.mts'
import { SYNC_DEADLINES } from './protocol/wire.mts'
import { removeUnusedFilesDaily } from './store/files/unused-files.mts'
import { SNAPSHOTS_FOLDER } from './store/layout.mts'
import { openSnapshotFolder } from './store/snapshot-chunks.mts'
import { SnapshotExports } from './store/snapshot-exports.mts'
import { SnapshotImports } from './store/snapshot-imports.mts'
import { SyncStoreError } from './store/store-error.mts'
import { insideOf, type SyncStore } from './store.mts'

export { isOwnAddress } from './bridge/page-routes.mts'

/** Options for `http.createServer`: the host names what each device knows in one long header. */
export const serverOptions = {
  maxHeaderSize: 65_536,
  headersTimeout: SYNC_DEADLINES.serverHeadersMs,
  requestTimeout: SYNC_DEADLINES.serverRequestMs,
}

const HOST_PREFIX = '/.well-known/quorlin-sync/v1/'

/**
 * Serves the store to the app's page and, with the host's token, to the host. Requests for anything else
 * go to `next`.
 */
export function createSyncBridge(
  store: SyncStore,
  { token = process.env.QUORLIN_SYNC_BRIDGE_TOKEN } = {},
): (request: IncomingMessage, response: ServerResponse, next?: () => void) => void {
  const { replica, directory } = insideOf(store)
  const folder = join(directory, SNAPSHOTS_FOLDER)
  openSnapshotFolder(folder, replica.database)
  const services: HostServices = {
    replica,
    files: store.files,
    exports: new SnapshotExports(folder, replica),
    imports: new SnapshotImports(folder, replica),
  }

  // Starts with the bridge, not with a request.
  removeUnusedFilesDaily(store.files.content, replica)

  async function answerHost(
    endpoint: string,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    // This stands before the choice of endpoint, so without the token even an unknown one answers
    // 401 and not 404.
    if (!isHost(request, token)) {
      throw new SyncStoreError('UNAUTHORIZED', 'Only the host may use this address', 401)
    }
    const method = request.method ?? ''
    if (endpoint === 'events' && method === 'GET') return streamOperations(response, replica)
    if (endpoint === 'apply' && ['GET', 'POST'].includes(method))
      return answerApply(request, response, services)
    if (endpoint === 'files' && ['GET', 'POST'].includes(method))
      return answerFiles(request, response, services)
    // A known endpoint with another method ends here too, such as `POST` to `events`.
    throw new SyncStoreError('UNKNOWN_REQUEST', 'The store knows no such request', 404)
  }

  return (request, response, next) => {
    // The query is cut off before the comparison: `/.well-known/quorlin-sync/v1/events?x=1` gives
    // the endpoint `events`. The page's routes get the whole request.
    const [path = ''] = (request.url ?? '').split('?')
    const answer = path.startsWith(HOST_PREFIX)
      ? answerHost(path.slice(HOST_PREFIX.length), request, response)
      : path.startsWith(PAGE_PREFIX)
        ? answerPage(store, request, response)
        : undefined
    // The handler itself returns at once. What the async functions throw arrives here as a
    // rejection, and would go unhandled without this `catch`.
    if (answer) answer.catch((error) => sendError(response, error))
    else if (next) next()
    else sendError(response, new SyncStoreError('NOT_FOUND', 'There is nothing at this address', 404))
  }
}
