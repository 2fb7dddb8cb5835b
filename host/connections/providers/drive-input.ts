/*
 * Checks what an app passes to a Drive operation and converts it to values that can go into a
 * request. Every parser throws on input it refuses, apart from the count parser, which corrects
 * the number instead.
 */
import { boundedPlainText, isRecord } from '../../core/loose-values.ts'
import { connectionError } from '../connection-error.ts'

export const DRIVE_CONTENT_MAX_BYTES = 5 * 1024 * 1024

export type DriveInput = Record<string, unknown>

export function parseInput(operation: string, input: unknown, members: readonly string[]): DriveInput {
  if (!isRecord(input)) throw new Error(`${operation} input must be an object`)
  // Unknown names are refused, not ignored, so a misspelt field shows up as an error.
  const unknown = Object.keys(input).filter((name) => !members.includes(name))
  if (unknown.length > 0) throw new Error(`${operation} input has unknown fields: ${unknown.join(', ')}`)
  return input as DriveInput
}

function plainText(value: unknown, max: number, refusal: string): string {
  // Objects are turned away before any conversion to text; null is among them, as its typeof is
  // "object".
  const text = typeof value === 'object' ? null : boundedPlainText(value, max)
  if (text === null) throw new Error(refusal)
  return text
}

export const parseFileName = (value: unknown) => plainText(value, 500, 'file name is invalid')
export const parseMimeType = (value: unknown) => plainText(value, 120, 'MIME type is invalid')

export function parseFileId(value: unknown): string {
  // The pattern admits no slash, dot or percent sign, so callers can put the ID into a URL path
  // unescaped.
  if (typeof value === 'string' && /^[A-Za-z0-9_-]{10,200}$/.test(value)) return value
  throw new Error('Google Drive file ID is invalid')
}

export function parseCount(value: unknown, fallback: number, max: number): number {
  // With fallback 50 and maximum 100: "abc" and 0 give 50, 7.9 gives 7, -3 gives 1 and 1000 gives
  // 100.
  return Math.min(max, Math.max(1, Math.trunc(Number(value) || fallback)))
}

/** Null when the input has no content. */
export function parseContent({ content, contentBase64 }: DriveInput): Buffer | null {
  if (contentBase64 === undefined && content === undefined) return null
  // contentBase64 wins when both are present.
  const bytes = contentBase64 === undefined ? Buffer.from(text(content, 'content')) : decoded(contentBase64)
  // Counts bytes, not characters: "é" takes two.
  if (bytes.length > DRIVE_CONTENT_MAX_BYTES) throw new Error('Google Drive content exceeds 5 MB')
  return bytes
}

function text(value: unknown, member: string): string {
  if (typeof value !== 'string') throw connectionError('INVALID_REQUEST', `${member} must be a string`)
  return value
}

/** Node skips what is not base64, which would upload a damaged file without a word. */
function decoded(value: unknown): Buffer {
  const given = text(value, 'contentBase64')
  const bytes = Buffer.from(given, 'base64')
  const unpadded = (base64: string) => base64.replace(/={1,2}$/, '')
  // Encoding the bytes again must give back the input, padding aside. "YWI=" and "YWI" both pass
  // as "ab", while "YW I=" fails because Node dropped the space.
  if (unpadded(bytes.toString('base64')) !== unpadded(given)) throw new Error('contentBase64 is invalid')
  return bytes
}
