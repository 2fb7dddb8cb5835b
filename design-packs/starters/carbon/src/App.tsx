/*
 * Shows the start page of an app without content: the backend's status above a list of ideas. The
 * status from the hook picks both the tag's colour and its text, so the two change together.
 */
import { ListItem, Tag, UnorderedList } from '@carbon/react'
import { ideas, statusText, useBackendStatus } from './blank-canvas'

/**
 * Must have a key for each status the hook can return, since the status indexes it directly.
 */
const tags = { connecting: 'gray', ready: 'green', offline: 'red' } as const

export function App() {
  const status = useBackendStatus()

  return (
    <main className="canvas">
      <div role="status">
        <Tag type={tags[status]}>{statusText[status]}</Tag>
      </div>
      <h1>blank canvas</h1>
      <p>I’m a full-stack app with no shape yet. Tell me what to become.</p>
      <section>
        <h2>Ideas to get started</h2>
        <UnorderedList className="ideas">
          {ideas.map((idea) => (
            <ListItem key={idea}>“{idea}”</ListItem>
          ))}
        </UnorderedList>
      </section>
    </main>
  )
}
