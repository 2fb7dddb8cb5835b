/*
 * Turns a live element into a plain description for finding it in the app's source, and into the
 * short label the picker shows beside its frame. One ordered table of selectors gives both the
 * role and the everyday word, while the name, text, selector path and markup are each worked out
 * by a helper of their own. Values of password fields are left out of both the attributes and the
 * markup. Everything is read from the page in one synchronous pass; only the source lookup, which
 * comes last, is awaited.
 */
import { componentSource } from './component-source.ts'

/**
 * The description keeps one character more than this, so 901 characters tell a reader that the
 * text went on.
 */
const TEXT_LIMIT = 900
const HTML_LIMIT = 2500
const ANCESTORS = 9

const STYLES = [
  'display',
  'position',
  'width',
  'height',
  'margin',
  'padding',
  'gap',
  'flex-direction',
  'justify-content',
  'align-items',
  'grid-template-columns',
  'color',
  'background-color',
  'background-image',
  'border',
  'border-radius',
  'box-shadow',
  'font-family',
  'font-size',
  'font-weight',
  'line-height',
  'letter-spacing',
  'text-align',
  'opacity',
]

/** What an element is: to assistive technology, and in a word that anyone knows. */
const KINDS: [selector: string, role: string | null, word: string][] = [
  ['button, summary, input:is([type=button], [type=submit], [type=reset])', 'button', 'button'],
  ['a[href]', 'link', 'link'],
  ['input[type=checkbox]', 'checkbox', 'checkbox'],
  ['input[type=radio]', 'radio', 'choice'],
  ['input[type=range]', 'slider', 'slider'],
  ['select', 'combobox', 'menu'],
  ['input, textarea', 'textbox', 'field'],
  ['h1, h2, h3, h4, h5, h6', 'heading', 'heading'],
  ['img', 'img', 'picture'],
  ['svg, canvas', null, 'picture'],
  ['ul, ol', 'list', 'list'],
  ['li', 'listitem', 'list item'],
  ['nav', 'navigation', 'navigation'],
  ['table', 'table', 'table'],
  ['dialog', 'dialog', 'dialog'],
  [':not(:has(*))', null, 'text'],
  ['*', null, 'area'],
]

function textOf(element: Element | null | undefined): string {
  // biome-ignore lint/performance/useDomNodeTextContent: only what can be seen counts.
  return (element instanceof HTMLElement ? element.innerText : (element?.textContent ?? '')).trim()
}

/**
 * The first match wins, so narrow selectors must stand before broad ones: a checkbox also matches
 * `input`. The closing `*` matches whatever is left, which is why the result can't be undefined.
 */
const kindOf = (element: Element) => KINDS.find(([selector]) => element.matches(selector))!

function nameOf(element: Element): string | null {
  const labels = element.getAttribute('aria-labelledby')?.split(/\s+/) ?? []
  // In order of preference. Sources that are missing or blank give null or an empty string, and
  // the search below passes over both.
  const named = [
    labels.map((id) => textOf(document.getElementById(id))).join(' '),
    element.getAttribute('aria-label'),
    element.getAttribute('alt'),
    textOf((element as HTMLInputElement).labels?.[0]),
    element.getAttribute('title'),
    element.getAttribute('placeholder'),
    element.matches('button, a, summary, h1, h2, h3, h4, h5, h6') ? textOf(element) : null,
  ]
  return named.find((name) => name?.trim()) ?? null
}

function shortName(element: Element): string {
  const id = element.id && `#${CSS.escape(element.id)}`
  const classes = [...element.classList].slice(0, 3).map((name) => `.${CSS.escape(name)}`)
  return element.localName + id + classes.join('')
}

/**
 * Nearest first and without the element itself; callers rely on this order.
 */
function* ancestorsOf(element: Element): Generator<Element> {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) yield parent
}

function selectorOf(element: Element): string {
  const steps: string[] = []
  for (const each of [element, ...ancestorsOf(element)]) {
    // An id that occurs twice can't anchor the path, so such an element gets an ordinary step and
    // the climb goes on.
    if (each.id && document.querySelectorAll(`#${CSS.escape(each.id)}`).length === 1) {
      steps.unshift(`#${CSS.escape(each.id)}`)
      break
    }
    // The root has no parent element, so this is empty and its step is just `html`.
    const alike = [...(each.parentElement?.children ?? [])].filter(
      (other) => other.localName === each.localName,
    )
    // Positions count from 1 among siblings of the same tag: the second of three `li` under `#menu
    // > ul` gives `#menu > ul > li:nth-of-type(2)`.
    steps.unshift(
      alike.length > 1 ? `${each.localName}:nth-of-type(${alike.indexOf(each) + 1})` : each.localName,
    )
  }
  return steps.join(' > ')
}

/** What a person types into a password field is nobody's business, and some frameworks mirror it here. */
const isSecret = (owner: Element, name: string) => name === 'value' && owner.matches('[type=password]')

function htmlOf(element: Element): string {
  // A copy in a document that loads and runs nothing.
  const copy = document.implementation.createHTMLDocument().importNode(element, true)
  // `querySelectorAll` finds only descendants, so the copy itself is added. This must come before
  // the cut, which works on the finished string and may end inside a tag.
  for (const field of [copy, ...copy.querySelectorAll('[value]')])
    if (isSecret(field, 'value')) field.removeAttribute('value')
  return copy.outerHTML.slice(0, HTML_LIMIT)
}

export function labelOf(element: Element): string {
  const [, , word] = kindOf(element)
  // Quotes at either end go because the label adds its own.
  const name = (nameOf(element) || textOf(element) || element.id)
    .replace(/\s+/g, ' ')
    .replace(/^[\s“"]+|[\s”"]+$/g, '')
  // A name of 81 characters becomes 79 and an ellipsis, 80 in all; one of exactly 80 stays whole.
  const short = name.length > 80 ? `${name.slice(0, 79)}…` : name
  return short ? `${word} “${short}”` : word
}

/** All that helps the assistant to find this element in the app's source. */
export async function describeElement(element: Element) {
  const { x, y, width, height } = element.getBoundingClientRect()
  // This object is live, so its values are copied out below before anything is awaited.
  const style = getComputedStyle(element)
  return {
    label: labelOf(element),
    tagName: element.tagName,
    role: element.getAttribute('role') ?? kindOf(element)[1],
    accessibleName: nameOf(element),
    text: textOf(element).slice(0, TEXT_LIMIT + 1),
    id: element.id || null,
    classes: [...element.classList],
    selector: selectorOf(element),
    ancestry: [...ancestorsOf(element)].slice(0, ANCESTORS).map(shortName),
    boundingRect: { x, y, width, height },
    computedStyles: Object.fromEntries(STYLES.map((name) => [name, style.getPropertyValue(name)])),
    attributes: Object.fromEntries(
      [...element.attributes]
        .filter(({ name }) => !isSecret(element, name))
        .map(({ name, value }) => [name, value]),
    ),
    outerHTML: htmlOf(element),
    componentSourceHint: await componentSource(element),
  }
}
