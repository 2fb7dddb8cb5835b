/*
 * Shows the start page of an app without content, using Material's web component for progress.
 * While the status is connecting a spinner turns beside the text; otherwise a dot takes its place,
 * with the status as a CSS class, as in "dot ready". The first import is needed for its side
 * effect: it registers the spinner's element.
 */
import '@material/web/progress/circular-progress.js'
import { ideas, statusText, useBackendStatus } from './blank-canvas'

export function App() {
  const status = useBackendStatus()

  return (
    <main className="canvas">
      <p role="status" className="status">
        {status === 'connecting' ? (
          <span aria-hidden="true">
            <md-circular-progress indeterminate />
          </span>
        ) : (
          <span className={`dot ${status}`} />
        )}
        {statusText[status]}
      </p>
      <h1>blank canvas</h1>
      <p className="lead">I’m a full-stack app with no shape yet. Tell me what to become.</p>
      <section className="panel">
        <h2>Ideas to get started</h2>
        <ul className="ideas">
          {ideas.map((idea) => (
            <li key={idea}>“{idea}”</li>
          ))}
        </ul>
      </section>
    </main>
  )
}
