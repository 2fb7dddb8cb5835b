import { hash, randomUUID } from 'node:crypto'
import {
  FILE_REQUEST_TTL_MS,
  FILE_STREAM_PROTOCOL,
  type FileRequest,
  fileRequestSigningBytes,
  type SignedFileRequest,
} from '../../../runtime/app-sync/protocol/file-transfer.mts'
import { hasErrorCode } from '../../core/coded-error.ts'
import { FILE_WAITING_FOR_HOLDER, FILE_WITHOUT_ROOM, type FileJob } from './file-jobs.ts'
import type { FilePeerContext } from './file-peers.ts'

export const EMPTY_FILE_SHA256 = hash('sha256', '')

/** One attempt to bring a file into the app's store. What arrived before a failure stays there while it has room. */
export async function downloadFile(
  context: FilePeerContext,
  job: FileJob,
  signal: AbortSignal,
): Promise<void> {
  const { bridge, transport, authority } = context
  /** What has arrived makes room for the app's records, or for a download beside this one. */
  async function giveUpWithoutRoom(error: unknown): Promise<never> {
    if (!hasErrorCode(error, 'DISK_FULL')) throw error
    await bridge.discardFile(job.hash)
    throw new Error(FILE_WITHOUT_ROOM)
  }

  const stored = await bridge.fileStatus(job.hash, job.bytes).catch(giveUpWithoutRoom)
  if (stored.state === 'ready') return
  if (job.hash === EMPTY_FILE_SHA256) {
    await bridge.writeFile(job.hash, 0, Buffer.alloc(0))
    await bridge.publishFile(job.hash, 0)
    return
  }

  let position = stored.state === 'partial' ? stored.bytes : 0
  async function onChunk(offset: number, bytes: Buffer) {
    const { received } = await bridge.writeFile(job.hash, offset, bytes).catch(giveUpWithoutRoom)
    if (received !== offset + bytes.length) throw new Error('The guest recorded a different download length')
    position = received
  }

  let failure: unknown = new Error(FILE_WAITING_FOR_HOLDER)
  const holders = rotated(authority.holders(), job.attempts)
  for (let holder = holders.shift(); holder; holder = holders.shift()) {
    signal.throwIfAborted()
    const start = position
    const ask = (offset: number) =>
      transport.fetch(holder, signRequest(context, job, offset), { onChunk, signal })
    let result = await ask(position)
    // An earlier version takes a request only with the file's true size, which may be the one that the record names.
    if (position > job.bytes && result.outcome === 'refused' && result.code === 'FILE_MISSING')
      result = await ask(0)
    signal.throwIfAborted()
    if (result.outcome === 'failed') throw new Error(result.error)
    if (result.outcome === 'refused') {
      if (result.code !== 'FILE_MISSING') failure = new Error(`Refused: ${result.code}`)
      continue
    }
    try {
      // All that the holder has of it: a record can name another size.
      await bridge.publishFile(job.hash, position)
      return
    } catch (error) {
      if (!hasErrorCode(error, 'FILE_MISMATCH')) throw error
      await bridge.discardFile(job.hash)
      // The wrong bytes may be those that another holder had sent before.
      if (start > 0) holders.unshift(holder)
      position = 0
      failure = error
    }
  }
  throw failure
}

/** Each attempt begins with another device. */
function rotated<Item>(items: readonly Item[], by: number): Item[] {
  const first = by % Math.max(1, items.length)
  return [...items.slice(first), ...items.slice(0, first)]
}

function signRequest(
  { identity, authority, now, connectTime }: FilePeerContext,
  job: FileJob,
  offset: number,
): SignedFileRequest {
  // A holder takes a request from five minutes ahead, but none that is a minute old. It may know only its own clock.
  const createdAt = Math.max(now(), connectTime())
  const request: FileRequest = {
    protocol: FILE_STREAM_PROTOCOL,
    workspaceId: authority.workspaceId,
    dataGeneration: authority.generation(),
    keyEpoch: authority.keyEpoch(),
    requesterDeviceId: identity.deviceId,
    requesterEndpointId: authority.localEndpointId() ?? 'unknown',
    hash: job.hash,
    // A record can name a size that is too small, and an offset beyond the size is refused.
    bytes: Math.max(job.bytes, offset),
    offset,
    transferId: randomUUID(),
    createdAt: new Date(createdAt).toISOString(),
    expiresAt: new Date(createdAt + FILE_REQUEST_TTL_MS).toISOString(),
  }
  return { request, signature: identity.sign(fileRequestSigningBytes(request)).toString('base64url') }
}
