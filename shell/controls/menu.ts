export const menuClass =
  'z-50 flex animate-appear flex-col rounded-xl border border-line bg-surface p-1.5 shadow-lift'

export const menuItemClass =
  'flex min-h-8 items-center gap-2.5 rounded-md px-2.5 py-1.5 outline-none data-highlighted:bg-hover'

/** A question stops the page, so the menu that it comes from must be gone from the screen first. */
export function afterPaint(ask: () => void): void {
  requestAnimationFrame(() => setTimeout(ask))
}
