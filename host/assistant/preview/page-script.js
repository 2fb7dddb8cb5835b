// Runs in the app's page, anew for every call. All that lasts between calls is `__quorlinPreviewRefs`.
// biome-ignore-all lint/performance/useDomNodeTextContent: the agent is told what a person sees.

const MAX_ELEMENTS = 120
const MAX_NEW_ELEMENTS = 20
const MAX_VISIBLE_TEXT = 6000
const MAX_NAME = 140
const MAX_TEXT = 120
const MAX_VALUE = 160
const MAX_SELECTOR_STEPS = 6

const CONTROLS = 'a[href], button, input:not([type="hidden"]), textarea, select, summary'
const INTERACTIVE = [
  CONTROLS,
  '[role], [tabindex]:not([tabindex="-1"]), [contenteditable=""], [contenteditable="true"]',
].join(', ')

const TAG_ROLES = { button: 'button', textarea: 'textbox', select: 'combobox', summary: 'button' }
const INPUT_ROLES = {
  checkbox: 'checkbox',
  radio: 'radio',
  range: 'slider',
  button: 'button',
  submit: 'button',
  reset: 'button',
  file: 'file',
}
/** Inputs that ignore inserted text. */
const PICKER_TYPES = ['date', 'time', 'datetime-local', 'month', 'week', 'color', 'range']

const tagOf = (element) => element.tagName.toLowerCase()
const isField = (element) => ['input', 'textarea', 'select'].includes(tagOf(element))
const isToggle = (element) => ['checkbox', 'radio'].includes(inputType(element))

/** Also from open shadow roots, where web components such as Material's keep their controls and dialogs. */
function* elementsMatching(selector, root = document) {
  for (const element of root.querySelectorAll('*')) {
    if (element.matches(selector)) yield element
    if (element.shadowRoot) yield* elementsMatching(selector, element.shadowRoot)
  }
}

/** The node and all that it is shown in, through slots and out of shadow roots. */
function* shownIn(node) {
  for (; node; node = node.assignedSlot ?? node.parentNode ?? node.host) yield node
}

function renderedText(element) {
  if (!element) return ''
  const own = element.innerText || element.textContent
  if (own.trim() !== '') return own
  // The button inside a web component shows what the page has put into its slots.
  const slotted = [...element.querySelectorAll('slot')].flatMap((slot) =>
    slot.assignedNodes({ flatten: true }),
  )
  return slotted.map((node) => node.textContent).join('')
}

function inputType(element) {
  return tagOf(element) === 'input' ? (element.getAttribute('type') || 'text').toLowerCase() : ''
}

/** Every reading of a value goes through here, so that a typed password leaves the page nowhere. */
function shownValue(element) {
  return inputType(element) === 'password' ? undefined : element.value
}

function compact(text, max) {
  const line = String(text ?? '')
    .replace(/\s+/g, ' ')
    .trim()
  return line.length > max ? `${line.slice(0, max - 1)}…` : line
}

/** Charts measure their labels there, and leave the last one behind, also when the app crashes. */
const isBeyondPage = ({ parentElement, offsetTop, offsetHeight, offsetLeft, offsetWidth }) =>
  parentElement === document.body && (offsetTop + offsetHeight < 0 || offsetLeft + offsetWidth < 0)

/** What a person sees of the element's `text`: of a drop-down the chosen option, not the list behind it. */
function seenText(element, text) {
  if (isBeyondPage(element)) return ''
  if (element.matches('select:not([multiple])') && element.size <= 1)
    return element.selectedOptions[0]?.text ?? ''
  let result = ''
  let from = 0
  // Part after part, since the words of a list may stand elsewhere too.
  for (const part of element === document.body || element.querySelector('select') ? element.children : []) {
    const partText = getComputedStyle(part).display === 'none' ? '' : (part.innerText?.trim() ?? '')
    const at = partText === '' ? -1 : text.indexOf(partText, from)
    if (at === -1) continue
    result += text.slice(from, at) + seenText(part, partText)
    from = at + partText.length
  }
  return result + text.slice(from)
}

/** What web components show of their own, which the text of the page leaves out. */
function* componentTexts(root) {
  for (const { shadowRoot } of root.querySelectorAll('*')) {
    if (!shadowRoot) continue
    for (const node of shadowRoot.childNodes) {
      if (node instanceof Text) yield node.data
      else if (node instanceof HTMLElement && node.checkVisibility()) yield seenText(node, node.innerText)
    }
    yield* componentTexts(shadowRoot)
  }
}

/** What Vite lays over the page when a module can't be built; its list of calls helps nobody. */
function buildError() {
  const overlay = document.querySelector('vite-error-overlay')?.shadowRoot
  return [...(overlay?.querySelectorAll('.message, .file, .frame') ?? [])]
    .map((part) => part.textContent)
    .join('\n')
}

/** What the browser's bubble says over the first field that keeps a form from being sent. */
function refusedField() {
  const field = document.querySelector(':focus:user-invalid')
  return field && !field.form?.noValidate ? `${nameOf(field)}: ${field.validationMessage}\n` : ''
}

function pageText() {
  const error = buildError().trim()
  if (error !== '') return error
  const { body } = document
  const texts = body ? [seenText(body, body.innerText), ...componentTexts(body)] : []
  // First, since a long text is cut.
  return (refusedField() + texts.filter((text) => text.trim() !== '').join('\n'))
    .replace(/[ \t]+/g, ' ')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

function isVisible({ element, box }) {
  if (box.width <= 0 || box.height <= 0 || box.bottom < 0 || box.right < 0) return false
  if (box.top > window.innerHeight || box.left > window.innerWidth) return false
  // What a closed <details> hides has a box and a style as if it were shown.
  if (!element.checkVisibility({ visibilityProperty: true })) return false
  // Component libraries draw a checkbox themselves, and lay the real one over it without opacity.
  return Number(getComputedStyle(element).opacity) !== 0 || isToggle(element)
}

const OPEN_DIALOG = 'dialog[open], [role="dialog"], [role="alertdialog"], [aria-modal="true"]'

function deepestAt(x, y) {
  let hit = document.elementFromPoint(x, y)
  for (;;) {
    const inner = hit?.shadowRoot?.elementFromPoint(x, y)
    if (!inner || !hit.shadowRoot.contains(inner)) return hit
    hit = inner
  }
}

/**
 * Whether an open dialog keeps a person from clicking this element. Lists that a dialog opens lie outside it in the
 * document and above it on the screen, so what counts is what a click there would meet.
 */
function isBehindDialog(element, dialog) {
  if (!dialog || shownIn(element).some((node) => node === dialog)) return false
  const { x, y } = centreOf(boxOf(element))
  const reached = [element, ...(element.labels ?? [])]
  return !shownIn(deepestAt(x, y)).some((node) => reached.includes(node))
}

function openDialog() {
  return [...elementsMatching(OPEN_DIALOG)].findLast((element) =>
    isVisible({ element, box: element.getBoundingClientRect() }),
  )
}

function roleOf(element) {
  const tag = tagOf(element)
  if (element.getAttribute('role')) return element.getAttribute('role')
  if (tag === 'input') return INPUT_ROLES[inputType(element)] ?? 'textbox'
  return tag === 'a' && element.hasAttribute('href') ? 'link' : (TAG_ROLES[tag] ?? tag)
}

function* possibleNames(element) {
  const root = element.getRootNode()
  const labelIds = element.getAttribute('aria-labelledby')?.split(/\s+/) ?? []
  yield labelIds.map((id) => compact(renderedText(root.getElementById(id)), MAX_TEXT)).join(' ')
  yield element.getAttribute('aria-label')
  if (isField(element)) {
    if (element.id) yield renderedText(root.querySelector(`label[for="${CSS.escape(element.id)}"]`))
    yield renderedText(element.closest('label') ?? root.host?.labels?.[0])
    yield element.getAttribute('placeholder')
    yield element.getAttribute('name')
  }
  yield element.getAttribute('alt')
  yield element.getAttribute('title')
  yield renderedText(element) || shownValue(element)
}

function nameOf(element) {
  return (
    possibleNames(element)
      .map((name) => compact(name, MAX_NAME))
      .find(Boolean) ?? ''
  )
}

function textOf(element) {
  if (!isField(element)) return renderedText(element)
  if (tagOf(element) === 'select') return element.selectedOptions[0]?.text || element.value
  return shownValue(element) || element.getAttribute('placeholder')
}

function selectorStep(element) {
  const tag = tagOf(element)
  const attribute = ['data-testid', 'data-test', 'name'].find((name) => element.hasAttribute(name))
  if (attribute) return `${tag}[${attribute}="${element.getAttribute(attribute).replaceAll('"', '\\"')}"]`
  const alike = [...element.parentElement.children].filter(({ tagName }) => tagName === element.tagName)
  return alike.length > 1 ? `${tag}:nth-of-type(${alike.indexOf(element) + 1})` : tag
}

function selectorOf(element) {
  // Not `element.id`: in a form that is the field named "id".
  const id = element.getAttribute('id')
  if (id) return `#${CSS.escape(id)}`
  const steps = []
  for (
    let step = element;
    step.parentElement && steps.length < MAX_SELECTOR_STEPS;
    step = step.parentElement
  ) {
    steps.unshift(selectorStep(step))
  }
  return steps.join(' > ')
}

function statesOf(element) {
  const states = {}
  if ('disabled' in element) states.disabled = Boolean(element.disabled)
  if (isToggle(element)) states.checked = element.checked
  if ('selected' in element) states.selected = Boolean(element.selected)
  if (element.hasAttribute('aria-disabled'))
    states.disabled = element.getAttribute('aria-disabled') === 'true'
  const value = isField(element) ? shownValue(element) : undefined
  if (value !== undefined) states.value = compact(value, MAX_VALUE)
  return states
}

function wholeRect(box) {
  return Object.fromEntries(Object.entries(box.toJSON()).map(([side, length]) => [side, Math.round(length)]))
}

function elementRecord({ element, box }, ref) {
  return {
    ref,
    tag: tagOf(element),
    type: inputType(element) || undefined,
    role: roleOf(element),
    name: nameOf(element),
    text: compact(textOf(element), MAX_TEXT),
    rect: wholeRect(box),
    selector: selectorOf(element),
    ...statesOf(element),
  }
}

/** In reading order. */
function usableElements() {
  const dialog = openDialog()
  return [...elementsMatching(INTERACTIVE)]
    .map((element) => ({ element, box: element.getBoundingClientRect() }))
    .sort((a, b) => a.box.top - b.box.top || a.box.left - b.box.left)
    .values()
    .filter((candidate) => isVisible(candidate) && !isBehindDialog(candidate.element, dialog))
}

/** Gives each element that has none the next free ref. */
function addToRefs(refs, shown) {
  const known = new Map(refs.entries().map(([ref, element]) => [element, ref]))
  return shown.map((candidate) => {
    const ref = known.get(candidate.element) ?? `e${refs.size + 1}`
    refs.set(ref, candidate.element)
    return elementRecord(candidate, ref)
  })
}

/** Whether a control is for something else now: React keeps a button when "Delete" becomes "Delete it?". */
function isRenamed(element, oldName) {
  if (!element.matches(CONTROLS)) return false
  const name = nameOf(element)
  // A field without a label goes by what has been typed into it.
  const isTyped = isField(element) && name === compact(shownValue(element), MAX_NAME)
  return name !== oldName && !isTyped
}

/** What can be used since the latest snapshot, whose refs stay valid. `names` has the name that each ref had. */
function newElements(names) {
  const refs = window.__quorlinPreviewRefs
  if (!refs) return []
  const oldNames = new Map(refs.entries().map(([ref, element]) => [element, names[ref]]))
  const found = usableElements().filter(
    ({ element }) => !oldNames.has(element) || isRenamed(element, oldNames.get(element)),
  )
  return addToRefs(refs, found.take(MAX_NEW_ELEMENTS).toArray())
}

function snapshot() {
  const found = usableElements()
    .take(MAX_ELEMENTS + 1)
    .toArray()
  const shown = found.slice(0, MAX_ELEMENTS)
  window.__quorlinPreviewRefs = new Map()
  const elements = addToRefs(window.__quorlinPreviewRefs, shown)
  const text = pageText()
  return {
    url: location.href,
    title: document.title,
    viewport: {
      width: window.innerWidth,
      height: window.innerHeight,
      devicePixelRatio: window.devicePixelRatio || 1,
    },
    visibleText: text.slice(0, MAX_VISIBLE_TEXT),
    visibleTextTruncated: text.length > MAX_VISIBLE_TEXT,
    elements,
    elementsTruncated: found.length > shown.length,
  }
}

function canScroll(element, vertical) {
  const { overflowX, overflowY } = getComputedStyle(element)
  const overflows = vertical
    ? element.scrollHeight > element.clientHeight
    : element.scrollWidth > element.clientWidth
  return overflows && ['auto', 'scroll', 'overlay'].includes(vertical ? overflowY : overflowX)
}

/** The innermost panel at the centre of the view that scrolls this way, else the page. */
function scrollTarget(vertical) {
  let element = document.elementFromPoint(window.innerWidth / 2, window.innerHeight / 2)
  while (element && element !== document.body && element !== document.documentElement) {
    if (canScroll(element, vertical)) return element
    element = element.assignedSlot ?? element.parentElement ?? element.getRootNode().host
  }
  return document.scrollingElement ?? document.documentElement
}

function scroll(direction, amount) {
  const vertical = direction === 'up' || direction === 'down'
  const distance = direction === 'up' || direction === 'left' ? -amount : amount
  const target = scrollTarget(vertical)
  const position = () => ({ x: target.scrollLeft, y: target.scrollTop })
  const before = position()
  target.scrollBy({ [vertical ? 'top' : 'left']: distance, behavior: 'instant' })
  return { direction, amount, before, after: position() }
}

function attachedElement(ref) {
  const element = window.__quorlinPreviewRefs?.get(ref)
  return element?.isConnected ? element : null
}

function elementInView(ref) {
  const element = attachedElement(ref)
  if (!element) throw new Error('Preview ref is stale; take a new snapshot.')
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
  if (isBehindDialog(element, openDialog()))
    throw new Error(
      'A dialog lies over this element. Use or close the dialog first, then take a new snapshot.',
    )
  return element
}

function boxOf(element) {
  const { x, y, width, height } = element.getBoundingClientRect()
  return { x, y, width, height }
}

/** A checkbox that is clipped to one pixel, as Carbon's are, is clicked by its label. */
function clickTarget(element) {
  return (isToggle(element) && boxOf(element).width <= 1 && element.labels[0]) || element
}

/** The centre of a box, or what of the view is nearest to it. */
function centreOf({ x, y, width, height }) {
  const within = (position, size) => Math.min(size - 1, Math.max(1, position))
  return { x: within(x + width / 2, window.innerWidth), y: within(y + height / 2, window.innerHeight) }
}

function pointForRef(ref) {
  const rect = boxOf(clickTarget(elementInView(ref)))
  if (rect.width <= 0 || rect.height <= 0) throw new Error('Preview ref is not visible.')
  return { ...centreOf(rect), rect }
}

function dispatchChange(ref) {
  const element = attachedElement(ref)
  for (const type of ['input', 'change'])
    element?.dispatchEvent(new Event(type, { bubbles: true, composed: type === 'input' }))
  return element !== null
}

function chooseOption(select, wanted) {
  const option = [...select.options].find(({ value, text }) => value === wanted || text.trim() === wanted)
  if (!option) throw new Error(`No select option matched ${JSON.stringify(wanted)}`)
  select.value = option.value
}

function pickValue(input, wanted) {
  const previous = input.value
  // React notices a new value only when it was set past its own setter on the element.
  const setValue = (value) => Reflect.set(HTMLInputElement.prototype, 'value', value, input)
  setValue(wanted)
  if (input.value.toLowerCase() === wanted.toLowerCase()) return
  setValue(previous)
  throw new Error(
    `The ${input.type} input does not take ${JSON.stringify(wanted)}; give its value as HTML writes it.`,
  )
}

/** Fills an element that takes no typed text and tells what it did; null for any other. */
function fillDirectly(ref, element, wanted) {
  const type = inputType(element)
  if (isToggle(element)) {
    if (element.checked === /^(?:false|0|off|no|unchecked)$/i.test(wanted)) element.click()
    return { kind: type, checked: element.checked }
  }
  const isSelect = tagOf(element) === 'select'
  if (isSelect) chooseOption(element, wanted)
  else if (PICKER_TYPES.includes(type)) pickValue(element, wanted)
  else return null
  dispatchChange(ref)
  return { kind: isSelect ? 'select' : 'picker', value: element.value }
}

function focusRef(ref, mode, text) {
  const element = elementInView(ref)
  if (element.matches(':disabled') || (element.readOnly && !isToggle(element)))
    throw new Error('This field is disabled or read-only.')
  const filled = mode === 'fill' && fillDirectly(ref, element, text.trim())
  if (filled) return filled
  if (inputType(element) === 'file') throw new Error('The preview tool cannot choose files.')
  element.focus({ preventScroll: true })
  if (mode === 'fill') {
    if (isField(element)) element.select()
    else if (element.isContentEditable) getSelection().selectAllChildren(element)
  }
  return { kind: tagOf(element), type: inputType(element), rect: boxOf(element) }
}

// biome-ignore lint/correctness/noUnusedVariables: page-operations.ts appends the call.
const QuorlinPreview = {
  visibleText: () => pageText().slice(0, MAX_VISIBLE_TEXT),
  scroll,
  snapshot,
  newElements,
  pointForRef,
  focusRef,
  dispatchChange,
}
