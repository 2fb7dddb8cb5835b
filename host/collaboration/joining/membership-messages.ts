/*
 * Builds the membership messages that the owner queues for its peers, and checks the ones that
 * come in. Outgoing certificates and names go through the Mesh's durable outbox: for one approved
 * member, for every peer when a Mesh starts, or as names alone. On the receiving side names count
 * only from the owner, while a certificate goes to the authority first and only then makes its
 * device a peer.
 */
import { z } from 'zod'
import type { MembershipCertificate } from '../../../runtime/app-sync/protocol/membership.mts'
import { SYNC_PROTOCOL_VERSION } from '../../../runtime/app-sync/protocol.mts'
import { userError } from '../../core/coded-error.ts'
import { boundedPlainText } from '../../core/loose-values.ts'
import type { WorkspaceRecord } from '../../core/records/app-records.ts'
import { SHA256_HEX_PATTERN } from '../../core/schema-checks.ts'
import type { WorkspaceMeshAuthority } from '../../membership/authority/workspace-authority.ts'
import type { Payload } from '../../mesh/mesh-context.ts'
import { meshRejected } from '../../mesh/mesh-error.ts'
import type { MeshService } from '../../mesh/mesh-service.ts'
import type { OutgoingMessage } from '../../mesh/outbox/mesh-outbox.ts'
import type { SharingSession } from '../sharing-session.ts'

function membershipMessage(peerId: string, payload: object): OutgoingMessage {
  return { type: 'membership', payload: { syncProtocol: SYNC_PROTOCOL_VERSION, ...payload }, peerId }
}

function membershipAnnouncements(
  certificate: MembershipCertificate,
  recipients: string[],
): OutgoingMessage[] {
  // The member itself is left out, since its own certificate reaches it with the roster.
  return recipients
    .filter((peerId) => peerId !== certificate.deviceId)
    .map((peerId) => membershipMessage(peerId, { certificate }))
}

/**
 * Gives one message for each member, the target included. With members O, A and B and target B,
 * three messages go to B, and only the one with B's own certificate carries the admission. A null
 * admission adds no field.
 */
function membershipRosterMessages(
  { members }: WorkspaceMeshAuthority,
  targetDeviceId: string,
  generationAdmission: object | null = null,
): OutgoingMessage[] {
  if (!members.has(targetDeviceId)) throw new Error('Membership roster target is not active')
  return Array.from(members.values(), (certificate) => {
    const isOwn = certificate.deviceId === targetDeviceId
    return membershipMessage(targetDeviceId, {
      certificate,
      ...(isOwn && generationAdmission && { generationAdmission }),
    })
  })
}

function sharedNamesMessages(record: WorkspaceRecord, recipients: string[]): OutgoingMessage[] {
  const appName = { name: record.name, revision: record.nameRevision }
  const deviceNames = { names: record.deviceNames, revision: record.deviceNamesRevision }
  // Both sets of names share one message, so a receiver that refuses either of them refuses both.
  return recipients.map((peerId) => membershipMessage(peerId, { appName, deviceNames }))
}

/** Tells a member who belongs to the app, and everyone else of that member. */
export async function queueMembershipFor(session: SharingSession, deviceId: string): Promise<void> {
  const { mesh } = session
  if (!mesh || !session.isOwner) {
    throw userError('APP_NOT_RUNNING', 'Membership synchronization requires the active owner Mesh')
  }
  const certificate = session.authority.members.get(deviceId)
  if (!certificate || certificate.role === 'owner') {
    throw userError('INVALID_INPUT', 'Select an active workspace member')
  }
  // Awaited before anything is queued: if it fails, no peer hears of the member. The roster
  // upgrade below goes on without an admission instead.
  const admission = await mesh.verifier.prepareAdmission(deviceId)
  // With members O, A and B and peers A and B, a call for B queues five messages: one announcement
  // to A, then three certificates and the names to B.
  mesh.outbox.queueDurableAll([
    ...membershipAnnouncements(certificate, session.peerIds),
    ...membershipRosterMessages(session.authority, deviceId, admission),
    ...sharedNamesMessages(session.record, [deviceId]),
  ])
}

/**
 * A change of key empties the outbox, and a backup takes from a device what it was told, so the owner says it all again
 * whenever its Mesh starts. Who has missed a restore and then a change of key can't verify that restore by itself.
 */
export async function distributeMembershipRosterUpgrade(session: SharingSession): Promise<void> {
  const { mesh, isOwner, keyEpoch } = session
  const admissions = new Map<string, object | null>()
  if (mesh && isOwner && keyEpoch > 1) {
    // Connect may not answer. The roster must reach the others even so.
    for (const peerId of mesh.peers.ids())
      admissions.set(peerId, await mesh.verifier.prepareAdmission(peerId).catch(() => null))
  }
  // The Mesh may have been replaced during the awaits. The new one distributes the roster itself
  // once it has started, so this run must not queue into it with the old admissions.
  if (session.mesh !== mesh) return
  queueAsOwner(session, (peerId) => [
    ...membershipRosterMessages(session.authority, peerId, admissions.get(peerId)),
    ...sharedNamesMessages(session.record, [peerId]),
  ])
}

export function distributeSharedNames(session: SharingSession): void {
  queueAsOwner(session, (peerId) => sharedNamesMessages(session.record, [peerId]))
}

/**
 * Does nothing on a device that isn't the owner, or without a Mesh or peers. All messages are
 * built before the first is queued, so a roster target that is no longer a member throws with
 * nothing queued.
 */
function queueAsOwner({ mesh, isOwner }: SharingSession, messagesFor: (peerId: string) => OutgoingMessage[]) {
  if (!mesh || !isOwner || mesh.peers.count === 0) return
  mesh.outbox.queueDurableAll(mesh.peers.ids().flatMap(messagesFor))
  mesh.outbox.flushSoon()
}

/**
 * A name passes only if `boundedPlainText` gives it back unchanged; one that it would alter is
 * refused, not repaired.
 */
const plainName = (max: number) => z.string().refine((name) => boundedPlainText(name, max) === name)
const revision = z.int().min(0)

const sharedAppName = z.object({ name: plainName(120), revision })
/**
 * An empty set of names is valid, and so are 1,000 entries; 1,001 fail the whole message.
 */
const sharedDeviceNames = z.object({
  names: z
    .record(z.string().regex(SHA256_HEX_PATTERN), plainName(60))
    .refine((names) => Object.keys(names).length <= 1_000),
  revision,
})

/**
 * A missing field means that the message didn't carry those names, not that they were cleared.
 */
export interface SharedNames {
  appName?: z.output<typeof sharedAppName>
  deviceNames?: z.output<typeof sharedDeviceNames>
}

/** The names in a membership message; null for a message of another kind. */
export function parseSharedNames(
  payload: Payload,
  { fromOwner }: { fromOwner: boolean },
): SharedNames | null {
  const appName = parseSharedAppName(payload, fromOwner)
  const deviceNames = parseSharedDeviceNames(payload, fromOwner)
  return appName || deviceNames ? { appName, deviceNames } : null
}

function parseSharedAppName({ appName, syncProtocol }: Payload, fromOwner: boolean) {
  // Only an absent field counts as not sent. A null goes on to the checks and is refused.
  if (appName === undefined) return undefined
  if (!fromOwner) throw meshRejected('INVALID_APP_NAME', 'Only the workspace owner names a shared app')
  const { data } = sharedAppName.safeParse(appName)
  // `data` is undefined when the schema fails, so a bad shape and another protocol version end in
  // the same error.
  if (data && syncProtocol === SYNC_PROTOCOL_VERSION) return data
  throw meshRejected('INVALID_APP_NAME', 'Shared app name is invalid')
}

function parseSharedDeviceNames({ deviceNames }: Payload, fromOwner: boolean) {
  if (deviceNames === undefined) return undefined
  if (!fromOwner) throw meshRejected('INVALID_DEVICE_NAMES', 'Only the workspace owner names devices')
  const { data } = sharedDeviceNames.safeParse(deviceNames)
  if (data) return data
  throw meshRejected('INVALID_DEVICE_NAMES', 'Shared device names are invalid')
}

/** Any member may pass a certificate on: it counts by the owner's signature. */
export function applyMembershipAnnouncement(
  { authority, peers }: MeshService,
  { syncProtocol, certificate }: Payload,
): MembershipCertificate {
  if (syncProtocol !== SYNC_PROTOCOL_VERSION || !certificate) {
    throw meshRejected('INVALID_MEMBERSHIP', 'Membership announcement is incompatible or incomplete')
  }
  // The authority comes first: if it throws, the peers stay as they were. The peer is then added
  // under the device id of the certificate it returned, not of the raw payload.
  const added = authority.addMember(certificate)
  peers.memberAdded(added.deviceId, syncProtocol, 'owner-membership')
  return added
}
