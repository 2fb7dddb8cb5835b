import { release } from 'node:os'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { DesktopApplication } from '../../../platform/desktop/desktop.ts'
import { hasErrorCode } from '../../core/coded-error.ts'
import { nonEmptyString, plainObject } from '../../core/loose-values.ts'
import type { DiagnosticsExport } from '../../core/records/support-records.ts'
import { redactText, redactValue } from '../../core/redaction.ts'
import { MAX_SUPPORT_BYTES } from './report-submission.ts'

const REDACTED_RAW_CONTENT = '[omitted: raw application content]'
const OMITTED_NAME = '[omitted: app name]'
const CRASHED = 'Generated app process crashed'
const RAW_CONTENT_KEY = /^(?:stdout|stderr|outputTail|output|body|requestBody|responseBody|payload)$/i
/** The look-behind has each run of these characters read once, not again from every dot in it. */
const EMAIL = /(?<![a-z0-9._%+-])[a-z0-9._%+-]+@[a-z0-9.-]+\.[a-z]{2,}\b/gi
const STACK_LOCATION = /^(?:\s*at\s.+:\d+:\d+\)?|\S.*@.+:\d+:\d+)\s*$/
const QUERY_BEFORE_POSITION = /[?#].*(?=:\d+:\d+\)?\s*$)/
/**
 * These end with what the app's code has said: the failed build of a design with what it printed, a refused request of the
 * sync with the app's answer. Other messages quote them.
 */
const QUOTED_APP =
  /(?<=(?:Design verification failed|(?:Sync|File) [a-z ]+ failed|Recovery baseline is unavailable) \(\w+\): ).+/s
const APP_ERROR_DETAILS = new Set(['kind', 'level', 'stack', 'source', 'line', 'column'])
/** Their cause may be a failed install, whose error is what the package manager and the app's own scripts printed. */
const INSTALL_FAILURES = [
  'DEPENDENCIES_FAILED',
  'PROJECT_ACTIVATION_FAILED',
  'PROJECT_RECOVERY_FAILED',
  'RECOVERY_ROLLED_BACK',
]
const EVENTS_PER_TURN = 10

type Fields = Record<string, unknown>

function redactEmails(text: string): string {
  return redactText(text).replace(EMAIL, '[redacted-email]')
}

/** The other lines of a stack hold the error's message, which an app can fill with its data. */
function stackLocationsOnly(stack: string): string {
  const locations = stack
    .split('\n')
    .filter((line) => STACK_LOCATION.test(line))
    .map((line) => redactEmails(line.replace(QUERY_BEFORE_POSITION, '')))
  return locations.join('\n') || '[omitted: no stack locations]'
}

function sanitizeSupportValue(value: unknown, appName: RegExp | null, key = ''): unknown {
  if (RAW_CONTENT_KEY.test(key)) return REDACTED_RAW_CONTENT
  if (typeof value === 'string') {
    const text =
      key === 'stack'
        ? stackLocationsOnly(value)
        : redactEmails(value).replace(QUOTED_APP, REDACTED_RAW_CONTENT)
    return appName ? text.replace(appName, OMITTED_NAME) : text
  }
  if (Array.isArray(value)) return value.map((element) => sanitizeSupportValue(element, appName))
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [
      redactEmails(name),
      sanitizeSupportValue(member, appName, name),
    ]),
  )
}

/** The error of a crashed app quotes its output. Whatever fails while the app is crashed tells its state. */
function omitCrashError(holder: unknown): void {
  const { status, state } = plainObject(holder)
  for (const app of [plainObject(status), plainObject(state)]) if (app.error) app.error = CRASHED
}

function appErrorDetail(detail: Fields): Fields {
  const kept = Object.fromEntries(Object.entries(detail).filter(([name]) => APP_ERROR_DETAILS.has(name)))
  if (typeof kept.source === 'string') kept.source = kept.source.replace(/[?#].*/s, '')
  return kept
}

function sanitizeEvent(original: unknown, appName: RegExp | null): unknown {
  const event = sanitizeSupportValue(redactValue(original, { maxDepth: 6 }), appName)
  const { subsystem, operation } = plainObject(original)
  const fields = plainObject(event)
  const detail = plainObject(fields.detail)
  omitCrashError(detail)
  if (subsystem === 'runtime' && operation === 'diagnostic') {
    fields.message = 'Generated app reported an error or warning'
    if (fields.detail) fields.detail = appErrorDetail(detail)
  } else if (subsystem === 'app-runtime' && operation === 'process-crash') {
    fields.message = CRASHED
  } else if (operation === 'dependency-install' || hasErrorCode(detail, ...INSTALL_FAILURES)) {
    if (detail.error) detail.error = REDACTED_RAW_CONTENT
  }
  return event
}

/** The name as a word of its own, wherever an event mentions it. */
function appNamePattern(metadata: unknown): RegExp | null {
  const name = nonEmptyString(plainObject(plainObject(metadata).workspace).name)
  return name ? new RegExp(`(?<![\\p{L}\\p{N}])${RegExp.escape(name)}(?![\\p{L}\\p{N}])`, 'gu') : null
}

export const supportFileText = (file: object) => JSON.stringify(file, null, 2)

/**
 * A diagnostics export without anything that the app printed or that tells who the person is. A full journal is more
 * than the support service takes, so the oldest events are left out.
 */
export async function sanitizeSupportFile(exported: DiagnosticsExport): Promise<DiagnosticsExport> {
  const appName = appNamePattern(exported.metadata)
  const metadata = sanitizeSupportValue(redactValue(exported.metadata), appName)
  const { workspace, runtime } = plainObject(metadata)
  plainObject(workspace).name = OMITTED_NAME
  omitCrashError(runtime)
  const file: DiagnosticsExport = { ...exported, metadata, events: [] }
  let room = MAX_SUPPORT_BYTES - Buffer.byteLength(supportFileText(file))
  for (const original of exported.events.toReversed()) {
    const event = sanitizeEvent(original, appName)
    room -= Buffer.byteLength(supportFileText({ events: [event] }))
    if (room < 0) break
    if (file.events.push(event) % EVENTS_PER_TURN === 0) await nextTurn()
  }
  file.events.reverse()
  return file
}

/** The support file while no app is open. */
export function emptyDiagnosticsFile(
  application: Pick<DesktopApplication, 'version' | 'packaged' | 'frameworkVersion' | 'engineVersion'>,
): DiagnosticsExport {
  const { version, packaged, frameworkVersion, engineVersion } = application
  const platform = {
    name: process.platform,
    architecture: process.arch,
    osRelease: release(),
    frameworkVersion,
    engineVersion,
  }
  return {
    format: 'quorlin-diagnostics',
    version: 1,
    metadata: { application: { version, packaged }, platform },
    events: [],
  }
}
