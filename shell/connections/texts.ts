/**
 * Keeps the wording of the connections screen in one place, grouped by the part that shows it.
 * Plain strings are used as they stand, while entries that name a service are functions that put
 * the name in. The components read these objects directly, so renaming a key means changing its
 * users too.
 */
export const sectionTexts = {
  loading: 'Loading connections…',
  loadFailed: 'Connections could not be loaded',
  retry: 'Retry',
  locked: {
    title: 'Secure credential storage is unavailable',
    text: 'Unlock or configure your operating system keyring before adding or reconnecting an account.',
  },
  requested: {
    heading: 'Requested by this app',
    text: 'The app can reach only the services listed here. Keys and sign-ins stay with Quorlin and never enter the app.',
    none: 'This app has not requested any external account access.',
  },
  saved: {
    heading: 'Accounts on this device',
    text: 'Saved accounts and keys can be reused by other apps, but each app needs its own grant.',
    none: 'No accounts or keys are saved on this device.',
  },
}

export const detailTexts = {
  toggle: 'View details',
  addresses: 'Addresses',
  keySentAs: 'Key sent as',
  signInHost: 'Sign-in host',
  scopes: 'Scopes',
  documentation: 'Provider documentation',
}

/**
 * The service name is inserted unchanged: field('Plantbook') gives 'API key for Plantbook'.
 */
export const keyTexts = {
  field: (service: string) => `API key for ${service}`,
  placeholder: (service: string) => `Paste your ${service} API key`,
  save: 'Save key',
}

/**
 * The two functions build longer phrases that name the service, so that several rows with the same
 * short wording can be told apart: accountUsed('Google Drive') gives 'Account used for Google
 * Drive'.
 */
export const actionTexts = {
  allow: 'Allow',
  accountUsed: (label: string) => `Account used for ${label}`,
  switch: 'Switch',
  revoke: 'Revoke app',
  reconnect: 'Reconnect',
  chooseFor: (label: string) => `Choose an account for ${label}`,
  choose: 'Choose an account',
  use: 'Use account',
  addFirst: 'Add account',
  addAnother: 'Add another',
  disconnect: 'Disconnect',
}
