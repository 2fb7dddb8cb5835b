import { errorMessage, hasErrorCode } from '../../core/coded-error.ts'
import { explainFailure } from '../../core/environment-fault.ts'
import type { ProviderStatus } from '../../core/records/assistant-records.ts'
import type { AuthMode, ProviderId } from '../engines/engine.ts'
import { ENGINES } from '../engines/engine-catalog.ts'

/** The failures whose own sentence helps the person more than the advice to install again. */
const SELF_EXPLAINING_CODES = [
  'TOOL_BOUNDARY',
  'CLI_INTEGRITY',
  ...Object.values(ENGINES).flatMap(({ codes }) => [codes.unavailable, codes.unsupported]),
  'NO_MODEL_PROVIDER',
  'KEYRING_UNAVAILABLE',
]

export function blockedReasonOf(failure: unknown): string {
  return hasErrorCode(failure, ...SELF_EXPLAINING_CODES)
    ? errorMessage(failure)
    : (explainFailure(failure, null) ?? 'The official engine is unavailable. Install it again.')
}

export interface ProviderFindings {
  mode: AuthMode
  installed: boolean
  connected: boolean
  blockedReason?: string
}

export function providerStatus(id: ProviderId, findings: ProviderFindings): ProviderStatus {
  const { mode, installed, connected, blockedReason } = findings
  const { providerName, subscriptionName, release } = ENGINES[id]
  return {
    id,
    name: providerName,
    auth: [
      { type: 'oauth', name: subscriptionName },
      { type: 'api_key', name: 'API key' },
    ],
    installed,
    ...(installed && { version: release.version }),
    configured: connected,
    effectiveAuthType: connected ? mode : null,
    signedIn: connected && mode === 'oauth',
    ...(mode === 'api_key'
      ? { stored: 'api_key', source: 'quorlin', sourceLabel: 'Quorlin API key' }
      : { stored: null, source: 'official-cli' }),
    ...(blockedReason && { blockedReason }),
  }
}
