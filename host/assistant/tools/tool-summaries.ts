import { nonEmptyString, plainObject } from '../../core/loose-values.ts'
import { redactText } from '../../core/redaction.ts'
import { type ToolResult, toolResultText } from './guest-tool.ts'

const MAX_SUMMARY = 120
const MAX_ERROR_SUMMARY = 500

/** Queries and fragments often hold keys, and a summary is stored with the chat. */
function withoutQuery(url: string): string {
  return url.split(/[?#]/, 1)[0]!
}

function summarizeConnectionRequest({ connection, method, url }: Record<string, unknown>): string {
  if (!connection) return 'List connections'
  const target = withoutQuery(nonEmptyString(url, '/')).slice(0, 100)
  return `${nonEmptyString(method, 'GET').toUpperCase()} ${target} · ${nonEmptyString(connection)}`
}

function subjectOf(name: string, args: Record<string, unknown>): string {
  switch (name) {
    case 'bash':
      return nonEmptyString(args.command)
    case 'read':
    case 'write':
    case 'edit':
      return nonEmptyString(args.path)
    case 'web_fetch':
      return withoutQuery(nonEmptyString(args.url))
    case 'web_search':
      return nonEmptyString(args.query)
    default:
      return JSON.stringify(args)
  }
}

/** The one line that the chat keeps of a call. */
export function summarizeToolCall(name: string, args: unknown): string {
  if (name === 'connection_request') return summarizeConnectionRequest(plainObject(args))
  return subjectOf(name, plainObject(args)).slice(0, MAX_SUMMARY)
}

/** Shortens a failure's text from the front: the reason and the exit code stand at its end. */
export function keepEnd(text: string, maxLength: number): string {
  return text.length > maxLength ? `…${text.slice(1 - maxLength).toWellFormed()}` : text
}

/** What the chat shows of a failed call. */
export function toolErrorSummary(result: ToolResult): string {
  const text = toolResultText(result).trim()
  if (text === '') return 'The tool failed without a message.'
  return keepEnd(redactText(text, { maxLength: Infinity }), MAX_ERROR_SUMMARY)
}
