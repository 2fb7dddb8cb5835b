let home: HTMLElement | null = null

document.addEventListener('focusin', ({ target }) => {
  if (target instanceof HTMLElement && !target.closest('[role=dialog], [role=menu]')) home = target
})

/**
 * A dialog opened from a menu or the palette has nothing to give the focus back to: that is gone. It goes to
 * where the person was before, so that they can carry on without a mouse.
 */
export function focusHome(event: Event): void {
  if (document.querySelector('[role=dialog]')) return
  event.preventDefault()
  home?.focus()
}
