import type { Desktop } from '../../platform/desktop/desktop.ts'

export type OpenExternal = (url: string) => Promise<void>

/** Opens web addresses in the system's browser, and nothing else: other schemes can start programs. */
export function createExternalOpener(desktop: Pick<Desktop, 'openExternal'>): OpenExternal {
  return (url) => {
    const target = URL.parse(url)
    const web = target?.protocol === 'https:' || target?.protocol === 'http:'
    const opening = web
      ? desktop.openExternal(target.href)
      : Promise.reject(new Error('External URL is invalid'))
    opening.catch(() => {
      // Many callers don't wait; those who do get the failure from the promise itself.
    })
    return opening
  }
}
