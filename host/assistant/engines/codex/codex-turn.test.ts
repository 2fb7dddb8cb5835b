/*
 * Feeds hand-written notifications to a CodexTurn and compares what it emits with an expected
 * list. Both tests begin from a turn already started under the id `ours`. The turn and its
 * WebSearches share one emit function, so chat text and search events land in a single array in
 * the order they were sent.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { HarnessEvent } from '../../harness/agent-harness.ts'
import { WebSearches } from '../../harness/web-searches.ts'
import { toolResultText } from '../../tools/guest-tool.ts'
import { CodexTurn } from './codex-turn.ts'

function startedTurn() {
  const seen: string[] = []
  const emit = (event: HarnessEvent) => {
    // Each event is reduced to one string: a tool's result text, a delta's text, or otherwise the
    // bare event type.
    if (event.type === 'tool-end') seen.push(toolResultText(event.result))
    else seen.push('delta' in event ? event.delta : event.type)
  }
  const searches = new WebSearches(emit)
  const turn = new CodexTurn({ emit, searches, signal: new AbortController().signal })
  turn.notify('turn/started', { turn: { id: 'ours' } })
  return { turn, searches, seen }
}

test('a message reaches the chat once, streamed or not, and none of another turn does', async () => {
  const { turn, seen } = startedTurn()
  turn.notify('item/agentMessage/delta', { turnId: 'ours', itemId: 'a', delta: 'Streamed' })
  turn.notify('item/completed', { turnId: 'ours', item: { type: 'agentMessage', id: 'a', text: 'Streamed' } })
  turn.notify('item/completed', { turnId: 'ours', item: { type: 'agentMessage', id: 'b', text: 'Whole' } })
  turn.notify('item/agentMessage/delta', { turnId: 'other', itemId: 'c', delta: 'Foreign' })
  // This one has no `turnId` beside `turn`, so it passes the first check in `notify` and is only
  // stopped by the id inside `turn`.
  turn.notify('turn/completed', { turn: { id: 'other', status: 'completed' } })
  turn.notify('turn/completed', { turn: { id: 'ours', status: 'failed' } })
  assert.deepEqual(seen, ['Streamed', 'text-kept', 'Whole', 'text-kept'])
  // The failed turn came without an error, hence the fallback message. A rejection also shows that
  // the other turn's completion had not already resolved `ended`.
  await assert.rejects(turn.ended, { code: 'HARNESS_FAILED', message: 'Codex turn failed' })
})

test('a search is started and ended once, whatever Codex has announced of it', () => {
  const searches = [
    [{ action: { type: 'openPage', url: 'https://ferns.example' } }, 'Opened https://ferns.example'],
    [{ action: { type: 'findInPage', pattern: 'water' } }, 'Searched the page for "water"'],
    [{ query: 'fern', action: { queries: ['fern', '', 'moss'] } }, 'Searched the web for "fern", "moss"'],
    [{ query: '' }, 'Searched the web for results'],
  ] as const
  for (const [fields, summary] of searches) {
    const { turn, searches, seen } = startedTurn()
    // No `item/started` came before, so the completion has to produce the `tool-start` too.
    turn.notify('item/completed', { item: { type: 'webSearch', id: 'unannounced', ...fields } })
    turn.notify('item/started', { item: { type: 'webSearch', id: 'unfinished' } })
    searches.abandon()
    assert.deepEqual(seen, ['tool-start', summary, 'tool-start', 'Web search stopped.'])
  }
})
