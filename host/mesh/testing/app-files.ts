/*
 * Declares the sync endpoints of a test app and writes content into its store under its SHA-256
 * hash.
 */
import { hash } from 'node:crypto'
import type { FileReference } from '../../../runtime/app-sync/protocol/file-reference.mts'
import type { SyncBridgeClient } from '../app-bridge/sync-bridge-client.ts'

export const SYNC_DECLARATION = {
  protocol: 1,
  eventsPath: '/.well-known/quorlin-sync/v1/events',
  applyPath: '/.well-known/quorlin-sync/v1/apply',
}

export function referenceTo(content: Buffer): FileReference {
  const name = 'picture.png'
  return {
    kind: 'quorlin:file',
    hash: hash('sha256', content),
    bytes: content.length,
    name,
    mediaType: 'image/png',
  }
}

/** Puts a file into an app's store, as an upload would. */
export async function storeFile(bridge: SyncBridgeClient, content: Buffer): Promise<FileReference> {
  const file = referenceTo(content)
  // Content of 2,500,000 bytes goes out at offsets 0, 1,048,576 and 2,097,152, the last piece
  // holding 402,848 bytes. Empty content writes no piece and is only published.
  for (let offset = 0; offset < content.length; offset += 1_048_576) {
    await bridge.writeFile(file.hash, offset, content.subarray(offset, offset + 1_048_576))
  }
  await bridge.publishFile(file.hash, file.bytes)
  return file
}
