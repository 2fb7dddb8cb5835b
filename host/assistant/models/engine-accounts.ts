import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { hasErrorCode, userError } from '../../core/coded-error.ts'
import { type AuthMode, ENGINES, type ProviderId } from '../engines/engine-catalog.ts'
import { agentEnv, type EngineLaunch } from '../engines/engine-launch.ts'
import type { AgentPaths } from './agent-paths.ts'
import type { ProviderCredentialStore } from './provider-credentials.ts'

export interface EngineAccountOptions {
  paths: AgentPaths
  credentials: ProviderCredentialStore
  userHome: string
  /** An origin that answers in place of the providers; only API keys are ever sent there. */
  modelEndpoint?: string
}

/** What makes an engine run on one account. */
export type EngineAccount = Pick<EngineLaunch, 'env' | 'apiKey' | 'apiBaseUrl'>

export function apiKeyRequired() {
  return userError('NO_MODEL_PROVIDER', 'An API key is required')
}

/** Each mode has an engine home of its own, apart from any that the person uses in a terminal. */
export async function engineAccount(
  provider: ProviderId,
  mode: AuthMode,
  options: EngineAccountOptions,
): Promise<EngineAccount> {
  const account =
    mode === 'oauth' ? subscriptionAccount(provider, options) : await apiKeyAccount(provider, options)
  await mkdir(account.env[ENGINES[provider].homeVariable], { recursive: true, mode: 0o700 })
  return account
}

/** The sign-in needs the person's own home, to find their browser and keychain. */
function subscriptionAccount(provider: ProviderId, { paths, userHome }: EngineAccountOptions) {
  const engineHome = join(paths.accountsDir, provider, 'default')
  return { env: agentEnv(userHome, engineHome, engineHome) }
}

async function apiKeyAccount(
  provider: ProviderId,
  { paths, credentials, modelEndpoint }: EngineAccountOptions,
) {
  const credential = await credentials.read(provider).catch((error) => {
    // A key that can never be opened again has to be typed anew, like a missing one.
    if (hasErrorCode(error, 'SEALED_DATA', 'INVALID_FILE')) return null
    throw error
  })
  if (!credential) throw apiKeyRequired()
  const env = agentEnv(join(paths.engineDir, `${provider}-api`))
  if (provider === 'openai') {
    return { env, apiKey: credential.key, ...(modelEndpoint && { apiBaseUrl: `${modelEndpoint}/v1` }) }
  }
  return {
    env: {
      ...env,
      ANTHROPIC_API_KEY: credential.key,
      ...(modelEndpoint && { ANTHROPIC_BASE_URL: modelEndpoint }),
    },
  }
}
