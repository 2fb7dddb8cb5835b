/**
 * Holds the texts of the app controls, one object for each section. Their keys are part of the
 * code: the folder texts for badge, add and added are looked up by the mode of a grant, so a
 * further mode needs an entry in each of them.
 */
export const statusTexts = {
  heading: 'App status',
  running: 'Running',
  starting: 'Starting',
  crashed: 'Crashed',
  stopped: 'Stopped',
  unavailable: 'Status unavailable',
  crashAdvice: 'The app stopped unexpectedly. Restart it to try again.',
  start: 'Start',
  stop: 'Stop',
  restart: 'Restart',
}

export const folderTexts = {
  heading: 'Folder access',
  none: 'No folders have been added.',
  badge: { read: 'read-only', write: 'read + write' },
  add: { read: 'Add read-only', write: 'Add read + write' },
  added: { read: 'Read-only folder access added.', write: 'Read and write folder access added.' },
  notAdded: 'Folder access could not be added.',
  // Goes into the label of a button that shows only an icon; the folder's name tells the rows
  // apart for a screen reader.
  remove: (label: string) => `Remove ${label} from folder access`,
  asking: 'macOS is asking whether Quorlin may read this folder. Choose Allow.',
  cancel: 'Cancel',
  note: 'The app can use only the folders you add here.',
}

export const supportTexts = {
  heading: 'Support information',
  title: 'Information for support',
  text: 'Export a file to share with support when something goes wrong.',
  export: 'Export…',
  exported: 'Support information exported.',
  exportCancelled: 'Export canceled.',
  clear: 'Clear',
  cleared: 'Support information cleared.',
  alreadyClear: 'Support information is already clear.',
}
