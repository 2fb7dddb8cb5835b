/*
 * Tests the connections store against a scripted host, and the choice of account for a row. They
 * cover which answer wins when loads overlap, what triggers a load, and which account ends up
 * selected.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type {
  ConnectionAccount,
  ConnectionRequirement,
  ConnectionsStatus,
} from '../../host/core/records/connection-records.ts'
import { freshPage, lateAnswer } from '../testing/store-stage.ts'
import { selectedAccountId } from './account-choice.ts'
import { subscribeConnectionEvents, useConnectionsStore } from './connections-store.ts'

/**
 * Reads the state anew at each call, as a kept copy would miss later changes.
 */
const store = useConnectionsStore.getState
const status = (available: boolean) => ({ value: { requirements: [], accounts: [], vault: { available } } })

test('a late answer does not replace a newer one', async () => {
  // The first load is held back while a second one finishes with an unavailable vault. Releasing
  // the first, which says available, must then change nothing.
  const late = lateAnswer<{ value: ConnectionsStatus }>()
  const host = freshPage({ answers: { connectionsStatus: late.answer } })
  const first = store().refresh()
  host.answers.connectionsStatus = status(false)
  await store().refresh()
  late.give(status(true))
  await first
  assert.deepEqual(store().connections, status(false).value)
})

test('the tab loads when it opens, at events while it is open, and when a call finds it out of date', async () => {
  const host = freshPage({ answers: { connectionsStatus: status(true) } })
  // Opening loads once and the first event once more, which makes 2. The event after closing and
  // the INVALID_KEY failure add none; REVIEW_CHANGED brings the third, and its failure is kept as
  // the load error.
  const loads = () => host.callsOf('connectionsStatus').length
  const close = subscribeConnectionEvents()
  host.send('onConnectionsChanged', {})
  close()
  host.send('onConnectionsChanged', {})
  await store().change(async () => ({ ok: false, code: 'INVALID_KEY', message: '' }))
  assert.equal(loads(), 2)
  host.answers.connectionsStatus = { failure: { code: 'UNEXPECTED', message: 'Broken' } }
  await store().change(async () => ({ ok: false, code: 'REVIEW_CHANGED', message: '' }))
  assert.deepEqual([loads(), store().loadError], [3, 'Broken'])
})

// Choosing no account holds while access is not granted, but not for a connected slot, which goes
// back to its bound account. A pick that is no longer usable does the same.
test('a row selects the person’s pick while it is offered, else the bound account, else the first', () => {
  const usable = [{ connectionId: 'first' }, { connectionId: 'bound' }] as ConnectionAccount[]
  const connection = { connectionId: 'bound' }
  for (const [requirement, picked, expected] of [
    [{ state: 'needs_grant', connection }, 'first', 'first'],
    [{ state: 'needs_grant', connection }, '', ''],
    [{ state: 'connected', connection }, '', 'bound'],
    [{ state: 'connected', connection }, 'disconnected', 'bound'],
    [{ state: 'not_connected', connection: null }, null, 'first'],
  ] as const) {
    assert.equal(selectedAccountId(requirement as ConnectionRequirement, usable, picked), expected)
  }
})
