/*
 * Supplies the tool calls that the scripted model makes in the journey, together with the source
 * code they write. They build on each other: `writePage` lays down the page, `changeHeading` finds
 * a heading in it by its text, and `connectToPlantbook` adds the route that the page's advice
 * button fetches.
 */
import { keySlot } from '../../host/connections/testing/test-device.ts'
import template from '../../workspace-template/quorlin.json' with { type: 'json' }

const write = (path: string, content: string) => ({ tool: 'write', args: { path, content } })

/** Each plant has a picture. Its name is its id, so adding it twice does no harm. */
const PAGE = `import { useState } from 'react'
import { type FileReference, uploadFile } from '../quorlin/files/client.js'
import { syncStore, useRecords } from '../quorlin/sync/client.js'
import { Button } from './components/ui/button'
import { QuorlinFile } from './quorlin-file'

export function App() {
  const { data: plants } = useRecords<{ photo: FileReference }>('plants')
  const [name, setName] = useState('')
  const [advice, setAdvice] = useState('')
  const add = async () => name && syncStore.create('plants', { id: name, photo: await uploadFile(await draw(name)) })
  const ask = async () => setAdvice((await (await fetch('/api/advice')).json()).advice)
  return (
    <main className="flex flex-col items-start gap-4 p-8">
      <h1>Our plants</h1>
      <input aria-label="Plant" className="border" value={name} onChange={(event) => setName(event.target.value)} />
      <Button onClick={() => add().catch(console.warn)}>Add</Button>
      <Button onClick={ask}>Ask for advice</Button>
      <p>{advice}</p>
      <ul>{plants.toSorted((a, b) => a.id.localeCompare(b.id)).map(({ id, photo }) => <li key={id}>{id}<QuorlinFile file={photo} /></li>)}</ul>
    </main>
  )
}

async function draw(name: string) {
  const canvas = new OffscreenCanvas(40, 40)
  canvas.getContext('2d')!.fillText(name, 0, 20)
  return new File([await canvas.convertToBlob()], 'photo.png', { type: 'image/png' })
}
`

/**
 * The route names the connection and a path but holds no key. `plantbook` must be the same name as
 * under `connections` in the `quorlin.json` written below.
 */
const API = `import { connections } from './quorlin/connections/runtime.mjs'

export const routes = {
  'GET /api/health': () => ({ status: 'ready' }),
  'GET /api/advice': () => connections.fetch('plantbook', '/v1/advice'),
}
`

export const writePage = () => write('src/App.tsx', PAGE)

/**
 * `oldText` has to be the heading as it stands now: once `Our plants` has become `Our garden`, the
 * next edit must start from `Our garden`.
 */
export const changeHeading = (oldText: string, newText: string) => ({
  tool: 'edit',
  args: { path: 'src/App.tsx', edits: [{ oldText, newText }] },
})

/**
 * The template's other settings are kept, and only `connections` is set anew. The restart comes
 * last, after the settings and the route are both written, so that the app starts with the two
 * together.
 */
export const connectToPlantbook = (origin: string) => [
  write('quorlin.json', JSON.stringify({ ...template, connections: { plantbook: keySlot([origin]) } })),
  write('api.mjs', API),
  { tool: 'app_runtime', args: { action: 'restart' } },
]
