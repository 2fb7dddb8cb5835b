/*
 * Answers the page's requests for records, changes, uploads and files. answerPage finds the route
 * by method and path, refuses requests that do not come from the app's own address and page, and
 * then calls the route with the decoded path parts. Routes that need a JSON body read it through
 * change, which checks once more that the replica is not waiting. Failures are thrown as errors
 * with a code, for the caller of answerPage to answer.
 */
import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { isFileName, isMediaType } from '../protocol/file-reference.mts'
import { fields, isSafeInteger, matches, type PlainObject, SHA256 } from '../protocol/values.mts'
import { SyncStoreError } from '../store/store-error.mts'
import { insideOf, type SyncStore } from '../store.mts'
import { EventStream, readJson, sendJson } from './http.mts'

/**
 * answerPage cuts this many characters off without comparing them, so it must only be given paths
 * that begin with this prefix. The slash at the end makes the first remaining part a route's own
 * word, as "records".
 */
export const PAGE_PREFIX = '/api/quorlin/'

/**
 * Anchored at both ends, so a longer name that merely begins with "localhost" does not match. The
 * port may be absent.
 */
const OWN_HOST = /^(127\.0\.0\.1|localhost|\[::1\])(:\d{1,5})?$/

// A record of 256 KiB, written with the longest escapes.
const RECORD_BODY_BYTES = 2 * 1_048_576

type Page = {
  store: SyncStore
  request: IncomingMessage
  response: ServerResponse
  parameters: URLSearchParams
}

/**
 * answerPage awaits the result, so a route may answer at once or return a promise, and a rejection
 * reaches the caller in the same way.
 */
type Route = (page: Page, ...parts: string[]) => unknown

/** What the app's own page may do. A "*" stands for one part of the path, which the route is given. */
const ROUTES: Record<string, Route> = {
  'GET records/*': ({ store, response, parameters }, collection) => {
    const limit = parameters.get('limit')
    // The named keys stand after the spread so that they replace the raw strings of the same name;
    // other parameters reach the store as text. An empty "limit=" counts as no limit given, while
    // "limit=20" becomes the number 20.
    const query = {
      ...Object.fromEntries(parameters),
      where: jsonParameter(parameters.get('where')),
      orderBy: parameters.get('orderBy') || undefined,
      limit: limit ? Number(limit) : undefined,
    }
    sendJson(response, store.query(collection as string, query))
  },
  'GET records/*/*': ({ store, response }, collection, id) => {
    const record = store.get(collection as string, id as string)
    if (!record) throw new SyncStoreError('RECORD_NOT_FOUND', `"${collection}" has no record "${id}"`, 404)
    sendJson(response, record)
  },
  'POST records/*': async (page, collection) =>
    sendJson(page.response, page.store.create(collection as string, await change(page)), 201),
  'PATCH records/*/*': async (page, collection, id) =>
    sendJson(page.response, page.store.patch(collection as string, id as string, await change(page))),
  'DELETE records/*/*': ({ store, response }, collection, id) =>
    sendJson(response, { deleted: store.delete(collection as string, id as string) }),
  'POST records/*/*/undelete': ({ store, response }, collection, id) =>
    sendJson(response, store.undelete(collection as string, id as string)),
  'GET changes': streamChanges,
  'GET uploads/*': ({ store, response }, upload) =>
    sendJson(response, { received: store.files.content.received(uploadKey(upload)) ?? 0 }),
  'PUT uploads/*': async ({ store, request, response, parameters }, upload) => {
    const offset = Number(parameters.get('offset') ?? 0)
    if (!isSafeInteger(offset, 0))
      throw new SyncStoreError('INVALID_NUMBER', '"offset" must be a whole number')
    // The request itself is handed on as the source of the bytes, so a piece is neither gathered
    // in memory here nor held to RECORD_BODY_BYTES.
    sendJson(response, { received: await store.files.content.write(uploadKey(upload), offset, request) })
  },
  'POST uploads/*': async (page, upload) => {
    const { store, response } = page
    const { name, mediaType, bytes } = fields(await change(page))
    if (typeof name !== 'string' || !isSafeInteger(bytes, 0)) {
      throw new SyncStoreError('INVALID_FILE', 'An upload ends with { name, mediaType, bytes }')
    }
    // Only the name and the size are required: a media type that is not a string is dropped, not
    // refused.
    const type = typeof mediaType === 'string' ? mediaType : undefined
    sendJson(response, await store.files.finish(uploadKey(upload), bytes, { name, mediaType: type }), 201)
  },
  'GET files/*/*': sendFile,
  'HEAD files/*/*': sendFile,
}

const TABLE = Object.entries(ROUTES).map(([key, route]) => {
  const [method, path] = key.split(' ') as [string, string]
  return { method, parts: path.split('/'), route }
})

export async function answerPage(
  store: SyncStore,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const { method = 'GET', url = '' } = request
  // The base only lets a bare path be parsed. The pathname keeps its percent-escapes, which
  // matters for the split below.
  const { pathname, searchParams: parameters } = new URL(url, 'http://app')
  const path = pathname.slice(PAGE_PREFIX.length).split('/')
  const found = TABLE.find(
    ({ method: wanted, parts }) =>
      wanted === method &&
      parts.length === path.length &&
      parts.every((part, index) => part === '*' || part === path[index]),
  )
  if (!found)
    throw new SyncStoreError('UNKNOWN_REQUEST', `The store has no route for ${method} ${pathname}`, 404)
  // Other sites that the person has open reach this port too.
  const site = request.headers['sec-fetch-site'] as string | undefined
  // Browsers send "none" when the person opens the address directly. A request without the header
  // is judged by its Host and Origin alone.
  if (!isOwnAddress(request.headers) || !['same-origin', 'none', undefined].includes(site)) {
    throw new SyncStoreError('FOREIGN_PAGE', 'Only the app’s own page may use its store, at 127.0.0.1', 403)
  }
  // Reading goes on while the replica waits; a change is refused before its body is read.
  if (method !== 'GET' && method !== 'HEAD') insideOf(store).replica.assertNotWaiting()
  // Decoding comes after the split, so an id sent as "a%2Fb" stays one part and reaches the route
  // as "a/b".
  const variable = path.filter((_, index) => found.parts[index] === '*').map(decodePart)
  await found.route({ store, request, response, parameters }, ...variable)
}

/**
 * False for a request that another site's page may have sent. Such a page reaches this port under `0.0.0.0`,
 * `[::ffff:127.0.0.1]` or a name of its own, and browsers send no `Sec-Fetch-Site` to those.
 */
export function isOwnAddress({ host = '', origin }: IncomingHttpHeaders): boolean {
  const address = host.toLowerCase()
  // The port counts too: a page at localhost:5000 that calls localhost:4000 is refused. A missing
  // Host header becomes an empty text, which the pattern does not match.
  return OWN_HOST.test(address) && (origin === undefined || origin === `http://${address}`)
}

function decodePart(part: string): string {
  try {
    // A lone "%" makes this throw a URIError, which has no code of its own to answer with.
    return decodeURIComponent(part)
  } catch {
    throw new SyncStoreError('INVALID_PATH', `"${part}" is not URI-encoded`)
  }
}

/** The body of a request that changes something. The store may have begun to wait while it came. */
async function change({ store, request }: Page): Promise<PlainObject> {
  const body = await readJson(request, RECORD_BODY_BYTES)
  insideOf(store).replica.assertNotWaiting()
  return body as PlainObject
}

function jsonParameter(text: string | null): PlainObject | undefined {
  if (!text) return undefined
  try {
    return JSON.parse(text)
  } catch {
    throw new SyncStoreError('INVALID_QUERY', '"where" must be JSON, like {"done":false}')
  }
}

function uploadKey(upload: string | undefined): string {
  if (!matches(upload, /^[A-Za-z0-9-]{16,64}$/)) {
    throw new SyncStoreError('INVALID_UPLOAD', 'An upload’s id has 16 to 64 letters, digits or "-"')
  }
  // The prefix keeps an unfinished upload apart from files kept under their hash, because an id of
  // 64 hex digits would pass the pattern as well.
  return `upload-${upload}`
}

function streamChanges({ store, response }: Page): void {
  // This refers to the stream declared below, so neither subscription may call it before the
  // stream exists.
  const send = (changes: object) => stream.send(JSON.stringify(changes))
  const stops = [store.subscribe(send), store.files.onArrival((file) => send([{ file }]))]
  const stream = new EventStream(response, () => {
    for (const stop of stops) stop()
  })
}

/** The part of a file that a player asks for, as far as the file reaches. */
function requestedRange(
  header: string | undefined,
  size: number,
): { start: number; end: number } | undefined {
  // Handles a single range. Any other form, such as a list of ranges, leaves both texts empty and
  // the whole file is sent. Fifteen digits stay below the largest safe integer.
  const [, first = '', last = ''] = /^bytes=(\d{0,15})-(\d{0,15})$/.exec(header ?? '') ?? []
  if (first === '' && last === '') return undefined
  // With 1000 bytes, "bytes=-200" gives 800 to 999, "bytes=900-" gives 900 to 999, and
  // "bytes=0-4999" is cut to 0 to 999. "bytes=1000-" starts beyond the end and is refused with
  // 416.
  const start = first === '' ? Math.max(0, size - Number(last)) : Number(first)
  const end = first === '' || last === '' ? size - 1 : Math.min(Number(last), size - 1)
  if (start > end) throw new SyncStoreError('INVALID_RANGE', `The file has ${size} bytes`, 416)
  return { start, end }
}

async function sendFile({ store, request, response, parameters }: Page, hash = '', name = ''): Promise<void> {
  // Something that is not a hash never reaches the content folder, and gets the same 404 as a file
  // that has not arrived.
  const size = matches(hash, SHA256) ? store.files.content.size(hash) : null
  if (size === null) {
    throw new SyncStoreError('FILE_NOT_HERE', 'This file has not arrived on this device yet', 404)
  }
  const type = parameters.get('type')
  const range = requestedRange(request.headers.range, size)
  // For an empty file the end is -1, which makes the content length below come out as 0.
  const { start, end } = range ?? { start: 0, end: size - 1 }
  response.writeHead(range ? 206 : 200, {
    'content-type': isMediaType(type) ? type : 'application/octet-stream',
    'content-length': end - start + 1,
    'accept-ranges': 'bytes',
    ...(range ? { 'content-range': `bytes ${start}-${end}/${size}` } : {}),
    ...(isFileName(name)
      ? { 'content-disposition': `inline; filename*=UTF-8''${encodeURIComponent(name)}` }
      : {}),
    // The bytes under a hash never change.
    'cache-control': 'private, max-age=31536000, immutable',
    // Somebody else's page or picture must not run as a part of the app.
    'content-security-policy':
      "sandbox; default-src 'none'; style-src 'unsafe-inline'; img-src data:; media-src 'self'",
    'x-content-type-options': 'nosniff',
  })
  // An empty file has no valid range to read, so it ends here like a HEAD request. The headers are
  // already written, so a read that fails later can no longer change the status.
  if (request.method === 'HEAD' || size === 0) response.end()
  else await pipeline(store.files.content.read(hash, { start, end }), response)
}
