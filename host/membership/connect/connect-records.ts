/*
 * Turns untyped answers from Connect into typed records, or fails with one common error code. Zod
 * schemas fill in what an answer may leave out, the exported types are derived from their output,
 * and small parsers bind a schema to the label used in its errors. Most schemas are loose, so
 * fields they don't name are kept. Transition lists get a second check from the authority code,
 * and mailbox entries are left for the caller to judge.
 */
import { z } from 'zod'
import { MESH_ROLES } from '../../../runtime/app-sync/protocol/membership.mts'
import type { MembershipTransition } from '../../../runtime/app-sync/protocol/membership-transition.mts'
import { isPlainObject } from '../../../runtime/app-sync/protocol/values.mts'
import { listOf, parseOrThrow, selectSchema } from '../../core/schema-checks.ts'
import { assertMembershipTransitionFields } from '../authority/epoch-transition.ts'
import { membershipCertificateSchema } from '../authority/verified-records.ts'

/**
 * A missing field and an explicit null both come out as null, so callers test for one absent
 * value.
 */
const textOrNull = z.string().nullable().default(null)
const optionalText = z.string().optional()
const device = { deviceId: z.string(), publicKeyPem: z.string(), keyAgreementPublicKeyPem: textOrNull }

/**
 * A member without a role is taken as a plain member, but a role outside the known ones fails the
 * parse.
 */
const connectMember = z.looseObject({ ...device, role: z.enum(MESH_ROLES).default('member') })

export const pendingJoinSchema = z.looseObject({ id: z.string(), ...device })

/**
 * The key epoch is the one field without a default. With nothing else given, there is no
 * transition, nobody has acknowledged or been revoked, and the null policy tells a refresh to keep
 * the one it has.
 */
const membershipControl = z.looseObject({
  keyEpoch: z.int(),
  transitionId: textOrNull,
  transitionDigest: textOrNull,
  acknowledgements: listOf(z.looseObject({ deviceId: z.string() })).default([]),
  revokedDeviceIds: listOf(z.string()).default([]),
  deliveryPolicy: z.unknown().default(null),
})

/**
 * The literal true lets callers tell a waiting answer from a ready one by type.
 */
const waitingPackage = z.looseObject({}).transform((answer) => ({ ...answer, pending: true as const }))

/**
 * A null owner certificate is dropped, so the key is either absent or holds a checked certificate.
 * The literal false comes last and overrides whatever the answer said.
 */
const readyPackage = z
  .looseObject({
    membershipCertificate: membershipCertificateSchema,
    ownerDeviceId: z.string(),
    ownerPublicKeyPem: z.string(),
    sealedWorkspaceKey: z.string(),
    ownerMembershipCertificate: membershipCertificateSchema.nullish(),
  })
  .transform(({ ownerMembershipCertificate, ...answer }) => ({
    ...answer,
    ...(ownerMembershipCertificate && { ownerMembershipCertificate }),
    pending: false as const,
  }))

/**
 * A truthy pending field picks the waiting form. Anything else, including an answer that isn't an
 * object, is held to the ready form and fails there if fields are lacking.
 */
const joinPackage = selectSchema((answer) =>
  isPlainObject(answer) && answer.pending ? waitingPackage : readyPackage,
)
/**
 * All fields are optional, so an empty object passes and the caller must look at what it got.
 */
const inviteResult = z.looseObject({
  code: optionalText,
  inviteId: optionalText,
  expiresAt: optionalText,
  error: optionalText,
})
const joinResult = z.looseObject({ requestId: optionalText, status: optionalText, error: optionalText })

const connectPeer = z.looseObject({
  deviceId: z.string('Connect peer device ID is invalid'),
  endpoint: z.looseObject({ transport: z.unknown() }),
})
const mailboxPage = z.object({
  entries: z.array(z.unknown()),
  nextCursor: z.string().nullable().default(null),
})

export type ConnectMember = z.output<typeof connectMember>
export type PendingJoin = z.output<typeof pendingJoinSchema>
export type MembershipControl = z.output<typeof membershipControl>
export type JoinPackage = z.output<typeof joinPackage>
export type InviteResult = z.output<typeof inviteResult>
export type JoinResult = z.output<typeof joinResult>

export function parseConnectResponse<S extends z.ZodType>(
  schema: S,
  value: unknown,
  label: string,
): z.output<S> {
  return parseOrThrow(schema, value, 'CONNECT_RESPONSE_INVALID', label)
}

function parser<S extends z.ZodType>(schema: S, label: string): (value: unknown) => z.output<S> {
  return (value) => parseConnectResponse(schema, value, label)
}

export const parseConnectObject = parser(z.looseObject({}), 'Connect response')
const parseConnectList = parser(listOf(z.looseObject({})), 'Connect response list')
export const parseConnectMembers = parser(listOf(connectMember), 'Connect members')
export const parsePendingJoins = parser(listOf(pendingJoinSchema), 'Connect pending joins')
export const parseMembershipControl = parser(membershipControl, 'Connect membership control')
export const parseJoinPackage = parser(joinPackage, 'Connect join package')
export const parseInviteResult = parser(inviteResult, 'Connect invite result')
export const parseJoinResult = parser(joinResult, 'Connect join result')
export const parseConnectPeers = parser(listOf(connectPeer), 'Connect discovery response')
/** Its entries are judged one by one, since a page holds megabytes. */
export const parseMailboxPage = parser(mailboxPage, 'Connect mailbox page')

/**
 * One malformed transition fails the whole list, since transitions are applied in sequence and a
 * gap could not be bridged.
 */
export function parseMembershipTransitionList(value: unknown): MembershipTransition[] {
  return parseConnectList(value).map((transition: unknown) => {
    assertMembershipTransitionFields(transition)
    return transition
  })
}

/** The devices among `devices` that the control record has no acknowledgement from. */
export function unacknowledged(
  devices: readonly { deviceId: string }[],
  control: MembershipControl,
): string[] {
  // Keeps the order of the given devices: for a, b and c with an acknowledgement from b, the
  // result is a and c. Acknowledgements from devices outside the list have no effect.
  const acknowledged = new Set(control.acknowledgements.map(({ deviceId }) => deviceId))
  return devices.map(({ deviceId }) => deviceId).filter((deviceId) => !acknowledged.has(deviceId))
}
