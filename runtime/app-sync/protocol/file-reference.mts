/*
 * Decides what counts as a reference to a file and finds such references inside arbitrary values.
 * `isFileReference` is the one test that the rest builds on: `validateFileReference` turns its
 * refusal into an error, and `collectFileReferences` uses it to tell references from ordinary
 * objects. Both hand out fresh copies made by `normalized`, so their results don't share objects
 * with the input.
 */
import { isPlainObject, isSafeInteger, matches, SHA256 } from './values.mts'

export const FILE_REFERENCE_KIND = 'quorlin:file'
export const MAX_FILE_BYTES = 104_857_600
export const MAX_FILE_NAME_LENGTH = 255

/** What a record holds in place of a file's bytes. */
export type FileReference = {
  kind: typeof FILE_REFERENCE_KIND
  /** SHA-256 of the bytes. */
  hash: string
  bytes: number
  name: string
  mediaType: string
}

export class FileReferenceError extends Error {
  override readonly name = 'FileReferenceError'
  readonly code = 'INVALID_FILE_REFERENCE'
}

/**
 * Built from a string so that the limit can be inserted, hence the doubled backslashes. Control
 * characters and both kinds of slash are excluded.
 */
const FILE_NAME = new RegExp(`^[^\\u0000-\\u001f\\u007f/\\\\]{1,${MAX_FILE_NAME_LENGTH}}$`)
const MEDIA_TYPE = /^[A-Za-z0-9!#$&^_.+-]{1,64}\/[A-Za-z0-9!#$&^_.+-]{1,127}$/

export function isFileName(value: unknown): value is string {
  return matches(value, FILE_NAME) && value !== '.' && value !== '..'
}

export function isMediaType(value: unknown): value is string {
  return matches(value, MEDIA_TYPE)
}

export function isFileReference(value: unknown): value is FileReference {
  // The five members are each checked by name, so a key count of five leaves no room for an
  // unknown one.
  return (
    isPlainObject(value) &&
    value.kind === FILE_REFERENCE_KIND &&
    matches(value.hash, SHA256) &&
    isSafeInteger(value.bytes, 0) &&
    value.bytes <= MAX_FILE_BYTES &&
    isFileName(value.name) &&
    isMediaType(value.mediaType) &&
    Object.keys(value).length === 5
  )
}

function normalized({ kind, hash, bytes, name, mediaType }: FileReference): FileReference {
  return { kind, hash, bytes, name, mediaType }
}

export function validateFileReference(value: unknown): FileReference {
  if (isFileReference(value)) return normalized(value)
  throw new FileReferenceError(
    `File reference is invalid: expected { kind: "${FILE_REFERENCE_KIND}", hash, bytes, name, mediaType }`,
  )
}

/** Every file that a value refers to, by hash. Of two references to one file the later one stays. */
export function collectFileReferences(
  value: unknown,
  found: Map<string, FileReference> = new Map(),
): Map<string, FileReference> {
  if (isFileReference(value)) found.set(value.hash, normalized(value))
  else if (value !== null && typeof value === 'object') {
    // A reference is taken whole and not searched further. Anything else is walked through its
    // members, with the same map passed down so that all levels add to one result.
    for (const member of Object.values(value)) collectFileReferences(member, found)
  }
  return found
}
