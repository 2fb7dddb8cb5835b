/*
 * Checks generationJobMatchesActivation against one job detail that fits the activation, then
 * against copies of it that each depart in one respect and have to be refused.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { canonicalSha256 } from '../../core/canonical-json.ts'
import { generationJobMatchesActivation } from './generation-details.ts'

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
  // The detail carries 'b', the activation's previous incarnation; the first change below swaps in
  // 'c', the new one, which must not match.
  const detail = {
    replicaIncarnationId: 'b',
    certificate: { membershipKeyEpoch: 3, baselineId: 'baseline', baselineDigest: manifestDigest },
    baseline: { id: 'baseline', manifest },
  }
  assert.equal(generationJobMatchesActivation({ detail }, activation), true)
  // The last case keeps the baseline's id but has a recordCount of 1, so only the digest computed
  // from the manifest gives it away.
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
