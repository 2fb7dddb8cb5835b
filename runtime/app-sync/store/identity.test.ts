/*
 * Feeds made-up host variables through the environment parser and checks which author a store ends
 * up with. One table of cases runs `nextAuthor` against a store at generation 2, and a second test
 * runs `firstAuthor` for a store that doesn't exist yet. Both read the same fixtures and change
 * none of them.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { firstAuthor, type GivenIdentity, identityFromEnvironment, nextAuthor } from './identity.mts'

const id = (digit: string) => digit.repeat(64)

const stored = { workspaceId: 'app', deviceId: id('d'), dataGeneration: 2, replicaIncarnationId: id('1') }

const identity = (dataGeneration: number, replicaIncarnationId: string) => ({
  version: 1 as const,
  workspaceId: 'app',
  deviceId: id('d'),
  dataGeneration,
  replicaIncarnationId,
})

/**
 * `captured` has the values of `stored`, and `next` differs from both. The parser logs and ignores
 * a record that fails validation, so a broken fixture here would let the restore case move on to
 * generation 3.
 */
const recovery = {
  version: 1,
  transitionId: 'restore',
  membershipKeyEpoch: 1,
  parent: identity(3, id('3')),
  captured: identity(2, id('1')),
  next: identity(4, id('4')),
}

/**
 * Its generation equals the stored one, 2. Only then does `nextAuthor` hold back the given
 * incarnation.
 */
const activation = {
  version: 1,
  workspaceId: 'app',
  deviceId: id('d'),
  dataGeneration: 2,
  membershipKeyEpoch: 1,
  transitionId: 'restore',
  snapshotId: 'baseline',
  manifestDigest: id('a'),
  previousReplicaIncarnationId: id('1'),
  replicaIncarnationId: id('2'),
}

/**
 * Adds the prefix and turns objects into JSON, since an environment holds only text. The real
 * environment is never read.
 */
function given(variables: Record<string, string | object>): GivenIdentity {
  const texts = Object.entries(variables).map(([name, value]) => [
    `QUORLIN_${name}`,
    typeof value === 'string' ? value : JSON.stringify(value),
  ])
  return identityFromEnvironment(Object.fromEntries(texts))
}

test('an existing store follows the host, but not backwards and not ahead of a step that is pending', () => {
  const host = { WORKSPACE_ID: 'app', DEVICE_ID: id('d') }
  // Each row holds a name, the variables and what changes in `stored`; `{}` means nothing may
  // change. Generation 1 is below 2 in the same workspace, so its incarnation isn't taken either.
  for (const [name, variables, changes] of [
    ['no host', {}, {}],
    ['the same identity', { ...host, DATA_GENERATION: '2', REPLICA_INCARNATION_ID: id('1') }, {}],
    ['a new incarnation', { ...host, REPLICA_INCARNATION_ID: id('5') }, { replicaIncarnationId: id('5') }],
    ['an invalid incarnation', { ...host, REPLICA_INCARNATION_ID: 'ABC' }, {}],
    ['a device that got its key', { DEVICE_ID: id('e') }, { deviceId: id('e') }],
    [
      'a later generation',
      { ...host, DATA_GENERATION: '3', REPLICA_INCARNATION_ID: id('3') },
      { dataGeneration: 3, replicaIncarnationId: id('3') },
    ],
    ['an earlier generation', { ...host, DATA_GENERATION: '1', REPLICA_INCARNATION_ID: id('0') }, {}],
    [
      'a restore that the host completes',
      { ...host, DATA_GENERATION: '3', REPLICA_INCARNATION_ID: id('3'), RECOVERY_BOOTSTRAP: recovery },
      {},
    ],
    [
      'an activation that the host completes',
      { ...host, DATA_GENERATION: '2', REPLICA_INCARNATION_ID: id('2'), REPLICA_ACTIVATION: activation },
      {},
    ],
  ] as const) {
    assert.deepEqual(nextAuthor(stored, given(variables)), { ...stored, ...changes }, name)
  }
})

test('a new store takes the given identity, draws what is missing, and stands for a restored one', () => {
  const drawn = firstAuthor(given({ REPLICA_INCARNATION_ID: 'not hexadecimal' }))
  assert.match(drawn.replicaIncarnationId, /^[a-f0-9]{64}$/)
  assert.equal(drawn.dataGeneration, 1)
  // The captured generation, 2, wins over the 3 given beside it.
  const restored = firstAuthor(given({ DATA_GENERATION: '3', RECOVERY_BOOTSTRAP: recovery }))
  assert.deepEqual(restored, stored)
})
