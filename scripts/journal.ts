/*
 * Prints the diagnostic journal of one app in the terminal. The registry file gives the list of
 * apps, `chooseApp` picks one, and its database is opened and queried for the last entries. With
 * `--follow` the same query repeats, each round starting after the last id printed. Headings and
 * errors go to stderr, so stdout carries the entries alone.
 */
import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as pause } from 'node:timers/promises'
import { parseArgs } from 'node:util'
import type { WorkspaceRecord } from '../host/core/records/app-records.ts'
import type { DiagnosticRecord } from '../host/core/records/diagnostic-record.ts'
import { globalPaths, workspacePaths } from '../host/workspaces/paths.ts'

const USAGE = 'npm run journal -- [app name or id] [--follow] [--last 200]'

/** Every entry of an app's journal as one line, with its detail indented below. */
function printed({ occurredAt, severity, subsystem, operation, ...entry }: DiagnosticRecord): string {
  const outcome = [entry.phase, entry.outcome].filter(Boolean).join(' ')
  // Compared with null, so a duration of 0 still shows as `(0 ms)`.
  const duration = entry.durationMs === null ? '' : ` (${entry.durationMs} ms)`
  const line = `${occurredAt} ${severity.padEnd(5)} ${subsystem}/${operation} ${outcome}${duration} ${entry.message}`
  if (entry.detail === null) return line
  return `${line}\n${JSON.stringify(entry.detail, null, 2).replace(/^/gm, '    ')}`
}

function chooseApp(apps: WorkspaceRecord[], wanted: string | undefined): WorkspaceRecord | undefined {
  // An app that was never opened ranks by its creation.
  const lastUse = (app: WorkspaceRecord) => app.lastOpenedAt ?? app.createdAt
  const newestFirst = apps.toSorted((a, b) => lastUse(b).localeCompare(lastUse(a)))
  if (wanted === undefined) return newestFirst[0]
  // The list is already sorted, so among several apps that fit, the one used last wins. The start
  // of an id is enough, but a name must match in full.
  return newestFirst.find(
    ({ localWorkspaceId, name }) => name === wanted || localWorkspaceId.startsWith(wanted),
  )
}

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { follow: { type: 'boolean', default: false }, last: { type: 'string', default: '200' } },
})
/**
 * With `||` an empty variable counts as unset, which `??` would not do.
 */
const configuration = process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
const paths = globalPaths(resolve(process.env.QUORLIN_DATA_DIR?.trim() || join(configuration, 'Quorlin')))
const apps: WorkspaceRecord[] = existsSync(paths.registryPath)
  ? JSON.parse(readFileSync(paths.registryPath, 'utf8')).workspaces
  : []
const app = chooseApp(apps, positionals[0])
if (!app) {
  console.error(`${USAGE}\nApps in ${paths.globalRoot}: ${apps.map(({ name }) => name).join(', ') || 'none'}`)
  process.exit(1)
}

const { diagnosticsDbPath } = workspacePaths(paths, app.localWorkspaceId, { lifecycle: app.lifecycle })
/**
 * Read-only also means that a missing database is an error and is not created empty.
 */
const journal = new DatabaseSync(diagnosticsDbPath, { readOnly: true })
/**
 * The inner query takes the highest ids and the outer one puts them back in ascending order: of
 * ids 1 to 500 with a limit of 200, it gives 301 to 500.
 */
const entries = journal.prepare(`
  SELECT * FROM (SELECT id, event_json AS json FROM _quorlin_diagnostic_journal WHERE id > ? ORDER BY id DESC LIMIT ?)
  ORDER BY id`)
console.error(`${app.name}: ${diagnosticsDbPath}`)
let newest = 0
let limit = Number(values.last)
do {
  for (const { id, json } of entries.all(newest, limit) as { id: number; json: string }[]) {
    console.log(printed(JSON.parse(json)))
    newest = id
  }
  // SQLite reads a negative limit as none, so later rounds take everything above `newest`, however
  // much arrived during the pause.
  limit = -1
  if (values.follow) await pause(300)
} while (values.follow)
