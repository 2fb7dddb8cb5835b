/** Pictures and style sheets: of these the server doesn't always tell when their file changes. */
const LOADED_BY = ['img', 'image', 'css', 'link', 'video', 'audio']
/** Texts and data that the app fetches are files too, if they are called so. */
const FETCHED_BY = ['fetch', 'xmlhttprequest']
const FETCHED_FILE = /\.(?!(?:[cm]?[jt]sx?|vue|svelte|html?)$)\w+$/
const ANSWERS_MS = 2000

/** The path of an address of the app's own; undefined for any other. */
export function ownPath(address: string): string | undefined {
  const url = URL.parse(address)
  return url?.origin === location.origin ? url.pathname : undefined
}

/** `loadedAt` is 0 for a file that was missing. All times are in milliseconds since 1970. */
async function hasChanged(path: string, loadedAt: number, since: number): Promise<boolean> {
  try {
    const signal = AbortSignal.timeout(ANSWERS_MS)
    const { headers } = await fetch(path, { method: 'HEAD', cache: 'no-store', signal })
    const changedAt = Date.parse(headers.get('last-modified') ?? '')
    if (loadedAt === 0) return changedAt > 0
    // What an app's server has written before isn't the turn's. The time has whole seconds.
    if (!(changedAt + 1000 > Math.max(since, loadedAt))) return false
    const tag = headers.get('etag')
    if (changedAt > loadedAt || !tag) return true
    const kept = await fetch(path, { cache: 'only-if-cached', mode: 'same-origin', signal })
    return kept.headers.get('etag') !== tag
  } catch {
    return false
  }
}

/** The app's own files that its page has loaded, as far as they can change without a word. */
export class LoadedFiles {
  /** When each was loaded last, by its path. */
  readonly #files = new Map<string, number>()

  static has({ name, initiatorType, encodedBodySize }: PerformanceResourceTiming): boolean {
    // Our own questions have no body.
    const isFetched = FETCHED_BY.includes(initiatorType) && encodedBodySize > 0
    return LOADED_BY.includes(initiatorType) || (isFetched && FETCHED_FILE.test(ownPath(name) ?? ''))
  }

  add(path: string, { responseStatus, responseEnd }: PerformanceResourceTiming): void {
    this.#files.set(path, responseStatus >= 400 ? 0 : performance.timeOrigin + responseEnd)
  }

  addMissing(path: string): void {
    this.#files.set(path, 0)
  }

  async haveChanged(since: number): Promise<boolean> {
    const changes = this.#files.entries().map(([path, loadedAt]) => hasChanged(path, loadedAt, since))
    return (await Promise.all(changes)).includes(true)
  }
}
