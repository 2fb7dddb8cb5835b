import assert from 'node:assert/strict'
import { test } from 'node:test'
import { until } from '../../../tests/support/until.ts'
import type { ConnectionApproval } from '../../core/records/assistant-records.ts'
import { type AppConnections, type AppSlot, approvedConnections } from './approved-connections.ts'
import { createConnectionApprovals } from './connection-approvals.ts'
import { createConnectionRequestTool } from './connection-tool.ts'
import { toolCalls } from './testing/tool-calls.ts'

const NOT_ALLOWED = 'connection_request failed: The user did not allow CRM in this chat'
const NOT_ANSWERED = 'connection_request failed: The user has not answered whether CRM may be used'
const ANSWERS: Record<string, [type: string, body: string]> = {
  '/': ['application/json', '{"token":"abcd"}'],
  '/logo': ['image/png', 'x'.repeat(2048)],
  '/plants': ['text/plain', '🌿'.repeat(30_000)],
}
const custom = { service: 'CRM', origins: ['https://crm.example'] }

function requirement(slot: string, fields: Partial<AppSlot> = {}): AppSlot {
  return { slot, state: 'connected', reviewDigest: 'first', custom, ...fields }
}

function openChat({ withConnections = true } = {}) {
  const crm = requirement('crm')
  const requirements = [
    crm,
    requirement('drive', { custom: undefined }),
    requirement('waiting', { state: 'needs_grant' }),
    requirement('unreviewed', { reviewDigest: undefined }),
  ]
  const sentDigests: string[] = []
  const service: AppConnections = {
    status: async () => requirements,
    async request(_slot, { url }, { expectedDigest }) {
      sentDigests.push(expectedDigest)
      const [type, body] = ANSWERS[url ?? '/']!
      const bodyBase64 = Buffer.from(body).toString('base64')
      return { status: 200, headers: { 'content-type': type }, bodyBase64 }
    },
  }
  const shown: ConnectionApproval[] = []
  const approvals = createConnectionApprovals((approval) => shown.push(approval))
  const state = { conversationId: 'one', runtimeAllowed: true }
  const connections = approvedConnections({
    connections: withConnections ? service : null,
    approvals,
    runtimeAllowed: () => state.runtimeAllowed,
  })
  const calls = toolCalls([
    createConnectionRequestTool({ connections, conversationId: () => state.conversationId }),
  ])
  const question = () => until('a question', () => shown.at(-1)?.state === 'pending' && shown.at(-1))
  const use = (url?: string) => calls.answer('connection_request', { connection: 'crm', url })
  return {
    ...{ calls, crm, state, approvals, sentDigests, question, use },
    states: () => shown.map((approval) => approval.state),
    useAndAllow: () => Promise.all([use(), question().then(({ id }) => approvals.respond(id, true))]),
  }
}

test('calls share one question, and its answer holds for the chat', async () => {
  const { use, question, approvals, sentDigests, states } = openChat()
  const answers = Promise.all([use(), use('/logo')])
  const { id } = await question()
  assert.deepEqual(sentDigests, [])
  assert.deepEqual([approvals.respond(id, true), approvals.respond(id, true)], [{ ok: true }, { ok: false }])
  assert.deepEqual(await answers, ['HTTP 200\n{"token":[redacted]}', 'HTTP 200\n(2048 bytes of image/png)'])
  await use()
  assert.deepEqual(states(), ['pending', 'allowed'])
})

test('a long answer reaches the engine without half of a character at its end', async () => {
  const { use, useAndAllow } = openChat()
  await useAndAllow()
  const answer = await use('/plants')
  assert.match(answer, /^HTTP 200\n🌿.*…$/su)
  assert.ok(answer.isWellFormed())
})

test('an edited connection, a revoked one and another chat are each asked about again', async () => {
  const { useAndAllow, crm, state, approvals, sentDigests, states } = openChat()
  await useAndAllow()
  crm.reviewDigest = 'second'
  await useAndAllow()
  assert.deepEqual([approvals.revoke('crm'), approvals.revoke('crm')], [{ ok: true }, { ok: false }])
  assert.deepEqual(states().slice(4), ['revoked', 'revoked'])
  await useAndAllow()
  state.conversationId = 'two'
  await useAndAllow()
  assert.deepEqual(sentDigests, ['first', 'second', 'second', 'second'])
})

test('after a no, a stop or a change of chat nothing is sent, and only the no counts as one', async () => {
  const { calls, question, approvals, sentDigests, states } = openChat()
  const endings: [(id: string) => unknown, ConnectionApproval['state'], string][] = [
    [(id) => approvals.respond(id, false), 'denied', NOT_ALLOWED],
    [approvals.clear, 'unanswered', NOT_ANSWERED],
    [() => calls.boundary.stop(), 'unanswered', NOT_ANSWERED],
  ]
  for (const [end, state, text] of endings) {
    const failure = calls.failure('connection_request', { connection: 'crm' })
    end((await question()).id)
    assert.equal(await failure, text)
    assert.equal(states().at(-1), state)
  }
  const request = {
    conversationId: 'one',
    slot: 'crm',
    digest: 'first',
    ...custom,
    signal: AbortSignal.abort(),
  }
  await assert.rejects(approvals.request(request), { code: 'APPROVAL_DENIED' })
  assert.deepEqual(sentDigests, [])
})

test('only connected custom slots can be used, and the person is not asked about others', async () => {
  const { calls, state, states } = openChat()
  const listed = JSON.parse(await calls.answer('connection_request'))
  assert.deepEqual(listed.slice(0, 2), [
    { connection: 'crm', ...custom, connected: true },
    { connection: 'waiting', ...custom, connected: false },
  ])
  const failure = (connection: string) => calls.failure('connection_request', { connection })
  for (const slot of ['drive', 'unknown'])
    assert.match(await failure(slot), /not one of this app's custom connections/)
  for (const slot of ['waiting', 'unreviewed']) assert.match(await failure(slot), /CRM is not connected yet/)
  state.runtimeAllowed = false
  assert.match(await failure('crm'), /Access to this workspace was removed/)
  assert.deepEqual(states(), [])

  const without = openChat({ withConnections: false }).calls
  assert.equal(await without.answer('connection_request'), '[]')
  assert.match(
    await without.failure('connection_request', { connection: 'crm' }),
    /Connections are unavailable/,
  )
})
