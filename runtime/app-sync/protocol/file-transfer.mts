/*
 * Defines the request for a file's bytes, the header that answers it and the length-prefixed
 * frames that carry JSON. A request is checked for form by `validateSignedFileRequest` and for
 * time by `fileRequestCurrent`, which are separate calls because only the second needs a clock. A
 * reader of frames takes four bytes, passes them to `frameLength`, reads that many more and gives
 * them to `decodeFrame`. Refusals are thrown as `FileTransferError`, all with the same code, so
 * only the message tells them apart.
 */
import { stableStringify } from './canonical.mts'
import { MAX_FILE_BYTES } from './file-reference.mts'
import { atLeast, digest, is, type MemberRules, rebuild } from './member-rules.mts'
import { isPlainObject, isSafeInteger, isScopedText, matches, timestampMs } from './values.mts'
import { SYNC_WIRE_LIMITS } from './wire.mts'

export const FILE_STREAM_PROTOCOL = 1
export const FILE_STREAM_ALPN = 'tech.vesk.quorlin.files/1'
export const FILE_REQUEST_TTL_MS = 60_000
export const MAX_FILE_FRAME_BYTES = 16_384
/** The largest range of a file that is read at once. */
export const MAX_FILE_CHUNK_BYTES = SYNC_WIRE_LIMITS.logicalPayloadBytes

const LONGEST_VALIDITY_MS = 300_000
const CLOCK_SKEW_MS = 300_000
const LONGEST_MESSAGE = 200

export type FileRequest = {
  protocol: typeof FILE_STREAM_PROTOCOL
  workspaceId: string
  dataGeneration: number
  keyEpoch: number
  requesterDeviceId: string
  requesterEndpointId: string
  hash: string
  bytes: number
  offset: number
  transferId: string
  createdAt: string
  expiresAt: string
}

export type SignedFileRequest = { request: FileRequest; signature: string }

const FILE_STREAM_FAILURES = Object.freeze([
  'FILE_MISSING',
  'UNAUTHORIZED',
  'BUSY',
  'INVALID_REQUEST',
] as const)
export type FileStreamFailure = (typeof FILE_STREAM_FAILURES)[number]

export type FileStreamHeader =
  { ok: true; bytes: number } | { ok: false; code: FileStreamFailure; message?: string }

export class FileTransferError extends Error {
  override readonly name = 'FileTransferError'
  readonly code = 'INVALID_FILE_REQUEST'
}

const UTC_TIME = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}(\.\d{1,3})?Z$/
const utcTime = (value: unknown) => matches(value, UTC_TIME)
const fileSize = (value: unknown): value is number => isSafeInteger(value, 0) && value <= MAX_FILE_BYTES

const FILE_REQUEST: MemberRules<FileRequest> = {
  protocol: is(FILE_STREAM_PROTOCOL),
  workspaceId: isScopedText,
  dataGeneration: atLeast(1),
  keyEpoch: atLeast(1),
  requesterDeviceId: isScopedText,
  requesterEndpointId: isScopedText,
  hash: digest,
  bytes: fileSize,
  offset: fileSize,
  transferId: isScopedText,
  createdAt: utcTime,
  expiresAt: utcTime,
}

export function fileRequestSigningBytes(request: FileRequest): Buffer {
  // Signer and verifier must both derive the bytes here, since a signature holds only for
  // identical text.
  return Buffer.from(stableStringify(request))
}

/** Judges the request's form only. Whether its sender may have the file is the holder's to decide. */
export function validateSignedFileRequest(value: unknown): SignedFileRequest {
  // The signature needs only to be text at this point; checking it against
  // `fileRequestSigningBytes` is a separate step.
  if (!isPlainObject(value) || !isPlainObject(value.request) || typeof value.signature !== 'string') {
    throw new FileTransferError('File request is malformed')
  }
  const request = rebuild(value.request, FILE_REQUEST)
  // `rebuild` silently leaves out members without a rule, so the key counts are compared to refuse
  // them. An offset equal to `bytes` is valid and means that the requester already holds the full
  // length.
  if (
    !request ||
    request.offset > request.bytes ||
    Object.keys(value.request).length !== Object.keys(FILE_REQUEST).length
  ) {
    throw new FileTransferError('File request fields are invalid')
  }
  const validityMs = timestampMs(request.expiresAt) - timestampMs(request.createdAt)
  // Written as a negated range so that a NaN difference, for which every comparison is false, is
  // refused too.
  if (!(validityMs > 0 && validityMs <= LONGEST_VALIDITY_MS)) {
    throw new FileTransferError('File request validity window is invalid')
  }
  return { request, signature: value.signature }
}

export function fileRequestCurrent(
  request: Pick<FileRequest, 'createdAt' | 'expiresAt'>,
  now: Date | number,
): boolean {
  // Skew is granted at the start only. With creation at 0 and expiry at 60,000, the request is
  // current from -300,000 up to and including 59,999.
  return (
    Number(now) >= timestampMs(request.createdAt) - CLOCK_SKEW_MS &&
    Number(now) < timestampMs(request.expiresAt)
  )
}

/** Where a holder begins. A partial copy that is longer than the file is not the beginning of it. */
export function firstByteSent({ offset }: Pick<FileRequest, 'offset'>, fileBytes: number): number {
  // For a file of 12 bytes, offset 12 stays 12 and leaves nothing to send, while offset 13 starts
  // over at 0.
  return offset <= fileBytes ? offset : 0
}

export function validateFileStreamHeader(value: unknown): FileStreamHeader {
  if (!isPlainObject(value)) throw new FileTransferError('File stream header is malformed')
  if (value.ok === true) {
    if (!fileSize(value.bytes)) throw new FileTransferError('File stream header size is invalid')
    return { ok: true, bytes: value.bytes }
  }
  // `find` yields the listed literal, which gives `code` its narrow type, and undefined for an
  // unknown code.
  const code = FILE_STREAM_FAILURES.find((failure) => failure === value.code)
  if (value.ok !== false || !code) throw new FileTransferError('File stream header is invalid')
  // The message is optional detail: one that isn't text is dropped and a long one is cut, without
  // refusing the failure code.
  if (typeof value.message !== 'string') return { ok: false, code }
  return { ok: false, code, message: value.message.slice(0, LONGEST_MESSAGE) }
}

/** A length of four bytes, big-endian, and that many bytes of JSON. */
export function encodeFrame(value: unknown): Buffer {
  const body = Buffer.from(JSON.stringify(value))
  // The limit applies to the encoded bytes, so text outside ASCII reaches it with fewer
  // characters.
  if (body.length > MAX_FILE_FRAME_BYTES) throw new FileTransferError('File frame is oversized')
  const prefix = Buffer.alloc(4)
  prefix.writeUInt32BE(body.length)
  return Buffer.concat([prefix, body])
}

export function frameLength(prefix: Uint8Array): number {
  if (prefix.length !== 4) throw new FileTransferError('File frame prefix is invalid')
  const length = Buffer.from(prefix).readUInt32BE()
  // Checked before the body is read, so a reader never has to wait for or hold more than 16,384
  // bytes. Zero is refused because empty text is not JSON.
  if (length < 1 || length > MAX_FILE_FRAME_BYTES) throw new FileTransferError('File frame length is invalid')
  return length
}

export function decodeFrame(body: Uint8Array): unknown {
  try {
    return JSON.parse(Buffer.from(body).toString())
  } catch (cause) {
    throw new FileTransferError('File frame is not JSON', { cause })
  }
}
