/*
 * Turns tool calls into short English sentences for the chat. A table maps each known tool name to
 * a function that reads the call's summary and picks an icon, a verb and an object; unknown names
 * get a generic sentence. For a group, calls with the same group and noun are gathered, each
 * gathering becomes one counted part, and the parts are joined into one sentence.
 */
import { capitalized } from '../capitalized.ts'
import type { ChatMessage } from '../chat-message.ts'
import { isFileSearchCommand } from './file-search.ts'

export type ActivityIcon =
  'read' | 'search' | 'edit' | 'command' | 'web' | 'connection' | 'app' | 'checkpoint' | 'folder' | 'other'

export interface ActivityText {
  icon: ActivityIcon
  running: string
  done: string
  /** Opens this call's part of a group's sentence; with a noun the calls are counted by it. */
  group: string
  noun?: string
}

const VERBS = {
  change: ['Changing', 'Changed'],
  check: ['Checking', 'Checked'],
  name: ['Naming', 'Named'],
  read: ['Reading', 'Read'],
  restart: ['Restarting', 'Restarted'],
  run: ['Running', 'Ran'],
  save: ['Saving', 'Saved'],
  search: ['Searching', 'Searched'],
  start: ['Starting', 'Started'],
  stop: ['Stopping', 'Stopped'],
  try: ['Trying', 'Tried'],
  use: ['Using', 'Used'],
} as const

type Verb = keyof typeof VERBS

/**
 * With a noun, the group text is the bare verb, so three reads can become "Read 3 files". Without
 * one it is the whole finished sentence, such as "Searched files".
 */
function says(icon: ActivityIcon, verb: Verb, object: string, noun?: string): ActivityText {
  const [present, past] = VERBS[verb]
  const done = `${past} ${object}`
  return { icon, running: `${present} ${object}`, done, ...(noun ? { group: past, noun } : { group: done }) }
}

/**
 * The shared group text lets starts, stops, previews and checks be counted together, though each
 * reads differently alone.
 */
const aboutApp = (verb: Verb): ActivityText => ({ ...says('app', verb, 'the app'), group: 'Checked the app' })
/**
 * Skips empty segments from the end: docs/guide/ splits into docs, guide and an empty piece, and
 * gives guide.
 */
const fileName = (path: string) => path.split('/').findLast(Boolean) ?? 'a file'
/**
 * Matches the text instead of parsing it, so the summary need not be complete JSON. Lowercasing
 * makes Restart equal to restart.
 */
const actionOf = (summary: string) => /"action"\s*:\s*"(\w+)"/.exec(summary)?.[1]?.toLowerCase()
const changesFile = (path: string) => says('edit', 'change', fileName(path), 'file')

const TOOLS: Record<string, (summary: string) => ActivityText> = {
  read: (path) => says('read', 'read', fileName(path), 'file'),
  skill_read: () => says('read', 'read', 'a file', 'file'),
  write: changesFile,
  edit: changesFile,
  bash: (command) =>
    isFileSearchCommand(command)
      ? says('search', 'search', 'files')
      : says('command', 'run', 'a command', 'command'),
  web_search: () => says('web', 'search', 'the web'),
  web_fetch: () => says('web', 'read', 'a web page', 'web page'),
  connection_request(summary) {
    // The first piece is never the connection: "GET /a · b · github" gives github, while "List
    // connections" has no second piece and falls to the general wording.
    const connection = summary.split(' · ').slice(1).at(-1)
    return connection
      ? says('connection', 'use', capitalized(connection))
      : says('connection', 'check', 'your connections')
  },
  app_runtime(summary) {
    const action = actionOf(summary)
    return aboutApp(action === 'start' || action === 'restart' || action === 'stop' ? action : 'check')
  },
  preview: () => aboutApp('try'),
  app_diagnostics: () => aboutApp('check'),
  checkpoints: (summary) =>
    actionOf(summary) === 'create'
      ? says('checkpoint', 'save', 'a checkpoint', 'checkpoint')
      : says('checkpoint', 'check', 'checkpoints'),
  app_name: () => says('app', 'name', 'the app'),
  granted_folders: () => says('folder', 'check', 'your folders'),
}

export function toolActivityText(toolName = '', toolSummary = ''): ActivityText {
  // The own-property check keeps a tool named constructor from reaching an inherited function.
  if (Object.hasOwn(TOOLS, toolName)) return TOOLS[toolName]!(toolSummary)
  return says('other', 'use', toolName.replace(/[_-]+/g, ' ').trim() || 'a tool', 'tool')
}

export const activityOf = (tool: ChatMessage) => toolActivityText(tool.toolName, tool.toolSummary)

function partFor(calls: ChatMessage[]): string {
  // The calls were grouped by these same texts, so the first one speaks for all. The list must not
  // be empty.
  const { icon, group, noun } = activityOf(calls[0]!)
  // A person wants to know how many files have changed, not in how many steps.
  const count = icon === 'edit' ? new Set(calls.map((call) => call.toolSummary || call)).size : calls.length
  if (noun) return `${group} ${count} ${noun}${count === 1 ? '' : 's'}`
  return count === 1 ? group : `${group} ${count} times`
}

const listing = new Intl.ListFormat('en-US')

/** Such as "Read 3 files, ran 2 commands, and checked the app 2 times". */
export function toolGroupSummary(tools: ChatMessage[]): string {
  // The key holds the noun as well, so files read and web pages read stay apart. The map keeps the
  // order in which each kind first appeared, and the sentence follows it.
  const alike = Map.groupBy(tools, (tool) => {
    const { group, noun } = activityOf(tool)
    return `${group}/${noun}`
  })
  const parts = Array.from(alike.values(), partFor)
  return capitalized(listing.format(parts.map((part) => part[0]!.toLowerCase() + part.slice(1))))
}

/** The call's arguments and, when it failed, the reason. */
export function toolDetails(tool: ChatMessage): string {
  // Only an explicit false counts as failure; a call with no outcome yet shows just its arguments.
  const reason = tool.ok === false ? tool.detail || tool.text : ''
  return [tool.toolSummary, reason].filter(Boolean).join('\n\n')
}
