/*
 * Saves a file served by the app's bridge to a path that the person picks. A request passes the
 * cheap checks first, then the reference is checked against the bridge, the destination is asked
 * for, and the bytes are streamed in chunks. They go to a temporary file beside the destination
 * and are hashed on the way; only a matching hash lets the rename happen. Refusals carry a code
 * from one table, and a flag held from the reference check to the end, dialog included, keeps
 * copies from overlapping.
 */
import { createHash, randomUUID } from 'node:crypto'
import { open, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, extname, isAbsolute, join } from 'node:path'
import {
  type FileReference,
  isFileReference,
  validateFileReference,
} from '../../runtime/app-sync/protocol/file-reference.mts'
import { MAX_FILE_CHUNK_BYTES } from '../../runtime/app-sync/protocol/file-transfer.mts'
import { CodedError } from '../core/coded-error.ts'
import { flushFolder } from '../core/files/atomic-file.ts'
import type { SyncBridgeClient } from '../mesh/app-bridge/sync-bridge-client.ts'
import type { Audit } from './diagnostics/audit.ts'

type FileBridge = Pick<SyncBridgeClient, 'fileStatus' | 'readFile'>

/**
 * Counted in UTF-8 bytes, whereas the extension limit below counts code points.
 */
const MAX_NAME_BYTES = 200
const MAX_EXTENSION_LENGTH = 20

/**
 * The first text becomes the error's message, the second its `userMessage`.
 */
const FAILURES = {
  WORKSPACE_CHANGED: ['File copy names another workspace', 'That app is no longer open.'],
  FILE_COPY_BUSY: ['A file copy is already in progress', 'Another copy is still being saved.'],
  APP_NOT_RUNNING: ['No app bridge for a file copy', 'Your app isn’t running right now.'],
  INVALID_FILE_REFERENCE: ['File reference is invalid', 'This file can’t be saved.'],
  FILE_NOT_AVAILABLE: ['File is not stored on this device', 'This file isn’t on this device yet.'],
  FILE_COPY_STOPPED: ['The app stopped during a file copy', 'The copy was stopped because the app closed.'],
  FILE_COPY_MISMATCH: [
    'Copied bytes do not match the file',
    'The file couldn’t be saved correctly. Please try again.',
  ],
} as const

function failure(code: keyof typeof FAILURES): CodedError {
  const [message, userMessage] = FAILURES[code]
  return new CodedError(code, message, { userMessage })
}

export interface FileCopyOptions {
  localWorkspaceId: string
  getAppBridge: () => FileBridge | null
  chooseFileCopy: (name: string) => Promise<string | null>
  audit: Audit
}

/** "Save a copy" of a file that the app keeps: one at a time, to a place that the person chooses. */
export function createFileCopier({ localWorkspaceId, getAppBridge, chooseFileCopy, audit }: FileCopyOptions) {
  // Belongs to one copier: two calls of `createFileCopier` don't block each other.
  let copying = false

  return async function saveCopy(request: {
    workspaceId: string
    reference?: unknown
  }): Promise<{ saved: true } | { cancelled: true }> {
    if (request.workspaceId !== localWorkspaceId) throw failure('WORKSPACE_CHANGED')
    if (copying) throw failure('FILE_COPY_BUSY')
    const bridge = getAppBridge()
    if (!bridge) throw failure('APP_NOT_RUNNING')
    // No await stands between the busy check and this line, so two calls can't both get through.
    // It is set outside the `try`, so a refused call doesn't reach the `finally` and clear the
    // flag of the copy that is running.
    copying = true
    try {
      const file = await checkFileReference(bridge, request.reference)
      const destination = await chooseFileCopy(cleanSaveName(file.name))
      if (!destination) return { cancelled: true }
      // Compares identity, not mere presence: an app that came back with a new bridge counts as
      // stopped too.
      await copyManagedFile({ bridge, file, destination, stillAllowed: () => getAppBridge() === bridge })
      audit('files', 'file-save-copy', 'Saved a copy of a file', {
        bytes: file.bytes,
        mediaType: file.mediaType,
      })
      return { saved: true }
    } finally {
      copying = false
    }
  }
}

async function checkFileReference(bridge: FileBridge, reference: unknown): Promise<FileReference> {
  if (!isFileReference(reference)) throw failure('INVALID_FILE_REFERENCE')
  const { state, bytes, referenced } = await bridge.fileStatus(reference.hash)
  // The size must agree with the bridge's, since `file.bytes` later decides how many chunks are
  // read.
  if (state !== 'ready' || bytes !== reference.bytes || !referenced) throw failure('FILE_NOT_AVAILABLE')
  return validateFileReference(reference)
}

interface ManagedFileCopy {
  bridge: FileBridge
  file: FileReference
  destination: string
  stillAllowed: () => boolean
}

/** The destination gets exactly the referenced bytes, or stays as it was. */
async function copyManagedFile(copy: ManagedFileCopy): Promise<void> {
  const { destination, stillAllowed } = copy
  if (!isAbsolute(destination)) throw new Error('File copy destination must be absolute')
  const folder = dirname(destination)
  // In the destination's own folder, so that the rename stays within one file system and replaces
  // the old file in one step.
  const temporary = join(folder, `.quorlin-${randomUUID().slice(0, 8)}.part`)
  // 'wx' fails if the name exists. Opening happens before the `try`, so that such a failure
  // doesn't delete a file this copy didn't create.
  const handle = await open(temporary, 'wx')
  try {
    {
      // Leaving the block closes the file, on success and on failure, before the rename or the
      // removal below. Some platforms refuse both for an open file.
      await using output = handle
      // The generator throws after its last chunk if the hash is wrong, which rejects this write
      // and leads to the removal.
      await writeFile(output, verifiedChunks(copy))
      // Flushed before the rename, so that the final name doesn't come to stand for data that
      // hasn't reached the disk.
      await output.sync()
    }
    // The app may have gone after the last chunk was read, when the generator no longer checks.
    if (!stillAllowed()) throw failure('FILE_COPY_STOPPED')
    await rename(temporary, destination)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
  // Comes after the `try`: if this fails, the call rejects although the new file is already in
  // place.
  await flushFolder(folder)
}

/**
 * Reads ranges with inclusive ends. With a chunk limit of 4, a file of 10 bytes is read as 0–3,
 * 4–7 and 8–9. An empty file skips the loop, and its hash must be that of no bytes.
 */
async function* verifiedChunks({ bridge, file, stillAllowed }: ManagedFileCopy): AsyncIterable<Uint8Array> {
  const digest = createHash('sha256')
  for (let offset = 0; offset < file.bytes; offset += MAX_FILE_CHUNK_BYTES) {
    if (!stillAllowed()) throw failure('FILE_COPY_STOPPED')
    const last = Math.min(file.bytes, offset + MAX_FILE_CHUNK_BYTES) - 1
    // A read that fails because the bridge is gone is reported as a stopped copy; other errors
    // pass through unchanged.
    const chunk = await bridge.readFile(file.hash, offset, last).catch((error) => {
      throw stillAllowed() ? error : failure('FILE_COPY_STOPPED')
    })
    digest.update(chunk)
    yield chunk
  }
  if (digest.digest('hex') !== file.hash) throw failure('FILE_COPY_MISMATCH')
}

/** A name that every desktop platform accepts. */
export function cleanSaveName(name: string): string {
  const cleaned = name
    .replace(/[<>:"/\\|?*\u0000-\u001f\u007f]/g, '_')
    .trim()
    .replace(/[. ]+$/, '')
    .replace(/^(?=(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$))/i, '_')
  if (Buffer.byteLength(cleaned) <= MAX_NAME_BYTES) return cleaned || 'file'
  // Spreading splits by code points, so a cut doesn't break a surrogate pair.
  const extension = [...extname(cleaned)].slice(0, MAX_EXTENSION_LENGTH).join('')
  const stem = [...cleaned.slice(0, cleaned.length - extname(cleaned).length)]
  // Shortens the stem and keeps the extension. Twenty code points take at most 80 bytes, so the
  // loop ends before the stem runs out.
  while (Buffer.byteLength(stem.join('') + extension) > MAX_NAME_BYTES) stem.pop()
  return stem.join('') + extension
}
