import type { Frontier } from '../../../runtime/app-sync/protocol.mts'

/** What becomes of a message: its handler says so, the rows record it, and its sender is told the outcome. */
export type Verdict =
  /** `idempotent`: it had been committed before. */
  | { outcome: 'committed' | 'idempotent'; frontier?: Frontier; announce?(): void }
  | { outcome: 'retryable'; code?: string; note?: string }
  | {
      outcome: 'rejected'
      code: string
      /** Puts the message into quarantine. */
      reason?: string
      /** The app's word, which another version of it may take back. */
      byApp?: true
      /** Is raised once the sender has been told. */
      error?: unknown
    }

/** Broken or forged messages stay what they are. Any other refusal depends on the versions and the state of today. */
const REFUSED_FOR_GOOD = /^(INVALID_(?!REPLICA_INCARNATION)|MESH_DELIVERY_CONFLICT|blocked-peer:)/

export const isRefusedForGood = (reason: string | null) => REFUSED_FOR_GOOD.test(reason ?? '')

export const INBOUND_BUSY = Object.freeze({ outcome: 'retryable', code: 'INBOUND_BUSY' })
export const INBOUND_FULL = Object.freeze({ outcome: 'retryable', code: 'INBOUND_FULL' })
