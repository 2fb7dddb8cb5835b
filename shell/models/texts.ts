/*
 * Holds the wording for the model picker, the providers, the API key form and the sign-in flow.
 * Fixed texts are plain strings, and texts with a name or a reason in them are functions that the
 * caller fills in.
 */
import type { ThinkingLevel } from '../../host/core/records/assistant-records.ts'

export const modelsAvailableHint = 'Models available — tell the app what to become.'

/**
 * The keys also decide which levels the model store accepts: a level without a label would be
 * replaced by `off` or dropped from the list. The `Record` type therefore asks for every level.
 */
export const THINKING_LEVEL_LABELS: Record<ThinkingLevel, string> = {
  off: 'Default',
  minimal: 'Minimal',
  low: 'Low',
  medium: 'Medium',
  high: 'High',
  xhigh: 'X-High',
  max: 'Max',
}

export const pickerTexts = {
  select: 'Select model',
  // Starts with a comma, as does the next one, so it has to follow another text.
  current: (name: string) => `, current ${name}`,
  thinkingAt: (level: string) => `, thinking ${level}`,
  noModel: 'No model',
  unavailable: 'Provider unavailable',
  // The reason has to bring its own full stop, as a new sentence follows it.
  blocked: (reason: string) => `${reason} Open Settings → Model providers.`,
  thinking: 'Thinking',
  back: 'Back to models',
  search: 'Search models',
  searchPlaceholder: 'Search models or providers…',
  clearSearch: 'Clear model search',
  filter: 'Filter models by provider',
  allProviders: 'All providers',
  noMatch: 'No matching models',
  clearFilters: 'Clear filters',
  noModels: 'No models. Open Model providers in Settings.',
}

export const providerTexts = {
  loading: 'Loading model providers…',
  connectedByKey: 'Connected · API key',
  connected: 'Connected',
  notConnected: 'Not connected',
  notInstalled: 'Not installed',
  install: 'Install',
  connect: 'Connect',
  disconnect: 'Disconnect',
  removeKey: (name: string) => `Remove the ${name} API key from Quorlin?`,
  // The two arguments can differ: for `anthropic` the question is about Claude, and the note about
  // the terminal names Claude Code.
  signOut: (name: string, engine: string) =>
    `Disconnect ${name} from Quorlin? ${engine} in your terminal isn't affected.`,
  useKey: 'Use an API key instead',
}

export const keyTexts = {
  billing: (maker: string, subscription: string) =>
    `Usage is billed separately by ${maker} and is not included in your ${subscription} subscription. The key stays on this device.`,
  field: (name: string) => `${name} API key`,
  placeholder: 'Paste API key',
  cancel: 'Cancel',
  save: 'Save key',
}

/**
 * The space at the end of `openAgain` keeps the link's icon off the words.
 */
export const flowTexts = {
  page: 'Sign-in page:',
  openAgain: 'Open it again ',
  prompt: 'Paste the redirect URL or code:',
  placeholder: 'http://localhost:1455/auth/callback?code=…',
  submit: 'Continue',
  finished: { install: 'Installed.', connect: 'Connected.' },
  cancelled: 'Cancelled.',
  cancel: 'Cancel',
  done: 'Done',
}
