/*
 * Turns a checked snapshot into the lines that the agent reads, and tells how the page's text
 * differs before and after an action. Labels, values and error messages are squeezed onto one line
 * and cut, so that none can break the line format. An error line is written and found again by one
 * shared prefix.
 */
import type { PreviewElement, PreviewSnapshot } from './preview-snapshot.ts'

export const NO_VISIBLE_TEXT = '(no visible text)'

function oneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}

function quoted(text: string, maxLength: number): string {
  const line = oneLine(text)
  // The ellipsis counts towards the limit: at 80, a longer text keeps 79 characters. Quotes inside
  // are escaped, so the end of a label stays clear.
  return JSON.stringify(line.length > maxLength ? `${line.slice(0, maxLength - 1)}…` : line)
}

export function previewElementLine(element: PreviewElement): string {
  const { ref, role, tag, rect, disabled, checked, selected } = element
  // What is typed into a password field is blanked here, before the label can fall back to it.
  const value = /password/i.test(element.type ?? '') ? '' : element.value
  const label = element.name || element.text || value
  const states = [
    disabled && 'disabled',
    checked !== undefined && (checked ? 'checked' : 'unchecked'),
    selected !== undefined && (selected ? 'selected' : 'unselected'),
  ].filter(Boolean)
  const [x, y, width, height] = [rect.x, rect.y, rect.width, rect.height].map(Math.round)
  return [
    `- ${ref} ${role || tag || 'element'}`,
    label && quoted(label, 80),
    states.length > 0 && `[${states.join(', ')}]`,
    `at x=${x} y=${y} w=${width} h=${height}`,
    value && `value=${quoted(value, 48)}`,
  ]
    .filter(Boolean)
    .join(' ')
}

export function previewSnapshotText(snapshot: PreviewSnapshot): string {
  const { viewport, url, elements, elementsTruncated, visibleText, visibleTextTruncated } = snapshot
  // Optional lines are spread in, since filtering out empty strings would also drop the blank
  // lines between the parts.
  return [
    `Preview snapshot: ${Math.round(viewport.width)}x${Math.round(viewport.height)}`,
    ...(url ? [`URL: ${url}`] : []),
    '',
    'Interactive elements:',
    elements.map(previewElementLine).join('\n') || '(none found)',
    ...(elementsTruncated ? [`…(more elements; only the first ${elements.length} are listed)`] : []),
    '',
    'Visible text:',
    visibleText.trim() || NO_VISIBLE_TEXT,
    ...(visibleTextTruncated ? ['…(visible text truncated)'] : []),
  ].join('\n')
}

const PAGE_ERROR = 'Uncaught in the page: '

/** Of an error that an action has caused: the page may look as before. */
export const pageErrorLine = (message: string) => `${PAGE_ERROR}${oneLine(message).slice(0, 300)}`

export function pageErrorIn(text: string): string | undefined {
  return text
    .split('\n')
    .find((line) => line.startsWith(PAGE_ERROR))
    ?.slice(PAGE_ERROR.length)
}

function sentences(text: string): string[] {
  // The lookbehind keeps the mark with its sentence, and "3.5" stays whole because no space
  // follows its point.
  return text
    .split(/(?<=[.!?])\s|\n/)
    .map(oneLine)
    .filter(Boolean)
}

/** What an action did to the page, so that the agent needs no new snapshot after each. */
export function visibleTextChange(before: string, after: string): string {
  if (oneLine(before) === oneLine(after)) return 'Visible text did not change.'
  const old = new Set(sentences(before))
  const added = sentences(after).filter((sentence) => !old.has(sentence))
  // Text that was only removed, reordered or repeated adds no new sentence.
  if (added.length === 0) return 'Visible text changed.'
  return `Visible text changed. New text: ${added.slice(0, 3).join(' | ').slice(0, 240)}`
}
