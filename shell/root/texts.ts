/**
 * Holds the fixed words of the page's frame, the command palette and the notice after an automatic
 * restart. They are plain constants except for the palette's model heading, which is built from a
 * name.
 */
export const closeText = 'Close'

export const frameTexts = {
  product: 'Quorlin',
  loading: 'Loading app identity',
  palette: 'Command palette',
  settings: 'Settings',
  divider: 'Width of the chat',
  zen: 'Ctrl and the key left of 1 bring the controls back',
}

/**
 * The toast takes the title and either interrupted or idle; message goes into a chat that has
 * messages and was not cut off.
 */
export const recoveredTexts = {
  message: 'Quorlin restarted after becoming unresponsive. Your saved work is intact.',
  title: 'Quorlin recovered automatically',
  interrupted: 'The last action was interrupted. Your saved work is intact.',
  idle: 'Your saved work is intact.',
  retry: 'Try again',
}

export const paletteTexts = {
  placeholder: 'Type a command…',
  none: 'No matching commands',
  groups: { help: 'Help', action: 'Action', settings: 'Settings', theme: 'Theme' },
  newChat: 'New chat',
  point: 'Point at app element',
  conversations: 'Toggle conversations',
  zen: 'Hide controls (Zen)',
  unzen: 'Show controls',
  zenMode: 'Zen',
  providers: 'Open Model providers',
  // For example, 'Local' gives 'Model · Local'.
  modelGroup: (provider: string) => `Model · ${provider}`,
  connections: 'Open Connections',
  appControls: 'Open App controls',
  recovery: 'Open Shapes & Recovery',
  appearance: 'Open Appearance',
  danger: 'Open Delete',
  themes: { system: 'Theme: System', light: 'Theme: Light', dark: 'Theme: Dark' },
}
