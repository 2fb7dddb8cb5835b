import { describeElement, labelOf } from './describe-element.ts'
import { elementAtPoint } from './element-at-point.ts'
import { listen, unfelt } from './unfelt.ts'

type Send = (message: { __quorlin: string; [member: string]: unknown }) => void

const CONTROLS = 'button, a, input, select, textarea, summary, [role=button], [role=link], [role=tab]'

const POINTER_EVENTS = [
  ...['down', 'up', 'move', 'over', 'out', 'enter', 'leave'].flatMap((name) => [
    `pointer${name}`,
    `mouse${name}`,
  ]),
  ...['pointercancel', 'click', 'dblclick', 'auxclick', 'contextmenu'],
]
/** Listening to these all the time would slow the app's scrolling, unless the listeners are passive. */
const SCROLL_EVENTS = ['wheel', 'touchstart', 'touchmove', 'touchend', 'touchcancel']

interface Cover {
  onPointer(event: Event): void
  remove(): void
}

const LOOK = `
  :host { position: fixed; inset: 0; width: 100%; height: 100%; margin: 0; padding: 0; border: 0; background: none;
    overflow: hidden; cursor: crosshair; pointer-events: auto; }
  .frame { position: absolute; box-sizing: border-box; border: 2px solid #2563c9; border-radius: 4px;
    background: rgb(37 99 201 / 0.14); box-shadow: 0 0 0 1px rgb(255 255 255 / 0.9); }
  .label { position: absolute; max-width: 320px; padding: 2px 8px; border-radius: 5px; background: #2563c9;
    color: #fff; font: 500 12px/18px system-ui, sans-serif; overflow: hidden; white-space: nowrap;
    text-overflow: ellipsis; }
  :host(.idle) .frame, :host(.idle) .label { display: none; }
`

/** People point at a word or an icon and mean the button that it is on. */
function meantBy(element: Element): Element {
  return element.closest(CONTROLS) ?? element.closest('svg') ?? element
}

/** A transparent overlay is the target of all pointer events while the person chooses, even over disabled controls. */
function coverPage(choose: (element: Element) => void, cancel: () => void): Cover {
  const host = document.createElement('div')
  host.popover = 'manual'
  const shadow = host.attachShadow({ mode: 'closed' })
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(LOOK)
  shadow.adoptedStyleSheets = [sheet]
  const frame = Object.assign(document.createElement('div'), { className: 'frame' })
  const label = Object.assign(document.createElement('div'), { className: 'label' })
  shadow.append(frame, label)

  let target: Element | null = null

  function show(element: Element | null) {
    target = element
    host.classList.toggle('idle', element === null)
    if (!element) return
    const { left, top, width, height } = element.getBoundingClientRect()
    Object.assign(frame.style, {
      left: `${left}px`,
      top: `${top}px`,
      width: `${width}px`,
      height: `${height}px`,
    })
    label.textContent = labelOf(element)
    const above = top >= 26
    Object.assign(label.style, {
      left: `${Math.max(4, Math.min(left, window.innerWidth - label.offsetWidth - 4))}px`,
      top: `${above ? top - 24 : Math.min(top + height + 4, window.innerHeight - 26)}px`,
    })
  }

  const under = ({ clientX, clientY }: MouseEvent) => elementAtPoint(clientX, clientY, host)
  const point = (event: MouseEvent) => {
    const element = under(event)
    show(element && meantBy(element))
  }

  function scroll(event: WheelEvent) {
    for (let box = under(event); box; box = box.parentElement) {
      const { scrollTop, scrollLeft } = box
      box.scrollBy(event.deltaX, event.deltaY)
      if (box.scrollTop !== scrollTop || box.scrollLeft !== scrollLeft) break
    }
  }

  function onPointer(event: Event) {
    event.stopImmediatePropagation()
    if (!(event instanceof MouseEvent)) return
    // A press would move the focus, and menus close when they lose it.
    if (event.type === 'mousedown' || event.type === 'contextmenu') event.preventDefault()
    if (event instanceof WheelEvent) scroll(event)
    if (['pointermove', 'wheel', 'click'].includes(event.type)) point(event)
    if (event.type === 'click' && target) choose(target)
  }

  const keys = unfelt((event: KeyboardEvent) => {
    if (event.key !== 'Escape' && event.key !== 'Enter') return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (event.key === 'Escape') cancel()
    else if (target) choose(target)
  })
  const followFocus = unfelt(({ target }: FocusEvent) => target instanceof Element && show(target))
  addEventListener('keydown', keys, true)
  addEventListener('focusin', followFocus, true)

  // The overlay goes inside these: outside a modal dialog it would be inert, and a click outside a popover closes it.
  const modal = [...document.querySelectorAll(':modal')].at(-1)
  const popover = [...(modal ?? document).querySelectorAll(':popover-open')].at(-1)
  ;(popover ?? modal ?? document.documentElement).append(host)
  host.showPopover()
  show(null)

  function remove() {
    host.remove()
    removeEventListener('keydown', keys, true)
    removeEventListener('focusin', followFocus, true)
  }
  return { onPointer, remove }
}

/** Lets the person choose an element of the app whenever the window asks for it, and answers once each time. */
export function offerPicking(shell: Window, send: Send): void {
  let cover: Cover | null = null
  let turn = 0

  function stop() {
    turn++
    cover?.remove()
    cover = null
  }

  async function choose(element: Element) {
    stop()
    const chosen = turn
    const answer = await describeElement(element).then(
      (described) => ({ __quorlin: 'element-picker:selected', element: described }),
      (error) => ({ __quorlin: 'element-picker:error', error: String(error) }),
    )
    // The window may have called the pick off while the element was described.
    if (chosen === turn) send(answer)
  }

  function cancel() {
    stop()
    send({ __quorlin: 'element-picker:cancelled' })
  }

  // Added before any script of the app runs, so these come before all its listeners, even capturing ones on `window`.
  for (const type of [...POINTER_EVENTS, ...SCROLL_EVENTS]) {
    const passive = SCROLL_EVENTS.includes(type)
    listen(type as keyof WindowEventMap, (event) => cover?.onPointer(event), { capture: true, passive })
  }

  listen('message', ({ source, data }) => {
    if (source !== shell) return
    if (data?.__quorlin === 'element-picker:start') {
      stop()
      cover = coverPage(choose, cancel)
    } else if (data?.__quorlin === 'element-picker:cancel') stop()
  })
}
