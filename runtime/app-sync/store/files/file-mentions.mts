import {
  FILE_REFERENCE_KIND,
  type FileReference,
  isFileName,
  isFileReference,
  isMediaType,
} from '../../protocol/file-reference.mts'
import { isPlainObject, matches, type PlainObject, SHA256 } from '../../protocol/values.mts'
import { SyncStoreError } from '../store-error.mts'

export const FILE_ADDRESS_PREFIX = '/api/quorlin/files/'

const FILE_ADDRESS = new RegExp(`${FILE_ADDRESS_PREFIX}([a-f0-9]{64})`, 'g')

/** The reference in an object that may have more members, as `{ ...photo, caption }` has. */
export function referenceIn(value: unknown): FileReference | undefined {
  if (!isPlainObject(value)) return undefined
  const { kind, hash, bytes, name, mediaType } = value
  const reference = {
    kind,
    hash,
    bytes,
    // A member of the app's own may have taken the place of these two. The bytes are found without them.
    name: isFileName(name) ? name : 'file',
    mediaType: isMediaType(mediaType) ? mediaType : 'application/octet-stream',
  }
  return isFileReference(reference) ? reference : undefined
}

function* objectsIn(value: unknown): Generator<PlainObject> {
  if (value === null || typeof value !== 'object') return
  if (isPlainObject(value)) yield value
  for (const member of Object.values(value)) yield* objectsIn(member)
}

/** The files that a record's JSON text refers to, by hash. */
export function referencesIn(document: string): Map<string, FileReference> {
  const found = new Map<string, FileReference>()
  if (!document.includes(FILE_REFERENCE_KIND)) return found
  for (const value of objectsIn(JSON.parse(document))) {
    const reference = referenceIn(value)
    if (reference) found.set(reference.hash, reference)
  }
  return found
}

/** The hashes of the files whose address stands in a record's JSON text. */
export function addressedIn(document: string): string[] {
  if (!document.includes(FILE_ADDRESS_PREFIX)) return []
  return Array.from(document.matchAll(FILE_ADDRESS), ([, hash]) => hash as string)
}

/** True for a file of this store. An app may well keep the hashes of other files. */
type IsOwnFile = (hash: string) => boolean

/** The hashes in what is left of a reference after members were picked from it or overwritten. */
function describedIn(document: string, isOwnFile: IsOwnFile): string[] {
  if (!document.includes('"hash":')) return []
  return [...objectsIn(JSON.parse(document))]
    .filter(({ kind, mediaType }) => kind === FILE_REFERENCE_KIND || isMediaType(mediaType))
    .map(({ hash }) => hash)
    .filter((hash) => matches(hash, SHA256))
    .filter(isOwnFile)
}

const MENTIONS = [
  {
    find: addressedIn,
    advice:
      'A file’s address alone doesn’t keep the file. Store its reference and call fileUrl(reference) when showing it, or keep the reference in the same record, like { text, files: [reference] }',
  },
  {
    find: describedIn,
    advice:
      'A part of a file’s reference doesn’t keep the file. Store the whole reference as a field of its own, like { file: reference, caption }',
  },
]

/**
 * Refuses a local write after which a record names a file without holding its reference: nothing would tell
 * other devices the file's size. What a merge has left that way before may stay.
 */
export function assertFilesKept(document: string, before: string, isOwnFile: IsOwnFile): void {
  for (const { find, advice } of MENTIONS) {
    const loose = (text: string) => {
      const named = new Set(find(text, isOwnFile))
      return named.size > 0 ? named.difference(referencesIn(text)) : named
    }
    const now = loose(document)
    if (now.size > 0 && !now.isSubsetOf(loose(before))) throw new SyncStoreError('FILE_NOT_KEPT', advice)
  }
}
