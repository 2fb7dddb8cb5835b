import { type ChildProcess, spawn } from 'node:child_process'
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import type { RequestListener } from 'node:http'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { TestContext } from 'node:test'
import { type LoopbackServer, serveOnLoopback } from '../../../tests/support/loopback-server.ts'
import { createDesktop } from '../create-desktop.ts'
import type { Desktop } from '../desktop.ts'

/** A folder of the test's own, and an environment whose programs a test can replace. */
export class TestSurroundings {
  readonly folder = mkdtempSync(path.join(tmpdir(), 'quorlin-desktop-'))
  readonly environment: NodeJS.ProcessEnv
  #tools = path.join(this.folder, 'tools')
  #children: ChildProcess[] = []
  #servers: LoopbackServer[] = []

  constructor() {
    mkdirSync(this.#tools)
    const { DISPLAY, WAYLAND_DISPLAY, DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR, ...rest } = process.env
    // A killed Chromium leaves folders in TMPDIR.
    this.environment = {
      ...rest,
      HOME: this.folder,
      TMPDIR: this.folder,
      PATH: `${this.#tools}${path.delimiter}${rest.PATH}`,
    }
  }

  path(...names: string[]): string {
    return path.join(this.folder, ...names)
  }

  write(name: string, text: string): string {
    const file = this.path(name)
    mkdirSync(path.dirname(file), { recursive: true })
    writeFileSync(file, text)
    return file
  }

  /** A program that stands in for one of the system's. */
  tool(name: string, script: string): void {
    const file = path.join(this.#tools, name)
    writeFileSync(file, `#!/bin/sh\n${script}\n`)
    chmodSync(file, 0o755)
  }

  /** Starts a program that lives as long as the test. */
  start(program: string, parameters: string[], input = ''): ChildProcess {
    const child = spawn(program, parameters, {
      env: this.environment,
      stdio: ['pipe', 'pipe', 'ignore', 'pipe'],
    })
    child.on('error', (error) => console.error(error))
    // Some programs never look at what they are given.
    child.stdin!.on('error', () => {})
    child.stdin!.end(input)
    return this.own(child)
  }

  /** Ends this process with the test at the latest. */
  own(child: ChildProcess): ChildProcess {
    this.#children.push(child)
    return child
  }

  /** An application that keeps all it has in this folder. */
  desktop(): Desktop {
    const desktop = createDesktop({
      name: 'quorlin',
      version: '1',
      packaged: true,
      resourcesDirectory: this.folder,
      environment: this.environment,
    })
    desktop.application.paths.data = this.path('data')
    return desktop
  }

  /** A screen that nobody sees. */
  async openDisplay(serverOptions: string[] = []): Promise<void> {
    const screen = ['-screen', '0', '1400x900x24', '-nolisten', 'tcp']
    // `-r`: on a busy computer a key's release can come so late that the server would repeat the key.
    const server = this.start('Xvfb', ['-displayfd', '3', '-r', ...screen, ...serverOptions])
    this.environment.DISPLAY = `:${await firstWords(server, 3)}`
  }

  /** A message bus that only this test knows. */
  async openBus(): Promise<void> {
    const bus = this.start('dbus-daemon', ['--session', '--print-address', '--nofork'])
    this.environment.DBUS_SESSION_BUS_ADDRESS = await firstWords(bus, 1)
    this.environment.XDG_RUNTIME_DIR = this.folder
  }

  async serve(listener: RequestListener): Promise<{ url: string; server: LoopbackServer }> {
    const server = await serveOnLoopback(listener)
    this.#servers.push(server)
    return { url: `${server.url}/`, server }
  }

  async close(): Promise<void> {
    for (const server of this.#servers) {
      server.closeAllConnections()
      server.close()
    }
    const ends = this.#children.map((child) =>
      (child.exitCode ?? child.signalCode) === null
        ? new Promise((resolve) => child.once('exit', resolve))
        : undefined,
    )
    for (const child of this.#children) child.kill()
    await Promise.all(ends)
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

export function surroundings(context: Pick<TestContext, 'after'>): TestSurroundings {
  const made = new TestSurroundings()
  context.after(() => made.close())
  return made
}

async function firstWords(child: ChildProcess, stream: 1 | 3): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  child.stdio[stream]!.once('data', (chunk: Buffer) => resolve(chunk.toString().trim()))
  child.once('exit', (status) => reject(new Error(`${child.spawnfile} ended with ${status}`)))
  return promise
}
