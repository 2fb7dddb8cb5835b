import { availableParallelism, totalmem } from 'node:os'
import { until } from '../until.ts'
import { tryLock, waitForLock } from '../world/held-lock.ts'

const LOCKS = '/run/lock/quorlin-tests'
/** An installation takes about 800 MiB and, while it starts, more than a core; other tests run beside it. */
const SLOTS = Math.max(3, Math.min(availableParallelism(), Math.floor(totalmem() / 2 ** 30 / 3)))

/**
 * Limits how many installations are up on this machine, over all test runs. A file gets the slots for all of its
 * installations at once, and only one file at a time gathers any, so no two can wait for each other.
 */
export class InstallationSlots {
  readonly #wanted: number
  #users = 0
  #held: Promise<DisposableStack> | null = null

  constructor(wanted: number) {
    this.#wanted = wanted
  }

  async take(): Promise<Disposable> {
    if (this.#users === this.#wanted) {
      throw new Error(`Say so beforehand: enterClosedWorld({ installations: ${this.#wanted + 1} })`)
    }
    this.#users += 1
    this.#held ??= gather(Math.min(this.#wanted, SLOTS))
    const locks = await this.#held
    return {
      [Symbol.dispose]: () => {
        this.#users -= 1
        if (this.#users > 0) return
        this.#held = null
        locks.dispose()
      },
    }
  }
}

async function gather(count: number): Promise<DisposableStack> {
  using _turn = await waitForLock(`${LOCKS}-turn`)
  const locks = new DisposableStack()
  for (let held = 0; held < count; held++) {
    locks.use(await until('room for an installation', lockFreeSlot, { seconds: Infinity, every: 250 }))
  }
  return locks
}

function lockFreeSlot(): Disposable | null {
  for (let slot = 0; slot < SLOTS; slot++) {
    const lock = tryLock(`${LOCKS}-slot-${slot}`)
    if (lock) return lock
  }
  return null
}
