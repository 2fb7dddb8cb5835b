/*
 * Collects the wording of the update settings, the toast for a ready update and the restart
 * screen. Texts that contain a value are functions, the others plain strings.
 */
import type { DOWNLOAD_SITE } from '../../host/core/maker-addresses.ts'

/**
 * The type builds the address from the host's constant, so if that has a literal type, a different
 * site here doesn't compile. The import is for types only and loads nothing of the host's module.
 */
export const downloadPage: `https://${typeof DOWNLOAD_SITE}/download` = 'https://quorlin.example/download'

export const updateTexts = {
  loading: 'Loading update settings…',
  installed: 'Installed version ',
  ready: (version: string) => `Version ${version} is ready to install.`,
  available: (version: string) => `Version ${version} is available.`,
  upToDate: 'You’re up to date.',
  checking: 'Checking for updates…',
  // Shows the number as it comes, without rounding: 42 gives “42%”.
  downloading: (percent: number) => `Downloading update… ${percent}%`,
  progress: 'Update download',
  preparing: 'Saving your work and stopping the app…',
  installing: 'Installing update. Quorlin will restart…',
  // Uses the reader's locale and time zone. The time must be one that `Date` can parse, or the
  // text says “Invalid Date”.
  lastChecked: (time: string) => `Last checked ${new Date(time).toLocaleString()}`,
  downloadQuorlin: 'Download Quorlin',
  automatic: 'Download updates automatically',
  note: 'Updates install only when you choose Restart to update. Finish or cancel any running operation first.',
  check: 'Check for updates',
  retryCheck: 'Retry check',
  download: 'Download update',
  cancel: 'Cancel download',
  restart: 'Restart to update',
  restartNormally: 'Restart Quorlin',
  notes: 'What’s new',
  failed: 'That action could not be completed. Please try again.',
}

export const readyToastTexts = { title: 'A Quorlin update is ready', review: 'Review', later: 'Later' }

export const restartTexts = {
  title: 'Restarting to update',
  text: 'Your workspace is paused while the update is prepared. Quorlin will reopen when it is ready.',
  failedTitle: 'Restart Quorlin to continue',
  retry: 'Retry update',
}
