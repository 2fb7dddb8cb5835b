// One server on one port: the data store, then the routes of api.mjs, then the page with live reload.
import { createServer } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { createServer as createVite } from 'vite'
import { routes } from './api.mjs'
import { connectionBridge } from './quorlin/connections/runtime.mjs'
import { isOwnAddress, serverOptions, sync } from './quorlin/sync/server.mjs'

const { HOST = '127.0.0.1', PORT = '3000' } = process.env

// Work of the app's own that fails beside any request, such as a fetch while the computer is offline, doesn't end it.
process.on('unhandledRejection', (error) => console.error(error))

const table = Object.entries(routes).map(([route, handler]) => {
  const [method, pathname] = route.split(' ')
  return { method, pattern: new URLPattern({ pathname }), handler }
})

async function respond(message, response, next) {
  const url = `http://${message.headers.host}${message.url}`
  const route = table.find(({ method, pattern }) => method === message.method && pattern.test(url))
  if (!route && !message.url.startsWith('/api/')) return next()

  const reply = await call(route, url, message)
  response.statusCode = reply.status
  response.setHeaders(reply.headers)
  // An answer that a route has fetched is decoded by now, whatever its headers say.
  if (reply.url) for (const name of ['content-encoding', 'content-length']) response.removeHeader(name)
  await pipeline(reply.body ? Readable.fromWeb(reply.body) : [], response).catch(() => response.destroy())
}

async function call(route, url, message) {
  const { method, headers } = message
  if (!route)
    return Response.json({ error: `api.mjs has no route for ${method} ${message.url}` }, { status: 404 })
  // Other sites open in the person's browser can reach this port too, also as 0.0.0.0 or by a name of theirs.
  const isOtherSite = !['same-origin', 'none', undefined].includes(headers['sec-fetch-site'])
  if (!isOwnAddress(headers) || (isOtherSite && method !== 'GET'))
    return Response.json({ error: 'Only the app itself may do this, at 127.0.0.1' }, { status: 403 })
  try {
    const body = method === 'GET' || method === 'HEAD' ? undefined : ReadableStream.from(piecesOf(message))
    const request = new Request(url, { method, headers, body, duplex: 'half' })
    const parts = Object.entries(route.pattern.exec(url).pathname.groups)
    const params = Object.fromEntries(parts.map(([name, text]) => [name, text && decodeURIComponent(text)]))
    const result = await route.handler(request, params)
    return result instanceof Response ? result : Response.json(result ?? null)
  } catch (error) {
    const status = error.status ?? 500
    // With a lower status it is an answer that the route or the store gives on purpose.
    if (status < 500) console.log(`${method} ${message.url} answered ${status}: ${error.message}`)
    else console.error(error)
    return Response.json({ error: error.message }, { status })
  }
}

/** A route may stop reading anywhere: the rest is let go, or the connection's next request would wait behind it. */
async function* piecesOf(message) {
  try {
    yield* message.iterator({ destroyOnReturn: false })
  } finally {
    message.resume()
  }
}

const server = createServer(serverOptions)
const vite = await createVite({
  root: import.meta.dirname,
  clearScreen: false,
  // With `forwardConsole`, an error of the page stands in the app's output, with its line in the source.
  server: {
    middlewareMode: true,
    hmr: { server },
    cors: false,
    forwardConsole: true,
    // Quorlin writes a changed file under such a name first, and the page would load anew for that.
    watch: { ignored: ['**/.quorlin-*.tmp'] },
  },
  plugins: [
    {
      name: 'app-backend',
      configureServer({ middlewares }) {
        middlewares.use(sync)
        middlewares.use(connectionBridge.handle)
        middlewares.use((message, response, next) => respond(message, response, next).catch(next))
      },
    },
  ],
})
server.on('request', vite.middlewares)
server.listen(Number(PORT), HOST, () => console.log(`App ready at http://${HOST}:${PORT}`))

// When the app is stopped, the answers in hand get a moment to go out. Event streams never end, and aren't waited for.
const inHand = new Set()
server.prependListener('request', ({ headers }, response) => {
  if (headers.accept === 'text/event-stream') return
  const answered = new Promise((resolve) => response.once('close', resolve))
  inHand.add(answered)
  answered.then(() => inHand.delete(answered))
})
process.once('SIGTERM', () => {
  server.close()
  setTimeout(() => process.exit(), 100)
  Promise.all(inHand).then(() => process.exit())
})
