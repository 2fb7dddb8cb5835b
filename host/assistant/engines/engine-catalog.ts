import { CodedError } from '../../core/coded-error.ts'

export const PROVIDER_IDS = ['openai', 'anthropic'] as const

export type ProviderId = (typeof PROVIDER_IDS)[number]

export type AuthMode = 'oauth' | 'api_key'

/** The only releases that run: each was checked to reach nothing but the guest tools. */
export const PINNED_ENGINE_VERSIONS = Object.freeze({
  codex: '0.163.0',
  claudeSdk: '0.3.304',
  claudeCode: '2.1.304',
})

export const ENGINES = {
  openai: {
    name: 'Codex',
    cliName: 'Codex CLI',
    providerName: 'Codex',
    subscriptionName: 'ChatGPT subscription',
    file: 'codex',
    helpers: ['codex-code-mode-host'],
    version: PINNED_ENGINE_VERSIONS.codex,
    versionOutput: `codex-cli ${PINNED_ENGINE_VERSIONS.codex}`,
    pathVariable: 'QUORLIN_CODEX_PATH',
    homeVariable: 'CODEX_HOME',
    codes: {
      notFound: 'CODEX_NOT_FOUND',
      unavailable: 'CODEX_UNAVAILABLE',
      unsupported: 'CODEX_VERSION_UNSUPPORTED',
    },
  },
  anthropic: {
    name: 'Claude Code',
    cliName: 'Claude Code CLI',
    providerName: 'Claude',
    subscriptionName: 'Claude subscription',
    file: 'claude',
    helpers: [],
    version: PINNED_ENGINE_VERSIONS.claudeCode,
    versionOutput: `${PINNED_ENGINE_VERSIONS.claudeCode} (Claude Code)`,
    pathVariable: 'QUORLIN_CLAUDE_PATH',
    homeVariable: 'CLAUDE_CONFIG_DIR',
    codes: {
      notFound: 'CLAUDE_NOT_FOUND',
      unavailable: 'CLAUDE_UNAVAILABLE',
      unsupported: 'CLAUDE_VERSION_UNSUPPORTED',
    },
  },
} as const satisfies Record<ProviderId, unknown>

export function parseProviderId(value: unknown): ProviderId {
  const provider = PROVIDER_IDS.find((id) => id === value)
  if (!provider) throw new CodedError('INVALID_INPUT', `Provider must be one of ${PROVIDER_IDS.join(', ')}`)
  return provider
}
