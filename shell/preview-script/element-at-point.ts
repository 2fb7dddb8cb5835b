const DRAWS_ITSELF = 'button, input, select, textarea, img, svg, canvas, video, iframe, progress, meter'
const TRANSPARENT = /^rgba\(.*, 0\)$|\/ 0\)$/

export function isDrawn(element: Element): boolean {
  if (!element.checkVisibility({ opacityProperty: true })) return false
  if (element.closest(DRAWS_ITSELF)) return true
  const { backgroundColor, backgroundImage } = getComputedStyle(element)
  if (backgroundImage !== 'none' || !TRANSPARENT.test(backgroundColor)) return true
  return [...element.childNodes].some((node) => node instanceof Text && node.data.trim() !== '')
}

function elementsIgnoringPointerEvents(x: number, y: number): Element[] {
  const override = new CSSStyleSheet()
  override.replaceSync('* { pointer-events: auto !important }')
  document.adoptedStyleSheets.push(override)
  const elements = document.elementsFromPoint(x, y)
  document.adoptedStyleSheets.pop()
  return elements
}

/**
 * What a person sees at a point. Hit testing skips elements with `pointer-events: none`: rightly for an empty layer
 * over the page, such as a toast container, but not for a disabled button.
 */
export function elementAtPoint(x: number, y: number, ignored: Element): Element | null {
  const hittable = new Set(document.elementsFromPoint(x, y))
  const isSeen = (element: Element) => element !== ignored && (hittable.has(element) || isDrawn(element))
  return elementsIgnoringPointerEvents(x, y).find(isSeen) ?? null
}
