/**
 * Holds the words for the runtime setup: labels and the failure toast in setupTexts, and the
 * message for each outcome in setupMessages. runtimeSetupMessage picks a message by its key and
 * adds the action, so the entries say nothing about buttons.
 */
export const setupTexts = {
  region: 'App setup',
  setUp: 'Set up',
  retry: 'Try again',
  failed: 'Setup couldn’t start. Please try again or report this issue.',
}

/**
 * Each entry has just a title and a detail, as it is spread into a SetupMessage. diskRetry and
 * diskReopen differ only in the last step: the first goes with a retry button, the second is used
 * when none is offered.
 */
export const setupMessages = {
  idle: { title: 'Get Quorlin ready', detail: 'A one-time setup is needed before you can run your apps.' },
  verifying: { title: 'Finishing setup…', detail: 'Checking the files Quorlin needs.' },
  removed: {
    title: 'This app is no longer available',
    detail: 'You no longer have access to this app.',
  },
  unsupported: {
    title: 'Quorlin can’t run apps on this computer',
    detail: 'This computer doesn’t meet the requirements. Report this issue if you need help.',
  },
  reinstall: {
    title: 'Quorlin needs to be reinstalled',
    detail: 'Some required files are missing or damaged. Reinstall Quorlin, then open it again.',
  },
  diskRetry: {
    title: 'Not enough space on your computer',
    detail: 'Free up some space, then try again.',
  },
  diskReopen: {
    title: 'Not enough space on your computer',
    detail: 'Free up some space, then open Quorlin again.',
  },
  storage: {
    title: 'Quorlin can’t save the files it needs',
    detail: 'Check that Quorlin has permission to save files, or report this issue for help.',
  },
  computer: {
    title: 'Your computer needs a setup change',
    detail: 'A setting on your computer is preventing your app from starting. Report this issue for help.',
  },
  other: {
    title: 'Your app couldn’t start',
    detail: 'Quorlin ran into a problem while getting it ready.',
  },
}
