import { setTimeout as sleep } from 'node:timers/promises'
import type { ProtocolSession } from '../browser/browser-connection.ts'
import type { RunningBrowser } from '../browser/browser-launch.ts'
import { pageProcesses, processorTime, signalIfThere } from '../browser/browser-processes.ts'
import { ping, settlesWithin } from './hung-frames.ts'

const LOOK_INTERVAL_MS = 2000
const SILENT_AFTER_MS = 2000
const CATCH_UP_LIMIT_MS = 30_000
/** Of one processor. A flood takes more; of a page that is slow by itself, the browser's own process hardly notices. */
const BUSY_SHARE = 0.2

/**
 * Ends the frames that keep the window's page from answering, with 100,000 messages a second for example, or as many
 * lines for the console. Whatever a frame does to others passes the main thread of the browser, which falls behind.
 */
export class FloodGuard {
  readonly #browser: RunningBrowser
  readonly #page: ProtocolSession
  /** Whether the page waits for the person's answer. */
  readonly #isAsking: () => boolean
  readonly #frames = new Map<string, ProtocolSession>()
  readonly #ended = new Set<string>()

  constructor(browser: RunningBrowser, page: ProtocolSession, isAsking: () => boolean) {
    this.#browser = browser
    this.#page = page
    this.#isAsking = isAsking
  }

  /** Counts in a frame that runs in a process of its own, until it is gone. */
  add(session: ProtocolSession, frameId: string): void {
    this.#frames.set(frameId, session)
    session.on('detached', () => {
      if (this.#frames.get(frameId) === session) this.#frames.delete(frameId)
      this.#ended.delete(frameId)
    })
  }

  hasEnded(frameId: string): boolean {
    return this.#ended.has(frameId)
  }

  /** Until the browser ends. The page is only asked while the browser is busy: an idle window should stay idle. */
  async watch(): Promise<void> {
    const browserPid = this.#browser.process.pid!
    for (let before = Infinity, now = 0; !Number.isNaN(now); before = now) {
      await sleep(LOOK_INTERVAL_MS, undefined, { ref: false })
      now = processorTime(browserPid)
      if (now - before < BUSY_SHARE * LOOK_INTERVAL_MS || this.#frames.size === 0) continue
      if (await settlesWithin(ping(this.#page), SILENT_AFTER_MS)) continue
      const used = processorTime(browserPid) - now
      if (used > BUSY_SHARE * SILENT_AFTER_MS && !this.#isAsking()) await this.#endFrames(browserPid)
    }
  }

  /** Which process is whose only the browser knows. So all pages stand still until it has got to ending the frames. */
  async #endFrames(browserPid: number): Promise<void> {
    const pages = await pageProcesses(browserPid)
    for (const pid of pages) signalIfThere(pid, 'SIGSTOP')
    for (const [frameId, session] of this.#frames) {
      this.#ended.add(frameId)
      session.tell('Page.crash')
    }
    this.#frames.clear()
    const caughtUp = this.#browser.connection.browser.send('Browser.getVersion').catch(() => {})
    await settlesWithin(caughtUp, CATCH_UP_LIMIT_MS)
    for (const pid of pages) signalIfThere(pid, 'SIGCONT')
  }
}
