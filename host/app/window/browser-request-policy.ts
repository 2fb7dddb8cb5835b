import type { BrowserSession } from '../../../platform/desktop/desktop.ts'
import { isLocalhostName, isLoopbackHost, isPublicIp } from '../../core/net/addresses.ts'
import { webOrigin } from '../../core/net/web-origin.ts'

export interface BrowserRequestPolicyOptions {
  /** Where the open app answers; empty while it doesn't run. */
  getAssignedUrl: () => string
  isShellUrl?: (url: string) => boolean
  resolveHost: (name: string) => Promise<string[]>
}

/** What a window with an app's page in it may reach, so that it is no way out of the sandbox. */
export interface BrowserRequestPolicy {
  allowRequest(url: string): Promise<boolean>
  allowFrameNavigation(url: string): boolean
}

export function isAssignedAppUrl(url: string, assignedUrl: string): boolean {
  const target = URL.parse(url)
  const assigned = URL.parse(assignedUrl)
  if (!target || !assigned || !isLoopbackHost(assigned.hostname)) return false
  const origin = webOrigin(target)
  return origin !== null && origin === webOrigin(assigned)
}

/** Whether a host has public addresses only: one private address would lead into the person's own network. */
export async function isPublicHostAllowed(
  host: string,
  resolveHost: BrowserRequestPolicyOptions['resolveHost'],
): Promise<boolean> {
  const name = host.replace(/^\[(.*)\]$/, '$1').toLowerCase()
  if (isPublicIp(name)) return true
  if (isLocalhostName(name)) return false
  const addresses = await resolveHost(name).catch(() => [])
  return addresses.length > 0 && addresses.every(isPublicIp)
}

export function createBrowserRequestPolicy({
  getAssignedUrl,
  isShellUrl = () => false,
  resolveHost,
}: BrowserRequestPolicyOptions): BrowserRequestPolicy {
  return {
    async allowRequest(url) {
      const target = URL.parse(url)
      if (!target) return false
      if (webOrigin(target) === null) return true
      if (isAssignedAppUrl(url, getAssignedUrl()) || isShellUrl(url)) return true
      return isPublicHostAllowed(target.hostname, resolveHost)
    },
    allowFrameNavigation(url) {
      if (url === 'about:blank') return true
      return /^https?:/i.test(url) && isAssignedAppUrl(url, getAssignedUrl())
    },
  }
}

export function originOf(url: string): string {
  return URL.parse(url)?.origin ?? 'invalid-url'
}

const REPORTS_A_SECOND = 10

/** A page caught in a loop is refused thousands of times a second, and its first refusals say it all. */
function withinLimit(report: (message: string) => void): (message: string) => void {
  let second = 0
  let count = 0
  return (message) => {
    const now = Math.floor(performance.now() / 1000)
    if (now !== second) [second, count] = [now, 0]
    if (++count <= REPORTS_A_SECOND) report(message)
  }
}

export interface InstallOptions extends Omit<BrowserRequestPolicyOptions, 'resolveHost'> {
  session: BrowserSession
  report: (message: string) => void
}

/** Puts the policy on a window's browser profile, which refuses permissions and downloads by itself. */
export function installBrowserRequestPolicy({
  session,
  report: reportAll,
  ...rules
}: InstallOptions): BrowserRequestPolicy {
  const report = withinLimit(reportAll)
  const policy = createBrowserRequestPolicy({ ...rules, resolveHost: (name) => session.resolveHost(name) })
  session.setRequestGuard(async (url) => {
    const allowed = await policy.allowRequest(url).catch(() => false)
    if (!allowed) report(`Blocked browser request to ${originOf(url)}`)
    return allowed
  })
  session.onDownloadCancelled((url) => report(`Blocked browser download from ${originOf(url)}`))
  return policy
}
