import { randomBytes } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import path from 'node:path'
import { pipeline, Readable } from 'node:stream'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { fileURLToPath, pathToFileURL } from 'node:url'

/**
 * Where the browser sees the page's files. Nothing listens there: the proxy answers. The previewed app runs on
 * another port of the same host, which makes it the same site, so its cookies work; a page from a file has none.
 * The page's stored settings belong to this address, so it must never change.
 */
const PAGE_ORIGIN = 'http://127.0.0.1:2'

const BLANK_ADDRESS = `${PAGE_ORIGIN}/`
const START_ADDRESS = `${PAGE_ORIGIN}/start-page`

/** Files here carry a hash of their content in their name. Kept ones keep their compiled scripts, too. */
const NAMED_BY_CONTENT = '/assets/'
const FOR_EVER = 'public, max-age=31536000, immutable'

const CONTENT_TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.mjs': 'text/javascript; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.webp': 'image/webp',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
}

/**
 * What every page that fills a window gets: a renderer process of its own, although the previewed app is the same
 * site; no new windows and no dialogs of the browser; only http(s) frames, whose requests pass the filtering proxy;
 * and the keyboard focus, until the person goes into the app.
 */
export const PAGE_RULES = [
  ...['Origin-Agent-Cluster', '?1'],
  ...['Permissions-Policy', 'focus-without-user-activation=(self)'],
  'Content-Security-Policy',
  'sandbox allow-scripts allow-same-origin allow-forms allow-downloads; frame-src http: https:',
]

type Offer = (text: string) => string | Promise<string> | Readable

/** Leaves the main loop free between the making of two chunks. */
async function* inTurns(first: string, others: Generator<string, string>): AsyncGenerator<string> {
  yield first
  for (let next: IteratorResult<string, string> | undefined; !next?.done; ) {
    await nextTurn()
    next = others.next()
    yield next.value
  }
}

/** Serves the folder of the page that the window shows, and translates between its files and their addresses. */
export class PageHost {
  #offers = new Map<string, Offer>()
  #blankPage = ''
  #startPage = { html: '', dataUrl: '' }
  #root: string | undefined

  /** What the window shows until it is given a page. */
  showBlank(html: string): string {
    this.#blankPage = html
    return BLANK_ADDRESS
  }

  /** A page given as a data URL also belongs here: the browser changes to the next one without a white moment. */
  async showData(dataUrl: string): Promise<string> {
    this.#startPage = { html: await (await fetch(dataUrl)).text(), dataUrl }
    return START_ADDRESS
  }

  /** The browser requests the blank page before it has the proxy's password. The page holds nothing secret. */
  isOpenToAll(url: URL): boolean {
    return url.href === BLANK_ADDRESS
  }

  /** The address under which the browser loads this file; its whole folder becomes readable to the page. */
  showFile(file: string): string {
    this.#root = path.dirname(path.resolve(file))
    return this.toBrowserUrl(pathToFileURL(file).href)
  }

  owns(url: URL): boolean {
    return url.origin === PAGE_ORIGIN
  }

  /** An unguessable address at which `answer` handles the text of each request. */
  offer(answer: Offer): string {
    const address = `${PAGE_ORIGIN}/${randomBytes(24).toString('base64url')}`
    this.#offers.set(address, answer)
    return address
  }

  /** A text that can be fetched once, for what is too long for a protocol message. */
  offerText(first: string, others: Generator<string, string>): string {
    const address = this.offer(() => {
      this.#offers.delete(address)
      return Readable.from(inTurns(first, others))
    })
    return address
  }

  toBrowserUrl(url: string): string {
    if (!this.#root || !url.startsWith('file:')) return url
    const relative = path.relative(this.#root, fileURLToPath(url))
    return new URL(relative.split(path.sep).map(encodeURIComponent).join('/'), `${PAGE_ORIGIN}/`).href
  }

  /** What callers know the page by: its file or its data. Any other URL stays as it is. */
  toCallerUrl(url: string): string {
    if (url === START_ADDRESS) return this.#startPage.dataUrl
    const parsed = URL.parse(url)
    if (!this.#root || !parsed || !this.owns(parsed)) return url
    const file = this.#fileOf(parsed)
    if (!file) return url
    return `${pathToFileURL(file).href}${parsed.search}${parsed.hash}`
  }

  async answer(url: URL, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const offer = this.#offers.get(url.href)
    if (offer) {
      // Read piece by piece: pictures come as many megabytes, which would hold the event loop together.
      const pieces: string[] = await request.setEncoding('utf8').toArray()
      const text = await offer(pieces.join(''))
      response.writeHead(200, { 'Access-Control-Allow-Origin': '*' })
      if (typeof text === 'string') response.end(text)
      else pipeline(text, response, () => {})
      return
    }
    const ownPage = { [BLANK_ADDRESS]: this.#blankPage, [START_ADDRESS]: this.#startPage.html }[url.href]
    if (ownPage !== undefined) {
      response.writeHead(200, [...headersOf('.html'), 'Cache-Control', 'no-store']).end(ownPage)
      return
    }
    const file = this.#fileOf(url)
    const size =
      file &&
      (await stat(file).then(
        (found) => (found.isFile() ? found.size : undefined),
        () => undefined,
      ))
    if (!file || size === undefined || request.method !== 'GET') {
      response.writeHead(404, { 'Content-Length': 0 }).end()
      return
    }
    response.writeHead(200, [
      ...headersOf(path.extname(file)),
      ...['Content-Length', String(size)],
      ...['Cache-Control', url.pathname.startsWith(NAMED_BY_CONTENT) ? FOR_EVER : 'no-cache'],
    ])
    pipeline(createReadStream(file), response, () => {})
  }

  #fileOf(url: URL): string | undefined {
    if (!this.#root) return undefined
    let relative: string
    try {
      relative = decodeURIComponent(url.pathname)
    } catch {
      return undefined
    }
    if (relative.includes('\0')) return undefined
    const file = path.join(this.#root, relative)
    return file.startsWith(this.#root + path.sep) ? file : undefined
  }
}

function headersOf(extension: string): string[] {
  return [
    ...['Content-Type', CONTENT_TYPES[extension.toLowerCase()] ?? 'application/octet-stream'],
    ...['X-Content-Type-Options', 'nosniff'],
    ...['Cross-Origin-Resource-Policy', 'same-origin'],
    ...['X-Frame-Options', 'DENY'],
    ...PAGE_RULES,
  ]
}
