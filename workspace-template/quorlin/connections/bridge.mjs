// The app can't reach Quorlin, so Quorlin connects to the app: it reads calls from an event stream here, and posts
// each result back.
import { randomUUID, timingSafeEqual } from 'node:crypto'
import { addAbortListener } from 'node:events'
import { json } from 'node:stream/consumers'

const BASE = '/.well-known/quorlin-connections/v1/'
/** Quorlin drops the whole stream at a larger frame. */
const MAX_FRAME_BYTES = 8 * 1024 * 1024
const CONNECT_WAIT_MS = 15_000
/** Quorlin itself gives up on a call after 60 seconds. */
const RESULT_WAIT_MS = 70_000

const RECONNECT = 'The person must reconnect the account in Settings → Connections.'

/** What to do about a failure whose own message doesn't say. */
const ADVICE = {
  UNAVAILABLE: 'Declare the connection in quorlin.json and restart the app, and call it from a route.',
  UNDECLARED_CONNECTION: 'Add it to "connections" in quorlin.json.',
  OPERATION_NOT_DECLARED: 'Add it to the connection’s "operations" in quorlin.json.',
  OPERATION_NOT_GRANTED: 'The person must grant it in Settings → Connections.',
  ORIGIN_NOT_ALLOWED: 'Use an HTTPS address on one of the connection’s "origins" in quorlin.json.',
  REVIEW_REQUIRED: 'The person must allow it in Settings → Connections.',
  REAUTH_REQUIRED: RECONNECT,
  SCOPE_REQUIRED: RECONNECT,
  RESULT_TOO_LARGE: 'Ask for less at a time.',
  RATE_LIMITED: 'Try again later.',
  BUSY: 'Make at most 16 calls at a time.',
  TIMEOUT: 'It may have been carried out all the same.',
}

export class ConnectionError extends Error {
  name = 'ConnectionError'

  constructor({ code, message, retryAfter = null, requiredScopes = null }) {
    super(ADVICE[code] ? `${message.replace(/\.$/, '')}. ${ADVICE[code]}` : message)
    Object.assign(this, { code, retryAfter, requiredScopes })
  }
}

export function createConnectionBridge(token) {
  /** The calls that have no result yet, by id. */
  const calls = new Map()
  let stream = null

  function isFromQuorlin({ headers }) {
    const given = Buffer.from(headers.authorization ?? '')
    const expected = Buffer.from(`Bearer ${token}`)
    return Boolean(token) && given.length === expected.length && timingSafeEqual(given, expected)
  }

  function failAfter(call, ms, code, message) {
    clearTimeout(call.timer)
    call.timer = setTimeout(() => call.reject(new ConnectionError({ code, message })), ms)
  }

  /** A call is never sent twice: Quorlin may have carried it out. */
  function sendWaitingCalls() {
    for (const call of calls.values()) {
      if (!stream || !call.frame) continue
      stream.write(call.frame)
      call.frame = null
      failAfter(call, RESULT_WAIT_MS, 'TIMEOUT', 'The connection call got no answer')
    }
  }

  function openStream(response) {
    stream?.end()
    stream = response
    response.on('close', () => {
      if (stream === response) stream = null
    })
    response
      .writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-store' })
      .flushHeaders()
    sendWaitingCalls()
  }

  async function takeResult(request, response) {
    const { id, ok, result, error } = await json(request)
    response.writeHead(204).end()
    if (ok) calls.get(id)?.resolve(result)
    else calls.get(id)?.reject(new ConnectionError(error))
  }

  return {
    /** Answers Quorlin's requests and returns true. Any other request goes to `next`, if there is one. */
    handle(request, response, next) {
      if (!request.url.startsWith(BASE)) {
        next?.()
        return false
      }
      const route = `${request.method} ${request.url.slice(BASE.length)}`
      if (!isFromQuorlin(request)) response.writeHead(401).end()
      else if (route === 'GET requests') openStream(response)
      else if (route === 'POST results') takeResult(request, response).catch(() => response.destroy())
      else response.writeHead(404).end()
      return true
    },

    async call(message, signal) {
      signal?.throwIfAborted()
      const id = randomUUID()
      const frame = `event: request\ndata: ${JSON.stringify({ id, ...message })}\n\n`
      if (Buffer.byteLength(frame) > MAX_FRAME_BYTES) {
        throw new ConnectionError({
          code: 'INVALID_REQUEST',
          message: 'The call is too large. Send less at a time.',
        })
      }
      const call = { frame, ...Promise.withResolvers() }
      const abortListener = signal && addAbortListener(signal, () => call.reject(signal.reason))
      calls.set(id, call)
      failAfter(call, CONNECT_WAIT_MS, 'UNAVAILABLE', 'Quorlin is not answering connection calls')
      sendWaitingCalls()
      try {
        return await call.promise
      } catch (error) {
        // It was made where Quorlin's answer arrived; the lines of the app are those that wait here.
        if (error instanceof ConnectionError) Error.captureStackTrace(error)
        throw error
      } finally {
        calls.delete(id)
        clearTimeout(call.timer)
        abortListener?.[Symbol.dispose]()
      }
    },
  }
}
