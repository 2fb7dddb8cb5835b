/*
 * Tells how long the user has been idle and when the system wakes up or shuts down, by running
 * command-line tools and reading their output. Idle time is asked for anew with each call. The two
 * events share one `gdbus monitor` process, started by the first listener of either kind, whose
 * lines are passed on to the matching `Listeners`.
 */
import type { PowerMonitor, Unsubscribe } from './desktop.ts'
import type { ExternalTools } from './external-tools.ts'
import { Listeners } from './listeners.ts'

const LOGIN_SERVICE = ['--dest=org.freedesktop.login1', '--object-path=/org/freedesktop/login1']
const IDLE_SERVICE = [
  '--dest=org.gnome.Mutter.IdleMonitor',
  '--object-path=/org/gnome/Mutter/IdleMonitor/Core',
]
const TOOL_TIMEOUT_MS = 2000

export class SystemPowerMonitor implements PowerMonitor {
  #tools: ExternalTools
  #resumed = new Listeners()
  #shutdown = new Listeners()
  #watching = false

  constructor(tools: ExternalTools) {
    this.#tools = tools
  }

  async idleSeconds(): Promise<number> {
    const mutter = [
      'call',
      '--session',
      ...IDLE_SERVICE,
      '--method',
      'org.gnome.Mutter.IdleMonitor.GetIdletime',
    ]
    // The second tool runs only if the first gave no number, and without either the user counts as
    // active. An answer of `uint64 61500` becomes 61 seconds.
    const milliseconds =
      (await this.#number('gdbus', mutter, /uint64 (\d+)/)) ??
      (await this.#number('xprintidle', [], /^(\d+)/)) ??
      0
    return Math.floor(milliseconds / 1000)
  }

  onResume(listener: () => void): Unsubscribe {
    this.#watch()
    return this.#resumed.add(listener)
  }

  onShutdown(listener: () => void): Unsubscribe {
    this.#watch()
    return this.#shutdown.add(listener)
  }

  async #number(tool: string, parameters: string[], pattern: RegExp): Promise<number | undefined> {
    // Which of the tools can answer depends on the desktop.
    const answer = await this.#tools
      .run(tool, parameters, { timeoutMs: TOOL_TIMEOUT_MS })
      .catch(() => undefined)
    // A tool that failed leaves an empty text, which matches neither pattern and so gives
    // undefined.
    const found = pattern.exec(answer?.output ?? '')
    return found ? Number(found[1]) : undefined
  }

  #watch(): void {
    if (this.#watching) return
    // Set before the tool is looked for, so a missing `gdbus` is not searched for again.
    this.#watching = true
    if (!this.#tools.find('gdbus')) return
    const monitor = this.#tools.start('gdbus', ['monitor', '--system', ...LOGIN_SERVICE])
    monitor.on('error', () => {})
    monitor.stdin!.on('error', () => {})
    let rest = ''
    monitor.stdout!.setEncoding('utf8').on('data', (text: string) => {
      const lines = (rest + text).split('\n')
      // A chunk may end in the middle of a line; that remainder waits for the next chunk.
      rest = lines.pop()!
      for (const line of lines) {
        // The signal comes before sleep with true and after it with false; only the latter means
        // waking up.
        if (line.includes('.PrepareForSleep (false')) this.#resumed.tell()
        if (line.includes('.PrepareForShutdown (true')) this.#shutdown.tell()
      }
    })
    // It only listens, so it is no reason for this process to stay.
    monitor.unref()
    for (const stream of [monitor.stdin, monitor.stdout]) (stream as { unref?(): void }).unref?.()
  }
}
