/*
 * Finds out whether an engine is signed in for the given mode and, only if so, lists its models.
 * Codex is asked over one app server process that answers both questions. Claude Code is asked
 * twice: a status command first, then an SDK query that never gets a prompt. Both paths return the
 * same `Inspection`, and both close what they opened whether they succeed, fail or are aborted.
 */
import { z } from 'zod'
import { withDeadline } from '../../core/async/deadline.ts'
import { THINKING_LEVELS } from '../../core/ipc/channels.ts'
import { nonEmptyString, plainObject } from '../../core/loose-values.ts'
import type { ModelInfo, ThinkingLevel } from '../../core/records/assistant-records.ts'
import { runProgram } from '../../core/run-program.ts'
import type { AgentProcess } from './agent-process.ts'
import { claudeQueryOptions, claudeSettingsArgs, loadClaudeSdk } from './claude-sdk.ts'
import { initializeCodex, spawnCodexAppServer } from './codex-app-server.ts'
import type { AuthMode, ProviderId } from './engine-catalog.ts'
import type { EngineLaunch } from './engine-launch.ts'

export interface Inspection {
  connected: boolean
  models: ModelInfo[]
}

export const NOT_CONNECTED: Inspection = { connected: false, models: [] }

/** Without a network, Claude Code tries for over 20 s to fetch its organisation's settings before it answers. */
const CLAUDE_MODELS_TIMEOUT_MS = 45_000
/** Generous, since a late answer reads as signed out, and a busy computer takes over 10 s to start Claude Code. */
const CLAUDE_STATUS_TIMEOUT_MS = 45_000
/**
 * The account type that Codex must report for each mode. An account of the other type counts as
 * not connected.
 */
const CODEX_ACCOUNT_TYPES = { api_key: 'apiKey', oauth: 'chatgpt' }

/**
 * `loggedIn` alone is not enough: the method must be one of the subscription's and the provider
 * first-party. A null status fails the parse and so reads as not connected.
 */
const claudeSubscriptionSchema = z.object({
  loggedIn: z.literal(true),
  authMethod: z.enum(['oauth', 'oauth_token', 'claudeai', 'claude.ai']),
  apiProvider: z.literal('firstParty'),
})

/** Asks an engine whether it has an account of this kind and which models it offers. No prompt is sent. */
export function inspectEngine(
  provider: ProviderId,
  mode: AuthMode,
  launch: EngineLaunch,
  signal: AbortSignal,
): Promise<Inspection> {
  // An abort listener added to a signal that has already aborted is never called, so this has to
  // be checked before any is added.
  signal.throwIfAborted()
  return (provider === 'openai' ? inspectCodex : inspectClaude)(mode, launch, signal)
}

async function inspectCodex(mode: AuthMode, launch: EngineLaunch, signal: AbortSignal): Promise<Inspection> {
  const server = spawnCodexAppServer(launch, 'Quorlin account and model discovery.', {
    onMessage({ id }) {
      // A message with an id expects an answer, so it is refused with JSON-RPC's code for an
      // unknown method. One without an id is a notification and is ignored.
      if (id !== undefined) server.send({ id, error: { code: -32601, message: 'Unsupported host request' } })
    },
    // The request under way fails with the same error.
    onFailure() {},
  })
  const close = () => server.close()
  signal.addEventListener('abort', close)
  try {
    await initializeCodex(server, launch)
    const { account } = plainObject(await server.request('account/read', { refreshToken: false }))
    // `plainObject` lets a missing account be compared like any other; its type then matches
    // neither mode.
    if (plainObject(account).type !== CODEX_ACCOUNT_TYPES[mode]) return NOT_CONNECTED
    return { connected: true, models: await listCodexModels(server) }
  } finally {
    signal.removeEventListener('abort', close)
    await close()
  }
}

/**
 * Follows the cursor from page to page. The first request has none, and a page whose `nextCursor`
 * is missing or empty is the last.
 */
async function listCodexModels(server: AgentProcess): Promise<ModelInfo[]> {
  const models: ModelInfo[] = []
  let cursor: string | undefined
  do {
    const page = plainObject(await server.request('model/list', { cursor }))
    for (const { model: id, hidden, displayName, supportedReasoningEfforts } of objectsOf(page.data)) {
      if (hidden === true || typeof id !== 'string') continue
      const efforts = objectsOf(supportedReasoningEfforts).map((effort) => effort.reasoningEffort)
      // Levels that the app doesn't know are dropped, and `reasoning` is derived from what
      // remains. A model that offers only unknown levels is therefore listed as one without
      // reasoning.
      const thinkingLevels = efforts.filter(isThinkingLevel)
      const name = nonEmptyString(displayName, id)
      models.push({ provider: 'openai', id, name, reasoning: thinkingLevels.length > 0, thinkingLevels })
    }
    cursor = nonEmptyString(page.nextCursor)
  } while (cursor)
  return models
}

async function inspectClaude(mode: AuthMode, launch: EngineLaunch, signal: AbortSignal): Promise<Inspection> {
  const status = await readClaudeStatus(launch, signal)
  const connected =
    mode === 'api_key'
      ? Boolean(status && launch.env.ANTHROPIC_API_KEY)
      : claudeSubscriptionSchema.safeParse(status).success
  return connected ? { connected, models: await listClaudeModels(launch, signal) } : NOT_CONNECTED
}

/** Null when Claude Code is signed out, which it says by failing. */
async function readClaudeStatus(
  { executable, cwd, env }: EngineLaunch,
  signal: AbortSignal,
): Promise<unknown> {
  const args = [...claudeSettingsArgs, 'auth', 'status', '--json']
  const run = await runProgram(executable, args, {
    cwd,
    env,
    signal,
    timeoutMs: CLAUDE_STATUS_TIMEOUT_MS,
    maxOutputBytes: 1024 * 1024,
  })
  // Must come before the result is read: an aborted run would otherwise turn into null and be
  // taken for signed out.
  signal.throwIfAborted()
  if (run.error || run.status !== 0) return null
  try {
    return JSON.parse(run.stdout)
  } catch {
    // Output that is no JSON shows no account either.
    return null
  }
}

async function listClaudeModels(launch: EngineLaunch, signal: AbortSignal): Promise<ModelInfo[]> {
  const sdk = await loadClaudeSdk()
  // The signal may have aborted while the SDK was loading, before the listener below exists.
  signal.throwIfAborted()
  const finished = Promise.withResolvers<never[]>()
  // A prompt stream that stays open without yielding anything. It waits for `finished`, whose
  // empty array then ends it, so the query can answer about models while no message is sent.
  async function* noPrompt() {
    yield* await finished.promise
  }
  const options = claudeQueryOptions(launch, 'Quorlin model discovery. No model prompt is submitted.')
  const query = sdk.query({ prompt: noPrompt(), options })
  const close = () => query.close()
  signal.addEventListener('abort', close)
  try {
    const models = await withDeadline(query.supportedModels(), CLAUDE_MODELS_TIMEOUT_MS, 'Listing the models')
    return models.map((model) => ({
      provider: 'anthropic',
      id: model.value,
      name: model.displayName,
      reasoning: model.supportsEffort ?? false,
      thinkingLevels: model.supportedEffortLevels ?? [],
    }))
  } finally {
    signal.removeEventListener('abort', close)
    // Releases `noPrompt`, which would otherwise wait on this promise for good.
    finished.resolve([])
    close()
  }
}

/**
 * Anything but an array counts as an empty list, so a malformed reply yields no models or levels
 * instead of throwing.
 */
function objectsOf(list: unknown): Record<string, unknown>[] {
  return Array.isArray(list) ? list.map(plainObject) : []
}

function isThinkingLevel(value: unknown): value is ThinkingLevel {
  return THINKING_LEVELS.some((level) => level === value)
}
