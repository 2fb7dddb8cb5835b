const storageKey = 'quorlin-panes'

/** The panes' shares of the window in percent. */
export type PaneLayout = { chat: number; app: number }

const isShare = (value: unknown) => typeof value === 'number' && value > 0

function isPaneLayout(value: unknown): value is PaneLayout {
  const { chat, app } = (value ?? {}) as Record<keyof PaneLayout, unknown>
  return isShare(chat) && isShare(app)
}

/** The sizes that the person gave the panes; anything unreadable is as good as nothing. */
export function storedPaneLayout(): PaneLayout | undefined {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(storageKey) ?? 'null')
    return isPaneLayout(stored) ? stored : undefined
  } catch {
    return undefined
  }
}

/** In zen mode the app alone has a size: the one that the chat will come back to is kept. */
export function storePaneLayout(layout: object): void {
  if (!isPaneLayout(layout)) return
  try {
    localStorage.setItem(storageKey, JSON.stringify(layout))
  } catch {
    // Without storage the panes keep their sizes until the page is loaded again.
  }
}
