import { asText, isRecord } from '../loose-values.ts'
import { isLoopbackHost } from '../net/addresses.ts'
import { webOrigin } from '../net/web-origin.ts'

/** A runtime error of the previewed app, as the diagnostics keep it; with the level `info`, what the window did about one. */
export interface RendererDiagnostic {
  kind: 'runtime'
  level: 'error' | 'warn' | 'console.error' | 'info'
  message: string
  stack?: string
  source?: string
  line?: number
  column?: number
}

const LEVELS: readonly unknown[] = [
  'error',
  'warn',
  'console.error',
  'info',
] satisfies RendererDiagnostic['level'][]

function cleanText(value: unknown, limit: number): string {
  if (typeof value !== 'string' && typeof value !== 'number') return ''
  return asText(value)
    .replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g, '')
    .replace(/file:\/\/\/?[^\s)]*/gi, '[redacted-file]')
    .replace(/(?:\/Users\/|\/home\/|[A-Za-z]:\\)[^\s)]*/g, '[redacted-path]')
    .slice(0, limit)
}

/** Path and query of a source that the previewed app itself served; nothing for any other. */
function ownSource(source: unknown, assignedUrl: string | null | undefined): string {
  const reported = typeof source === 'string' ? URL.parse(source) : null
  const assigned = URL.parse(assignedUrl ?? '')
  if (!reported || !assigned || !isLoopbackHost(assigned.hostname)) return ''
  const origin = webOrigin(reported)
  if (origin === null || origin !== webOrigin(assigned)) return ''
  return cleanText(reported.pathname + reported.search, 800)
}

function position(value: unknown): number | undefined {
  const valid = typeof value === 'number' && Number.isInteger(value) && value > 0 && value < 10_000_000
  return valid ? value : undefined
}

/** Cleans an error report that the page passes on from the previewed app; null when nothing is left of it. */
export function sanitizeRendererDiagnostic(
  report: unknown,
  assignedUrl: string | null | undefined,
): RendererDiagnostic | null {
  if (!isRecord(report)) return null
  const message = cleanText(report.message, 2000)
  if (!message) return null
  const record: RendererDiagnostic = {
    kind: 'runtime',
    level: LEVELS.includes(report.level) ? (report.level as RendererDiagnostic['level']) : 'error',
    message,
  }
  const stack = cleanText(report.stack, 6000)
  const source = ownSource(report.source, assignedUrl)
  const line = position(report.line)
  const column = position(report.column)
  if (stack) record.stack = stack
  if (source) record.source = source
  if (line) record.line = line
  if (column) record.column = column
  return record
}
