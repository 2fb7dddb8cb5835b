import { get } from 'node:http'
import { abortError } from '../../core/coded-error.ts'

/** True when one request is answered with a status below 400. Redirects count, and are not followed. */
export function probeHttpHealth(
  url: string,
  { signal, timeoutMs = 1000 }: { signal?: AbortSignal; timeoutMs?: number } = {},
): Promise<boolean> {
  const { promise, resolve, reject } = Promise.withResolvers<boolean>()
  const deadline = AbortSignal.timeout(timeoutMs)
  const failed = () => (signal?.aborted ? reject(abortError('Operation aborted')) : resolve(false))
  if (signal?.aborted) {
    failed()
    return promise
  }
  const request = get(url, {
    // A kept connection would outlive the app's process and hold its port.
    agent: false,
    signal: signal ? AbortSignal.any([signal, deadline]) : deadline,
  })
  request.on('error', failed)
  // All that comes when the app answers with another protocol.
  request.on('close', failed)
  request.on('response', (response) => {
    const { statusCode = 0 } = response
    response.destroy()
    resolve(statusCode >= 200 && statusCode < 400)
  })
  return promise
}
