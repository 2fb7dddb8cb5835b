/*
 * Shows the start page of an app without content, built from Fluent's text styles. The hook's
 * status selects the text and its colour from two tables with the same keys.
 */
import { Body1, Caption1, Display, Subtitle1, Subtitle2, tokens } from '@fluentui/react-components'
import { ideas, statusText, useBackendStatus } from './blank-canvas'

/**
 * Fluent's tokens are references to CSS variables, not fixed colours, so these follow the
 * provider's theme when it switches.
 */
const colors = {
  connecting: tokens.colorNeutralForeground3,
  ready: tokens.colorPaletteGreenForeground1,
  offline: tokens.colorPaletteRedForeground1,
}

export function App() {
  const status = useBackendStatus()

  return (
    <main className="canvas">
      <Caption1 block role="status" style={{ color: colors[status] }}>
        {statusText[status]}
      </Caption1>
      <Display as="h1" block>
        blank canvas
      </Display>
      <Subtitle1 as="p" block className="lead">
        I’m a full-stack app with no shape yet. Tell me what to become.
      </Subtitle1>
      <section>
        <Subtitle2 as="h2" block>
          Ideas to get started
        </Subtitle2>
        <ul className="ideas">
          {ideas.map((idea) => (
            <li key={idea}>
              <Body1>“{idea}”</Body1>
            </li>
          ))}
        </ul>
      </section>
    </main>
  )
}
