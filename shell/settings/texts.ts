/**
 * Holds the English wording of the settings sections, the theme choice and the move of an app to
 * the Trash. Most entries are plain strings; those that need a name or label are functions that
 * put it into the sentence.
 */
export const settingsTexts = {
  title: 'Settings',
  providers: {
    label: 'Model providers',
    description: 'Quorlin runs the official coding agents with your own account.',
  },
  connections: {
    label: 'Connections',
    description: 'Manage accounts, keys, and permissions used by this app.',
  },
  appearance: {
    label: 'Appearance',
    description: 'Choose how Quorlin looks on this device.',
  },
  runtime: { label: 'App controls', description: 'Manage your app, folder access, and support information.' },
  recovery: {
    label: 'Recovery & checkpoints',
    description: 'Keep immutable source versions and complete local recovery points.',
  },
  updates: { label: 'Updates', description: 'Keep Quorlin up to date on this device.' },
  danger: { label: 'Delete', description: 'Remove this app from this device.' },
}

export const appearanceTexts = {
  heading: 'Interface and theme',
  title: 'Theme',
  text: 'Choose your preferred color scheme.',
  modes: { system: 'System', light: 'Light', dark: 'Dark' },
  // Given 'Dark' this yields 'Dark theme'.
  option: (label: string) => `${label} theme`,
  note: 'System follows your operating system appearance.',
}

/**
 * `unnamed` is worded to fit where a name goes: title('this app') gives Move “this app” to Trash.
 * `type` and `toConfirm` read as the two halves of one sentence, with room between them for the
 * text to be typed.
 */
export const deleteTexts = {
  unnamed: 'this app',
  title: (name: string) => `Move “${name}” to Trash`,
  text: 'You can restore this app from Trash in the app menu, or delete it permanently there. If this app is shared, only the copy on this device is removed; other members keep access to it.',
  open: 'Move app to Trash',
  question: (name: string) => `Move “${name}” to Trash?`,
  type: 'Type',
  toConfirm: 'to confirm.',
  field: 'App name',
  cancel: 'Cancel',
  confirm: 'Move to Trash',
  done: (name: string) => `Moved “${name}” to Trash.`,
}
