import { fields, isSafeInteger } from '../../../runtime/app-sync/protocol/values.mts'
import { SYNC_PROTOCOL_VERSION } from '../../../runtime/app-sync/protocol.mts'

const isProtocolNumber = (value: unknown) => isSafeInteger(value, 1) && value <= 1000

/** What a device tells others about the sync protocol that it speaks. */
export type SyncCapability = Readonly<{ protocol: number }>

export function syncCapability(protocol: number = SYNC_PROTOCOL_VERSION): SyncCapability {
  if (!isProtocolNumber(protocol)) throw new Error('Sync capability version is invalid')
  return Object.freeze({ protocol })
}

/** The protocol that a peer's record announces; devices of an older kind name it beside the capabilities. */
export function peerSyncProtocol(peer: unknown): number | null {
  const record = fields(peer)
  const protocol = fields(fields(record.capabilities).sync).protocol ?? record.syncProtocol
  return isProtocolNumber(protocol) ? (protocol as number) : null
}
