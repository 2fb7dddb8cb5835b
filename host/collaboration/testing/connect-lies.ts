/*
 * Builds the false answers that a Connect test service can give, each pairing an operation with a
 * function that alters or replaces the real answer. They are a list of pairs because the mailbox
 * operation occurs twice, with a different lie each time.
 */
import { signRecord } from '../../../runtime/app-sync/protocol/signed-record.mts'
import type { Random } from '../../../runtime/app-sync/testing/random.ts'
import type { ConnectService, Fault } from '../../../tests/stand-ins/connect/connect-service.ts'

type Entry = { deviceId: string }
type Page = { entries: unknown[]; nextCursor: string | null }
type Answer = { revocations: { signature: string; authorityRevision: number; revokedDeviceIds: string[] } }

/** What a Connect can say about a device that nobody has signed, or that it signs itself. */
export function connectLies(
  { store }: ConnectService,
  { deviceId, blocked }: { deviceId: string; blocked: string },
  random: Random,
): [operation: string, fault: Fault][] {
  const without = (list: Entry[]) => list.filter((entry) => entry.deviceId !== deviceId)
  // The old signature is dropped and the changed body signed anew with the store's signer, so the
  // signature covers the added device. The set keeps an already revoked device from being listed
  // twice.
  const block = ({ revocations: { signature: _, ...body } }: Answer) => ({
    revocations: signRecord(store.signer, {
      ...body,
      authorityRevision: body.authorityRevision + random(2) * 1e9,
      revokedDeviceIds: [...new Set([...body.revokedDeviceIds, blocked])].sort(),
    }),
  })
  // Entries a, b come back as b, a, b, a, with the cursor unchanged.
  const repeat = ({ entries, nextCursor }: Page) => ({
    entries: [...entries, ...entries].reverse(),
    nextCursor,
  })
  return [
    ['GET /v1/members', { lie: without }],
    ['GET /v1/endpoints', { lie: without }],
    ['GET /v1/mailbox', { lie: () => ({ entries: [], nextCursor: null }) }],
    ['GET /v1/mailbox', { lie: repeat }],
    ['GET /v1/membership-transitions', { lie: () => [] }],
    ['GET /v1/data-generation/transitions', { lie: () => [] }],
    ['POST /v1/endpoints', { lie: block }],
  ]
}
