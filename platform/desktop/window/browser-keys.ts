import { acceleratorPattern } from './application-menu.ts'
import type { KeyPattern } from './page-scripts.ts'

/** Keys with which the browser would open a window, a tab, a bar or a dialog of its own. The page may use them. */
const BROWSER_KEYS = [
  ...['Control+D', 'Control+F', 'Control+G', 'Control+H', 'Control+J', 'Control+N', 'Control+O', 'Control+P'],
  ...[
    'Control+S',
    'Control+T',
    'Control+U',
    'Control+F4',
    'Control+Shift+A',
    'Control+Shift+B',
    'Control+Shift+D',
  ],
  ...['Control+Shift+G', 'Control+Shift+M', 'Control+Shift+N', 'Control+Shift+O', 'Control+Shift+P'],
  ...['Control+Shift+Q', 'Control+Shift+S', 'Control+Shift+T', 'Control+Shift+W', 'Control+Shift+Delete'],
  ...['Alt+ArrowLeft', 'Alt+ArrowRight', 'Alt+Home', 'Alt+E', 'Alt+F', 'Alt+D'],
  ...['F1', 'F3', 'F5', 'F6', 'F7', 'Shift+F3', 'Shift+F6', 'Shift+F5', 'Shift+Escape', 'Control+F5'],
  ...['BrowserBack', 'BrowserForward', 'BrowserHome', 'BrowserRefresh', 'BrowserSearch', 'BrowserFavorites'],
]

const DEVELOPER_KEYS = ['F12', 'Control+Shift+C', 'Control+Shift+I', 'Control+Shift+J']

export function browserKeys(packaged: boolean): KeyPattern[] {
  const names = packaged ? [...BROWSER_KEYS, ...DEVELOPER_KEYS] : BROWSER_KEYS
  return names.map((name) => ({ ...acceleratorPattern(name), pass: true }))
}
