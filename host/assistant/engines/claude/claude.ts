import { userError } from '../../../core/coded-error.ts'
import type { Engine } from '../engine.ts'
import { ClaudeDriver } from './claude-driver.ts'
import { inspectClaude } from './claude-inspection.ts'
import { CLAUDE_RELEASE } from './claude-release.ts'
import { claudeSettingsArgs } from './claude-sdk.ts'

export const claude: Engine = {
  name: 'Claude Code',
  cliName: 'Claude Code CLI',
  providerName: 'Claude',
  subscriptionName: 'Claude subscription',
  release: CLAUDE_RELEASE,
  pathVariable: 'QUORLIN_CLAUDE_PATH',
  codes: {
    notFound: 'CLAUDE_NOT_FOUND',
    unavailable: 'CLAUDE_UNAVAILABLE',
    unsupported: 'CLAUDE_VERSION_UNSUPPORTED',
  },
  signIn: {
    login: [...claudeSettingsArgs, 'auth', 'login', '--claudeai'],
    logout: [...claudeSettingsArgs, 'auth', 'logout'],
    hosts: ['claude.com', 'claude.ai', 'platform.claude.com', 'console.anthropic.com'],
    incompleteCode: 'Invalid code',
    checkApiKey(value) {
      if (!/sk-ant-oat/i.test(value)) return
      throw userError(
        'API_KEY_REQUIRED',
        'This field requires an Anthropic API key, not a subscription token. Use the Claude Code sign-in option for subscriptions.',
      )
    },
  },
  account: (home, apiKey) => ({
    env: {
      CLAUDE_CONFIG_DIR: home,
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      DISABLE_AUTOUPDATER: '1',
      ...(apiKey && { ANTHROPIC_API_KEY: apiKey.key }),
      ...(apiKey?.endpoint && { ANTHROPIC_BASE_URL: apiKey.endpoint }),
    },
  }),
  inspect: inspectClaude,
  drive: (options) => new ClaudeDriver(options),
}
