/**
 * Holds the wording for the app menu, the app forms and the access messages as plain constants,
 * with functions where an app's name goes into the sentence. `untitledApp` serves both as the
 * label of a nameless app and as the name a new app's form starts with.
 */
export const untitledApp = 'Untitled app'

export const switcherTexts = {
  switching: 'Switching…',
  apps: 'Apps on this computer',
  open: 'Open',
  newApp: 'New app',
  join: 'Join a shared app…',
  share: 'Share app…',
  rename: 'Rename current app…',
  trash: 'Move current app to Trash',
  trashHeading: 'Trash',
  restore: (name: string) => `Restore ${name}`,
  // Read out by screen readers as the label of a button that shows only an icon.
  deleteForGood: (name: string) => `Delete ${name} permanently`,
  // Names go in unchanged: "Garden" gives Move “Garden” to Trash?
  trashQuestion: (name: string) => `Move “${name}” to Trash?`,
  // Asked only for apps that are in the Trash already, hence the stronger wording.
  deleteQuestion: (name: string) => `Permanently delete “${name}”? This cannot be undone.`,
}

export const appFormTexts = {
  name: 'App name',
  chooseDesign: 'Choose a design',
  skip: 'Skip for now',
  useDesign: 'Use this design',
  cancel: 'Cancel',
}

export const createTexts = {
  title: 'Create a new app',
  description: 'Name your app and choose a design, or skip for now.',
  designNote: 'You can choose a design later.',
  busy: 'Creating…',
  doing: 'Making and opening your new app…',
}

export const renameTexts = { title: 'Rename app', save: 'Save', busy: 'Saving…' }

/**
 * Has the keys `title`, `designNote`, `busy` and `doing` in common with `createTexts`; `heading`
 * exists only here.
 */
export const onboardingTexts = {
  heading: 'Your new Quorlin app',
  title: 'Make it yours',
  designNote: 'Or skip for now and choose a design later.',
  busy: 'Preparing app…',
  doing: 'Applying the design and checking that your app builds…',
}

/**
 * `unreadable` becomes the message of a blocked state when the status call throws, and
 * `deleteQuestion` is put to the person before the local copy is deleted permanently.
 */
export const accessTexts = {
  checking: 'Checking app access…',
  checkingLabel: 'Checking app access',
  unreadable: "Quorlin could not verify this app's local access state.",
  removed: {
    title: 'Access removed',
    text: 'The workspace owner removed this device. The shared app, its data, and its controls are no longer available here, and synchronization has stopped.',
  },
  unavailable: {
    title: 'App unavailable',
    text: "Quorlin could not verify this app's sharing access safely, so the app and synchronization are blocked.",
  },
  copies:
    'Copies downloaded before removal may still exist on this computer, in backups, or outside Quorlin. Deleting this local copy cannot guarantee forensic erasure of every prior copy.',
  delete: 'Delete local copy',
  deleting: 'Deleting…',
  deleteQuestion:
    'Delete this local copy from Quorlin? This removes its local app data from this installation and cannot be undone.',
}
