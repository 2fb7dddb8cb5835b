import { useShellUiStore } from '../ui-state/shell-ui-store.ts'

type Keys = Pick<KeyboardEvent, 'key' | 'metaKey' | 'ctrlKey' | 'preventDefault'>

/** The page's own keys. Ctrl with the backquote key never gets here: the window takes it for zen mode. */
function handleShortcut(event: Keys): void {
  const ui = useShellUiStore.getState()
  if (event.key === 'Escape' && ui.elementPickerActive) {
    event.preventDefault()
    ui.cancelElementPicker()
    return
  }
  if (!event.metaKey && !event.ctrlKey) return
  const key = event.key.toLowerCase()
  if (key !== 'k' && key !== 'b') return
  event.preventDefault()
  if (key === 'k') ui.toggleCommand()
  else ui.toggleSidebar()
}

export function followShortcuts(): () => void {
  globalThis.addEventListener('keydown', handleShortcut)
  return () => globalThis.removeEventListener('keydown', handleShortcut)
}
