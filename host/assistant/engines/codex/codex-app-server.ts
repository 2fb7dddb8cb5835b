import { join } from 'node:path'
import { hasErrorCode, userError } from '../../../core/coded-error.ts'
import { writeFileAtomicSync } from '../../../core/files/atomic-file.ts'
import type { EngineLaunch } from '../engine.ts'
import { AgentProcess, type AgentProcessHandlers } from './agent-process.ts'

/** Without it a resumed thread gains a tool that patches the host's files. */
const CODEX_ENGINE_ENV = { CODEX_EXEC_SERVER_URL: 'none' }

const DISABLED_FEATURES = [
  'hooks',
  'codex_hooks',
  'plugin_hooks',
  'plugins',
  'apps',
  'enable_mcp_apps',
  'recommended_plugins',
  'remote_plugin',
  'memories',
  'memory_tool',
  'external_agent_memory_import',
  'multi_agent',
  'multi_agent_v2',
  'browser_use',
  'in_app_browser',
  'computer_use',
  'image_generation',
  'shell_tool',
  'shell_snapshot',
  'shell_snapshot_v2',
  'view_image',
  'code_mode',
  'code_mode_only',
  'skill_search',
  'skill_mcp_dependency_install',
  'skill_env_var_dependency_prompt',
  'standalone_web_search',
  'search_tool',
  'tool_search',
  'sleep_tool',
  'goals',
]

/** The command line that leaves Codex no tools but its web search and those of the thread. */
function codexAppServerArgs(instructionsFile: string, { apiBaseUrl, apiKey }: EngineLaunch): string[] {
  const overrides = {
    model_instructions_file: instructionsFile,
    model_provider: 'openai',
    model_providers: {},
    openai_base_url: apiBaseUrl,
    mcp_servers: {},
    notify: [],
    hooks: {},
    plugins: {},
    developer_instructions: '',
    include_permissions_instructions: false,
    'tools.experimental_request_user_input.enabled': false,
    include_collaboration_mode_instructions: false,
    project_doc_max_bytes: 0,
    'skills.include_instructions': false,
    'skills.bundled.enabled': false,
    web_search: 'live',
    'analytics.enabled': false,
    'agents.enabled': false,
    'features.skip_host_skill_discovery': true,
    ...Object.fromEntries(DISABLED_FEATURES.map((name) => [`features.${name}`, false])),
    // Most models would otherwise reach our tools only through Codex's `exec` tool, which cuts results at 40 KB.
    'features.code_mode.direct_only_tool_namespaces': ['functions'],
    // Our results reach 50 KiB; the default drops the middle of anything over 48 KB.
    tool_output_token_limit: 16_000,
    // An unreachable model must fail the turn, not leave it waiting for the network.
    'features.unbounded_connection_retries': false,
    // The summary is what the chat shows as thinking.
    model_reasoning_summary: 'auto',
    // Keeps an API key out of `auth.json`. With a subscription it would hide the stored sign-in.
    cli_auth_credentials_store: apiKey === undefined ? undefined : 'ephemeral',
  }
  const pairs = Object.entries(overrides)
    .filter(([, value]) => value !== undefined)
    .flatMap(([key, value]) => ['-c', `${key}=${JSON.stringify(value)}`])
  return ['app-server', '--listen', 'stdio://', ...pairs]
}

/** Starts Codex's app-server; `initializeCodex` must be the first thing done with it. */
export function spawnCodexAppServer(
  launch: EngineLaunch,
  systemPrompt: string,
  handlers: AgentProcessHandlers,
): AgentProcess {
  const { executable, cwd, env } = launch
  const instructionsFile = join(cwd, 'quorlin-instructions.txt')
  writeFileAtomicSync(instructionsFile, systemPrompt)
  const args = codexAppServerArgs(instructionsFile, launch)
  return new AgentProcess({ executable, args, cwd, env: { ...env, ...CODEX_ENGINE_ENV }, ...handlers })
}

/** The protocol's handshake and, in API-key mode, the sign-in that lasts as long as the process. */
export async function initializeCodex(
  server: AgentProcess,
  { clientVersion, apiKey }: EngineLaunch,
): Promise<void> {
  await server.request('initialize', {
    clientInfo: { name: 'quorlin', version: clientVersion },
    capabilities: { experimentalApi: true },
  })
  server.send({ method: 'initialized', params: {} })
  if (apiKey === undefined) return
  try {
    await server.request('account/login/start', { type: 'apiKey', apiKey })
  } catch (cause) {
    if (!hasErrorCode(cause, 'HARNESS_RPC')) throw cause
    throw userError('CLI_LOGIN_FAILED', 'Codex did not accept the API key.', { cause })
  }
}
