// One by one: the whole set of icons would make the first look at the app wait.
import Boxes from 'lucide-react/icons/boxes'
import PenLine from 'lucide-react/icons/pen-line'
import Users from 'lucide-react/icons/users'
import { ideas, statusText, useBackendStatus } from './blank-canvas'
import { Card } from './components/ui/card'
import { cn } from './lib/utils'

/**
 * Paired with the ideas by position. An idea without an icon at its index would make React fail on
 * an undefined component, so both lists have to grow together.
 */
const icons = [Users, Boxes, PenLine]
/**
 * The keys are the values of BackendStatus, the same ones that statusText has; a new status needs
 * an entry in both.
 */
const dots = {
  connecting: 'animate-pulse bg-muted-foreground',
  ready: 'bg-emerald-500',
  offline: 'bg-destructive',
}

/**
 * Draws the start page from the texts in blank-canvas.ts and holds no state of its own. The only
 * thing that changes while it is open is the status line.
 */
export function App() {
  // Starts as "connecting" and becomes "ready" or "offline" when the one request to the backend
  // settles. It picks both the dot's colour and the text beside it, so the two can't disagree.
  const status = useBackendStatus()

  return (
    <main className="mx-auto flex min-h-svh max-w-3xl flex-col justify-center gap-16 px-6 py-16">
      <header className="flex flex-col items-start gap-6">
        <p role="status" className="flex items-center gap-2 text-muted-foreground text-sm">
          <span className={cn('size-2 rounded-full', dots[status])} />
          {statusText[status]}
        </p>
        <h1 className="-ml-[0.04em] font-semibold text-[min(12vw,6rem)] leading-none tracking-tighter">
          blank canvas
          <span
            aria-hidden
            className="ml-2 inline-block h-[0.75em] w-[0.09em] bg-primary motion-safe:animate-pulse"
            // An animation that never ends keeps the processor busy for as long as the page is open.
            style={{ animationIterationCount: 3 }}
          />
        </h1>
        <p className="text-balance text-lg text-muted-foreground sm:text-xl">
          I’m a full-stack app with no shape yet. Tell me what to become.
        </p>
      </header>

      <section className="flex flex-col gap-4">
        <h2 className="font-medium text-sm">Ideas to get started</h2>
        <ul className="grid gap-4 sm:grid-cols-3">
          {ideas.map((idea, index) => {
            // The capital letter matters: JSX takes a lower-case name for an HTML tag, not for a
            // variable that holds a component.
            const Icon = icons[index]
            return (
              <li key={idea}>
                <Card className="h-full gap-4 p-5">
                  <Icon className="size-9 rounded-md bg-secondary p-2 text-secondary-foreground" />
                  <p>“{idea}”</p>
                </Card>
              </li>
            )
          })}
        </ul>
      </section>
    </main>
  )
}
