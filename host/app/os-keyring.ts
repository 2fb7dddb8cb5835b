import { setTimeout as sleep } from 'node:timers/promises'
import type { SecureStorage } from '../../platform/desktop/desktop.ts'
import { withDeadline } from '../core/async/deadline.ts'
import { SingleFlight } from '../core/async/single-flight.ts'
import { CodedError } from '../core/coded-error.ts'

const KEYRING_WAIT_MS = 10_000
const KEYRING_POLL_MS = 50
/** The first sealing also makes the key and stores it, so it gets this many times the wait. */
const PROBE_WAITS = 6
const PROBE_TEXT = 'quorlin-keyring-probe'
/** Begins what Linux seals with a key that everyone knows, when it has no keyring. */
const UNPROTECTED_PREFIX = Buffer.from('v10')

export interface OsKeyringOptions {
  platform?: NodeJS.Platform
  waitMs?: number
}

/** Seals secrets with the person's own keyring, or not at all: never with anything weaker. */
export class OsKeyring {
  readonly #storage: SecureStorage
  readonly #platform: NodeJS.Platform
  readonly #waitMs: number
  #proven = false
  readonly #check = new SingleFlight<boolean>()
  #deadline: number | null = null

  constructor(
    storage: SecureStorage,
    { platform = process.platform, waitMs = KEYRING_WAIT_MS }: OsKeyringOptions = {},
  ) {
    this.#storage = storage
    this.#platform = platform
    this.#waitMs = waitMs
  }

  async available(): Promise<boolean> {
    if (this.#proven) return true
    this.#deadline ??= Date.now() + this.#waitMs
    const deadline = this.#deadline
    return this.#check.run(() => this.#prove(deadline))
  }

  async encryptString(text: string): Promise<Buffer> {
    await this.#require()
    return this.#storage.encryptString(text)
  }

  async decryptString(sealed: Uint8Array): Promise<string> {
    await this.#require()
    return this.#storage.decryptString(sealed)
  }

  async #require(): Promise<void> {
    if (await this.available()) return
    throw new CodedError('KEYRING_UNAVAILABLE', 'The operating-system keyring is unavailable')
  }

  /** The deadline ends only the asking again: on a busy computer, an open keyring answers slowly. */
  async #prove(deadline: number): Promise<boolean> {
    while (!(await answerWithin(this.#waitMs, this.#storage.isAvailable()))) {
      if (Date.now() + KEYRING_POLL_MS > deadline) return false
      await sleep(KEYRING_POLL_MS)
    }
    const probe = await answerWithin(PROBE_WAITS * this.#waitMs, this.#storage.encryptString(PROBE_TEXT))
    const unprotected =
      this.#platform === 'linux' &&
      probe &&
      UNPROTECTED_PREFIX.equals(probe.subarray(0, UNPROTECTED_PREFIX.length))
    this.#proven = Boolean(probe && probe.length > 0 && !unprotected)
    return this.#proven
  }
}

/** The answer when it comes in time; a failure or a late answer counts as none. */
function answerWithin<T>(ms: number, answer: Promise<T>): Promise<T | null> {
  return withDeadline(answer, ms, 'Keyring').catch(() => null)
}
