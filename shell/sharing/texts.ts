/**
 * Holds the wording for sharing an app, grouped by the step it serves: inviting, approving,
 * managing devices, repairing, keeping versions compatible and joining. Fixed sentences are plain
 * strings, while sentences that depend on a name, a number or a consequence are functions. Those
 * functions insert their arguments unchanged, without rounding, trimming or checking, so a caller
 * passes values that are ready to be read.
 */
export const shareTexts = {
  title: (app: string) => `Share “${app}”`,
  loading: 'Loading…',
  unavailable: 'Sharing status unavailable',
  options: 'Options',
  mailbox: 'Deliver changes when devices are offline',
  mailboxHelp:
    'Changes are end-to-end encrypted, so Quorlin can’t read them either way. Off means they reach other devices only while both are online.',
}

export const shareChangesTexts = {
  label: 'Share changes',
  busy: 'Sharing…',
  tooltip: 'Members still have the earlier version of this app',
  question: 'Share your latest changes with members? Their app will update to this version.',
  shared: 'Changes shared. Members get them when they’re online.',
}

export const inviteTexts = {
  invite: 'Invite someone',
  code: 'Invitation code',
  copy: 'Copy',
  copied: 'Code copied.',
  copyFailed: 'Couldn’t copy. Select the code and copy it.',
  // The number goes in as it is, so `validity(10)` gives “Works once · Expires in 10 min” and a
  // fraction would show all its decimals. The short “min” reads right for one minute and for many.
  validity: (minutes: number) => `Works once · Expires in ${minutes} min`,
  waiting: 'Send it to the person you’re inviting. Waiting for them to enter it…',
  expired: 'This code expired.',
  newCode: 'New code',
}

export const requestTexts = {
  newDevice: 'A new device',
  // Claims that the code was used, so it fits only a request known to have come with it;
  // `wantsToJoin` makes no such claim. The name opens the sentence, which is why `newDevice`
  // starts with a capital and can stand in for it.
  usedCode: (name: string) => `${name} used your code and wants to join.`,
  wantsToJoin: (name: string) => `${name} wants to join.`,
  namePlaceholder: 'Name it, e.g. Mira’s laptop',
  approve: 'Approve',
  approved: 'Device approved. Sending it the app…',
}

/** What the dialog is doing, which takes as long as the network does. */
export const doingTexts = {
  invite: 'Making an invitation code…',
  approve: 'Approving this device…',
  resend: 'Preparing the latest version…',
  remove: 'Removing this device…',
  mailbox: 'Saving…',
  ask: 'Asking to join…',
}

export const deviceTexts = {
  heading: 'Devices',
  thisDevice: 'This device',
  unnamed: 'Device',
  waitingForApp: 'Waiting for this device to update the app',
  more: (title: string) => `More for ${title}`,
  rename: 'Rename device',
  name: 'Device name',
  save: 'Save',
  cancel: 'Cancel',
  resend: 'Send latest version',
  resent: 'The latest version is on its way to this device.',
  remove: 'Remove from this app',
  removeQuestion:
    'Remove this device from the app? Its access and future syncing stop. Quorlin will ask it to delete its copy, but deleting data it already downloaded can’t be guaranteed.',
}

export const repairTexts = {
  title: 'Synchronization repair required',
  details: 'Details',
  // Takes three bare numbers in a row, so the compiler can't notice swapped arguments.
  // `figures(120, 4000, 3)` gives “Retained floor: 120 · Snapshot records: 4000 · Chunks: 3”,
  // without digit grouping.
  figures: (retainedFloor: number, recordCount: number, chunks: number) =>
    `Retained floor: ${retainedFloor} · Snapshot records: ${recordCount} · Chunks: ${chunks}`,
  repair: 'Preserve Recovery copy and repair',
  saving: 'Saving a Recovery copy…',
  inProgress: 'Repair in progress…',
  // The consequence must be a full sentence, because it stands as a paragraph of its own. The two
  // line breaks show only where the element that displays them preserves white space.
  question: (consequence: string) =>
    `${consequence}\n\nContinue only after reviewing this consequence. A Recovery copy will be created before the baseline changes.`,
  started: 'Recovery evidence preserved. Synchronization repair started.',
}

export const ownVersionTexts = {
  heading: 'You changed this app on this device',
  text: 'It sends and gets no data until it runs the shared version again. Restore the checkpoint from before the change, or ask the owner to choose “Send latest version”.',
  checkpoints: 'Show checkpoints',
}

export const compatibilityTexts = {
  label: 'Collaboration compatibility',
  heading: 'Some devices cannot synchronize',
  text: 'Changes stay saved locally. Synchronization with these devices is paused until their compatibility is confirmed. Other compatible devices can continue synchronizing.',
  // Here “this device” is the one named in the sentence; in `newer` it is the one the reader is
  // using.
  unknown: (device: string) =>
    `Compatibility with ${device} is unknown. Reconnect this device to check its version.`,
  // `newer` and `older` describe the other device: a newer one means updating here, an older one
  // means waiting. Mixing them up would send the reader to update the wrong side.
  newer: (device: string) => `Update Quorlin on this device to resume synchronization with ${device}.`,
  older: (device: string) => `Waiting for ${device} to update Quorlin.`,
  update: 'Update Quorlin',
  updateHelp:
    'Check for a compatible release in Updates. It may not yet be available on your update channel. You choose when to restart.',
  afterwards: 'After updating, saved changes can synchronize.',
}

export const joinTexts = {
  title: 'Join a shared app',
  description: 'Enter the invitation code the app’s owner sent you.',
  placeholder: 'XXXXX-XXXXX',
  ask: 'Ask to join',
  waiting: 'Waiting for the owner to approve',
  waitingHelp: 'Keep both apps open. You’ll join as soon as they approve.',
  joined: 'Joined. Getting the app and its data…',
  rejected: 'The owner declined this request.',
  revoked: 'The owner removed this device’s access.',
}
