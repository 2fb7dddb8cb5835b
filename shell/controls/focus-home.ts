let home: HTMLElement | null = null

document.addEventListener('focusin', ({ target }) => {
  if (target instanceof HTMLElement && !target.closest('[role=dialog], [role=menu], iframe')) home = target
})

/** Back to where the person was in this page, so that its keys work again and they can carry on without a mouse. */
export function focusHome(): void {
  if (home?.isConnected) home.focus()
  else if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
}

/** A dialog opened from a menu or the palette has nothing to give the focus back to: that is gone. */
export function focusHomeAfterDialog(event: Event): void {
  if (document.querySelector('[role=dialog]')) return
  event.preventDefault()
  focusHome()
}
