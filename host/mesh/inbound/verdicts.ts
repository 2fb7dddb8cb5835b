import type { Frontier } from '../../../runtime/app-sync/protocol.mts'

export type InboundOutcome = { outcome: 'committed' | 'idempotent' | 'retryable' | 'rejected'; code?: string }

/** What the handler of a message type says should become of the message. */
export type HandlerVerdict =
  | { outcome: 'committed'; frontier?: Frontier; announce?(): void }
  | { outcome: 'retryable'; code?: string; note?: string }
  | {
      outcome: 'rejected'
      code: string
      /** Puts the message into quarantine. */
      reason?: string
      /** Is raised once the sender has been told. */
      error?: unknown
    }

export const INBOUND_BUSY = Object.freeze({ outcome: 'retryable', code: 'INBOUND_BUSY' })
export const INBOUND_FULL = Object.freeze({ outcome: 'retryable', code: 'INBOUND_FULL' })
