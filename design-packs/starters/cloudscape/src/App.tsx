/*
 * Shows the start page of an app without content inside Cloudscape's page frame, with its
 * navigation and tools panels hidden. One status value from the hook selects both the indicator's
 * look and its text, so a status change redraws the two together.
 */
import AppLayout from '@cloudscape-design/components/app-layout'
import Box from '@cloudscape-design/components/box'
import Header from '@cloudscape-design/components/header'
import SpaceBetween from '@cloudscape-design/components/space-between'
import StatusIndicator from '@cloudscape-design/components/status-indicator'
import { ideas, statusText, useBackendStatus } from './blank-canvas'

/**
 * Translates the hook's statuses into the indicator's own: connecting shows as pending, for
 * example. Keeping the literal types with as const lets the compiler check them against the type
 * prop, where plain strings would be refused.
 */
const types = { connecting: 'pending', ready: 'success', offline: 'error' } as const

export function App() {
  const status = useBackendStatus()

  return (
    <AppLayout
      navigationHide
      toolsHide
      content={
        <div className="canvas">
          <SpaceBetween size="xl">
            <div role="status">
              <StatusIndicator type={types[status]}>{statusText[status]}</StatusIndicator>
            </div>
            <Header
              variant="h1"
              description="I’m a full-stack app with no shape yet. Tell me what to become."
            >
              blank canvas
            </Header>
            <section>
              <Header variant="h2">Ideas to get started</Header>
              <ul className="ideas">
                {ideas.map((idea) => (
                  <li key={idea}>
                    <Box color="text-body-secondary">“{idea}”</Box>
                  </li>
                ))}
              </ul>
            </section>
          </SpaceBetween>
        </div>
      }
    />
  )
}
