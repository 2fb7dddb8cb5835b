import { fileURLToPath } from 'node:url'
import { isInside } from '../../core/files/is-inside.ts'
import { webOrigin } from '../../core/net/web-origin.ts'

/** Tells the shell page from every other page, the previewed app's above all. */
export interface ShellAddress {
  isShellUrl(url: string): boolean
  /** For requests: also lets the page server's live-reload socket pass. */
  isShellRequestUrl(url: string): boolean
}

export function createShellAddress(pageFolder: string, getServerUrl: () => string | null): ShellAddress {
  function isPageFile(url: URL): boolean {
    if (url.protocol !== 'file:') return false
    try {
      return isInside(fileURLToPath(url), pageFolder)
    } catch {
      // A file address with a host or an encoded slash names no file of ours.
      return false
    }
  }

  function matches(url: string, sameServer: (target: URL, server: URL) => boolean): boolean {
    const target = URL.parse(url)
    const server = URL.parse(getServerUrl() ?? '')
    if (!target) return false
    return server ? sameServer(target, server) : isPageFile(target)
  }

  return {
    isShellUrl: (url) => matches(url, (target, server) => target.origin === server.origin),
    isShellRequestUrl: (url) => matches(url, (target, server) => webOrigin(target) === webOrigin(server)),
  }
}
