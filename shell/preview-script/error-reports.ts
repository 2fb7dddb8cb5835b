import { mixesBundlings } from './outdated-package.ts'
import { reportLimit } from './report-limit.ts'
import { type Place, placeInApp, placeInSource } from './source-place.ts'
import { listen, unfelt } from './unfelt.ts'

type Send = (message: { __quorlin: 'diag'; [member: string]: unknown }) => void

/** An app throws and logs anything, also what fails at each look at it, such as a revoked proxy. */
function attempt<Found>(look: () => Found): Found | undefined {
  try {
    return look()
  } catch {
    return undefined
  }
}

function describe(value: unknown): string {
  if (value instanceof Error) return `${value.name}: ${value.message}`
  if (typeof value !== 'object' || value === null) return String(value)
  return attempt(() => JSON.stringify(value)) ?? Object.prototype.toString.call(value)
}

const textOf = (value: unknown) => attempt(() => describe(value)) ?? 'a value that can’t be read'

function stackOf(error: { stack?: unknown } | null | undefined): string | undefined {
  const stack = attempt(() => error?.stack)
  return typeof stack === 'string' ? stack : undefined
}

/** What the console would print: its format string takes the values that follow it. */
function consoleText(values: unknown[]): string {
  const rest = [...values]
  const first = rest.shift()
  if (typeof first !== 'string') return values.map(textOf).join(' ')
  const text = first.replace(/%([sdifoOc%])/g, (directive, kind) => {
    if (kind === '%') return '%'
    if (rest.length === 0) return directive
    const value = rest.shift()
    return kind === 'c' ? '' : textOf(value)
  })
  return [text, ...rest.map(textOf)].join(' ')
}

/** Tells the window of every uncaught error and everything that the app logs as an error, in order. `logged` gets it at once. */
export function reportErrors(send: Send, logged: (text: string, error?: Error) => void): void {
  const withinLimit = reportLimit()
  let last = Promise.resolve()

  function report(level: string, message: string, stack?: string, served: Place | null = placeInApp(stack)) {
    if (mixesBundlings(stack) || !withinLimit()) return
    const place = served && placeInSource(served)
    last = last.then(async () =>
      send({
        __quorlin: 'diag',
        level,
        message: message.slice(0, 2000),
        stack: stack?.slice(0, 6000),
        ...(await place),
      }),
    )
  }

  const heard = (event: ErrorEvent) => {
    const { target, message, error, filename, lineno, colno } = event
    // A module that can't be built or found leaves an empty page, and the browser tells only its script element.
    if (target instanceof HTMLScriptElement) {
      report(
        'error',
        `Could not load ${new URL(target.src || location.href).pathname}, or a module that it imports`,
      )
      return
    }
    if (!(event instanceof ErrorEvent)) return
    const place = filename ? { source: filename, line: lineno, column: colno } : undefined
    report('error', message || textOf(error), stackOf(error), place)
  }
  listen('error', heard, { capture: true })
  listen('unhandledrejection', ({ reason }) => report('error', textOf(reason), stackOf(reason)))

  const log = console.error
  const reportLogged = unfelt((values: unknown[]) => {
    const thrown = values.find((value) => attempt(() => value instanceof Error)) as Error | undefined
    const here: { stack?: string } = {}
    if (!thrown) Error.captureStackTrace(here, error)
    const text = consoleText(values)
    logged(text, thrown)
    report('console.error', text, stackOf(thrown ?? here))
  })
  function error(...values: unknown[]) {
    log.apply(console, values)
    reportLogged(values)
  }
  console.error = error
}
