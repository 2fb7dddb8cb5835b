import { randomBytes } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import path from 'node:path'
import { pipeline } from 'node:stream'
import { fileURLToPath, pathToFileURL } from 'node:url'

/**
 * Where the browser sees the page's files. Nothing listens there: the proxy answers. The previewed app runs on
 * another port of the same host, which makes it the same site, so its cookies work; a page from a file has none.
 * The page's stored settings belong to this address, so it must never change.
 */
const PAGE_ORIGIN = 'http://127.0.0.1:2'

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
 * site; no new windows and no dialogs of the browser; and no frames but those whose requests are judged.
 */
export const PAGE_RULES = [
  ...['Origin-Agent-Cluster', '?1'],
  'Content-Security-Policy',
  'sandbox allow-scripts allow-same-origin allow-forms allow-downloads; frame-src http: https:',
]

const QUESTION_LIMIT = 64 * 1024

/** What the page asks with `alert` or `confirm`, while it waits. */
export interface PageQuestion {
  kind: 'alert' | 'confirm'
  message: string
}

/** Serves the folder of the page that the window shows, and translates between its files and their addresses. */
export class PageHost {
  /** Only the page's own script knows it; anyone else finds nothing there. */
  readonly questionAddress = `${PAGE_ORIGIN}/question/${randomBytes(24).toString('base64url')}`
  /** Gives the person's answer. */
  askPerson: (question: PageQuestion) => Promise<boolean> = async () => false
  #root: string | undefined

  /** The address under which the browser loads this file; its whole folder becomes readable to the page. */
  showFile(file: string): string {
    this.#root = path.dirname(path.resolve(file))
    return this.toBrowserUrl(pathToFileURL(file).href)
  }

  owns(url: URL): boolean {
    return url.origin === PAGE_ORIGIN
  }

  toBrowserUrl(url: string): string {
    if (!this.#root || !url.startsWith('file:')) return url
    const relative = path.relative(this.#root, fileURLToPath(url))
    return new URL(relative.split(path.sep).map(encodeURIComponent).join('/'), `${PAGE_ORIGIN}/`).href
  }

  /** What callers know the page by: its file. Any other URL stays as it is. */
  toCallerUrl(url: string): string {
    const parsed = URL.parse(url)
    if (!this.#root || !parsed || !this.owns(parsed)) return url
    const file = this.#fileOf(parsed)
    if (!file) return url
    return `${pathToFileURL(file).href}${parsed.search}${parsed.hash}`
  }

  async answer(url: URL, request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.method === 'POST' && url.href === this.questionAddress) {
      const question = await readQuestion(request).catch(() => undefined)
      const agreed = question !== undefined && (await this.askPerson(question))
      response.writeHead(200, { 'Access-Control-Allow-Origin': '*' }).end(agreed ? 'yes' : 'no')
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
      ...['Content-Type', CONTENT_TYPES[path.extname(file).toLowerCase()] ?? 'application/octet-stream'],
      ...['Content-Length', String(size)],
      ...['Cache-Control', url.pathname.startsWith(NAMED_BY_CONTENT) ? FOR_EVER : 'no-cache'],
      ...['X-Content-Type-Options', 'nosniff'],
      ...['Cross-Origin-Resource-Policy', 'same-origin'],
      ...['X-Frame-Options', 'DENY'],
      ...PAGE_RULES,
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

async function readQuestion(request: IncomingMessage): Promise<PageQuestion> {
  let text = ''
  for await (const chunk of request.setEncoding('utf8')) {
    text += chunk
    if (text.length > QUESTION_LIMIT) throw new Error('The question is too long')
  }
  const { kind, message } = JSON.parse(text)
  return { kind: kind === 'alert' ? 'alert' : 'confirm', message: String(message) }
}
