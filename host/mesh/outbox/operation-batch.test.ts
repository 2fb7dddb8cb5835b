/*
 * Pads a second operation to the byte limit and then one past it, to check the running size in
 * `formBatch` against the serialized payload.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { stableStringify } from '../../core/canonical-json.ts'
import { formBatch, OUTBOX_BATCH_MAX_BYTES } from './operation-batch.ts'

const scope = { workspaceId: 'app', senderDeviceId: 'a', peerId: 'b', generation: 1, requiredShape: null }

const pending = (seq: number, text: string) => ({
  operationId: String(seq),
  operationJson: JSON.stringify({ text }),
  frontierJson: JSON.stringify({ a: seq, [`origin-${seq}`]: 1 }),
})

test('a batch is filled to the last byte that can be sealed', () => {
  // 'é' is two bytes in UTF-8, so counting characters would admit one byte too many.
  const form = (padding: number) => formBatch(scope, [pending(9, 'é'), pending(10, 'x'.repeat(padding))])
  const room = OUTBOX_BATCH_MAX_BYTES - Buffer.byteLength(stableStringify(form(0).payload))
  assert.deepEqual(form(room).operationIds, ['9', '10'])
  assert.deepEqual(form(room + 1).operationIds, ['9'])
  // The operation left out must not raise the frontier: `a` stays 9, not 10.
  assert.deepEqual(form(room + 1).payload.frontier, { a: 9, 'origin-9': 1 })
})
