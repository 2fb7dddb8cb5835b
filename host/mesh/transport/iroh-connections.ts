import { setTimeout as sleep } from 'node:timers/promises'
import type { Connection, Endpoint, EndpointAddr } from '@number0/iroh'
import { z } from 'zod'
import { plainObject } from '../../core/loose-values.ts'
import type { IrohBinding } from './iroh-binding.ts'
import { closeConnection, textBytes } from './iroh-streams.ts'
import { type IrohEndpointInfo, SYNC_MESSAGE_ALPN, type TransportPeer } from './sync-transport.ts'

/** A dial that takes longer may be on a path that leads nowhere. */
const QUICK_DIAL_MS = 1_000

const textIfAny = z.string().optional().catch(undefined)
const peerEndpoint = z.object({
  ticket: textIfAny,
  endpointId: textIfAny,
  relayUrl: textIfAny,
  directAddresses: z.array(z.string()).optional().catch(undefined),
})

export type PeerEndpoint = z.output<typeof peerEndpoint>

export function peerIrohEndpoint(peer: TransportPeer): PeerEndpoint | undefined {
  return [peer.transport, peer.transports, peer.endpointInfo, peer]
    .map((holder) => peerEndpoint.safeParse(plainObject(holder).iroh).data)
    .find(Boolean)
}

export function irohAddress(
  iroh: IrohBinding,
  { ticket, endpointId, relayUrl, directAddresses = [] }: PeerEndpoint,
): EndpointAddr {
  if (ticket) return iroh.EndpointTicket.fromString(ticket).endpointAddr()
  if (!endpointId) throw new Error('Iroh peer endpoint info needs ticket or endpointId')
  return new iroh.EndpointAddr(iroh.EndpointId.fromString(endpointId), relayUrl, directAddresses)
}

export function irohLocalEndpointInfo(iroh: IrohBinding, endpoint: Endpoint): IrohEndpointInfo {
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

/**
 * One endpoint's open connections, and its dials.
 *
 * Iroh dials a peer only on the path that it has selected for it. When a peer's network fails and the peer comes back on
 * another port, the old path stays selected while any connection with that peer is open, also a new one that the peer
 * has dialled itself. With all of them closed, Iroh tries every address that it knows.
 */
export class IrohConnections {
  readonly #endpoint: Endpoint
  readonly #open = new Set<Connection>()

  constructor(endpoint: Endpoint) {
    this.#endpoint = endpoint
  }

  add(connection: Connection): Connection {
    this.#open.add(connection)
    const forget = () => this.#open.delete(connection)
    connection.closed().then(forget, forget)
    return connection
  }

  async dial(address: EndpointAddr, alpn: string): Promise<Connection> {
    const begin = () => this.#endpoint.connect(address, textBytes(alpn))
    const earlier = this.#openWith(address)
    const first = begin()
    while (await takesLong(first)) {
      const open = this.#openWith(address)
      const isMisled = open.some((connection) => !connection.paths().some(({ isSelected }) => isSelected))
      if (isMisled) open.forEach(closeConnection)
      // The peer can be reached now, while the first attempt pauses longer and longer between its tries.
      if (isMisled || open.some((connection) => !earlier.includes(connection)))
        return this.add(await firstToConnect([first, begin()]))
    }
    return this.add(await first)
  }

  #openWith(address: EndpointAddr): Connection[] {
    return [...this.#open].filter((connection) => connection.remoteId().equals(address.id()))
  }
}

function takesLong(dial: Promise<Connection>): Promise<boolean> {
  const ended = () => false
  return Promise.race([dial.then(ended, ended), sleep(QUICK_DIAL_MS, true, { ref: false })])
}

async function firstToConnect(dials: [Promise<Connection>, Promise<Connection>]): Promise<Connection> {
  const winner = await Promise.any(dials).catch(() => dials[0])
  for (const dial of dials) {
    dial.then(
      (connection) => connection !== winner && closeConnection(connection),
      () => {},
    )
  }
  return winner
}
