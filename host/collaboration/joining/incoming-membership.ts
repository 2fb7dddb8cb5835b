/*
 * Checks what peers send about membership before the Mesh acts on it. Names are taken from the
 * owner alone: a field that is absent gives undefined, and one that is present but wrong throws. A
 * certificate goes to the roster first, and the change is announced only when that has succeeded.
 */
import { z } from 'zod'
import { SYNC_PROTOCOL_VERSION } from '../../../runtime/app-sync/protocol.mts'
import { boundedPlainText } from '../../core/loose-values.ts'
import { SHA256_HEX_PATTERN } from '../../core/schema-checks.ts'
import { meshRejected } from '../../mesh/mesh-error.ts'
import type { Payload } from '../../mesh/mesh-options.ts'
import type { MeshService } from '../../mesh/mesh-service.ts'

/**
 * A name that `boundedPlainText` would alter is refused, not corrected.
 */
const plainName = (max: number) => z.string().refine((name) => boundedPlainText(name, max) === name)
const revision = z.int().min(0)

const sharedAppName = z.object({ name: plainName(120), revision })
const sharedDeviceNames = z.object({
  names: z
    .record(z.string().regex(SHA256_HEX_PATTERN), plainName(60))
    .refine((names) => Object.keys(names).length <= 1_000),
  revision,
})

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
  // One valid field is enough, and the other stays undefined. An invalid field throws even beside
  // a valid one.
  return appName || deviceNames ? { appName, deviceNames } : null
}

function parseSharedAppName({ appName, syncProtocol }: Payload, fromOwner: boolean) {
  if (appName === undefined) return undefined
  // Checked only when the field is there, so a member's message without a name passes.
  if (!fromOwner) throw meshRejected('INVALID_APP_NAME', 'Only the workspace owner names a shared app')
  const { data } = sharedAppName.safeParse(appName)
  // `data` is undefined when parsing fails. A well-formed name is still refused under another
  // protocol version.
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
  { roster, memberChanges }: MeshService,
  { syncProtocol, certificate }: Payload,
): void {
  if (syncProtocol !== SYNC_PROTOCOL_VERSION || !certificate) {
    throw meshRejected('INVALID_MEMBERSHIP', 'Membership announcement is incompatible or incomplete')
  }
  // The device id comes from the roster's answer, not from a separate claim in the payload.
  const { deviceId } = roster.addMember(certificate)
  memberChanges.memberAdded(deviceId, syncProtocol, 'owner-membership')
}
