/*
 * Builds the handler through which this device answers file requests from other devices. A request
 * passes from the phase check to the shape check, the authorization and then the app's file
 * status, and the first check that fails decides the refusal code. Success returns a source whose
 * `read` function fetches byte ranges from the app on demand. The authorization is repeated on
 * each of those reads, so that an answer already given doesn't outlive the requester's rights.
 */
import { verify } from 'node:crypto'
import {
  type FileRequest,
  fileRequestCurrent,
  fileRequestSigningBytes,
  firstByteSent,
  type SignedFileRequest,
  validateSignedFileRequest,
} from '../../../runtime/app-sync/protocol/file-transfer.mts'
import type { FileAnswer, FileRequestHandler } from '../transport/sync-transport.ts'
import type { FilePeerContext } from './file-peers.ts'

/** Answers other devices' requests from the app's file store, while `isActive`. */
export function createFileRequestHandler(
  { identity, bridge, authority, now, connectTime }: FilePeerContext,
  isActive: () => boolean,
): FileRequestHandler {
  // Evaluated anew on each call, since the phase, key epoch, generation and membership can all
  // change between two reads. A throw from the key lookup counts as a refusal, because both outer
  // callers catch it.
  const isInScope = (request: FileRequest) =>
    isActive() &&
    request.workspaceId === authority.workspaceId &&
    request.keyEpoch === authority.keyEpoch() &&
    request.dataGeneration === authority.generation() &&
    Boolean(authority.memberPublicKeyPem(request.requesterDeviceId))

  async function mayRead(request: FileRequest): Promise<boolean> {
    if (!isInScope(request)) return false
    await authority.assertRemote(request.requesterDeviceId)
    // The check may have asked Connect, and learnt of a removal or a new key.
    return isInScope(request)
  }

  // The checks that need only local data come first, so an unsigned or stale request never reaches
  // the remote check in `mayRead`. The time may fit either clock, which tolerates a local clock
  // that differs from Connect's. With `null` as algorithm, `verify` takes the one that belongs to
  // the key type.
  async function isAuthorized({ request, signature }: SignedFileRequest, endpointId: string | null) {
    return (
      request.requesterEndpointId === endpointId &&
      request.requesterDeviceId !== identity.deviceId &&
      [now(), connectTime()].some((time) => fileRequestCurrent(request, time)) &&
      verify(
        null,
        fileRequestSigningBytes(request),
        authority.memberPublicKeyPem(request.requesterDeviceId),
        Buffer.from(signature, 'base64url'),
      ) &&
      (await mayRead(request))
    )
  }

  return async ({ signedRequest, remoteEndpointId }): Promise<FileAnswer> => {
    if (!isActive() || bridge.ready === false) return { ok: false, code: 'BUSY' }
    // `Promise.try` turns a synchronous throw of the validator into a rejection, so that the same
    // `catch` handles both.
    const signed = await Promise.try(validateSignedFileRequest, signedRequest).catch(() => null)
    if (!signed) return { ok: false, code: 'INVALID_REQUEST' }
    if (!(await isAuthorized(signed, remoteEndpointId).catch(() => false))) {
      return { ok: false, code: 'UNAUTHORIZED' }
    }
    const { request } = signed
    // An app that is stopped or restarting doesn't answer.
    const stored = await bridge.fileStatus(request.hash).catch(() => null)
    if (!stored) return { ok: false, code: 'BUSY' }
    if (stored.state !== 'ready' || !stored.referenced) return { ok: false, code: 'FILE_MISSING' }
    // The requester knows only the size that a record names, and that may be wrong.
    const { bytes } = stored
    // A removal, a new key epoch or a pause during a long transfer makes the next range fail
    // instead of finishing the file.
    async function read(first: number, last: number) {
      if (!(await mayRead(request).catch(() => false))) throw new Error('File stream authority ended')
      return bridge.readFile(request.hash, first, last)
    }
    return { ok: true, source: { bytes, start: firstByteSent(request, bytes), read } }
  }
}
