/*
 * Puts connection records into words for the settings rows: names for providers and accounts, a
 * status line with a tone, and what a slot or declaration may reach. The functions are pure and
 * build on each other, with account names falling back to provider labels and addresses shortened
 * to hosts.
 */
import type {
  ApiKeyAuth,
  CustomConnectionDeclaration,
} from '../../host/core/app-config/connection-declarations.ts'
import type {
  ConnectionAccount,
  ConnectionRequirement,
  SlotState,
} from '../../host/core/records/connection-records.ts'
import { capitalized } from '../chat/capitalized.ts'
import type { Tone } from '../controls/tone.ts'
import { detailTexts } from './texts.ts'

export interface StatusLine {
  tone: Tone
  text: string
}

/**
 * Names that splitting at hyphens would get wrong or leave unclear: custom-oauth would otherwise
 * read "Custom Oauth".
 */
const PROVIDER_LABELS = new Map([
  ['google-drive', 'Google Drive'],
  ['api-key', 'API key'],
  ['custom-oauth', 'Sign-in'],
  ['', 'External account'],
])

/**
 * Connected is left out because its line names the account. The type demands a line for every
 * other state.
 */
const STATE_LINES: Record<Exclude<SlotState, 'connected'>, StatusLine> = {
  needs_reauth: { tone: 'err', text: 'Account needs to be reconnected' },
  needs_review: { tone: 'warn', text: 'Review what this app may reach' },
  needs_grant: { tone: 'warn', text: 'Account access is not granted to this app' },
  not_connected: { tone: 'default', text: 'Not connected' },
}

export function connectionProviderLabel(provider: string): string {
  return PROVIDER_LABELS.get(provider) ?? provider.split('-').map(capitalized).join(' ')
}

export function accountDisplayName(
  account: Partial<Pick<ConnectionAccount, 'email' | 'label' | 'provider'>>,
) {
  return account.email || account.label || connectionProviderLabel(account.provider ?? '')
}

/**
 * Keeps a port where there is one, and returns text that is no URL unchanged.
 */
export function originHost(url: string): string {
  return URL.parse(url)?.host ?? url
}

export function requirementStateLine({ state, connection }: ConnectionRequirement): StatusLine {
  return state === 'connected'
    ? { tone: 'ok', text: accountDisplayName(connection ?? {}) }
    : STATE_LINES[state]
}

export function accountStatusLine({ provider, status }: ConnectionAccount): StatusLine {
  const label = connectionProviderLabel(provider)
  if (status === 'connected') return { tone: 'ok', text: label }
  return { tone: 'warn', text: `${label} · ${status.replaceAll('_', ' ') || 'needs attention'}` }
}

/** What the slot can reach, in one line. */
export function requirementReach({ custom, operations }: ConnectionRequirement): string {
  // A custom connection lists its hosts, any other its operations. An empty list of origins does
  // not fall back to operations.
  return (custom?.origins.map(originHost) ?? operations).join(' · ')
}

/** What the person is asked to allow. */
export function declarationDetails({ origins, auth }: CustomConnectionDeclaration): [string, string][] {
  // Pairs of a heading and its value. An API key gives two pairs; every other kind is taken as a
  // sign-in and gives three.
  const addresses: [string, string] = [detailTexts.addresses, origins.map(originHost).join(', ')]
  if (auth.type === 'api_key') return [addresses, [detailTexts.keySentAs, keyPlacement(auth)]]
  return [
    addresses,
    [detailTexts.signInHost, originHost(auth.authorizationUrl)],
    [detailTexts.scopes, auth.scopes.join(', ')],
  ]
}

/**
 * Shows where the key goes, with an ellipsis in its place: a query parameter named token gives
 * "?token=…", and a header shows its name and prefix.
 */
function keyPlacement(auth: ApiKeyAuth): string {
  if (auth.placement === 'basic') return `Authorization: Basic (${auth.usernameLabel ?? auth.username} + key)`
  return auth.placement === 'query' ? `?${auth.name}=…` : `${auth.name}: ${auth.prefix}…`
}
