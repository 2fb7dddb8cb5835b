const CLIENT = '/@vite/client'
const BUILD_ERROR = 'vite-error-overlay'
const UPDATE_ENDS_MS = 2000
const ANSWERS_MS = 2000
const ERROR_ARRIVES_MS = 500
/** A page hears its server a moment after it has asked for its first modules. */
const LISTENS_AFTER_MS = [500, 2000]

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))

async function isMissing(module: string): Promise<boolean> {
  const signal = AbortSignal.timeout(ANSWERS_MS)
  const answer = await fetch(module, { cache: 'no-store', signal }).catch(() => null)
  return answer?.ok === false
}

/** A service worker could answer for an update or the next page with what it has kept of the same files. Vite waits for this. */
async function emptyWorkersCaches(): Promise<void> {
  if (!navigator.serviceWorker?.controller) return
  // The bundle takes globals when it starts, and this one throws in a sandboxed frame of the app's.
  const { caches } = window
  for (const name of await caches.keys()) await caches.delete(name)
}

/** As much of Vite's message as this reads. */
interface Update {
  updates?: { path: string }[]
}

const STYLE_SHEET = /\.(?:css|s[ac]ss|less|styl)$/
const styles = () =>
  [...document.querySelectorAll('style[data-vite-dev-id]')].map((style) => style.innerHTML).join()

/** What the app's page knows of Vite, which serves most apps. */
export class VitePage {
  isServing = false
  /** When it last brought a change of the app; at first when the page opened. */
  toldAt = performance.timeOrigin
  /** The last update, until it has ended. */
  #update: PromiseWithResolvers<void> | undefined
  /** The addresses of modules that didn't come, by their paths. */
  readonly #missing = new Map<string, string>()
  /** Vite has said that it can't build a module. */
  #error = Promise.withResolvers<void>()

  loaded(path: string, { name, responseStatus }: PerformanceResourceTiming): void {
    if (path === CLIENT) {
      this.isServing = true
      this.#followUpdates(name).catch(() => {
        // A client that tells nothing of its updates.
      })
    }
    if (responseStatus < 400 || this.#missing.has(path)) return
    this.#missing.set(path, name)
    void this.#showBuildError(name)
  }

  /** Whether a module still can't be built. The page says so, and no other could show more of the app. */
  async hasBuildError(): Promise<boolean> {
    if (!this.isServing) return false
    this.#error = Promise.withResolvers()
    const areMissing = await Promise.all(this.#missing.values().map(isMissing))
    if (!areMissing.includes(true)) return false
    // Another that is missing may just not be there.
    return Promise.race([this.#error.promise.then(() => true), pause(ERROR_ARRIVES_MS).then(() => false)])
  }

  /** Vite applies one update after another, and tells nobody of one that never ends, as when a module waits for an event that is over. */
  isUpdateStuck(): Promise<boolean> {
    return Promise.race([
      Promise.resolve(this.#update?.promise).then(() => false),
      pause(UPDATE_ENDS_MS).then(() => true),
    ])
  }

  async #followUpdates(client: string): Promise<void> {
    const { createHotContext } = await import(client)
    const updates = createHotContext('/quorlin')
    updates.on('vite:error', () => this.#error.resolve())
    let stylesBefore = ''
    updates.on('vite:beforeUpdate', () => {
      this.#update = Promise.withResolvers()
      stylesBefore = styles()
      return emptyWorkersCaches()
    })
    updates.on('vite:beforeFullReload', emptyWorkersCaches)
    updates.on('vite:afterUpdate', ({ updates = [] }: Update) => {
      this.#update?.resolve()
      // Tailwind has its style sheet sent again for every text in the source, with nothing new in it.
      const isMore = updates.some(({ path }) => !STYLE_SHEET.test(path)) || styles() !== stylesBefore
      if (isMore) this.toldAt = Date.now()
    })
  }

  /**
   * Vite tells of a module that it can't build when that is asked for, and only the pages that listen by then. One that is
   * just loading would stay white, so the module is asked for again.
   */
  async #showBuildError(module: string): Promise<void> {
    for (const ms of LISTENS_AFTER_MS) {
      await pause(ms)
      if (!this.isServing || document.querySelector(BUILD_ERROR)) return
      await isMissing(module)
    }
  }
}
