/*
 * Checks how a device's sync protocol number is announced and read back, with 1000 as the highest
 * accepted.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { peerSyncProtocol, syncCapability } from './sync-capability.ts'

test('a peer speaks the protocol of its capabilities, else the one of its record', () => {
  assert.deepEqual(syncCapability(), { protocol: 4 })
  assert.throws(() => syncCapability(1001), { message: 'Sync capability version is invalid' })
  const announced = (protocol: unknown, syncProtocol?: unknown) =>
    peerSyncProtocol({ capabilities: { sync: { protocol } }, syncProtocol })
  // Just a missing or null capability falls back to the record: '4' counts as announced, so it
  // gives null.
  assert.deepEqual(
    [announced(4), announced(null, 4), announced('4', 4), announced(1001), peerSyncProtocol([])],
    [4, 4, null, null, null],
  )
  assert.equal(peerSyncProtocol({ syncProtocol: 4 }), 4)
})
