/*
 * Supplies a small note-keeping app and the means to drive it from outside its guest. `notesApp`
 * builds the source tree as text, and `addNote` and `shownNotes` speak HTTP to the server in it
 * once the app is live. `giveSmallDataDisk` prepares the app's data volume by hand, which has to
 * happen before the app first starts.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createGuestLayout } from '../../host/runtime/policy/guest-layout.ts'
import { ownerLabels, ROLE_LABEL } from '../../host/runtime/sandbox/sandbox-identity.ts'
import type { WorkspacePaths } from '../../host/workspaces/paths.ts'
import type { Installation } from '../support/closed-world.ts'
import { DIST } from '../support/world/places.ts'

const SANDBOX_HELPER = join(DIST, 'sandbox', `microsandbox-linux-${process.arch}-gnu`, 'bin', 'msb')

const STORE = readFileSync(
  join(import.meta.dirname, '../../workspace-template/quorlin/sync/server.mjs'),
  'utf8',
)

/** An app that needs no packages and keeps each note as a record with an attached file. */
export function notesApp(version: string, { imports = '' } = {}): Record<string, string> {
  // Both arguments land in the server's source as they are, so a version can't hold a single quote
  // and `imports` has to be whole statements. The store's path must match the import in the
  // server. A POST saves its note first and then answers with the full list, as any other request
  // does.
  return {
    'quorlin.json': JSON.stringify({ version: 2, app: { command: ['node', 'server.mjs'] } }),
    'lib/store.mjs': STORE,
    'server.mjs': `
      import { createServer } from 'node:http'
      import { text } from 'node:stream/consumers'
      import { files, syncStore } from './lib/store.mjs'
      ${imports}
      createServer(async (request, response) => {
        if (request.method === 'POST') {
          const note = await text(request)
          syncStore.create('notes', { file: await files.save(Buffer.from(note), { name: 'note.txt' }) })
        }
        const notes = await Promise.all(syncStore.list('notes').map(({ file }) => text(files.read(file))))
        response.setHeader('content-type', 'text/plain')
        response.end(JSON.stringify({ version: '${version}', notes }))
      }).listen(process.env.PORT, process.env.HOST)
    `,
  }
}

/** A volume keeps the size that it was made with, and every point hashes all of it: 2 GiB would take minutes. */
export function giveSmallDataDisk(quorlin: Installation, { localWorkspaceId }: WorkspacePaths): void {
  const sizeMib = 128
  const home = quorlin.paths.microsandboxHome
  // The folder takes its name from the guest layout of this workspace; a disk under another name
  // would not be the app's.
  const folder = join(home, 'volumes', createGuestLayout(localWorkspaceId).names.state)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  execFileSync(SANDBOX_HELPER, ['format-disk', join(folder, 'disk.raw'), String(sizeMib)], {
    env: { ...process.env, MSB_HOME: home },
  })
  const labels = { ...ownerLabels(localWorkspaceId), [ROLE_LABEL]: 'state' }
  // `sizeMib` describes the image formatted above, so both must come from the same number.
  writeFileSync(
    join(folder, 'volume.json'),
    JSON.stringify({ kind: 'disk', sizeMib, labels, storage: 'image' }),
  )
}

export interface ShownNotes {
  version: string
  notes: string[]
}

export async function shownNotes(quorlin: Installation): Promise<ShownNotes> {
  return (await fetch(await quorlin.appIsLive())).json() as Promise<ShownNotes>
}

/**
 * The server creates the record before it answers, so the note is stored once the body has been
 * read.
 */
export async function addNote(quorlin: Installation, note: string): Promise<void> {
  await (await fetch(await quorlin.appIsLive(), { method: 'POST', body: note })).text()
}
