/*
 * Turns the raw answer of a service into what an app receives. Headers are filtered and redacted,
 * the body is decoded first because an echo can't be found in compressed bytes, and then it is
 * searched and encoded as base64. Size is limited both while decoding and while redacting, since
 * each can make a body grow.
 */
import { setImmediate as yieldToLoop } from 'node:timers/promises'
import { promisify } from 'node:util'
import { brotliDecompress, gunzip, inflate, zstdDecompress } from 'node:zlib'
import { SerialQueue } from '../../core/async/serial-queue.ts'
import { hasErrorCode } from '../../core/coded-error.ts'
import { connectionError } from '../connection-error.ts'
import { echoesOf, splitAtEchoes } from './credential-echoes.ts'
import type { PinnedResponse } from './pinned-fetch.ts'
import { CONNECTION_BODY_LIMIT } from './proxied-request.ts'

export interface ProxiedHttpResponse {
  status: number
  headers: Record<string, string>
  bodyBase64: string
}

const REDACTED = Buffer.from('[redacted-credential]')
/** Shorter texts would blot out ordinary words. */
const MIN_FORM_LENGTH = 4
const MAX_CODINGS = 2
const MATCHES_PER_TURN = 2000
const DROPPED_HEADERS = new Set([
  'set-cookie',
  'set-cookie2',
  'connection',
  'keep-alive',
  'transfer-encoding',
])

type Decoder = (bytes: Buffer, options: { maxOutputLength: number }) => Promise<Buffer>

const DECODERS = new Map<string, Decoder>([
  ['gzip', promisify(gunzip)],
  ['x-gzip', promisify(gunzip)],
  ['deflate', promisify(inflate)],
  ['br', promisify(brotliDecompress)],
  ['zstd', promisify(zstdDecompress)],
  ['identity', async (bytes) => bytes],
])

/** Bodies of megabytes arrive together, so each is searched and encoded in its own turn of the event loop. */
const bodies = new SerialQueue()

const tooLarge = () => connectionError('RESULT_TOO_LARGE', 'Connection response exceeds 4 MiB')
const unsupported = () =>
  connectionError('INVALID_RESPONSE', 'Connection response uses an unsupported encoding')

/** The answer as the app may see it: decoded, and with every form of the credential blotted out. */
export async function buildProxiedResponse(
  answer: PinnedResponse,
  credentialForms: Iterable<string>,
): Promise<ProxiedHttpResponse> {
  const forms = [...credentialForms].filter((form) => form.length >= MIN_FORM_LENGTH)
  const echoes = echoesOf(forms)
  // A header whose name holds a credential is dropped whole. Names are compared in lower case, so
  // the form is lowered too.
  const isHidden = (name: string) =>
    DROPPED_HEADERS.has(name) || forms.some((form) => name.includes(form.toLowerCase()))
  const headers = Object.fromEntries(
    Object.entries(answer.headers)
      .filter(([name]) => !isHidden(name))
      .map(([name, value]) => {
        // Node gives header values with one character per byte, so Latin-1 restores the bytes
        // exactly.
        const pieces = [...splitAtEchoes(Buffer.from(value, 'latin1'), echoes)]
        return [name, joinRedacted(pieces).toString('latin1')]
      }),
  )

  let body = answer.body ?? Buffer.alloc(0)
  const encoding = answer.headers['content-encoding']
  // An empty body, as after a HEAD request, skips decoding and keeps the headers that describe its
  // coding and length.
  if (encoding && body.length > 0) {
    body = await decodeResponseBody(body, encoding)
    delete headers['content-encoding']
    delete headers['content-length']
  }
  return bodies.run(async () => {
    const redacted = await redactBody(body, echoes)
    // An identity test: `redactBody` returns the same buffer when there was no echo, and only then
    // is the old length still right.
    if (redacted !== body) delete headers['content-length']
    await yieldToLoop()
    return { status: answer.status, headers, bodyBase64: redacted.toString('base64') }
  })
}

function joinRedacted(pieces: Buffer[]): Buffer {
  return Buffer.concat(pieces.flatMap((piece, index) => (index === 0 ? piece : [REDACTED, piece])))
}

/** Returns `body` itself when nothing matches. */
async function redactBody(body: Buffer, echoes: Buffer[]): Promise<Buffer> {
  const pieces: Buffer[] = []
  // Starts one marker below zero because n pieces have n - 1 markers between them. Pieces of 10
  // and 5 bytes give 10, then 10 + 5 + 21 = 36.
  let size = -REDACTED.length
  for (const piece of splitAtEchoes(body, echoes)) {
    pieces.push(piece)
    size += piece.length + REDACTED.length
    // Checked before joining: a body full of a 4-byte key would grow to about five times its size.
    if (size > CONNECTION_BODY_LIMIT) throw tooLarge()
    if (pieces.length % MATCHES_PER_TURN === 0) await yieldToLoop()
  }
  return pieces.length === 1 ? body : joinRedacted(pieces)
}

async function decodeResponseBody(bytes: Buffer, encoding: string): Promise<Buffer> {
  const codings = encoding.toLowerCase().split(',')
  if (codings.length > MAX_CODINGS) throw unsupported()
  let decoded = bytes
  // Codings are listed in the order they were applied, so the last is undone first: `gzip, br` is
  // opened as br, then as gzip.
  for (const coding of codings.reverse()) {
    const decode = DECODERS.get(coding.trim())
    if (!decode) throw unsupported()
    // The limit holds for each step, so a small body that expands enormously is stopped while it
    // is being decompressed.
    decoded = await decode(decoded, { maxOutputLength: CONNECTION_BODY_LIMIT }).catch((error) => {
      if (hasErrorCode(error, 'ERR_BUFFER_TOO_LARGE')) throw tooLarge()
      throw connectionError('INVALID_RESPONSE', 'Connection response could not be decompressed')
    })
  }
  return decoded
}
