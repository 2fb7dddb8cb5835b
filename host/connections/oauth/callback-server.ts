/*
 * Receives the redirect that ends an OAuth sign-in in the browser. The server listens before the
 * function returns, so the redirect URI already works when the caller sends the browser off. A
 * callback, the timeout, the abort signal and `close` all end in `settle`, which fixes the result
 * once and releases the port, the timer and the listener together.
 */
import { addAbortListener, once } from 'node:events'
import { createServer } from 'node:http'

export const OAUTH_CALLBACK_TIMEOUT_MS = 300_000

const CALLBACK_PATH = '/oauth/callback'
const PAGE_HEADERS = {
  'content-type': 'text/html; charset=utf-8',
  'cache-control': 'no-store',
  connection: 'close',
}
/**
 * The same page serves success and failure; the caller learns the outcome from `result`.
 */
const PAGE =
  '<!doctype html><meta charset="utf-8"><title>Quorlin connection</title><p>You can close this window and return to Quorlin.</p>'

export interface CallbackServerOptions {
  state: string
  timeoutMs?: number
  signal?: AbortSignal
}

export interface CallbackServer {
  redirectUri: string
  result: Promise<{ code: string }>
  /** Cancels the wait, unless a callback has come. */
  close(): void
}

type Outcome = { code: string } | Error

/** Waits on a loopback port for the browser's one redirect. However the wait ends, the port closes. */
export async function startOAuthCallbackServer({
  state,
  timeoutMs = OAUTH_CALLBACK_TIMEOUT_MS,
  signal,
}: CallbackServerOptions): Promise<CallbackServer> {
  const server = createServer()
  // Port 0 lets the system pick a free port, and the loopback address keeps other machines out.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  // Holds all that must be released when the wait ends. Its `disposed` flag also tells the request
  // handler that the outcome is fixed.
  const waiting = new DisposableStack()
  waiting.defer(() => server.close())
  const address = server.address()
  if (typeof address !== 'object' || !address?.port) {
    waiting.dispose()
    throw new Error('OAuth callback did not bind a local port')
  }

  const result = Promise.withResolvers<{ code: string }>()
  // The wait can fail while the caller is still registering its client; the caller meets the failure afterwards.
  result.promise.catch(() => {})
  // Later calls change nothing: a promise settles once, and a disposed stack ignores another
  // dispose.
  function settle(outcome: Outcome): void {
    if (outcome instanceof Error) result.reject(outcome)
    else result.resolve(outcome)
    waiting.dispose()
  }
  const close = () => settle(new Error('OAuth flow cancelled'))
  waiting.use(setTimeout(() => settle(new Error('OAuth callback timed out')), timeoutMs))
  // A signal that was aborted beforehand ends the wait as well.
  if (signal) waiting.use(addAbortListener(signal, close))

  // Browsers open spare connections and keep them for minutes.
  server.on('connection', (socket) => socket.unref())
  server.on('request', (request, response) => {
    const url = URL.parse(request.url ?? '', `http://${request.headers.host}`)
    // Browsers also ask for things like an icon. Such requests, and addresses that cannot be
    // parsed, get 404 and leave the wait open.
    if (url?.pathname !== CALLBACK_PATH) return response.writeHead(404).end()
    // Closing the server stops new connections, but one that was already open can still deliver a
    // request.
    if (waiting.disposed) return response.writeHead(409).end()
    const outcome = judgeCallback(url.searchParams, state)
    // The answer is written before `settle` closes the server, and closing lets a response under
    // way finish.
    response.writeHead(outcome instanceof Error ? 400 : 200, PAGE_HEADERS).end(PAGE)
    settle(outcome)
  })
  return { redirectUri: `http://127.0.0.1:${address.port}${CALLBACK_PATH}`, result: result.promise, close }
}

/**
 * The state comes first, so an error or code from a foreign sign-in is not looked at. An empty
 * code counts as a missing one.
 */
function judgeCallback(query: URLSearchParams, state: string): Outcome {
  if (query.get('state') !== state) return new Error('OAuth callback state mismatch')
  if (query.has('error')) return new Error(`OAuth authorization failed: ${query.get('error')}`)
  const code = query.get('code')
  return code ? { code } : new Error('OAuth callback omitted the authorization code')
}
