import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { SerialQueue } from '../../../host/core/async/serial-queue.ts'
import { endOf } from '../until.ts'
import { linkNamespace } from './link-namespace.ts'
import { openRelay, type Relay } from './relay.ts'

const LOOPBACK = '127.0.0.1'
const ADDRESSES = { near: '192.168.77.1', far: '192.168.77.2' }

/** The network of another computer: its own loopback, and a cable to the world, which is its router. */
export class SecondNetwork implements Disposable {
  /** Keeps the namespace alive, and opens the relays in it. */
  readonly #child: ChildProcess
  readonly #requests = new SerialQueue()
  readonly #exposed = new Map<number, Promise<void>>()

  static async open(): Promise<SecondNetwork> {
    const child = spawn('unshare', ['--net', process.execPath, join(import.meta.dirname, 'relay.ts')], {
      env: { PATH: process.env.PATH },
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    })
    await once(child, 'message', { signal: endOf(child) })
    linkNamespace(child.pid!, { name: 'eth1', ...ADDRESSES })
    writeFileSync('/proc/sys/net/ipv4/ip_forward', '1')
    return new SecondNetwork(child)
  }

  private constructor(child: ChildProcess) {
    this.#child = child
  }

  /** Put before a command, it runs that there, under the same process id. */
  get commandPrefix(): string[] {
    return ['nsenter', '--net', `--target=${this.#child.pid}`]
  }

  /** As `ssh -L` does: a port of the world's loopback answers on that computer's loopback too. */
  async forward(port: number): Promise<void> {
    await openRelay({ port, from: ADDRESSES.near, to: LOOPBACK })
    await this.#openRelayThere({ port, from: LOOPBACK, to: ADDRESSES.near })
  }

  /** Returns the address at which the test reaches a port of that computer's loopback. */
  async expose(port: number): Promise<string> {
    await this.#exposed.getOrInsertComputed(port, () =>
      this.#openRelayThere({ port, from: ADDRESSES.far, to: LOOPBACK }),
    )
    return ADDRESSES.far
  }

  [Symbol.dispose](): void {
    this.#child.kill()
  }

  #openRelayThere(relay: Relay): Promise<void> {
    return this.#requests.run(async () => {
      this.#child.send(relay)
      await once(this.#child, 'message', { signal: endOf(this.#child) })
    })
  }
}
