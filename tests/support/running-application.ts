/*
 * Starts the built application as child processes on a display of its own and observes it the way
 * a user or another program could. `open` prepares the display first, `start` remembers each
 * process it spawns, and `close` ends those processes before it takes down the surroundings they
 * run in. `windowNamed` and `appPage` answer null while there is nothing to see, so both can be
 * polled with `until`.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { TestSurroundings } from '../../platform/desktop/testing/test-surroundings.ts'

const dist = join(import.meta.dirname, '../../dist')

export async function until<T>(
  what: string,
  look: () => T | Promise<T>,
  { seconds = 60, every = 100 } = {},
): Promise<NonNullable<T>> {
  // The first look comes before the time is checked, so it happens even with `seconds: 0`. A look
  // that throws ends the wait at once, and one that hangs is not cut short.
  const deadline = performance.now() + seconds * 1000
  for (;;) {
    const found = await look()
    if (found) return found as NonNullable<T>
    if (performance.now() > deadline) throw new Error(`Waited in vain: ${what}`)
    await new Promise((resolve) => setTimeout(resolve, every))
  }
}

/** The installed application on a screen of its own, met from outside: processes, a window, keys and files. */
export class RunningApplication {
  readonly surroundings = new TestSurroundings()
  readonly root = this.surroundings.path('data')
  readonly #started: ChildProcess[] = []

  static async open(): Promise<RunningApplication> {
    const application = new RunningApplication()
    await application.surroundings.openDisplay()
    return application
  }

  /**
   * The caller's `environment` is spread last and wins over the other entries. `root` stays as it
   * is if that changes QUORLIN_DATA_DIR.
   */
  start(environment: NodeJS.ProcessEnv = {}): ChildProcess & { output: () => string } {
    const child = spawn(join(dist, 'node'), [join(dist, 'host', 'main.mjs')], {
      cwd: this.surroundings.folder,
      env: { ...this.surroundings.environment, QUORLIN_DATA_DIR: 'data', ...environment },
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    this.#started.push(child)
    let output = ''
    // Both pipes have to be drained, or a talkative child would block as soon as one is full.
    for (const stream of [child.stdout, child.stderr]) {
      stream.on('data', (chunk: Buffer) => {
        output += chunk
      })
    }
    return Object.assign(child, { output: () => output })
  }

  xdotool(...args: string[]): string {
    return execFileSync('xdotool', args, { env: this.surroundings.environment, encoding: 'utf8' }).trim()
  }

  /**
   * The name is used as a regular expression, anchored so that `Untitled` doesn't find `Untitled
   * app`.
   */
  windowNamed(name: string): string | null {
    try {
      return this.xdotool('search', '--onlyvisible', '--name', `^${name}$`)
    } catch {
      // It answers with a failure when there is none.
      return null
    }
  }

  apps(): { name: string; localWorkspaceId: string }[] {
    return JSON.parse(readFileSync(join(this.root, 'workspace-registry.json'), 'utf8')).workspaces
  }

  /** Text of a running app's page, from the address that its guest publishes. */
  async appPage(): Promise<string | null> {
    const sandboxes = join(this.root, 'runtime', 'microsandbox-home', 'sandboxes')
    for (const name of existsSync(sandboxes) ? readdirSync(sandboxes) : []) {
      try {
        const { processes } = JSON.parse(readFileSync(join(sandboxes, name, 'running.json'), 'utf8'))
        // The program that carries the guest's network was told which port of this computer is the app's.
        const network = readFileSync(`/proc/${processes.pasta.pid}/cmdline`, 'utf8')
        const port = /127\.0\.0\.1\/(\d+):/.exec(network)?.[1]
        const answer = await fetch(`http://127.0.0.1:${port}/`, { signal: AbortSignal.timeout(2000) })
        if (answer.ok) return await answer.text()
      } catch {
        // Not up yet.
      }
    }
    return null
  }

  async close(): Promise<void> {
    for (const child of this.#started) {
      // A child that has ended emits no second `exit`, so waiting for one here would never return.
      if (child.exitCode !== null || child.signalCode !== null) continue
      child.kill('SIGTERM')
      await once(child, 'exit')
    }
    await this.surroundings.close()
  }
}
