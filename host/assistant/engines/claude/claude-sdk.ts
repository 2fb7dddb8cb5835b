import type { Options } from '@anthropic-ai/claude-agent-sdk'
import type { EngineCommand } from '../engine.ts'

export type ClaudeSdk = typeof import('./claude-sdk-entry.ts')

// The SDK takes 0.2 s to load, so the installed application holds it as a bundle beside its own.
const SDK = new URL(
  import.meta.url.endsWith('.ts') ? './claude-sdk-entry.ts' : './claude-sdk.mjs',
  import.meta.url,
)

export function loadClaudeSdk(): Promise<ClaudeSdk> {
  return import(SDK.href)
}

export const CLAUDE_ALLOWED_BUILTINS = ['WebSearch']

const CLAUDE_SETTINGS = {
  disableAllHooks: true,
  disableBundledSkills: true,
  disableSkillShellExecution: true,
  autoMemoryEnabled: false,
}

/** What every command line of Claude Code begins with: it reads no settings file of the person. */
export const claudeSettingsArgs = ['--setting-sources', '', '--settings', JSON.stringify(CLAUDE_SETTINGS)]

const CLAUDE_QUERY_OPTIONS = {
  tools: CLAUDE_ALLOWED_BUILTINS,
  settingSources: [],
  strictMcpConfig: true,
  plugins: [],
  settings: CLAUDE_SETTINGS,
  extraArgs: { 'disable-slash-commands': null },
  // Otherwise `@/some/path` in a prompt sends that file of the host to the model, past `canUseTool`.
  verbatimPrompts: true,
} satisfies Options

/** The options that every query starts from. */
export function claudeQueryOptions({ executable, cwd, env }: EngineCommand, systemPrompt: string): Options {
  return {
    ...CLAUDE_QUERY_OPTIONS,
    pathToClaudeCodeExecutable: executable,
    cwd,
    // With the default, a refused key fails after three minutes instead of three seconds.
    env: { ...env, CLAUDE_CODE_MAX_RETRIES: '2' },
    // With a snapshot, a resumed session would keep its first system prompt.
    systemPrompt: { type: 'custom', prompt: systemPrompt, snapshot: false },
  }
}
