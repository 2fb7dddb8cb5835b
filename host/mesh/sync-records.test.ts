/*
 * Pins down which sync protocol a peer is taken to speak, and when a stored generation job counts
 * as the one behind a replica activation. Both tests start from a valid case and then vary the
 * input.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { canonicalSha256 } from '../core/canonical-json.ts'
import { peerSyncProtocol, syncCapability } from './app-bridge/sync-capability.ts'
import { generationJobMatchesActivation } from './generations/generation-job-match.ts'

test('a peer speaks the protocol of its capabilities, else the one of its record', () => {
  assert.deepEqual(syncCapability(), { protocol: 4 })
  assert.throws(() => syncCapability(1001), { message: 'Sync capability version is invalid' })
  const announced = (protocol: unknown, syncProtocol?: unknown) =>
    peerSyncProtocol({ capabilities: { sync: { protocol } }, syncProtocol })
  // A null capability falls back to the record's 4, but the string '4' yields null although the
  // record says 4: a malformed announcement gets no fallback.
  assert.deepEqual(
    [announced(4), announced(null, 4), announced('4', 4), announced(1001), peerSyncProtocol([])],
    [4, 4, null, null, null],
  )
  assert.equal(peerSyncProtocol({ syncProtocol: 4 }), 4)
})

test('a generation job belongs to an activation only when all that binds them agrees', () => {
  const manifest = { id: 'baseline', recordCount: 0 }
  const manifestDigest = canonicalSha256(manifest)
  const activation = {
    version: 1 as const,
    workspaceId: 'workspace',
    deviceId: 'a',
    dataGeneration: 2,
    membershipKeyEpoch: 3,
    transitionId: 'transition',
    snapshotId: 'baseline',
    manifestDigest,
    previousReplicaIncarnationId: 'b',
    replicaIncarnationId: 'c',
  }
  // The job holds 'b', the incarnation before the activation, and so has to equal
  // previousReplicaIncarnationId and not the new 'c'.
  const detail = {
    replicaIncarnationId: 'b',
    certificate: { membershipKeyEpoch: 3, baselineId: 'baseline', baselineDigest: manifestDigest },
    baseline: { id: 'baseline', manifest },
  }
  assert.equal(generationJobMatchesActivation({ detail }, activation), true)
  // Each variant breaks one binding. In the last one both stored digests still agree, and only the
  // content of the manifest, with recordCount 1, gives the mismatch away.
  for (const changes of [
    { replicaIncarnationId: 'c' },
    { certificate: undefined },
    { certificate: { ...detail.certificate, membershipKeyEpoch: 4 } },
    { baseline: { id: 'baseline' } },
    { baseline: { id: 'baseline', manifest: { ...manifest, recordCount: 1 } } },
  ]) {
    assert.equal(generationJobMatchesActivation({ detail: { ...detail, ...changes } }, activation), false)
  }
})
