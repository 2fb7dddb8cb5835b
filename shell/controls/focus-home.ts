const DIALOG = '[role=dialog]'

/** What had the focus last: in each dialog, and under `document.body` in the page itself. */
const lastFocused = new WeakMap<Element, HTMLElement>()

document.addEventListener('focusin', ({ target }) => {
  if (target instanceof HTMLElement && !target.closest('[role=menu], iframe'))
    lastFocused.set(target.closest(DIALOG) ?? document.body, target)
})

/** An action often disables its own control or takes it away, and the focus with it. */
document.addEventListener('focusout', ({ target }) => {
  if (!(target instanceof HTMLElement)) return
  if (target.matches(':disabled')) focusWhenEnabled(target)
  else if (target instanceof HTMLButtonElement) requestAnimationFrame(() => leaveRemoved(target))
})

function focusWhenEnabled(control: HTMLElement): void {
  const changes = new MutationObserver(() => {
    if (control.matches(':disabled')) return
    changes.disconnect()
    // Meanwhile the person may have gone elsewhere. A dialog takes the focus itself when its content changes.
    if (document.activeElement?.matches(`body, ${DIALOG}`)) control.focus({ preventScroll: true })
  })
  changes.observe(control, { attributeFilter: ['disabled'] })
}

function leaveRemoved(button: HTMLElement): void {
  if (!button.isConnected && document.activeElement === document.body && !document.querySelector(DIALOG))
    focusHome()
}

/**
 * Back to where the person was in this page, so that its keys work again and they can carry on without a mouse.
 * When that element is gone, the one marked `data-focus-home` takes its place.
 */
export function focusHome(): void {
  const last = lastFocused.get(document.body)
  const home = last?.isConnected ? last : document.querySelector<HTMLElement>('[data-focus-home]')
  if (home) home.focus()
  else if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
}

/** What the person has just done in a dialog ends with writing, wherever they were in the page before. */
export function goHomeNext(): void {
  lastFocused.delete(document.body)
}

/** Radix gives the focus back to a dialog's trigger, and these dialogs have none: a store opens them. */
export function focusHomeAfterDialog(event: Event): void {
  event.preventDefault()
  const remaining = [...document.querySelectorAll(DIALOG)].at(-1)
  if (!remaining) focusHome()
  else if (!remaining.contains(document.activeElement)) lastFocused.get(remaining)?.focus()
}
