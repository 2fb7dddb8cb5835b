/*
 * Tells how long the person has been idle, and when the computer has woken up or is shutting down.
 * Idle time is asked for anew on each call, first from the desktop's service through gdbus, then
 * from the X display. The signals come from one long-running gdbus process, started a moment after
 * the first subscription, whose output lines become calls to the listeners.
 */
import type { PowerMonitor, Unsubscribe } from '../desktop.ts'
import { Listeners } from '../listeners.ts'
import type { X11Display } from '../window/x11-display.ts'
import type { ExternalTools } from './external-tools.ts'

const LOGIN_SERVICE = ['--dest=org.freedesktop.login1', '--object-path=/org/freedesktop/login1']
const IDLE_SERVICE = [
  '--dest=org.gnome.Mutter.IdleMonitor',
  '--object-path=/org/gnome/Mutter/IdleMonitor/Core',
]
const TOOL_TIMEOUT_MS = 2000
/** The start of the application needs the processors itself. */
const LISTEN_AFTER_MS = 1000

export class SystemPowerMonitor implements PowerMonitor {
  #tools: ExternalTools
  #display: () => Promise<X11Display | undefined>
  #resumed = new Listeners()
  #shutdown = new Listeners()
  #watching = false

  constructor(tools: ExternalTools, display: () => Promise<X11Display | undefined>) {
    this.#tools = tools
    this.#display = display
  }

  /**
   * An idle time of 0 counts as an answer; only undefined moves on to the next source. Infinity
   * means that none could tell.
   */
  async idleSeconds(): Promise<number> {
    const idleMs = (await this.#desktopIdleTime()) ?? (await this.#displayIdleTime()) ?? Infinity
    return Math.floor(idleMs / 1000)
  }

  onResume(listener: () => void): Unsubscribe {
    this.#watch()
    return this.#resumed.add(listener)
  }

  onShutdown(listener: () => void): Unsubscribe {
    this.#watch()
    return this.#shutdown.add(listener)
  }

  async #desktopIdleTime(): Promise<number | undefined> {
    const question = ['--method', 'org.gnome.Mutter.IdleMonitor.GetIdletime']
    const answer = await this.#tools
      .run('gdbus', ['call', '--session', ...IDLE_SERVICE, ...question], { timeoutMs: TOOL_TIMEOUT_MS })
      // Only GNOME has this service.
      .catch(() => undefined)
    // "(uint64 754321,)" gives 754321. A tool that failed, ran out of time or printed something
    // else gives undefined.
    const found = /uint64 (\d+)/.exec(answer?.output ?? '')
    return found ? Number(found[1]) : undefined
  }

  async #displayIdleTime(): Promise<number | undefined> {
    // Under Wayland the X server only sees the input that goes to X11 windows.
    if (this.#tools.environment.WAYLAND_DISPLAY) return undefined
    return (await this.#display())?.idleTime()
  }

  /**
   * Later subscriptions share the one process, and unsubscribing doesn't stop it.
   */
  #watch(): void {
    if (this.#watching) return
    this.#watching = true
    setTimeout(() => this.#listen(), LISTEN_AFTER_MS).unref()
  }

  #listen(): void {
    if (!this.#tools.find('gdbus')) return
    const monitor = this.#tools.start('gdbus', ['monitor', '--system', ...LOGIN_SERVICE])
    monitor.on('error', () => {})
    monitor.stdin!.on('error', () => {})
    let rest = ''
    monitor.stdout!.setEncoding('utf8').on('data', (text: string) => {
      // A chunk can end in the middle of a line. The unfinished part is kept for the next chunk,
      // or a signal split between the two would be missed.
      const lines = (rest + text).split('\n')
      rest = lines.pop()!
      for (const line of lines) {
        // The same signal comes with true before the computer sleeps, so the argument is part of
        // the match.
        if (line.includes('.PrepareForSleep (false')) this.#resumed.tell()
        if (line.includes('.PrepareForShutdown (true')) this.#shutdown.tell()
      }
    })
    // It only listens, so it is no reason for this process to stay.
    monitor.unref()
    // The pipes would keep the event loop running even after the process itself is let go.
    for (const stream of [monitor.stdin, monitor.stdout]) (stream as { unref?(): void }).unref?.()
  }
}
