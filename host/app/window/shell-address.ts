import { fileURLToPath } from 'node:url'
import { isInside } from '../../core/files/is-inside.ts'
import { webOrigin } from '../../core/net/web-origin.ts'
import type { ShellDevServer } from './shell-dev-server.ts'

/** Tells the shell page from every other page, the previewed app's above all. */
export interface ShellAddress {
  isShellUrl(url: string): boolean
  /** For requests: also lets the page server's live-reload socket pass. */
  isShellRequestUrl(url: string): boolean
}

export function createShellAddress(
  pageFolder: string,
  server: Pick<ShellDevServer, 'url'> | null,
): ShellAddress {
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
    const serverUrl = URL.parse(server?.url ?? '')
    if (!target) return false
    return serverUrl ? sameServer(target, serverUrl) : isPageFile(target)
  }

  return {
    isShellUrl: (url) => matches(url, (target, server) => target.origin === server.origin),
    isShellRequestUrl: (url) => matches(url, (target, server) => webOrigin(target) === webOrigin(server)),
  }
}
