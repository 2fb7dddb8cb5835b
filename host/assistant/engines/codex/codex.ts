/*
 * Describes Codex as one `Engine` record: its names, error codes and sign-in commands as plain
 * data, with functions for its account, inspection and driver.
 */
import type { Engine } from '../engine.ts'
import { CodexDriver } from './codex-driver.ts'
import { inspectCodex } from './codex-inspection.ts'
import { CODEX_RELEASE } from './codex-release.ts'

export const codex: Engine = {
  name: 'Codex',
  cliName: 'Codex CLI',
  providerName: 'Codex',
  subscriptionName: 'ChatGPT subscription',
  release: CODEX_RELEASE,
  pathVariable: 'QUORLIN_CODEX_PATH',
  codes: {
    notFound: 'CODEX_NOT_FOUND',
    unavailable: 'CODEX_UNAVAILABLE',
    unsupported: 'CODEX_VERSION_UNSUPPORTED',
  },
  signIn: {
    login: ['login'],
    logout: ['logout'],
    hosts: ['auth.openai.com', 'auth0.openai.com'],
    callbackPort: 1455,
  },
  // Without a key, or with a key that has no endpoint, `apiBaseUrl` stays undefined. An endpoint
  // must come without `/v1`, which is appended here.
  account: (home, apiKey) => ({
    env: { CODEX_HOME: home },
    apiKey: apiKey?.key,
    apiBaseUrl: apiKey?.endpoint && `${apiKey.endpoint}/v1`,
  }),
  inspect: inspectCodex,
  drive: (options) => new CodexDriver(options),
}
