import { setTimeout as sleep } from 'node:timers/promises'
import type { ProtocolSession } from '../browser/browser-connection.ts'

const PING_INTERVAL_MS = 1000
const HUNG_AFTER_MS = 1500
const BEFORE_LOAD_MS = 1000
/** Chromium gives a removed frame 500 ms for its `pagehide` listeners; after that it cannot be reached. */
const AFTER_REMOVAL_MS = 250

/** Runs in the page, and gives the function that hands the focus back. */
const TAKE_FOCUS = `(() => {
  const frame = document.activeElement
  if (frame?.tagName !== 'IFRAME') return
  frame.blur()
  window.focus()
  return () => document.activeElement === document.body && frame.focus()
})()`

const REMOVE_FRAMES = `for (const frame of document.querySelectorAll('iframe')) frame.remove()`

interface WatchedFrame {
  session: ProtocolSession
  hung: boolean
}

/**
 * Keeps a frame's endless loop from taking the window along. The loop would swallow the window's keys, hold up a
 * reload (`beforeunload`), and block the next frame of the same origin, which Chromium puts into the same process.
 */
export class HungFrames {
  /** Whether the keyboard focus is in a frame. Only then are frames pinged: an idle window should stay idle. */
  focusInFrame = false
  readonly #page: ProtocolSession
  readonly #frames = new Map<string, WatchedFrame>()

  constructor(page: ProtocolSession) {
    this.#page = page
    page.on('Page.frameSubtreeWillBeDetached', async ({ frameId }) => {
      const frame = this.#frames.get(frameId)
      if (frame && (await isHung(frame, AFTER_REMOVAL_MS))) interrupt(frame.session)
    })
  }

  /** Watches a frame that runs in a process of its own, until it is gone. */
  async watch(session: ProtocolSession, frameId: string): Promise<void> {
    const frame = { session, hung: false }
    this.#frames.set(frameId, frame)
    const isCurrent = () => this.#frames.get(frameId) === frame
    session.on('detached', () => isCurrent() && this.#frames.delete(frameId))
    while (await sleep(PING_INTERVAL_MS, undefined, { ref: false }).then(isCurrent)) {
      if (!this.focusInFrame) continue
      const answer = ping(session)
      if (await settlesWithin(answer, HUNG_AFTER_MS)) continue
      frame.hung = true
      await this.#holdFocusUntil(answer)
      frame.hung = false
    }
  }

  /**
   * Before the page is replaced. Interrupting alone would not do: a navigation detaches the frames' sessions early,
   * which lets their timers run again.
   */
  async removeIfHung(): Promise<void> {
    const hung = await Promise.all([...this.#frames.values()].map((frame) => isHung(frame, BEFORE_LOAD_MS)))
    if (!hung.includes(true)) return
    const gone = [...this.#frames.values()].map((frame) => {
      frame.hung = true
      return new Promise((resolve) => frame.session.on('detached', resolve))
    })
    this.#page.tell('Runtime.evaluate', { expression: REMOVE_FRAMES })
    await settlesWithin(Promise.all(gone), BEFORE_LOAD_MS)
  }

  /** For when the browser has ended, which detaches no frame. */
  dispose(): void {
    this.#frames.clear()
  }

  async #holdFocusUntil(answer: Promise<unknown>): Promise<void> {
    const taking = this.#page.send('Runtime.evaluate', { expression: TAKE_FOCUS })
    // It fails when the page is replaced meanwhile, and the frame with it.
    const objectId = await taking.then(
      ({ result }) => result.objectId,
      () => undefined,
    )
    await answer
    if (!objectId) return
    this.#page.tell('Runtime.callFunctionOn', { objectId, functionDeclaration: 'function () { this() }' })
    this.#page.tell('Runtime.releaseObject', { objectId })
  }
}

/** Settles when the main thread of the page or frame is free, or it is gone. */
export function ping(session: ProtocolSession): Promise<unknown> {
  const { promise, resolve } = Promise.withResolvers<unknown>()
  const stopListening = session.on('detached', resolve)
  session.send('Runtime.evaluate', { expression: '0' }).then(resolve, resolve)
  return promise.finally(stopListening)
}

export function settlesWithin(answer: Promise<unknown>, limitMs: number): Promise<boolean> {
  return Promise.race([answer.then(() => true), sleep(limitMs, false, { ref: false })])
}

async function isHung({ session, hung }: WatchedFrame, limitMs: number): Promise<boolean> {
  return hung || !(await settlesWithin(ping(session), limitMs))
}

function interrupt(session: ProtocolSession): void {
  // Both commands are handled beside the renderer's main thread. The first keeps a timer from starting the loop again.
  session.tell('Emulation.setScriptExecutionDisabled', { value: true })
  session.tell('Runtime.terminateExecution')
}
