export type ThemeMode = 'system' | 'light' | 'dark'

const storageKey = 'quorlin-theme'

/** Reads like the script in the page's head, which has already painted by the same rule. */
export function storedThemeMode(): ThemeMode {
  try {
    const stored = localStorage.getItem(storageKey) || 'system'
    return stored === 'system' || stored === 'dark' ? stored : 'light'
  } catch {
    return 'system'
  }
}

export function storeThemeMode(mode: ThemeMode): void {
  try {
    localStorage.setItem(storageKey, mode)
  } catch {
    // Without storage the mode lasts until the page is loaded again.
  }
}
