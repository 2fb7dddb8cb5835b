/*
 * Checks the model store and the model search against a scripted host: what the chat says when
 * models arrive, what a refused choice leaves behind, and which models a search finds. The tests
 * of the store begin with `freshPage`, which sets the host's answers, and read the state through
 * `store()`. The search is called directly and needs no page.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ThinkingLevel } from '../../host/core/records/assistant-records.ts'
import { useChatStore } from '../chat/chat-store.ts'
import { followHostEvents } from '../root/host-events.ts'
import { startPage } from '../root/start-up.ts'
import { modelsPayload, sampleModels } from '../testing/sample-models.ts'
import { freshPage, lastToast } from '../testing/store-stage.ts'
import { groupModels } from './model-search.ts'
import { useModelStore } from './model-store.ts'

const store = useModelStore.getState

test('the start-up does not wait for the models, and only models that come later get a hint', async (t) => {
  const host = freshPage({ answers: { models: 'never', authStatus: 'never' } })
  t.after(followHostEvents())
  await startPage()
  assert.equal(store().loaded, false)

  // Each number counts the hints so far, so the order of the lists matters: the first arrival and
  // its repeat add none, the empty list adds none, and models that follow an empty list bring the
  // one hint.
  const hints = [sampleModels, sampleModels, [], sampleModels].map((models) => {
    host.send('onModelsChanged', modelsPayload(models))
    return useChatStore.getState().messages.filter(({ kind }) => kind === 'hint').length
  })
  assert.deepEqual(hints, [0, 0, 0, 1])
})

test('a refused choice changes nothing, and levels that the page does not know are dropped', async () => {
  freshPage({ answers: { setModel: { failure: { code: 'RUN_ACTIVE', message: 'Not now.' } } } })
  await store().load()
  await store().setModel('anthropic', 'haiku')
  assert.deepEqual([store().current?.id, lastToast()?.title], ['gpt-large', 'Not now.'])

  const unknown = 'ultra' as ThinkingLevel
  store().setModels({ ...modelsPayload(), thinkingLevel: unknown, thinkingLevels: ['low', unknown] })
  assert.deepEqual([store().thinkingLevel, store().thinkingLevels], ['off', ['low']])
})

test('models are found by their provider’s name, their id and their own name', () => {
  const found = (search: string, provider = '') =>
    groupModels(sampleModels, { search, provider }).map(([, models]) => models.map(({ id }) => id))
  // A blank search is trimmed to an empty text, which every model contains.
  assert.deepEqual(found('  '), [
    ['haiku', 'sonnet'],
    ['gpt-fast', 'gpt-large'],
  ])
  assert.deepEqual(found(' CLAUDE '), [['haiku', 'sonnet']])
  // The id has a hyphen where the search has a space, so only the model's name can match here.
  assert.deepEqual(found('gpt large'), [['gpt-large']])
  assert.deepEqual(found('gpt-fast', 'anthropic'), [])
})
