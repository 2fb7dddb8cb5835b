import { withDeadline } from '../../../runtime/app-sync/protocol/wire.mts'
import { errorCode, errorMessage } from '../../core/coded-error.ts'
import { readBoundedBody } from '../../core/net/bounded-body.ts'
import { SYNC_BRIDGE_MAX_BODY_BYTES } from './sync-bridge-protocol.ts'

export interface LoopbackRequest {
  method: 'GET' | 'POST'
  headers: Record<string, string>
  body?: string | Uint8Array
}

export interface LoopbackAnswer {
  ok: boolean
  status: number
  /** Null when the app sent more than the host reads. */
  body: Buffer | null
}

/** One request to the app and its whole answer. The app is not trusted, so both are bounded in time and size. */
export async function requestLoopback(
  url: URL,
  request: LoopbackRequest,
  { fetchImpl, requestTimeoutMs }: { fetchImpl: typeof fetch; requestTimeoutMs: number },
): Promise<LoopbackAnswer> {
  const connection = new AbortController()
  const oversized = new Error('App sync response is oversized')
  try {
    // Following a redirect would let the app send the host anywhere.
    const { ok, status, body } = await withDeadline(
      () => fetchImpl(url, { ...(request as RequestInit), redirect: 'manual', signal: connection.signal }),
      requestTimeoutMs,
      'App sync loopback request',
    )
    const bytes = await withDeadline(
      () => readBoundedBody(body, SYNC_BRIDGE_MAX_BODY_BYTES, () => oversized),
      requestTimeoutMs,
      'App sync loopback response',
    ).catch((error) => {
      if (error !== oversized) throw error
      return null
    })
    return { ok, status, body: bytes }
  } catch (error) {
    connection.abort(error)
    throw error
  }
}

/** Such as "fetch failed (ECONNREFUSED, port 41234)". */
export function describeLoopbackFailure(error: unknown, url: URL): string {
  const code = errorCode(error instanceof Error ? error.cause : null) ?? ''
  const cause = /^[A-Z][A-Z0-9_]{1,40}$/.test(code) ? `${code}, ` : ''
  return `${errorMessage(error)} (${cause}port ${url.port || 80})`
}
