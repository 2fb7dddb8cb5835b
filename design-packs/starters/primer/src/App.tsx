/*
 * Shows the start page of an app without content, built from Primer's components. The hook's
 * status selects both the label's variant and its text.
 */
import { Heading, Label, Text } from '@primer/react'
import { ideas, statusText, useBackendStatus } from './blank-canvas'

/**
 * The keys must match those of statusText; offline, for example, becomes the danger variant.
 */
const labels = { connecting: 'secondary', ready: 'success', offline: 'danger' } as const

export function App() {
  const status = useBackendStatus()

  return (
    <main className="canvas">
      <div role="status">
        <Label variant={labels[status]} size="large">
          {statusText[status]}
        </Label>
      </div>
      <Heading as="h1" className="title">
        blank canvas
      </Heading>
      <Text as="p" className="lead">
        I’m a full-stack app with no shape yet. Tell me what to become.
      </Text>
      <section>
        <Heading as="h2" variant="small">
          Ideas to get started
        </Heading>
        <ul className="ideas">
          {ideas.map((idea) => (
            <li key={idea}>“{idea}”</li>
          ))}
        </ul>
      </section>
    </main>
  )
}
