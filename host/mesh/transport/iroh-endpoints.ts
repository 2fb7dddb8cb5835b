/*
 * Reads a peer's loosely typed Iroh details into an address to dial, and describes the local
 * endpoint as plain data with the same field names.
 */
import type { Endpoint, EndpointAddr } from '@number0/iroh'
import { z } from 'zod'
import { plainObject } from '../../core/loose-values.ts'
import type { IrohBinding } from './iroh-binding.ts'
import { type IrohEndpointInfo, SYNC_MESSAGE_ALPN, type TransportPeer } from './sync-transport.ts'

const textIfAny = z.string().optional().catch(undefined)
/**
 * A field of the wrong type counts as absent instead of failing the object; one address that isn't
 * a string drops the whole list.
 */
const peerEndpoint = z.object({
  ticket: textIfAny,
  endpointId: textIfAny,
  relayUrl: textIfAny,
  directAddresses: z.array(z.string()).optional().catch(undefined),
})

export type PeerEndpoint = z.output<typeof peerEndpoint>

export function peerIrohEndpoint(peer: TransportPeer): PeerEndpoint | undefined {
  // The first holder whose `iroh` is an object wins, even an empty one, which `irohAddress` then
  // rejects.
  return [peer.transport, peer.transports, peer.endpointInfo, peer]
    .map((holder) => peerEndpoint.safeParse(plainObject(holder).iroh).data)
    .find(Boolean)
}

export function irohAddress(
  iroh: IrohBinding,
  { ticket, endpointId, relayUrl, directAddresses = [] }: PeerEndpoint,
): EndpointAddr {
  // With a ticket, the other fields are ignored.
  if (ticket) return iroh.EndpointTicket.fromString(ticket).endpointAddr()
  if (!endpointId) throw new Error('Iroh peer endpoint info needs ticket or endpointId')
  return new iroh.EndpointAddr(iroh.EndpointId.fromString(endpointId), relayUrl, directAddresses)
}

export function irohLocalEndpointInfo(iroh: IrohBinding, endpoint: Endpoint): IrohEndpointInfo {
  // Read once, so that ticket, direct addresses and relay URL agree.
  const address = endpoint.addr()
  return {
    transport: 'iroh',
    endpointId: endpoint.id().toString(),
    ticket: iroh.EndpointTicket.fromAddr(address).toString(),
    directAddresses: address.directAddresses(),
    relayUrl: address.relayUrl(),
    alpn: SYNC_MESSAGE_ALPN,
  }
}
