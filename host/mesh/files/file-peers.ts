import type { DeviceIdentity } from '../../membership/device-identity.ts'
import type { SyncBridgeClient } from '../app-bridge/sync-bridge-client.ts'
import type { FileTransport, TransportPeer } from '../transport/sync-transport.ts'

export const APP_FILE_OPERATIONS = [
  'fileInventory',
  'fileStatus',
  'readFile',
  'writeFile',
  'publishFile',
  'discardFile',
] as const

export type AppFileBridge = Pick<SyncBridgeClient, (typeof APP_FILE_OPERATIONS)[number]> & {
  /** A bridge without it is always ready. */
  readonly ready?: boolean
}

export function hasAppFileOperations<Bridge extends object>(
  bridge: Bridge,
): bridge is Bridge & AppFileBridge {
  return APP_FILE_OPERATIONS.every((name) => typeof Reflect.get(bridge, name) === 'function')
}

export type FileHolder = TransportPeer & { deviceId: string }

/** What the Mesh knows of the workspace and its members. */
export interface FileAuthority {
  workspaceId: string
  keyEpoch(): number
  generation(): number
  /** Fails unless the device may sync with this one now. */
  assertRemote(deviceId: string): unknown
  /** Throws for anyone who is not an active member. */
  memberPublicKeyPem(deviceId: string): string
  localEndpointId(): string | null
  /** The members that are online. */
  holders(): readonly FileHolder[]
}

/** What both ends of a file stream work with. */
export interface FilePeerContext {
  identity: Pick<DeviceIdentity, 'deviceId' | 'sign'>
  transport: FileTransport
  bridge: AppFileBridge
  authority: FileAuthority
  now: () => number
  /** The same on all devices that have met Connect, however wrong their clocks are. */
  connectTime: () => number
}
