/*
 * Turns the output of the fetch program into what the agent reads. The first line is parsed and
 * redacted as metadata, and the rest is the page's text, of which one part is shown under a
 * header. Failed loads, binary content and statuses from 400 up become error results.
 */
import { z } from 'zod'
import { redactText } from '../../../core/redaction.ts'
import { errorToolResult, plainTextResult, type ToolResult } from '../guest-tool.ts'

const WEB_FETCH_PAGE_CHARS = 40_000
const ERROR_EXCERPT_CHARS = 2000

/** The program escapes these texts, so the redaction of command output has passed them by. */
const shownText = z.string().transform((text) => redactText(text, { redactHostPaths: false }))

const metadataSchema = z.union([
  z.object({ error: shownText }),
  z.object({
    url: shownText,
    status: z.number(),
    contentType: shownText,
    binary: z.boolean().optional(),
    title: shownText.optional(),
    truncated: z.boolean().optional(),
  }),
])

function parseMetadata(line: string): z.output<typeof metadataSchema> {
  try {
    // A line that is no JSON and one of another shape end alike, in the error below.
    return metadataSchema.parse(JSON.parse(line))
  } catch {
    return { error: 'The page could not be read.' }
  }
}

/**
 * A page shown whole needs no note. For 100,000 characters read from 0, the note gives 0–40000 and
 * names 40000 as the next start.
 */
function positionNote(start: number, end: number, length: number): string | null {
  if (start === 0 && end === length) return null
  const more = end < length ? `; call web_fetch with start: ${end} for more.` : ''
  return `[Characters ${start}–${end} of ${length}${more}]`
}

/** One part of a page, from the output of `fetch-program.js`: a line of JSON, then the text. */
export function formatWebFetchResult(output: string, start: number): ToolResult {
  const line = output.split('\n', 1)[0]!
  const metadata = parseMetadata(line)
  if ('error' in metadata) return errorToolResult(metadata.error)

  const { url, status, contentType, title, binary, truncated } = metadata
  const header = [
    `URL: ${url}`,
    `Status: ${status}${contentType && ` · ${contentType}`}`,
    title && `Title: ${title}`,
  ]
    .filter(Boolean)
    .join('\n')
  if (binary) return errorToolResult(`${header}\n\nThis is not a text page, so web_fetch cannot show it.`)
  // The added 1 skips the line break after the metadata.
  const body = output.slice(line.length + 1)
  if (status >= 400) return errorToolResult(`${header}\n\n${body.slice(0, ERROR_EXCERPT_CHARS)}`.trim())
  // A start of 0 is let through, so that an empty page is called empty and not finished.
  if (start > 0 && start >= body.length) {
    return plainTextResult(`${header}\n\nNo more content after character ${start}.`)
  }

  const page = body.slice(start, start + WEB_FETCH_PAGE_CHARS)
  const heading = [
    header,
    positionNote(start, start + page.length, body.length),
    truncated && '[The page is very long; only its beginning was read.]',
  ]
  return plainTextResult(`${heading.filter(Boolean).join('\n')}\n\n${page || '(empty page)'}`)
}
