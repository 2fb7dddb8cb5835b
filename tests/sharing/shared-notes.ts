/*
 * Provides a synchronized note-keeping app and the steps by which tests share it between
 * installations. `approveJoin` yields the request id that `openJoinedApp` needs to finish the join
 * on the other side; after that `addNote` writes through one installation and `shows` waits until
 * another has caught up.
 */
import { readFileSync } from 'node:fs'
import { isDeepStrictEqual } from 'node:util'
import { SYNC_DECLARATION } from '../../host/mesh/testing/app-files.ts'
import type { WorkspacePaths } from '../../host/workspaces/paths.ts'
import type { Installation } from '../support/installation/installation.ts'

const STORE = new URL('../../workspace-template/quorlin/sync/server.mjs', import.meta.url)
export const SYNCING = { seconds: 240, every: 250 }

/** A synchronized app without packages. Each note is a record with a file that holds its text. */
export function sharedNotes(version: string): Record<string, string> {
  // A record may arrive before its file, so a failing read answers 'on its way' in place of the
  // text; wrapping it in a promise chain catches a synchronous throw too. The notes go out sorted,
  // and the comparison in `shows` sorts its list in the same way. The version lands between single
  // quotes in the source and must not contain one.
  return {
    'quorlin.json': JSON.stringify({
      version: 2,
      app: { command: ['node', 'server.mjs'] },
      sync: SYNC_DECLARATION,
    }),
    'store.mjs': readFileSync(STORE, 'utf8'),
    'server.mjs': `
      import { createServer } from 'node:http'
      import { text } from 'node:stream/consumers'
      import { files, serverOptions, sync, syncStore } from './store.mjs'
      const read = (file) => Promise.resolve().then(() => text(files.read(file))).catch(() => 'on its way')
      createServer(serverOptions, (request, response) => sync(request, response, async () => {
        if (request.method === 'POST') {
          const file = await files.save(Buffer.from(await text(request)), { name: 'note.txt' })
          syncStore.create('notes', { file })
          return response.end(JSON.stringify(file))
        }
        const notes = await Promise.all(syncStore.list('notes').map(({ file }) => read(file)))
        response.setHeader('content-type', 'text/plain')
        response.end(JSON.stringify({ version: '${version}', notes: notes.sort() }))
      })).listen(process.env.PORT, process.env.HOST)
    `,
  }
}

/** Answers the reference to the note's file. */
export async function addNote(quorlin: Installation, note: string): Promise<unknown> {
  return (await fetch(await quorlin.appIsLive(), { method: 'POST', body: note })).json()
}

export async function shows(quorlin: Installation, version: string, notes: string[]): Promise<void> {
  let shown: unknown
  async function look() {
    const status = await quorlin.call('app-runtime-status').catch(() => null)
    // While the app isn't live, or when the request fails, `shown` falls back to the status, so
    // the error below can tell what the app was doing.
    const answer = status?.state === 'live' && fetch(status.url ?? '').then((response) => response.json())
    shown = (await Promise.resolve(answer).catch(() => null)) || status
    return isDeepStrictEqual(shown, { version, notes: notes.toSorted() })
  }
  await quorlin.until(`${version} with ${notes}`, look, SYNCING).catch(async (error) => {
    // A failing status call is turned into text, so that it can't hide the original error.
    const sync = await quorlin.call('sharing-status').then(({ sync }) => sync, String)
    throw new Error(`${error.message}\nShown: ${JSON.stringify(shown)}\nSync: ${JSON.stringify(sync)}`)
  })
}

/** Makes a code, types it in and approves the request. */
export async function approveJoin(owner: Installation, joiner: Installation) {
  const { code = '' } = await owner.call('sharing-invite-create')
  const { requestId = '' } = await joiner.call('sharing-code-redeem', { code })
  await owner.until('the Mesh of the owner', async () => (await owner.call('sharing-status')).sync, SYNCING)
  const { deviceId } = await owner.call('sharing-approve', { requestKey: requestId })
  return { requestId, deviceId: String(deviceId) }
}

export async function openJoinedApp(joiner: Installation, requestId: string): Promise<WorkspacePaths> {
  // The page reloads into the joined app, which may cut off the answer.
  await joiner.call('sharing-join-complete', { requestId }).catch((error) => {
    // A cut-off answer is expected to have no code, while an error that carries one is a real
    // failure and must end the test.
    if (error.code) throw error
  })
  // Not through `registry`: opening that sweeps away the folder of an app that is still being made.
  const apps = () => joiner.call('workspace-list').catch(() => [])
  // `until` hands back what the look has found, here the record itself. A list call that fails
  // during the reload counts as an empty list.
  const record = await joiner.until(
    'the joined app',
    async () => (await apps()).find(({ joined }) => joined),
    SYNCING,
  )
  return joiner.registry.get(record.localWorkspaceId).paths
}
