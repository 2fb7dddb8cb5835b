/*
 * Asks a short-lived app-server whether its account fits the wanted sign-in mode, and which models
 * it offers. The handshake comes first, then the account; models are listed only when the
 * account's type matches. The process is closed at the end, whatever the outcome, and an abort
 * closes it early, which fails the request under way.
 */
import { THINKING_LEVELS } from '../../../core/ipc/channels.ts'
import { nonEmptyString, plainObject } from '../../../core/loose-values.ts'
import type { ModelInfo, ThinkingLevel } from '../../../core/records/assistant-records.ts'
import { type Engine, NOT_CONNECTED } from '../engine.ts'
import type { AgentProcess } from './agent-process.ts'
import { initializeCodex, spawnCodexAppServer } from './codex-app-server.ts'

/**
 * The account type that Codex must report for each mode: with `oauth`, an `apiKey` account counts
 * as not connected.
 */
const ACCOUNT_TYPES = { api_key: 'apiKey', oauth: 'chatgpt' }

export const inspectCodex: Engine['inspect'] = async (mode, launch, signal) => {
  // A signal that has already fired would not call the listener added below.
  signal.throwIfAborted()
  const server = spawnCodexAppServer(launch, 'Quorlin account and model discovery.', {
    onMessage({ id }) {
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
    if (plainObject(account).type !== ACCOUNT_TYPES[mode]) return NOT_CONNECTED
    return { connected: true, models: await listModels(server) }
  } finally {
    signal.removeEventListener('abort', close)
    await close()
  }
}

async function listModels(server: AgentProcess): Promise<ModelInfo[]> {
  const models: ModelInfo[] = []
  let cursor: string | undefined
  do {
    const page = plainObject(await server.request('model/list', { cursor }))
    for (const { model: id, hidden, displayName, supportedReasoningEfforts } of objectsOf(page.data)) {
      if (hidden === true || typeof id !== 'string') continue
      const efforts = objectsOf(supportedReasoningEfforts).map((effort) => effort.reasoningEffort)
      // Levels that the app doesn't know are dropped, so a model that has no others is listed as
      // not reasoning.
      const thinkingLevels = efforts.filter(isThinkingLevel)
      const name = nonEmptyString(displayName, id)
      models.push({ provider: 'openai', id, name, reasoning: thinkingLevels.length > 0, thinkingLevels })
    }
    // Without a next cursor this was the last page.
    cursor = nonEmptyString(page.nextCursor)
  } while (cursor)
  return models
}

function objectsOf(list: unknown): Record<string, unknown>[] {
  return Array.isArray(list) ? list.map(plainObject) : []
}

function isThinkingLevel(value: unknown): value is ThinkingLevel {
  return THINKING_LEVELS.some((level) => level === value)
}
