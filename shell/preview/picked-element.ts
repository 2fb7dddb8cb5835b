/*
 * Turns whatever a page says about an element into a bounded record, a short name and a prompt.
 * `sanitizePickedElement` is the gate: it builds a new object from known members, each passed
 * through a helper that returns undefined for what it can't use, and then drops those that are
 * undefined. The prompt builder runs its input through that gate itself, while the label builder
 * takes a typed element and cleans just the members it shows. Nothing here throws on a wrong type;
 * a value that is no plain object gives null.
 */
import { chatTexts } from '../chat/texts.ts'

/** An element of the running app as its page describes it, cleaned and cut. Members stand in prompt order. */
export interface PickedElement {
  label: string
  tagName: string
  role?: string | null
  accessibleName?: string | null
  text?: string
  id?: string | null
  classes?: string[]
  selector?: string
  ancestry?: string[]
  boundingRect?: { x: number; y: number; width: number; height: number }
  computedStyles?: Record<string, string>
  attributes?: Record<string, string>
  outerHTML?: string
  componentSourceHint?: {
    file?: string
    line?: number
    column?: number
    componentStack?: string[]
  } | null
}

/**
 * The longest each string may be, counted as JavaScript counts string length and including the
 * ellipsis of a cut one. How many entries a list or map may have is set where it is cleaned.
 */
export const PICKED_ELEMENT_LIMITS = {
  label: 160,
  tagName: 64,
  role: 80,
  accessibleName: 240,
  text: 900,
  id: 160,
  className: 100,
  selector: 700,
  ancestryItem: 260,
  outerHTML: 2500,
  attrKey: 80,
  attrValue: 220,
  styleKey: 80,
  styleValue: 160,
  sourceFile: 500,
  componentName: 120,
} as const

const LIMITS = PICKED_ELEMENT_LIMITS
/**
 * Shorter than the limit for a whole label, since this part is shown in quotes after the tag name.
 */
const LABEL_PART = 80

type Loose = Record<string, unknown>

function isPlainObject(value: unknown): value is Loose {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/**
 * Numbers and booleans are accepted as text. White space is collapsed before the length is
 * measured, so line breaks and indentation don't use up the limit, and a blank string counts as
 * absent.
 */
function clean(value: unknown, limit: number): string | undefined {
  if (typeof value !== 'string' && typeof value !== 'number' && typeof value !== 'boolean') return undefined
  const text = String(value).replace(/\s+/g, ' ').trim()
  if (text === '') return undefined
  return text.length > limit ? `${text.slice(0, limit - 1)}…` : text
}

/**
 * Null tells that the page gave no value, and it stays in the record. Undefined, for a blank or
 * unusable value, makes the member disappear.
 */
function cleanOrNull(value: unknown, limit: number): string | null | undefined {
  return value === undefined || value === null ? null : clean(value, limit)
}

/**
 * Unusable items are filtered out before the cut, so they don't displace good ones. An empty
 * result is undefined rather than an empty list.
 */
function cleanList(value: unknown, count: number, limit: number): string[] | undefined {
  if (!Array.isArray(value)) return undefined
  const items = value.map((item) => clean(item, limit)).filter((item) => item !== undefined)
  return items.length === 0 ? undefined : items.slice(0, count)
}

/**
 * Stops reading once `count` entries are kept; skipped ones don't count. Two keys that become
 * equal when cleaned or cut share one entry, and the later value wins.
 */
function cleanMap(
  value: unknown,
  count: number,
  keyLimit: number,
  valueLimit: number,
): Record<string, string> | undefined {
  if (!isPlainObject(value)) return undefined
  const kept = new Map<string, string>()
  for (const [key, entry] of Object.entries(value)) {
    if (kept.size === count) break
    const cleanKey = clean(key, keyLimit)
    const cleanEntry = clean(entry, valueLimit)
    if (cleanKey !== undefined && cleanEntry !== undefined) kept.set(cleanKey, cleanEntry)
  }
  return kept.size === 0 ? undefined : Object.fromEntries(kept)
}

/**
 * Rounds to hundredths, so 10.126 becomes 10.13. All four sides must be finite numbers, or there
 * is no rectangle: a partial one would mislead about place and size.
 */
function cleanRect(value: unknown): PickedElement['boundingRect'] {
  if (!isPlainObject(value)) return undefined
  const [x, y, width, height] = [value.x, value.y, value.width, value.height].map(
    (side) => Math.round(Number(side) * 100) / 100,
  ) as [number, number, number, number]
  return [x, y, width, height].every(Number.isFinite) ? { x, y, width, height } : undefined
}

/**
 * For lines and columns, which count from 1. Zero and negative numbers are refused, but 0.4, which
 * would round to 0, becomes 1.
 */
function positiveWhole(value: unknown): number | undefined {
  const number = Number(value)
  return Number.isFinite(number) && number > 0 ? Math.max(1, Math.round(number)) : undefined
}

/**
 * Keeps an explicit null apart from a hint that is malformed or has nothing usable left, which is
 * undefined and so leaves the record.
 */
function cleanSource(value: unknown): PickedElement['componentSourceHint'] {
  if (value === null) return null
  if (!isPlainObject(value)) return undefined
  const hint = withoutAbsent({
    file: clean(value.file, LIMITS.sourceFile),
    line: positiveWhole(value.line),
    column: positiveWhole(value.column),
    componentStack: cleanList(value.componentStack, 12, LIMITS.componentName),
  })
  return Object.keys(hint).length === 0 ? undefined : hint
}

/**
 * Drops undefined members but keeps null ones, and preserves their order. The cast holds only if
 * the members that may be undefined are optional in `T`.
 */
function withoutAbsent<T extends object>(value: T): T {
  return Object.fromEntries(Object.entries(value).filter(([, member]) => member !== undefined)) as T
}

/**
 * The order of members here is the order in which they appear in the prompt. `label` and `tagName`
 * are required by the type and so have fallbacks; a new member must be added here or it will never
 * get through.
 */
export function sanitizePickedElement(value: unknown): PickedElement | null {
  if (!isPlainObject(value)) return null
  return withoutAbsent<PickedElement>({
    label: clean(value.label, LIMITS.label) ?? 'element',
    tagName: clean(value.tagName, LIMITS.tagName) ?? 'ELEMENT',
    role: cleanOrNull(value.role, LIMITS.role),
    accessibleName: cleanOrNull(value.accessibleName, LIMITS.accessibleName),
    text: clean(value.text, LIMITS.text),
    id: cleanOrNull(value.id, LIMITS.id),
    classes: cleanList(value.classes, 16, LIMITS.className),
    selector: clean(value.selector, LIMITS.selector),
    ancestry: cleanList(value.ancestry, 9, LIMITS.ancestryItem),
    boundingRect: cleanRect(value.boundingRect),
    computedStyles: cleanMap(value.computedStyles, 24, LIMITS.styleKey, LIMITS.styleValue),
    attributes: cleanMap(value.attributes, 28, LIMITS.attrKey, LIMITS.attrValue),
    outerHTML: clean(value.outerHTML, LIMITS.outerHTML),
    componentSourceHint: cleanSource(value.componentSourceHint),
  })
}

/**
 * Prefers the page's own label. Without one, the first usable of accessible name, text and id is
 * quoted after the tag: BUTTON with the text Save gives button “Save”. With none of them the tag
 * stands alone.
 */
export function pickedElementLabel(element: PickedElement | null | undefined): string {
  if (!element) return chatTexts.selectedElement
  const label = clean(element.label, LIMITS.label)
  if (label !== undefined) return label
  const tag = (clean(element.tagName, LIMITS.tagName) ?? 'element').toLowerCase()
  const name =
    clean(element.accessibleName, LABEL_PART) ??
    clean(element.text, LABEL_PART) ??
    clean(element.id, LABEL_PART)
  return name === undefined ? tag : `${tag} “${name}”`
}

/** Tells the agent which element the person means. The element's text comes from the app and may say anything. */
export function withSelectedElement(text: string, value: unknown): string {
  const element = sanitizePickedElement(value)
  if (element === null) return text
  // The same JSON value, but no text of the app can close the block and go on as the person's request.
  const json = JSON.stringify(element, null, 2).replaceAll('</selected_element', '<\\/selected_element')
  // The request comes last and unaltered, after the block is closed, so that the metadata reads as
  // context and not as part of what was asked.
  return [
    'The user selected this visible element in the generated app before sending the message. When the user says “this”, “that”, or “it”, treat it as this element. Use the metadata to locate and edit the source files under /workspace. Do not mutate the live DOM.',
    '',
    '<selected_element>',
    json,
    '</selected_element>',
    '',
    'User request:',
    text,
  ].join('\n')
}
