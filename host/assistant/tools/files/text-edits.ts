import { invalidToolInput } from '../guest-tool.ts'

export interface TextEdit {
  oldText: string
  newText: string
}

interface Range {
  start: number
  end: number
}

const BYTE_ORDER_MARK = '\ufeff'

/** Characters that a model tends to write for one another, by the plain one that stands for each class. */
const LOOKALIKE_CHARACTER_CLASSES: [plain: string, others: RegExp][] = [
  ["'", /[\u2018-\u201b]/g],
  ['"', /[\u201c-\u201f]/g],
  ['-', /[\u2010-\u2015\u2212]/g],
  [' ', /[\u00a0\u2002-\u200a\u202f\u205f\u3000]/g],
]

function withLineFeeds(text: string): string {
  return text.replace(/\r\n?/g, '\n')
}

/** Two matches are enough to know that a text is not unique. */
function firstTwoMatches(text: string, wanted: string): Range[] {
  const matches: Range[] = []
  while (matches.length < 2) {
    const start = text.indexOf(wanted, matches.at(-1)?.end ?? 0)
    if (start === -1) break
    matches.push({ start, end: start + wanted.length })
  }
  return matches
}

/** Without trailing whitespace and look-alikes. Every character that stays keeps its line and column. */
function simplify(text: string): string {
  const trimmed = text
    .split('\n')
    .map((line) => line.trimEnd())
    .join('\n')
  return LOOKALIKE_CHARACTER_CLASSES.reduce(
    (result, [plain, others]) => result.replace(others, plain),
    trimmed,
  )
}

/** The position in `text` that has the line and column of `position` in `simplified`. */
function originalPosition(text: string, simplified: string, position: number): number {
  const linesBefore = simplified.slice(0, position).split('\n')
  const column = linesBefore.pop()!.length
  const lineStart = linesBefore.reduce((start) => text.indexOf('\n', start) + 1, 0)
  return lineStart + column
}

function findEditTarget(text: string, oldText: string): Range[] {
  const exact = firstTwoMatches(text, oldText)
  if (exact.length > 0 || oldText.trim() === '') return exact
  const simplified = simplify(text)
  return firstTwoMatches(simplified, simplify(oldText)).map(({ start, end }) => ({
    start: originalPosition(text, simplified, start),
    end: originalPosition(text, simplified, end),
  }))
}

function onlyTarget(path: string, text: string, oldText: string, label: string): Range {
  if (oldText === '') throw invalidToolInput(`oldText must not be empty in ${path}.`)
  const [target, another] = findEditTarget(text, oldText)
  if (!target) {
    throw invalidToolInput(
      `Could not find ${label} in ${path}. The old text must match exactly including all whitespace and newlines.`,
    )
  }
  if (another) {
    throw invalidToolInput(
      `Found several occurrences of ${label} in ${path}. The text must be unique. Please provide more context to make it unique.`,
    )
  }
  return target
}

/** The file's content after all edits, each matched against the original. `path` only names it in failures. */
export function applyTextEdits(path: string, content: string, edits: readonly TextEdit[]): string {
  const mark = content.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : ''
  const usesCrlf = content[content.indexOf('\n') - 1] === '\r'
  const body = withLineFeeds(content.slice(mark.length))

  const replacements = edits
    .map(({ oldText, newText }, index) => ({
      ...onlyTarget(path, body, withLineFeeds(oldText), edits.length === 1 ? 'the text' : `edits[${index}]`),
      newText: withLineFeeds(newText),
      index,
    }))
    .sort((a, b) => a.start - b.start)

  let result = ''
  let previous = { end: 0, index: -1 }
  for (const replacement of replacements) {
    if (replacement.start < previous.end) {
      throw invalidToolInput(
        `edits[${previous.index}] and edits[${replacement.index}] overlap in ${path}. Merge them into one edit or target disjoint regions.`,
      )
    }
    result += body.slice(previous.end, replacement.start) + replacement.newText
    previous = replacement
  }
  result += body.slice(previous.end)

  if (result === body) {
    throw invalidToolInput(
      `No changes made to ${path}. The replacement produced identical content; check that newText differs from oldText.`,
    )
  }
  return mark + (usesCrlf ? result.replaceAll('\n', '\r\n') : result)
}
