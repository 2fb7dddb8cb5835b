import assert from 'node:assert/strict'
import { describe, type TestContext, test } from 'node:test'
import { until } from '../../../tests/support/until.ts'
import type { AuthLoginEvent, ModelInfo, ModelsPayload } from '../../core/records/assistant-records.ts'
import { ModelAccess } from './model-access.ts'
import {
  type AssistantSettings,
  chooseModel,
  chooseThinkingLevel,
  type ModelReference,
} from './model-choice.ts'
import { scriptedProviders } from './testing/scripted-providers.ts'

function setUp(t: TestContext) {
  const { claude, start } = scriptedProviders(t)
  const service = start({ hostEnv: claude.variables })
  const settings: AssistantSettings = {}
  const seen = { saved: {}, logins: [] as AuthLoginEvent[], lists: [] as ModelsPayload[] }
  const chat = { model: null as ModelReference | null, running: false, quiesced: 0 }
  const models = new ModelAccess({
    modelService: service,
    settings,
    saveSettings: () => Object.assign(seen, { saved: structuredClone(settings) }),
    sendEvent(name, payload) {
      if (name === 'auth-login-event') seen.logins.push(payload as AuthLoginEvent)
      if (name === 'models-changed') seen.lists.push(payload as ModelsPayload)
    },
    capabilities: { modelSwitch: true, structuredQuestions: false, conversationRollback: false },
  })
  models.attach({
    bound: () => chat.model,
    select(model) {
      if (chat.running) throw new Error('Running')
      chat.model = model
    },
    running: () => chat.running,
    quiesce: async () => void chat.quiesced++,
  })
  return { claude, service, models, seen, chat }
}

test('the conversation’s model goes before the last choice, and a level must be one of the model’s', () => {
  const model = (id: string, thinkingLevels: ModelInfo['thinkingLevels']): ModelInfo => ({
    provider: 'openai',
    id,
    name: id,
    reasoning: true,
    thinkingLevels,
  })
  const [a, b, plain] = [model('a', ['low', 'high', 'max']), model('b', ['low', 'medium']), model('c', [])]
  const cases: [ModelReference | null, AssistantSettings, ModelInfo | null, string][] = [
    [null, {}, a, 'high'],
    [null, { lastModel: b }, b, 'low'],
    [null, { lastModel: plain, thinkingLevel: 'low' }, plain, 'off'],
    [a, { lastModel: b, thinkingLevel: 'low' }, a, 'low'],
    [a, { thinkingLevel: 'low', thinkingLevelByModel: { 'openai/a': 'max' } }, a, 'max'],
    [{ provider: 'anthropic', id: 'a' }, { lastModel: b }, null, 'off'],
  ]
  for (const [bound, settings, expected, level] of cases) {
    const chosen = chooseModel([a, b, plain], bound, settings)
    assert.deepEqual([chosen, chooseThinkingLevel(chosen, settings)], [expected, level])
  }
})

describe('an app’s access to models', { concurrency: true }, () => {
  test('stores a choice only when it can be made', async (t) => {
    const { models, seen, chat } = setUp(t)
    const provider = 'anthropic'
    models.announce()
    assert.equal(seen.lists.length, 0)
    await assert.rejects(models.modelForTurn(), { code: 'NO_MODEL_PROVIDER' })
    await assert.rejects(models.setAuthKey({ provider, key: 'sk-ant-oat01-a' }), { code: 'API_KEY_REQUIRED' })
    await assert.rejects(models.setAuthKey({ provider: '../elsewhere', key: 'a' }), { code: 'INVALID_INPUT' })
    assert.equal(chat.quiesced, 0)
    await models.setAuthKey({ provider, key: 'made-up-key' })
    assert.deepEqual([chat.quiesced, seen.lists.at(-1)?.current?.id], [1, 'scripted-1'])

    await assert.rejects(models.setModel({ provider, id: 'other' }), { code: 'MODEL_UNAVAILABLE' })
    await assert.rejects(models.setThinkingLevel('max'), { code: 'INVALID_INPUT' })
    chat.model = { provider, id: 'scripted-1' }
    chat.running = true
    await models.setAuthKey({ provider: 'openai', key: 'made-up-key' })
    await models.clearAuth({ provider: 'openai' })
    assert.equal(chat.quiesced, 1, 'a run with the other maker goes on')
    await assert.rejects(models.setThinkingLevel('low'), { code: 'RUN_ACTIVE' })
    await assert.rejects(models.setModel({ provider, id: 'scripted-2' }), /Running/)
    assert.deepEqual(seen.saved, {})

    chat.running = false
    await models.setThinkingLevel('low')
    await models.setModel({ provider, id: 'scripted-2' })
    assert.deepEqual(
      [seen.lists.at(-1)?.current?.id, seen.lists.at(-1)?.thinkingLevel],
      ['scripted-2', 'off'],
    )
    assert.deepEqual(seen.saved, {
      lastModel: { provider, id: 'scripted-2' },
      thinkingLevel: 'low',
      thinkingLevelByModel: { 'anthropic/scripted-1': 'low' },
    })
  })

  test('runs one sign-in at a time, which only its own id answers or cancels', async (t) => {
    const { claude, service, models, seen } = setUp(t)
    const provider = 'anthropic'
    const page = new AbortController().signal
    claude.follow({ loginOutput: 'https://claude.ai/login\n', loginCode: '1234' })
    const nextPrompt = () =>
      until('the prompt', () => seen.logins.splice(0).find((event) => event.type === 'manual-input'))

    const first = models.login({ provider }, page)
    const stale = await nextPrompt()
    await assert.rejects(models.modelForTurn({ follows: true }), { code: 'NO_MODEL_PROVIDER' })
    const others = [
      models.login({ provider: 'openai' }, page),
      service.disconnect('openai'),
      models.modelForTurn(),
    ]
    await Promise.all(others.map((call) => assert.rejects(call, { code: 'OPERATION_IN_PROGRESS' })))
    models.cancelLogin(stale)
    assert.deepEqual(await first, { cancelled: true })

    const second = models.login({ provider }, page)
    const prompt = await nextPrompt()
    models.cancelLogin(stale)
    assert.throws(() => models.respondToLogin({ ...stale, value: '1234' }), { code: 'INVALID_INPUT' })
    models.respondToLogin({ ...prompt, value: '1234' })
    assert.deepEqual(await second, { cancelled: false })
    assert.equal((await models.modelForTurn()).model.id, 'scripted-1')
  })

  test('a sign-in ends with its page, and the next page can ask for anything at once', async (t) => {
    const { claude, models, seen } = setUp(t)
    claude.follow({ loginOutput: 'https://claude.ai/login\n', loginCode: '1234' })
    async function signIn() {
      const page = new AbortController()
      const ended = models.login({ provider: 'anthropic' }, page.signal)
      const isPrompt = ({ type }: AuthLoginEvent) => type === 'manual-input'
      const { flowId } = await until('the prompt', () => seen.logins.splice(0).find(isPrompt))
      return { page, ended, flowId }
    }

    const first = await signIn()
    first.page.abort()
    await assert.rejects(models.modelForTurn(), { code: 'NO_MODEL_PROVIDER' })
    const second = await signIn()
    second.page.abort()
    const third = await signIn()
    models.cancelLogin(third)
    for (const { ended } of [first, second, third]) assert.deepEqual(await ended, { cancelled: true })
  })
})
