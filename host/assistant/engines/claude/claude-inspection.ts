import { z } from 'zod'
import { withDeadline } from '../../../core/async/deadline.ts'
import type { ModelInfo } from '../../../core/records/assistant-records.ts'
import { runProgram } from '../../../core/run-program.ts'
import { type Engine, type EngineLaunch, NOT_CONNECTED } from '../engine.ts'
import { claudeQueryOptions, claudeSettingsArgs, loadClaudeSdk } from './claude-sdk.ts'

/** Without a network, Claude Code tries for over 20 s to fetch its organisation's settings before it answers. */
const MODELS_TIMEOUT_MS = 45_000
/** Generous, since a late answer reads as signed out, and a busy computer takes over 10 s to start Claude Code. */
const STATUS_TIMEOUT_MS = 45_000

const subscriptionSchema = z.object({
  loggedIn: z.literal(true),
  authMethod: z.enum(['oauth', 'oauth_token', 'claudeai', 'claude.ai']),
  apiProvider: z.literal('firstParty'),
})

export const inspectClaude: Engine['inspect'] = async (mode, launch, signal) => {
  signal.throwIfAborted()
  const status = await readStatus(launch, signal)
  const connected =
    mode === 'api_key'
      ? Boolean(status && launch.env.ANTHROPIC_API_KEY)
      : subscriptionSchema.safeParse(status).success
  return connected ? { connected, models: await listModels(launch, signal) } : NOT_CONNECTED
}

/** Null when Claude Code is signed out, which it says by failing. */
async function readStatus({ executable, cwd, env }: EngineLaunch, signal: AbortSignal): Promise<unknown> {
  const args = [...claudeSettingsArgs, 'auth', 'status', '--json']
  const run = await runProgram(executable, args, {
    cwd,
    env,
    signal,
    timeoutMs: STATUS_TIMEOUT_MS,
    maxOutputBytes: 1024 * 1024,
  })
  signal.throwIfAborted()
  if (run.error || run.status !== 0) return null
  try {
    return JSON.parse(run.stdout)
  } catch {
    // Output that is no JSON shows no account either.
    return null
  }
}

async function listModels(launch: EngineLaunch, signal: AbortSignal): Promise<ModelInfo[]> {
  const sdk = await loadClaudeSdk()
  signal.throwIfAborted()
  const finished = Promise.withResolvers<never[]>()
  async function* noPrompt() {
    yield* await finished.promise
  }
  const options = claudeQueryOptions(launch, 'Quorlin model discovery. No model prompt is submitted.')
  const query = sdk.query({ prompt: noPrompt(), options })
  const close = () => query.close()
  signal.addEventListener('abort', close)
  try {
    const models = await withDeadline(query.supportedModels(), MODELS_TIMEOUT_MS, 'Listing the models')
    return models.map((model) => ({
      provider: 'anthropic',
      id: model.value,
      name: model.displayName,
      reasoning: model.supportsEffort ?? false,
      thinkingLevels: model.supportedEffortLevels ?? [],
    }))
  } finally {
    signal.removeEventListener('abort', close)
    finished.resolve([])
    close()
  }
}
