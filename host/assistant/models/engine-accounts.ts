import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { hasErrorCode, userError } from '../../core/coded-error.ts'
import type { AuthMode, EngineAccount, ProviderId } from '../engines/engine.ts'
import { ENGINES } from '../engines/engine-catalog.ts'
import { engineEnvironment } from '../engines/engine-environment.ts'
import type { AgentPaths } from './agent-paths.ts'
import type { ProviderCredentialStore } from './provider-credentials.ts'

export interface EngineAccountOptions {
  paths: AgentPaths
  credentials: ProviderCredentialStore
  userHome: string
  /** An origin that answers in place of the providers; only API keys are ever sent there. */
  modelEndpoint?: string
}

export function apiKeyRequired() {
  return userError('NO_MODEL_PROVIDER', 'An API key is required')
}

/** Each mode has an engine home of its own, apart from any that the person uses in a terminal. */
export async function engineAccount(
  provider: ProviderId,
  mode: AuthMode,
  { paths, credentials, userHome, modelEndpoint }: EngineAccountOptions,
): Promise<EngineAccount> {
  const { account, release } = ENGINES[provider]
  if (mode === 'oauth') {
    const engineHome = join(paths.accountsDir, provider, 'default')
    await mkdir(engineHome, { recursive: true, mode: 0o700 })
    // The sign-in needs the person's own home, to find their browser and keychain.
    return { env: { ...engineEnvironment(userHome), ...account(engineHome).env } }
  }
  const credential = await credentials.read(provider).catch((error) => {
    // A key that can never be opened again has to be typed anew, like a missing one.
    if (hasErrorCode(error, 'SEALED_DATA', 'INVALID_FILE')) return null
    throw error
  })
  if (!credential) throw apiKeyRequired()
  const home = join(paths.engineDir, `${provider}-api`)
  const engineHome = join(home, release.file)
  await mkdir(engineHome, { recursive: true, mode: 0o700 })
  const own = account(engineHome, { key: credential.key, endpoint: modelEndpoint })
  return { ...own, env: { ...engineEnvironment(home), ...own.env } }
}
