export { ConnectionError, createConnectionBridge } from './bridge.mjs'

/**
 * The Response constructor throws when one of these statuses comes with a body, even an empty
 * buffer, so `fetch` passes null for them.
 */
const BODILESS_STATUSES = [204, 205, 304]

/** The three calls that app code makes, over one bridge. */
export function createConnections(bridge) {
  return Object.freeze({
    status: () => bridge.call({ kind: 'status' }),

    invoke: (slot, operation, input = {}) => bridge.call({ kind: 'invoke', slot, operation, input }),

    async fetch(slot, target, init = {}) {
      // A string is not made into a Request, whose constructor would reject a bare path such as
      // `/items` in Node.
      const given = target instanceof Request ? target : { url: String(target) }
      const request = await describeRequest(given, init)
      const answer = await bridge.call({ kind: 'request', slot, request }, init.signal ?? given.signal)
      const { status, headers, bodyBase64 } = answer
      const body = BODILESS_STATUSES.includes(status) ? null : Buffer.from(bodyBase64, 'base64')
      return new Response(body, { status, headers })
    },
  })
}

async function describeRequest(given, { method = given.method, headers = given.headers, body = given.body }) {
  const request = { method, url: given.url, headers: Object.fromEntries(new Headers(headers)) }
  if (body === undefined || body === null) return request
  // A Response encodes every kind of body that fetch takes, and knows its content type.
  const encoded = new Response(body)
  // The caller's headers come last and win: a string body yields `text/plain;charset=UTF-8`, which
  // a given `application/json` replaces. Both sides have lower-case names, so they do meet.
  return {
    ...request,
    headers: { ...Object.fromEntries(encoded.headers), ...request.headers },
    bodyBase64: Buffer.from(await encoded.arrayBuffer()).toString('base64'),
  }
}
