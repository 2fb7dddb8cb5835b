import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Installation } from '../support/closed-world.ts'

const STORE = readFileSync(
  join(import.meta.dirname, '../../workspace-template/quorlin/sync/server.mjs'),
  'utf8',
)

/** An app that needs no packages and keeps each note as a record with an attached file. */
export function notesApp(version: string, { imports = '' } = {}): Record<string, string> {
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

export interface ShownNotes {
  version: string
  notes: string[]
}

export async function shownNotes(quorlin: Installation): Promise<ShownNotes> {
  return (await fetch(await quorlin.appIsLive())).json() as Promise<ShownNotes>
}

export async function addNote(quorlin: Installation, note: string): Promise<void> {
  await (await fetch(await quorlin.appIsLive(), { method: 'POST', body: note })).text()
}
