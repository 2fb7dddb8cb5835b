import { SingleFlight } from '../../core/async/single-flight.ts'
import { errorMessage, hasErrorCode } from '../../core/coded-error.ts'
import type { ConnectEnrollment, ConnectIdentity } from './connect-enrollment.ts'

export const OFFLINE_STATE = 'offline—saved locally'

export type ConnectServiceStatus =
  | (ConnectIdentity & { available: true; state: 'online'; error: null })
  | { available: false; state: typeof OFFLINE_STATE; error: string | null }

export function offlineConnectStatus(error?: unknown): ConnectServiceStatus {
  return { available: false, state: OFFLINE_STATE, error: error === undefined ? null : errorMessage(error) }
}

/** Whether Connect counts as online: it has shown its key, this device is enrolled, and nothing has failed since. */
export class ConnectAvailability {
  status = offlineConnectStatus()
  readonly #client: ConnectEnrollment
  readonly #attempt = new SingleFlight<void>()

  constructor(client: ConnectEnrollment) {
    this.#client = client
  }

  get signingKey(): string | null {
    return this.status.available ? this.status.signingPublicKeyPem : null
  }

  async ensureOnline(): Promise<void> {
    if (this.status.available) return
    await this.#attempt.run(async () => {
      const service = await this.#client.status()
      await this.#client.enroll()
      this.status = { ...service, available: true, state: 'online', error: null }
    })
  }

  /** False when the service stays offline. Only a service with another key is a failure. */
  async tryOnline(): Promise<boolean> {
    try {
      await this.ensureOnline()
      return true
    } catch (error) {
      if (hasErrorCode(error, 'CONNECT_IDENTITY_MISMATCH')) throw error
      this.goOffline(error)
      return false
    }
  }

  goOffline(error: unknown): void {
    this.status = offlineConnectStatus(error)
  }
}
