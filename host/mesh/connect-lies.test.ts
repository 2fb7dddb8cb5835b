import { test } from 'node:test'
import { signRecord } from '../../runtime/app-sync/protocol/signed-record.mts'
import type { Fault } from '../../tests/stand-ins/connect/connect-service.ts'
import { MeshGroup } from './testing/mesh-group.ts'

type Lie = Extract<Fault, { lie: unknown }>['lie']

const MINUTE_MS = 60_000
const UNKNOWN = 'f'.repeat(64)

test('whatever Connect says once, a minute of honest answers later all have found each other', async () => {
  // The 30 entries of `mailOfStrangers` are more than the 20 rows set here.
  const options = () => ({ settings: { keepHistoryMs: 10 * MINUTE_MS, maxPendingInboundRows: 20 } })
  await using group = await MeshGroup.start(3, { options })
  const { connect, abc } = group
  const [, deceived, other] = abc
  // Signs the altered revocations anew with Connect's own signer, so the signature gives nothing
  // away. `change` is spread last and overrides the honest body: `{}` keeps its revision,
  // `authorityRevision: 1e9` replaces it.
  const block =
    (change: object) =>
    ({ revocations: { signature, ...body } }: { revocations: Record<string, unknown> }) => ({
      revocations: signRecord(connect.store.signer, { ...body, revokedDeviceIds: [other.id], ...change }),
    })
  const instead = (fields: object) => (answer: object) => ({ ...answer, ...fields })
  const nothing = () => []
  const { workspaceId } = other.mesh
  // A real sealed envelope is the template for the strangers' mail; only its `senderDeviceId` is
  // swapped.
  const { envelope } = other.seal('operations', {})
  const mailOfStrangers = () => {
    const entries = Array.from({ length: 30 }, (_, index) => {
      const senderDeviceId = `invented-${index}`
      const text = JSON.stringify({ ...envelope, senderDeviceId })
      return {
        id: senderDeviceId,
        workspaceId,
        senderDeviceId,
        envelope: Buffer.from(text).toString('base64url'),
      }
    })
    return { entries, nextCursor: null }
  }
  const lies: [operation: string, lie: Lie][] = [
    ['POST /v1/endpoints', block({})],
    ['POST /v1/endpoints', block({ authorityRevision: 1e9 })],
    ['GET /v1/endpoints', nothing],
    ['GET /v1/membership-control', instead({ keyEpoch: 2 })],
    ['GET /v1/membership-control', instead({ transitionId: 'unknown', transitionDigest: UNKNOWN })],
    ['GET /v1/data-generation', instead({ generation: 2 })],
    ['GET /v1/mailbox', instead({ nextCursor: 'nowhere' })],
    ['GET /v1/mailbox', mailOfStrangers],
  ]
  for (const [operation, lie] of lies) {
    {
      // `using` ends the lie with the inner block, so the minute after it is honest.
      using _lie = connect.misbehave(operation, { lie }, { deviceId: deceived.id })
      await group.refresh(MINUTE_MS / 2)
      for (const device of abc) device.write(1)
      await group.refresh(MINUTE_MS / 2)
    }
    for (const device of abc) device.write(1)
    // Two steps of 30,000 ms make up the honest minute.
    for (const _ of [1, 2]) await group.refresh(MINUTE_MS / 2)
    await group.until(`all in step after ${operation} ${lie}`, () => group.inStep)
  }
})
