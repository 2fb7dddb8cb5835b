import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir, readFile, readlink, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { DesktopError } from '../desktop-error.ts'
import type { ExternalTools } from '../system/external-tools.ts'
import { BrowserConnection } from './browser-connection.ts'
import { signalIfThere } from './browser-processes.ts'

export interface BrowserLaunchOptions {
  tools: ExternalTools
  profileDirectory: string
  proxyUrl: string
  /** Further switches, in the form of `--name=value`. */
  switches: readonly string[]
}

export interface RunningBrowser {
  connection: BrowserConnection
  process: ChildProcess
  /** Settles when it has started, or has failed to. */
  version: Promise<string>
}

/** Chromium refuses to connect to port 1, so the background services that are pointed here send nothing. */
const NOWHERE = 'http://127.0.0.1:1/'

const OFF_FEATURES = [
  'Translate',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'MediaRouter',
  'DialMediaRouteProvider',
  // A process for a page that may come next, made while the window's own page and the app want the processors.
  'SpareRendererForSitePerProcess',
]

const ON_FEATURES = [
  // Lets the page's rules keep the app from taking the focus, and with it the keys meant for a password field.
  'BlockingFocusWithoutUserActivation',
  // Apps are told apart by their ports, and a cookie otherwise goes to every port of its host.
  'EnablePortBoundCookies',
  'OriginKeyedProcessesByDefault',
  // One process less to start. Alone it could crash without the browser, but on Linux it would have all its rights.
  'NetworkServiceInProcess2',
]

const SWITCHES = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-client-side-phishing-detection',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-domain-reliability',
  '--disable-extensions',
  // A page that is blocked in `confirm` would be reported as unresponsive.
  '--disable-hang-monitor',
  '--disable-sync',
  `--enable-features=${ON_FEATURES.join(',')}`,
  // With OriginKeyedProcessesByDefault: otherwise a page that asks for its own process first gets one for nothing.
  '--disable-back-forward-cache',
  '--no-pings',
  `--component-updater=url-source=${NOWHERE}`,
  `--gcm-checkin-url=${NOWHERE}`,
  // `--gaia-url` would do the same, with a warning across the window.
  `--gaia-config-contents=${JSON.stringify({ urls: { gaia_url: { url: NOWHERE } } })}`,
  // The browser would ask for the person's keyring, and wait for it, only to store its cookies.
  '--password-store=basic',
  // All traffic must go through the filtering proxy, loopback included.
  '--proxy-bypass-list=<-loopback>',
  '--disable-quic',
  '--dns-prefetch-disable',
  '--force-webrtc-ip-handling-policy=disable_non_proxied_udp',
]

/** What programs draw with, on Linux itself and under Windows. */
const GRAPHICS_DEVICES = ['/dev/dri', '/dev/nvidiactl', '/dev/dxg']

const COMPLAINTS_LENGTH = 1000
const START_LIMIT_MS = 30_000
const PREVIOUS_END_MS = 3000

const BLOCK = 2
const PREFERENCES = {
  autofill: { credit_card_enabled: false, profile_enabled: false },
  // Its dictionaries would be fetched from outside.
  browser: { enable_spellchecking: false },
  credentials_enable_service: false,
  net: { network_prediction_options: BLOCK },
  profile: { exit_type: 'Normal', password_manager_enabled: false },
  search: { suggest_enabled: false },
  signin: { allowed: false, allowed_on_next_startup: false },
  translate: { enabled: false },
  webrtc: { ip_handling_policy: 'disable_non_proxied_udp' },
}

const BROWSERS = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome']

export function findBrowser(tools: ExternalTools): string {
  const found = BROWSERS.map((name) => tools.find(name)).find((path) => path !== undefined)
  if (!found) throw new DesktopError('NO_BROWSER', 'Quorlin needs Chromium, which is not installed.')
  return found
}

export async function launchBrowser(options: BrowserLaunchOptions): Promise<RunningBrowser> {
  await endPreviousBrowser(options.profileDirectory)
  await writePreferences(options.profileDirectory)
  const { tools } = options
  const [program, parameters] = tools.tethered(findBrowser(tools), [
    ...SWITCHES,
    ...rootSwitches(),
    // The browser would look for one in vain, and then draw more slowly than without.
    ...(GRAPHICS_DEVICES.some((device) => existsSync(device)) ? [] : ['--disable-gpu']),
    `--user-data-dir=${options.profileDirectory}`,
    `--proxy-server=${options.proxyUrl}`,
    ...joinFeatures(options.switches),
  ])
  const child = spawn(program, parameters, {
    env: tools.environment,
    // A process group of its own: Control+C in a terminal reaches the application, which then ends in order.
    detached: true,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
  })
  const connection = new BrowserConnection(child)
  const version = readVersion(connection, child)
  // The caller awaits this later; until then a failure must not count as unhandled.
  version.catch(() => {})
  return { connection, process: child, version }
}

async function readVersion(connection: BrowserConnection, child: ChildProcess) {
  let complaints = ''
  child.stderr!.setEncoding('utf8').on('data', (text: string) => {
    complaints = (complaints + text).slice(-COMPLAINTS_LENGTH)
  })
  let timedOut = false
  const timer = setTimeout(() => {
    timedOut = true
    killBrowser(child)
  }, START_LIMIT_MS)
  try {
    const { product } = await connection.browser.send('Browser.getVersion')
    return product as string
  } catch (cause) {
    const reason = timedOut ? `did not answer within ${START_LIMIT_MS} ms` : 'ended while it started'
    throw new DesktopError('BROWSER_FAILED', `Chromium ${reason}. ${complaints}`.trim(), { cause })
  } finally {
    clearTimeout(timer)
  }
}

/** Kills its whole process group: `chromium` is often a script, and what hangs may be a child of it. */
export function killBrowser({ pid, exitCode, signalCode }: ChildProcess): void {
  if (pid && exitCode === null && signalCode === null) signalIfThere(-pid, 'SIGKILL')
}

/**
 * After a crash of the application its browser needs a moment to follow. A new one would hand its page to the old
 * one and end; it would also refuse a profile whose last user had another host name.
 */
async function endPreviousBrowser(profileDirectory: string): Promise<void> {
  const lock = path.join(profileDirectory, 'SingletonLock')
  const pid = Number(/-(\d+)$/.exec(await readlink(lock).catch(() => ''))?.[1])
  const deadline = performance.now() + PREVIOUS_END_MS
  while (pid && (await isBrowserOf(profileDirectory, pid))) {
    if (performance.now() > deadline) signalIfThere(pid, 'SIGKILL')
    await new Promise((resolve) => setTimeout(resolve, 20))
  }
  await rm(lock, { force: true })
}

async function isBrowserOf(profileDirectory: string, pid: number): Promise<boolean> {
  const command = await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '')
  return command.includes(`--user-data-dir=${profileDirectory}`)
}

/** Chromium's sandbox does not run as root. `--test-type` hides the warning bar about `--no-sandbox`. */
function rootSwitches(): string[] {
  return process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []
}

/** The browser obeys only the last switch of a name, so all features that are off stand in one. */
function joinFeatures(switches: readonly string[]): string[] {
  const prefix = '--disable-features='
  const features = switches.filter((one) => one.startsWith(prefix)).map((one) => one.slice(prefix.length))
  return [
    ...switches.filter((one) => !one.startsWith(prefix)),
    prefix + [...OFF_FEATURES, ...features].join(','),
  ]
}

async function writePreferences(profileDirectory: string): Promise<void> {
  const file = path.join(profileDirectory, 'Default', 'Preferences')
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 })
  // A damaged file is one that the browser would replace as well.
  const stored = await readFile(file, 'utf8')
    .then(JSON.parse)
    .catch(() => ({}))
  await writeFile(file, JSON.stringify(merge(stored, PREFERENCES)), { mode: 0o600 })
}

function merge(stored: unknown, wanted: unknown): unknown {
  if (!isRecord(wanted)) return wanted
  const result: Record<string, unknown> = isRecord(stored) ? { ...stored } : {}
  for (const [key, value] of Object.entries(wanted)) result[key] = merge(result[key], value)
  return result
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
