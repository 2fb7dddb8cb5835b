import { type ChildProcess, execFile } from 'node:child_process'
import { once } from 'node:events'
import { promisify } from 'node:util'
import type { TestSurroundings } from '../../../platform/desktop/testing/test-surroundings.ts'
import { endOf, until } from '../until.ts'

const SERVICE = 'org.freedesktop.secrets'
const LOGIN = '/org/freedesktop/secrets/collection/login'

/** A real GNOME keyring on the installation's own bus. What it holds survives `stop` and `lock`. */
export class Keyring {
  readonly #surroundings: TestSurroundings
  #daemon: ChildProcess | null = null

  constructor(surroundings: TestSurroundings) {
    this.#surroundings = surroundings
  }

  /** Starts it, or starts it anew, unlocked. */
  async unlock(): Promise<void> {
    await this.stop()
    const words = ['--unlock', '--components=secrets', '--foreground']
    this.#daemon = this.#surroundings.start('gnome-keyring-daemon', words, 'a password')
    // Asking the service before it has its name would make the bus start a second, locked one.
    const isUp = async () =>
      (await this.#ask('org.freedesktop.DBus', '/', 'org.freedesktop.DBus.NameHasOwner', SERVICE)).includes(
        'true',
      )
    await until('the keyring', isUp, { signal: endOf(this.#daemon) })
  }

  async lock(): Promise<void> {
    await this.#ask(
      SERVICE,
      '/org/freedesktop/secrets',
      'org.freedesktop.Secret.Service.Lock',
      `['${LOGIN}']`,
    )
  }

  async stop(): Promise<void> {
    if (this.#daemon?.kill()) await once(this.#daemon, 'exit')
    this.#daemon = null
  }

  async #ask(destination: string, object: string, ...method: string[]): Promise<string> {
    const words = [
      'call',
      '--session',
      `--dest=${destination}`,
      `--object-path=${object}`,
      '--method',
      ...method,
    ]
    return (await promisify(execFile)('gdbus', words, { env: this.#surroundings.environment })).stdout
  }
}
