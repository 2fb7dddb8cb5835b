/**
 * Holds the wording for recovery points, their protection, passwords, the storage limit and source
 * checkpoints, grouped by the part of the window that uses it. Fixed sentences are strings, and
 * those with a changing part are functions that expect values already formatted for display. Some
 * pieces are built to fit inside others, so their capitals and full stops have to agree.
 */
export const recoveryTexts = {
  heading: 'Recovery points',
  text: 'Recovery protects app source, durable data, safe preferences, and package intent. It keeps daily, weekly, and monthly recovery points. Conversations, folder access, connected accounts, and device authority stay current.',
  loading: 'Loading Recovery status…',
  title: 'Automatic Recovery',
  // Both sizes arrive with their units: '1.5 GB' and '8.0 GB' give '1.5 GB used · 8.0 GB limit'.
  usage: (used: string, limit: string) => `${used} used · ${limit} limit`,
  local: 'Stored only on this device',
  ownerOnly:
    'Automatic protection is active on this device. Only a verified owner can create named points, restore, import, export, delete, or publish Shapes.',
  create: 'Create Recovery point',
  created: 'Recovery point created',
  import: 'Import archive',
  imported: 'Recovery archive imported',
  exported: 'Recovery archive exported',
  progress: { export: 'Exporting Recovery archive', import: 'Importing Recovery archive' },
  cancel: 'Cancel',
}

/**
 * One status line is picked from these at a time. The three paused ones differ by what holds
 * recovery up: device space, the limit, or storage in general.
 */
export const protectionTexts = {
  // The stop after the reason is added here, so the reason must come without one.
  unavailable: (reason: string) => `Recovery is unavailable — ${reason}. Reopen the app to try again.`,
  noReason: 'status could not be loaded',
  diskFull: 'Paused — free up device space to continue.',
  overLimit: 'Paused — increase the storage limit to continue.',
  paused: 'Paused — storage must become available before recovery points can continue.',
  // The time stands in the middle of the sentence, which is why today and yesterday below begin in
  // lower case.
  last: (when: string) => `Last recovery point ${when}`,
  none: 'No recovery points yet. One will be created automatically when the app is idle.',
  // Here the reason is a sentence of its own and brings its own stop, unlike in unavailable. Null
  // gives 'Something went wrong.', but an empty string would stay empty, because ?? replaces only
  // null and undefined.
  failed: (when: string, reason: string | null) =>
    `The daily Recovery point could not be saved ${when}. ${reason ?? 'Something went wrong.'} Quorlin tries again by itself.`,
  // Takes a clock time alone, without a date, and the result fits into both last and failed.
  today: (time: string) => `today at ${time}`,
  yesterday: (time: string) => `yesterday at ${time}`,
}

/**
 * Titles name a point, while kinds and tiers become the small labels after its date. Tiers are
 * looked up by the point's own tier value, so those keys must match the record.
 */
export const pointTexts = {
  none: 'No recovery points yet.',
  titles: {
    damaged: 'Damaged recovery point',
    safety: 'Before a major change',
    imported: 'Imported recovery point',
    plain: 'Recovery point',
  },
  kinds: { imported: 'Imported', manual: 'Manual', automatic: 'Automatic' },
  tiers: { daily: 'Daily', weekly: 'Weekly', monthly: 'Monthly' },
  // Has no closing stop because exportWithout carries the sentence on. A count of 0 does not get
  // here from missingFilesQuestion, which returns null first.
  missingFiles: (count: number) =>
    count === 1
      ? '1 attached file was missing when this point was saved'
      : `${count} attached files were missing when this point was saved`,
  // The count is passed again just to choose the pronoun: 2 gives '2 attached files were missing
  // when this point was saved, so the export won't include them. Export anyway?'
  exportWithout: (missing: string, count: number) =>
    `${missing}, so the export won't include ${count === 1 ? 'it' : 'them'}. Export anyway?`,
  exportUnchecked: "We couldn't check whether all attached files were saved with this point. Export anyway?",
  restore: 'Restore',
  restoreShared: 'Restore for everyone',
  restored: 'Recovery restored',
  privateCopy: 'Private copy',
  export: 'Export',
  delete: 'Delete',
  deleteQuestion: 'Delete this recovery point? This cannot be undone.',
  deleted: 'Recovery point deleted',
}

/**
 * Lines for work still under way, hence the ellipsis at the end of each. The keys are action
 * names, so renaming one means changing whatever looks it up.
 */
export const doingTexts = {
  create: 'Saving a Recovery point. Your app pauses while its data is copied…',
  restore: 'Saving your app as it is now, then restoring this point…',
  'private-copy': 'Making a private copy…',
  delete: 'Deleting…',
  'create-checkpoint': 'Saving a checkpoint…',
  'restore-checkpoint': 'Restoring this checkpoint…',
  publish: 'Publishing…',
}

/**
 * Export and import carry the same four keys, so one form can serve both. The field labels and the
 * mismatch message are shared.
 */
export const passwordTexts = {
  export: {
    title: 'Protect Recovery export',
    description:
      'Choose a password that is not stored by Quorlin. You will need it to import this archive after losing this device.',
    submit: 'Choose file and export',
    busy: 'Exporting…',
  },
  import: {
    title: 'Unlock Recovery archive',
    description:
      'Enter the archive password. An archive from another app opens as a new private app with its saved source, data, and app credentials. Sharing and folder access are not copied.',
    submit: 'Choose archive and import',
    busy: 'Importing…',
  },
  password: 'Recovery password',
  confirmation: 'Confirm recovery password',
  mismatch: 'Passwords do not match.',
}

/**
 * The range in the invalid message is written out by hand and has to change together with
 * LIMIT_RANGE_GB.
 */
export const limitTexts = {
  title: 'Recovery storage limit',
  // The number is printed as it is, without grouping: 1.3 gives '1.3 GB' and 1048576 gives
  // '1048576 GB'.
  option: (gigabytes: number) => `${gigabytes} GB`,
  custom: 'Custom…',
  description: 'Choose how much space Recovery can use on this device.',
  field: 'Storage limit in GB',
  invalid: 'Enter a storage limit between 1 and 1,048,576 GB.',
  save: 'Save',
  saving: 'Saving…',
  saved: 'Recovery storage limit updated',
}

/**
 * A row shows either automatic or sourceOnly as its kind, never both.
 */
export const checkpointTexts = {
  heading: 'Source checkpoints',
  text: 'Version history keeps source-only checkpoints. Restoring one changes source without changing durable app data. Shapes publish source to workspace members.',
  label: 'Version label (optional)',
  create: 'Create checkpoint',
  created: 'Checkpoint created',
  publish: 'Publish Shape',
  publishQuestion:
    'Publish the current source Shape to workspace members? Local credentials and grants are never included.',
  published: 'Shape published',
  none: 'No checkpoints yet',
  automatic: 'Automatic checkpoint',
  sourceOnly: 'Source only',
  restore: 'Restore checkpoint',
  restoreQuestion:
    'Restore this checkpoint? Durable app data and conversations will not change. A source and app-data safety checkpoint will be created first.',
  // A function here, though pointTexts.restored is a plain string, because this message names the
  // checkpoint.
  restored: (name: string) => `Restored ${name}`,
}
