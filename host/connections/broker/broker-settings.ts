/*
 * Picks the address of the OAuth broker: the environment's value counts only when overrides are
 * allowed, and an unset or blank one falls back to the built-in origin.
 */
import { OAUTH_BROKER_ORIGIN } from '../../core/maker-addresses.ts'
import { parseServiceOrigin } from '../../core/net/service-origin.ts'

export function resolveOAuthBrokerSettings({
  env,
  overrides,
}: {
  env: NodeJS.ProcessEnv
  overrides: boolean
}) {
  const origin = (overrides && env.QUORLIN_OAUTH_BROKER_URL?.trim()) || OAUTH_BROKER_ORIGIN
  const url = parseServiceOrigin(origin, { loopback: true, label: 'QUORLIN_OAUTH_BROKER_URL' })
  return Object.freeze({ brokerBaseUrl: url.origin })
}
