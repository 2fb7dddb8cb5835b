import { invalidToolInput } from '../guest-tool.ts'

export const TOOL_OUTPUT_MAX_LINES = 2000
export const TOOL_OUTPUT_MAX_BYTES = 51_200

export function formatByteSize(bytes: number): string {
  if (bytes < 1024) return `${bytes}B`
  if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)}KB`
  return `${(bytes / 1024 ** 2).toFixed(1)}MB`
}

export const BYTE_LIMIT_LABEL = formatByteSize(TOOL_OUTPUT_MAX_BYTES)

function splitLines(text: string): string[] {
  const lines = text.split('\n')
  if (lines.at(-1) === '') lines.pop()
  return lines
}

/** How many of the lines, from the first on, fit into one result when joined. */
function countFitting(lines: readonly string[]): number {
  let count = 0
  let bytes = -1
  for (const line of lines) {
    bytes += Buffer.byteLength(line) + 1
    if (count === TOOL_OUTPUT_MAX_LINES || bytes > TOOL_OUTPUT_MAX_BYTES) break
    count++
  }
  return count
}

/** The last bytes of a line that is too long by itself, beginning at a whole character. */
function endOfLine(line: string): string {
  const bytes = Buffer.from(line)
  let start = bytes.length - TOOL_OUTPUT_MAX_BYTES
  while ((bytes[start]! & 0xc0) === 0x80) start++
  return bytes.toString('utf8', start)
}

/** A command's output as the model gets it: whole, or its end and a note. */
export function tailTruncate(output: string): string {
  const lines = splitLines(output)
  const count = countFitting(lines.toReversed())
  if (count === lines.length) return output
  const kept = count === 0 ? [endOfLine(lines.at(-1)!)] : lines.slice(-count)
  const note = `[Output truncated: showing the final ${kept.length} lines within the ${BYTE_LIMIT_LABEL} limit]`
  return `${kept.join('\n')}\n\n${note}`
}

/** Counts the lines, and keeps those that a read from `start` could show: splitting millions would hold the loop. */
function scanLines(text: string, start: number): { total: number; candidates: string[] } {
  const candidates: string[] = []
  let total = 0
  for (let from = 0; from < text.length; ) {
    const lineFeed = text.indexOf('\n', from)
    const to = lineFeed === -1 ? text.length : lineFeed
    total++
    if (total >= start && candidates.length <= TOOL_OUTPUT_MAX_LINES) candidates.push(text.slice(from, to))
    from = to + 1
  }
  return { total, candidates }
}

/** The part of a file that one `read` shows, with a note on how to go on. `offset` counts lines from 1. */
export function pagedTextRead(path: string, text: string, offset = 1, limit = Infinity): string {
  if (text === '') return '(empty file)'
  const start = Math.max(1, Math.trunc(offset))
  const { total, candidates } = scanLines(text, start)
  if (start > total) throw invalidToolInput(`Offset ${start} is beyond end of file (${total} lines total)`)

  const wanted = candidates.slice(0, Math.max(1, Math.trunc(limit)))
  const count = countFitting(wanted)
  if (count === 0) {
    const size = formatByteSize(Buffer.byteLength(wanted[0]!))
    return `[Line ${start} is ${size}, over the ${BYTE_LIMIT_LABEL} limit. Use bash: sed -n '${start}p' ${path} | head -c ${TOOL_OUTPUT_MAX_BYTES}]`
  }

  const shown = wanted.slice(0, count).join('\n')
  const end = start + count - 1
  const toContinue = `Use offset=${end + 1} to continue.`
  if (count < wanted.length) {
    const reason = count < TOOL_OUTPUT_MAX_LINES ? ` (${BYTE_LIMIT_LABEL} limit)` : ''
    return `${shown}\n\n[Showing lines ${start}-${end} of ${total}${reason}. ${toContinue}]`
  }
  const left = total - end
  if (left > 0) return `${shown}\n\n[${left} more ${left === 1 ? 'line' : 'lines'} in file. ${toContinue}]`
  return text.endsWith('\n') ? `${shown}\n` : shown
}
