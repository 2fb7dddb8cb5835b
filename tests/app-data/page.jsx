/*
 * Renders a small task list that exercises the sync client's hooks and the file upload. The list,
 * a filtered list, one record and a live address are read side by side, and what they give is
 * printed as JSON in the output element. Edits go to the sync store and return through the hooks;
 * a Task keeps no copy of its fields.
 */
import { createRoot } from 'react-dom/client'
import { uploadFile } from '../quorlin/files/client.js'
import { syncStore, useLive, useRecord, useRecords } from '../quorlin/sync/client.js'
import { QuorlinFile } from './quorlin-file'
import { Settings } from './settings'

function Task({ id, title, done, photo }) {
  const change = (fields) => syncStore.patch('tasks', id, fields)
  const keepPhoto = async ({ target }) => change({ photo: await uploadFile(target.files[0]) })
  return (
    <article>
      <input aria-label="Title" value={title} onChange={({ target }) => change({ title: target.value })} />
      <input type="checkbox" checked={done} onChange={() => change({ done: !done })} />
      <input type="file" onChange={keepPhoto} />
      {photo && <QuorlinFile file={photo} />}
      <button type="button" onClick={() => syncStore.delete('tasks', id)}>
        Delete
      </button>
    </article>
  )
}

function App() {
  const { data: tasks, error } = useRecords('tasks')
  const { data: open } = useRecords('tasks', { where: { done: false }, orderBy: '-title' })
  // With an empty list the id is undefined; a title that is undefined drops out of the JSON.
  const { data: first } = useRecord('tasks', tasks[0]?.id)
  const { data: sum } = useLive('/api/sum')
  const facts = { open: open.map(({ title }) => title), first: first?.title, sum, error: error?.message }
  return (
    <main>
      <button type="button" onClick={() => syncStore.create('tasks', { title: '', done: false })}>
        Add
      </button>
      {tasks.map((task) => (
        <Task key={task.id} {...task} />
      ))}
      <Settings />
      <output>{JSON.stringify(facts)}</output>
    </main>
  )
}

createRoot(document.getElementById('root')).render(<App />)
