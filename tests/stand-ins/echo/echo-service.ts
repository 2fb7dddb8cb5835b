import type { IncomingHttpHeaders, RequestListener } from 'node:http'
import { buffer } from 'node:stream/consumers'
import type { ClosedWorld } from '../../support/closed-world.ts'

export interface SeenRequest {
  method: string
  url: string
  headers: IncomingHttpHeaders
  body: string
}

/** A careless API: it sends each request back as JSON, credential and all. `routes` answer in other ways, by path. */
export function serveEcho(world: ClosedWorld, name: string, routes: Record<string, RequestListener> = {}) {
  const seen: SeenRequest[] = []
  const site = world.serve(name, async (request, response) => {
    const { method = '', url = '', headers } = request
    const echo = { method, url, headers, body: String(await buffer(request)) }
    seen.push(echo)
    const route = routes[url.split('?')[0]!]
    if (route) route(request, response)
    else response.setHeader('content-type', 'application/json').end(JSON.stringify(echo))
  })
  const service = { ...site, seen, connections: 0 }
  site.server.on('connection', () => service.connections++)
  return service
}
