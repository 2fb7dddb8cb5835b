/*
 * Creates workspaces and keeps what their owner decides: the members, the data generation and the
 * delivery policy. Members read these decisions and acknowledge the steps of both histories
 * through shared helpers, which take table and column names from `HISTORIES`. A commit first looks
 * for a repeat, then verifies the record against the workspace row, and only then writes. The
 * `keyEpoch` and `generation` of that row are the base for the next step, so they must move
 * together with the history tables. `inputOf` drops fields it was not asked for, which is why one
 * call may parse its input several times.
 */
import { z } from 'zod'
import { canonicalSha256 } from '../../../host/core/canonical-json.ts'
import { verifyDataGeneration } from '../../../runtime/app-sync/protocol/data-generation.mts'
import {
  type DeliveryPolicy,
  verifyDeliveryPolicy,
} from '../../../runtime/app-sync/protocol/delivery-policy.mts'
import { validateGenerationBaseline } from '../../../runtime/app-sync/protocol/generation-baseline.mts'
import { verifyMembershipTransition } from '../../../runtime/app-sync/protocol/membership-transition.mts'
import {
  activeMembers,
  asMember,
  asOwner,
  type Call,
  count,
  id,
  inputOf,
  ONLINE_MS,
  Refusal,
  type Routes,
  revokedDeviceIds,
  takePage,
  verified,
  type Workspace,
} from './connect-call.ts'

/** A workspace has two histories, each numbered and committed by its owner, and acknowledged by every member. */
const HISTORIES = {
  transitions: { number: 'newEpoch', acknowledged: 'acknowledgedEpoch', pageItems: 32 },
  generations: { number: 'generation', acknowledged: 'acknowledgedGeneration', pageItems: 16 },
}
type History = keyof typeof HISTORIES

/**
 * What both histories have in common. `number` is an epoch or a generation, depending on the table
 * it was read from.
 */
interface Step {
  number: number
  transitionId: string
  digest: string
}

/**
 * Loose, so that the fields not named here survive parsing and reach the verification and the
 * digest.
 */
const ofWorkspace = z.looseObject({ workspaceId: id, transitionId: id })
const unknownTransition = () => new Refusal(404, 'TRANSITION_NOT_FOUND', 'This transition is unknown.')

/** The step with that id, or without an id the latest. */
function findStep(
  { store }: Call,
  history: History,
  { workspaceId }: Workspace,
  transitionId: string | null = null,
) {
  // With a null id, COALESCE compares the column with itself, so every step of the workspace
  // matches and the descending order puts the latest first. With an id, the UNIQUE constraint
  // leaves at most one row. Table and column names cannot be bound as values; they come from the
  // keys and constants of `HISTORIES`, not from input.
  return store.get<Step>(
    `SELECT ${HISTORIES[history].number} AS number, transitionId, digest FROM ${history}
     WHERE workspaceId = ? AND transitionId = COALESCE(?, transitionId) ORDER BY number DESC`,
    workspaceId,
    transitionId,
  )
}

/** Whether this very step has been committed before. Another one under its id is refused. */
function isRepeated(
  call: Call,
  history: History,
  workspace: Workspace,
  transitionId: string,
  digest: unknown,
): boolean {
  // Callers ask this before verifying. A retry of the step from epoch 1 to 2 arrives when the
  // workspace is already at 2, and would otherwise fail as outdated instead of being confirmed.
  const known = findStep(call, history, workspace, transitionId)
  if (known && known.digest !== digest)
    throw new Refusal(409, 'TRANSITION_CONFLICT', 'Another transition has this id.')
  return known !== undefined
}

/**
 * Lists steps numbered above `after`, lowest first. Generation 1 has no row, since the first one
 * stored is 1 + 1 = 2, so the default of 1 for generations skips nothing.
 */
function listSteps(call: Call, history: History, after: number): unknown[] {
  const { number, pageItems } = HISTORIES[history]
  const { limit } = inputOf(call, { limit: count.default(pageItems) })
  const query = `SELECT record FROM ${history} WHERE workspaceId = ? AND ${number} > ? ORDER BY ${number}`
  const rows = call.store.rows<{ record: string }>(query, asMember(call).workspaceId, after)
  // A limit of 100 is cut to 32 transitions or 16 generations, and a limit of 0 still gives one
  // step if there is one. The page can also end early by size, and the answer does not say whether
  // more follow.
  return takePage(rows, Math.min(limit, pageItems)).page.map(({ record }) => JSON.parse(record))
}

/** Steps are taken in order, so acknowledging one acknowledges those before it. */
function acknowledgeStep(call: Call, history: History) {
  const workspace = asMember(call)
  const { transitionId, digest } = inputOf(call, { transitionId: id, digest: id })
  const step = findStep(call, history, workspace, transitionId)
  // An unknown id leaves `step` undefined, which never equals the digest string, so this one check
  // covers both a missing step and a wrong digest.
  if (step?.digest !== digest) throw unknownTransition()
  const { acknowledged } = HISTORIES[history]
  // MAX keeps a late acknowledgement from moving a member back: after 5, acknowledging 3 leaves 5.
  call.store.run(
    `UPDATE members SET ${acknowledged} = MAX(${acknowledged}, ?) WHERE workspaceId = ? AND deviceId = ?`,
    step.number,
    workspace.workspaceId,
    call.deviceId,
  )
  return { acknowledged: true }
}

export const controlRoutes: Routes = {
  'POST /v1/workspaces'(call) {
    const { workspaceId } = inputOf(call, { workspaceId: z.uuid() })
    // The insert counts 1 only for a new id, and only then is the caller made owner. The member
    // row is needed at once, because `asOwner` below finds a workspace through its members.
    if (
      call.store.run(
        'INSERT OR IGNORE INTO workspaces (workspaceId, ownerDeviceId) VALUES (?, ?)',
        workspaceId,
        call.deviceId,
      )
    ) {
      call.store.run(
        "INSERT INTO members (workspaceId, deviceId, role, acknowledgedEpoch) VALUES (?, ?, 'owner', 1)",
        workspaceId,
        call.deviceId,
      )
    }
    // A repeated call by the owner gets the current epoch. Any other device that names an existing
    // workspace is refused here.
    return { workspaceId, keyEpoch: asOwner(call).keyEpoch }
  },

  'GET /v1/members': (call) =>
    activeMembers(call, asMember(call)).map(({ seenAt, acknowledgedEpoch: _, ...member }) => ({
      ...member,
      online: seenAt > call.now - ONLINE_MS,
    })),

  'GET /v1/membership-control'(call) {
    const workspace = asMember(call)
    const { transitionId } = inputOf(call, { transitionId: id.optional() })
    const step = findStep(call, 'transitions', workspace, transitionId)
    if (transitionId && !step) throw unknownTransition()
    // If the step is number 4, members who acknowledged 4 or 5 are listed and one at 3 is not.
    // Before the first transition there is no step, and the list is empty.
    const followers = activeMembers(call, workspace).filter(
      (member) => step && member.acknowledgedEpoch >= step.number,
    )
    return {
      keyEpoch: workspace.keyEpoch,
      transitionId: step?.transitionId ?? null,
      transitionDigest: step?.digest ?? null,
      acknowledgements: followers.map(({ deviceId }) => ({ deviceId })),
      revokedDeviceIds: revokedDeviceIds(call, workspace),
      deliveryPolicy: JSON.parse(workspace.deliveryPolicy ?? 'null'),
    }
  },

  'POST /v1/delivery-policy'(call) {
    const input = inputOf(call, { policy: z.looseObject({ workspaceId: id }) })
    const workspace = asOwner(call, input.policy.workspaceId)
    const policy = verified('INVALID_DELIVERY_POLICY', () => verifyDeliveryPolicy(input.policy, workspace))
    const held: DeliveryPolicy | null = JSON.parse(workspace.deliveryPolicy ?? 'null')
    // With revision 5 in force, revision 4 is refused, and so is a different policy that also
    // claims 5. Sending the same signed policy again passes and gives the same answer.
    if (held && held.revision >= policy.revision && held.signature !== policy.signature) {
      throw new Refusal(409, 'DELIVERY_POLICY_STALE', 'A later delivery policy is in force.')
    }
    call.store.run(
      'UPDATE workspaces SET deliveryPolicy = ? WHERE workspaceId = ?',
      JSON.stringify(policy),
      workspace.workspaceId,
    )
    return { revision: policy.revision }
  },

  'GET /v1/membership-transitions': (call) =>
    listSteps(call, 'transitions', inputOf(call, { afterEpoch: count.default(0) }).afterEpoch),

  'POST /v1/membership-transitions'(call) {
    const { store } = call
    const offered = inputOf(call, { transition: ofWorkspace }).transition
    const workspace = asOwner(call, offered.workspaceId)
    const { workspaceId, ownerPublicKeyPem, keyEpoch } = workspace
    if (isRepeated(call, 'transitions', workspace, offered.transitionId, offered.digest))
      return { committed: true }
    // Serves twice: as the registered devices for the verification, and then as the roster from
    // which the removed devices are taken out.
    const members = new Map(activeMembers(call, workspace).map((member) => [member.deviceId, member]))
    const transition = verified('INVALID_TRANSITION', () =>
      verifyMembershipTransition(offered, {
        ownerPublicKeyPem,
        expectedPriorEpoch: keyEpoch,
        registeredDevices: members,
        now: call.now,
      }),
    )
    const { transitionId, digest, newEpoch, removedDeviceId } = transition
    // Beside that device, the owner may leave out others that it has lost.
    const removed = transition.revokedDeviceIds.filter((deviceId) => members.delete(deviceId))
    // The filter above deletes as it goes, so `removed` holds only devices that were still active
    // and `members` keeps those who stay. With A, B and C active and B removed, the transition
    // must list exactly A and C. Only the left side is sorted here, so the transition has to list
    // its members in that same order.
    if (
      !removed.includes(removedDeviceId) ||
      [...members.keys()].sort().join() !== transition.members.map(({ deviceId }) => deviceId).join()
    ) {
      throw new Refusal(409, 'ROSTER_CHANGED', 'The members of this app have changed meanwhile. Try again.')
    }
    // The values follow the column order of the table. Its primary key allows one transition for
    // each epoch of a workspace.
    store.run(
      'INSERT INTO transitions VALUES (?, ?, ?, ?, ?)',
      workspaceId,
      newEpoch,
      transitionId,
      digest,
      JSON.stringify(transition),
    )
    store.run('UPDATE workspaces SET keyEpoch = ? WHERE workspaceId = ?', newEpoch, workspaceId)
    // Members are marked and not deleted, because `revokedDeviceIds` reads these rows for later
    // answers.
    for (const deviceId of removed) {
      store.run(
        'UPDATE members SET revoked = 1 WHERE workspaceId = ? AND deviceId = ?',
        workspaceId,
        deviceId,
      )
      store.run(
        "UPDATE joins SET status = 'revoked', package = NULL WHERE workspaceId = ? AND deviceId = ?",
        workspaceId,
        deviceId,
      )
    }
    // Nobody opens mail of an earlier epoch.
    store.run('DELETE FROM mailbox WHERE workspaceId = ?', workspaceId)
    return { committed: true }
  },

  'POST /v1/membership-transitions/ack': (call) => acknowledgeStep(call, 'transitions'),

  'GET /v1/data-generation'(call) {
    const workspace = asMember(call)
    const step = findStep(call, 'generations', workspace)
    return {
      generation: workspace.generation,
      transitionId: step?.transitionId ?? null,
      digest: step?.digest ?? null,
    }
  },

  'GET /v1/data-generation/transitions': (call) =>
    listSteps(call, 'generations', inputOf(call, { afterGeneration: count.default(1) }).afterGeneration),

  'POST /v1/data-generation/transitions'(call) {
    // The digest covers the certificate and the baseline together, so the same certificate with
    // another baseline counts as a conflict. Other fields of the request are dropped before it is
    // computed.
    const record = inputOf(call, { certificate: ofWorkspace, baseline: z.unknown() })
    const { transitionId, generation } = record.certificate
    const workspace = asOwner(call, record.certificate.workspaceId)
    const { workspaceId, ownerPublicKeyPem } = workspace
    const digest = canonicalSha256(record)
    if (!isRepeated(call, 'generations', workspace, transitionId, digest)) {
      verified('INVALID_DATA_GENERATION', () => {
        const scope = {
          workspaceId,
          ownerPublicKeyPem,
          currentGeneration: workspace.generation,
          membershipKeyEpoch: workspace.keyEpoch,
        }
        verifyDataGeneration(record.certificate, scope)
        validateGenerationBaseline(record.baseline)
      })
      // The number comes from the workspace row, not from the certificate. At generation 3 this
      // stores step 4, and the update below moves the row to 4 as well.
      call.store.run(
        'INSERT INTO generations VALUES (?, ?, ?, ?, ?)',
        workspaceId,
        workspace.generation + 1,
        transitionId,
        digest,
        JSON.stringify(record),
      )
      call.store.run('UPDATE workspaces SET generation = generation + 1 WHERE workspaceId = ?', workspaceId)
    }
    return { committed: true, transitionId, generation, digest }
  },

  'POST /v1/data-generation/ack'(call) {
    // Called only for its checks: the body must name the calling device and carry a
    // `replicaIncarnationId`, which is not stored. `acknowledgeStep` reads the remaining fields
    // itself.
    inputOf(call, { deviceId: z.literal(call.deviceId), replicaIncarnationId: id })
    return acknowledgeStep(call, 'generations')
  },
}
