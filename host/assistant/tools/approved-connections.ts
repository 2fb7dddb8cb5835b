/*
 * Stands between the agent's tools and the app's connections. list shows the custom slots, and
 * request passes a call on only after a chain of checks that ends with the person's approval. The
 * status is read afresh on each call, and the digest found there ties the declaration, the
 * approval and the final request together.
 */
import { CodedError, userError } from '../../core/coded-error.ts'
import type { ConnectionRequirement } from '../../core/records/connection-records.ts'
import type { ConnectionApprovals } from './connection-approvals.ts'
import type { ConnectionAnswer, ConnectionRequest, ToolConnections } from './tool-services.ts'

export interface AppSlot extends Pick<ConnectionRequirement, 'slot' | 'state' | 'reviewDigest'> {
  /**
   * Slots without this are left out of list and refused by request.
   */
  custom?: { service: string; origins: string[] }
}

/** What the agent's tools need of an app's Connections. */
export interface AppConnections {
  status(): Promise<AppSlot[]>
  /** Refuses when the slot's reviewed digest is no longer `expectedDigest`. */
  request(
    slot: string,
    request: ConnectionRequest,
    options: { signal: AbortSignal; actor: 'assistant'; expectedDigest: string },
  ): Promise<ConnectionAnswer>
}

export interface ApprovedConnectionsOptions {
  /**
   * With null, list gives an empty array, while request throws.
   */
  connections: AppConnections | null
  approvals: ConnectionApprovals
  /**
   * A function, so that access taken away later counts from the next request on.
   */
  runtimeAllowed: () => boolean
}

/** The app's custom connections, each request behind the person's approval. */
export function approvedConnections(options: ApprovedConnectionsOptions): ToolConnections {
  const { connections, approvals, runtimeAllowed } = options
  return {
    async list() {
      const slots = connections ? await connections.status() : []
      return slots.flatMap(({ slot, custom, state }) =>
        custom
          ? [
              {
                connection: slot,
                service: custom.service,
                origins: custom.origins,
                connected: state === 'connected',
              },
            ]
          : [],
      )
    },

    async request(conversationId, slot, request, signal) {
      if (!connections) throw new CodedError('CONNECTIONS_UNAVAILABLE', 'Connections are unavailable')
      if (!runtimeAllowed())
        throw userError('WORKSPACE_ACCESS_REMOVED', 'Access to this workspace was removed')
      const entry = (await connections.status()).find((requirement) => requirement.slot === slot)
      if (!entry?.custom) {
        throw new CodedError('UNDECLARED_CONNECTION', `${slot} is not one of this app's custom connections`)
      }
      const { service, origins } = entry.custom
      const digest = entry.reviewDigest
      // A connected slot without a digest is refused too, as there would be nothing to tie the
      // approval to.
      if (entry.state !== 'connected' || !digest) {
        throw new CodedError(
          'MISSING_CONNECTION',
          `${service} is not connected yet. Ask the user to connect it in Settings → Connections.`,
        )
      }
      await approvals.request({ conversationId, slot, digest, service, origins, signal })
      // The person may take long to answer. Passing on the digest from before the question makes
      // the request fail if the declaration has changed meanwhile.
      return connections.request(slot, request, { signal, actor: 'assistant', expectedDigest: digest })
    },
  }
}
