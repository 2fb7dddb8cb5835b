/*
 * Keeps Drive files in memory and serves them over HTTP to the users that the tokens stand for.
 * Each Drive request is recorded, then either takes the next queued failure or goes to #answer,
 * which checks the token, finds or creates the file and applies the change. Whatever is thrown on
 * the way becomes a JSON error body. The files of all users share one list, and each request sees
 * only those of its own user.
 */
import { randomBytes } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { buffer, text } from 'node:stream/consumers'
import type { ClosedWorld } from '../../support/closed-world.ts'
import { DRIVE_SCOPE, GoogleTokens } from './google-tokens.ts'

interface StoredFile {
  id: string
  name: string
  mimeType: string
  appProperties: Record<string, string>
  createdTime: string
  modifiedTime: string
  owner: string
  content: Buffer
}

export interface DriveFailure {
  status: number
  reason?: string
}

/**
 * The status travels on the error to the catch in #serve. An error without one, such as a JSON
 * syntax error, is answered with 400.
 */
const refusal = (status: number, message: string) => Object.assign(new Error(message), { status })

/** Drive's REST API as far as files go, and Google's revocation endpoint. It knows nothing of Quorlin's tags. */
export class GoogleDrive implements Disposable {
  readonly tokens = new GoogleTokens()
  readonly files: StoredFile[] = []
  /** "METHOD /path" of every request to Drive. */
  readonly requests: string[] = []
  /** The next requests fail in these ways, one each. */
  readonly failures: DriveFailure[] = []
  readonly #sites = new DisposableStack()
  /**
   * Moves on by 1 ms with each write, so no two writes share a modifiedTime and sorting by it is
   * unambiguous.
   */
  #clock = Date.parse('2030-01-01')

  constructor(world: ClosedWorld) {
    this.#sites.use(
      world.serve('www.googleapis.com', (request, response) => void this.#serve(request, response)),
    )
    this.#sites.use(
      world.serve('oauth2.googleapis.com', async (request, response) => {
        const token = new URLSearchParams(await text(request)).get('token') ?? ''
        response.setHeader('connection', 'close')
        response.writeHead(request.url === '/revoke' && this.tokens.revoke(token) ? 200 : 400).end('{}')
      }),
    )
  }

  [Symbol.dispose](): void {
    this.#sites.dispose()
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Else a client would keep this connection for the next stand-in of the same name.
    response.setHeader('connection', 'close')
    const url = new URL(request.url ?? '', 'https://www.googleapis.com')
    const body = await buffer(request)
    // Recorded before a failure is taken, so requests that are made to fail are in the list too.
    this.requests.push(`${request.method} ${url.pathname}`)
    try {
      // Taken before the token is looked at, so a queued failure hits the next request whoever
      // sends it.
      const failure = this.failures.shift()
      if (failure) throw { ...failure, message: 'Not now' }
      const answer = this.#answer(request, url, body)
      // Only a stored file has content, which tells a download from a JSON answer.
      if ('content' in answer) response.setHeader('content-type', answer.mimeType).end(answer.content)
      else response.setHeader('content-type', 'application/json').end(JSON.stringify(answer.json))
    } catch (error) {
      const { status = 400, message, reason } = error as Error & Partial<DriveFailure>
      response.writeHead(status, status === 429 ? { 'retry-after': '7' } : {})
      response.end(JSON.stringify({ error: { code: status, message, errors: [{ reason }] } }))
    }
  }

  #answer({ method, headers }: IncomingMessage, url: URL, body: Buffer): StoredFile | { json: unknown } {
    const consent = this.tokens.access.get(headers.authorization?.replace(/^Bearer /, '') ?? '')
    if (!consent) throw refusal(401, 'Invalid Credentials')
    if (!consent.scopes.includes(DRIVE_SCOPE)) throw refusal(403, 'Insufficient authentication scopes')
    const { user } = consent
    const query = url.searchParams
    if (url.pathname === '/drive/v3/about') {
      return {
        json: {
          user: { displayName: user, emailAddress: `${user}@example.org`, permissionId: `id-${user}` },
        },
      }
    }
    // '/upload/drive/v3/files/abc' gives isUpload '/upload' and id 'abc'; '/drive/v3/files' gives
    // neither. With no match, path is undefined and the answer is 404.
    const [path, isUpload, id] = /^(\/upload)?\/drive\/v3\/files(?:\/([\w-]+))?$/.exec(url.pathname) ?? []
    if (!path || (isUpload && query.get('uploadType') !== 'multipart')) throw refusal(404, 'Not Found')
    // A file of another user is therefore answered like one that doesn't exist.
    const own = this.files.filter(({ owner }) => owner === user)
    if (method === 'GET' && !id) return { json: listing(own, query) }

    const file = method === 'POST' ? this.#create(user) : own.find((stored) => stored.id === id)
    if (!file) throw refusal(404, `File not found: ${id}`)
    if (method !== 'GET') {
      const change = isUpload ? parseUpload(headers['content-type'] ?? '', body) : JSON.parse(String(body))
      // The new modifiedTime comes last, so it overrides one that the client sent.
      Object.assign(file, change, { modifiedTime: new Date(++this.#clock).toISOString() })
    }
    return query.get('alt') === 'media' ? file : { json: described(file, query.get('fields') ?? 'id') }
  }

  #create(owner: string): StoredFile {
    const createdTime = new Date(this.#clock).toISOString()
    // The cast covers fields that aren't set yet: #answer adds those from the request body, and
    // modifiedTime, right after this returns.
    const file = {
      id: randomBytes(20).toString('base64url'),
      owner,
      createdTime,
      appProperties: {},
    } as StoredFile
    this.files.push(file)
    return file
  }
}

/**
 * Asked for 'id,size', a file of 12 bytes gives its id and size "12". An unknown field is
 * undefined and so vanishes from the JSON.
 */
function described(file: StoredFile, fields: string) {
  const all: Record<string, unknown> = { ...file, size: String(file.content.length) }
  return Object.fromEntries(fields.split(',').map((field) => [field, all[field]]))
}

function listing(files: StoredFile[], query: URLSearchParams) {
  const property = /appProperties has \{ key='([^']*)' and value='([^']*)' \}/g
  const search = query.get('q') ?? ''
  // Once the property clauses are cut out, only 'trashed = false' and the joining ' and ' may
  // remain. Any other search term is refused instead of being ignored.
  if (!/^trashed = false(?: and )*$/.test(search.replace(property, ''))) throw refusal(400, 'Invalid Value')
  // A file must match every property clause. Without the known orderBy the comparison gives 0, and
  // the stable sort keeps the order of creation.
  const found = files
    .filter((file) => search.matchAll(property).every(([, key, value]) => file.appProperties[key!] === value))
    .sort((a, b) =>
      query.get('orderBy') === 'modifiedTime desc' ? b.modifiedTime.localeCompare(a.modifiedTime) : 0,
    )
  // The page token is an offset, and a missing one counts as 0. With 5 files and a pageSize of 2
  // the tokens are "2" and "4", and the last page has none.
  const start = Number(query.get('pageToken'))
  const end = start + Number(query.get('pageSize'))
  const fields = /files\((.*)\)/.exec(query.get('fields') ?? '')?.[1] ?? 'id'
  return {
    files: found.slice(start, end).map((file) => described(file, fields)),
    nextPageToken: end < found.length ? String(end) : undefined,
  }
}

function parseUpload(contentType: string, body: Buffer): Partial<StoredFile> {
  const boundary = /^multipart\/related; boundary=(\S+)$/.exec(contentType)?.[1]
  // Latin-1 maps each byte to one character and back, so binary content survives the split. The
  // added line break lets the first boundary match like the others. Two parts give an empty start,
  // the metadata, the media and '--'; a further part or text after the closing dashes is refused.
  const [, metadata, media, end] = `\r\n${body.toString('latin1')}`.split(`\r\n--${boundary}`)
  if (!metadata || !media || end !== '--') throw refusal(400, 'Malformed multipart body')
  // The content begins after the blank line that ends the part's headers, 4 characters on from
  // where that is found.
  const bytesOf = (part: string) => Buffer.from(part.slice(part.indexOf('\r\n\r\n') + 4), 'latin1')
  // Turning the metadata back into bytes first lets String decode it as UTF-8, so names beyond
  // ASCII come out right.
  return { ...JSON.parse(String(bytesOf(metadata))), content: bytesOf(media) }
}
