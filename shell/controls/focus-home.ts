const DIALOG = '[role=dialog]'

/** What had the focus last: in each dialog, and under `document.body` in the page itself. */
const lastFocused = new WeakMap<Element, HTMLElement>()

document.addEventListener('focusin', ({ target }) => {
  if (target instanceof HTMLElement && !target.closest('[role=menu], iframe'))
    lastFocused.set(target.closest(DIALOG) ?? document.body, target)
})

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

/** Radix gives the focus back to a dialog's trigger, and these dialogs have none: a store opens them. */
export function focusHomeAfterDialog(event: Event): void {
  event.preventDefault()
  const remaining = [...document.querySelectorAll(DIALOG)].at(-1)
  if (!remaining) focusHome()
  else if (!remaining.contains(document.activeElement)) lastFocused.get(remaining)?.focus()
}
