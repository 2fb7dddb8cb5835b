const storageKey = 'quorlin-panes'

export type PaneLayout = Record<string, number>

/** The sizes that the person gave the panes; anything unreadable is as good as nothing. */
export function storedPaneLayout(): PaneLayout | undefined {
  try {
    return JSON.parse(localStorage.getItem(storageKey) ?? 'null') ?? undefined
  } catch {
    return undefined
  }
}

export function storePaneLayout(layout: PaneLayout): void {
  try {
    localStorage.setItem(storageKey, JSON.stringify(layout))
  } catch {
    // Without storage the panes keep their sizes until the page is loaded again.
  }
}
