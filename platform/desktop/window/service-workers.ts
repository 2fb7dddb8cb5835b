/*
 * Keeps a list of service worker registrations from the browser's events, and uses it to tell how
 * old those of an origin are and to remove them. The listeners are in place from construction, but
 * the events are only asked for by `follow`, so until then the list may be empty.
 */
import type { ProtocolSession } from '../browser/browser-connection.ts'
import type { PageWorkers } from '../desktop.ts'

interface Registration {
  scopeURL: string
  /** In seconds since 1970; 0 until its script has come. */
  fetchedAt: number
}

/** What the browser tells of the service workers in a page's profile, those of earlier runs first. */
export class ServiceWorkers implements PageWorkers {
  readonly #page: ProtocolSession
  readonly #registrations = new Map<string, Registration>()

  constructor(page: ProtocolSession) {
    this.#page = page
    // This event brings no fetch time, so the one already known is carried over; otherwise each
    // update would set it back to 0.
    page.on('ServiceWorker.workerRegistrationUpdated', ({ registrations }) => {
      for (const { registrationId, scopeURL, isDeleted } of registrations) {
        const { fetchedAt = 0 } = this.#registrations.get(registrationId) ?? {}
        if (isDeleted) this.#registrations.delete(registrationId)
        else this.#registrations.set(registrationId, { scopeURL, fetchedAt })
      }
    })
    page.on('ServiceWorker.workerVersionUpdated', ({ versions }) => {
      for (const { registrationId, scriptResponseTime } of versions) {
        const registration = this.#registrations.get(registrationId)
        if (registration) registration.fetchedAt = scriptResponseTime
      }
    })
  }

  async follow(): Promise<void> {
    await this.#page.send('ServiceWorker.enable')
  }

  /**
   * In milliseconds. A registration whose script has not come yet counts as 0 and so makes the
   * whole result 0.
   */
  oldestOf(origin: string): number | null {
    const times = this.#of(origin).map(({ fetchedAt }) => fetchedAt * 1000)
    return times.length > 0 ? Math.min(...times) : null
  }

  /**
   * Leaves the caches alone when the origin has no worker. The list itself changes only when the
   * browser reports the deletion.
   */
  async retire(origin: string): Promise<void> {
    const own = this.#of(origin)
    if (own.length === 0) return
    await Promise.all(own.map(({ scopeURL }) => this.#page.send('ServiceWorker.unregister', { scopeURL })))
    await this.#page.send('Storage.clearDataForOrigin', { origin, storageTypes: 'cache_storage' })
  }

  #of(origin: string): Registration[] {
    return [...this.#registrations.values()].filter(({ scopeURL }) => URL.parse(scopeURL)?.origin === origin)
  }
}
