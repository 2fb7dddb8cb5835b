/*
 * Plays the host towards a served app over HTTP, so that tests can drive the sync bridge from
 * outside. Every request goes through `ask` to the one path `apply`, and its headers choose what
 * the app does; with no such header, a GET asks for the status and a POST applies operations. Most
 * helpers hand back status and body unjudged, so that tests can look at refusals too.
 * `sendSnapshot` and `catchUp` put these requests together into whole transfers between two apps
 * and assert the steps that must succeed.
 */
import assert from 'node:assert/strict'
import {
  type SnapshotManifest,
  validateSnapshotManifest,
  validateSnapshotPayload,
} from '../snapshot-validator.mts'
import { TOKEN } from './served-store.ts'

/** Whatever an answer holds. */
export type Json = ReturnType<typeof JSON.parse>

type App = { url: string }

/** Asks as the host does, and gives the status and the body. */
export async function ask(
  { url }: App,
  path: string,
  headers: Record<string, string> = {},
  body?: unknown,
): Promise<{ status: number; body: Json }> {
  // Without a body this is a GET, with one a POST; `null` counts as a body and is sent as JSON.
  // Bytes go out as they are, so a test can send something that is not JSON. The caller's headers
  // come last and can replace the authorization.
  const response = await fetch(`${url}/.well-known/quorlin-sync/v1/${path}`, {
    method: body === undefined ? 'GET' : 'POST',
    headers: { authorization: `Bearer ${TOKEN}`, ...headers },
    body: body === undefined ? undefined : body instanceof Uint8Array ? body : JSON.stringify(body),
  })
  const bytes = Buffer.from(await response.arrayBuffer())
  // Only this exact content type is parsed. With a charset added to it, the body would come back
  // as a Buffer.
  const json = response.headers.get('content-type') === 'application/json'
  return { status: response.status, body: json ? JSON.parse(bytes.toString()) : bytes }
}

export const status = async (app: App) => (await ask(app, 'apply')).body

/**
 * The frontier is JSON, made base64url to fit into a header. `headers` comes last, so a test can
 * add to these two or replace them.
 */
export const exported = (app: App, frontier: object, headers = {}) =>
  ask(app, 'apply', {
    'x-quorlin-sync-operations': 'export',
    'x-quorlin-sync-frontier': Buffer.from(JSON.stringify(frontier)).toString('base64url'),
    ...headers,
  })

/**
 * The default generation is the one that `serveStore` gives a device unless its environment says
 * otherwise.
 */
export const apply = (app: App, from: string, operations: unknown[], dataGeneration = 1) =>
  ask(app, 'apply', {}, { dataGeneration, authenticatedOrigin: from, operations })

export const compact = (app: App, frontier: object) =>
  ask(app, 'apply', { 'x-quorlin-sync-compact': 'apply' }, { frontier })

export const pin = (app: App) => ask(app, 'apply', { 'x-quorlin-sync-snapshot': 'manifest' })

export const release = (app: App, snapshotId: string) =>
  ask(app, 'apply', { 'x-quorlin-sync-snapshot-export': 'release' }, { snapshotId })

export const wholeSnapshot = (app: App) => ask(app, 'apply', { 'x-quorlin-sync-snapshot': 'export' })

export const applySnapshot = (app: App, snapshot: unknown) =>
  ask(app, 'apply', { 'x-quorlin-sync-snapshot': 'apply' }, { snapshot })

export async function allRecords(app: App): Promise<unknown[]> {
  const { body } = await wholeSnapshot(app)
  return validateSnapshotPayload(body, body).records
}

export const importStep = (app: App, step: string, body: unknown) =>
  ask(app, 'apply', { 'x-quorlin-sync-snapshot-import': step }, body)

/**
 * Header values are text, hence the index as a string; the id ties the chunk to the pinned
 * snapshot.
 */
export async function chunkOf(app: App, { id }: SnapshotManifest, index: number): Promise<unknown> {
  const headers = { 'x-quorlin-sync-snapshot-id': id, 'x-quorlin-sync-chunk-index': String(index) }
  return (await ask(app, 'apply', { 'x-quorlin-sync-snapshot': 'chunk', ...headers })).body
}

/** Pins a snapshot and hands over all its chunks; it is not finalized. */
export async function sendSnapshot(from: App, to: App, mode = 'initial'): Promise<SnapshotManifest> {
  // The snapshot is still pinned at `from` when this returns, and the import at `to` is still
  // open: the caller confirms the one and releases the other, as `catchUp` does.
  const { body: manifest } = await pin(from)
  validateSnapshotManifest(manifest, manifest)
  await importStep(to, 'begin', { manifest, mode })
  for (const { index } of manifest.chunks) {
    assert.equal((await importStep(to, 'chunk', { chunk: await chunkOf(from, manifest, index) })).status, 200)
  }
  return manifest
}

/** Brings `to` all of `from`'s own writes as the host does, and tells whether that took a snapshot. */
export async function catchUp(from: App & { device: string }, to: App): Promise<'operations' | 'snapshot'> {
  // Asks `to` for its frontier anew in each round, so each page begins after what the last one
  // brought. A page is applied before `hasMore` is looked at, since the last page may hold
  // operations too.
  for (;;) {
    const { body: page } = await exported(from, (await status(to)).frontier)
    // The operations that `to` lacks are not to be had one by one, so a snapshot has to bring
    // them.
    if (page.outcome === 'reset-required') break
    assert.equal((await apply(to, from.device, page.operations, page.dataGeneration)).status, 200)
    if (!page.hasMore) return 'operations'
  }
  const { id } = await sendSnapshot(from, to, 'merge')
  assert.equal((await importStep(to, 'confirm', { snapshotId: id })).body.outcome, 'committed')
  // Only after the commit, so that the chunks stay pinned for as long as the import is unfinished.
  await release(from, id)
  return 'snapshot'
}
