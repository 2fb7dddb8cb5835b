import { AsyncLocalStorage } from 'node:async_hooks'

const skew = new AsyncLocalStorage<number>()
let passedMs = 0

/** The whole process, workers aside, takes its time from here: each device can have a wrong clock of its own. */
export function installDeviceClocks(): void {
  const RealDate = Date
  globalThis.Date = class extends RealDate {
    constructor(...parts: [] | [value: number | string | Date]) {
      super(...((parts.length > 0 ? parts : [Date.now()]) as [number]))
    }

    static override now(): number {
      return RealDate.now() + passedMs + (skew.getStore() ?? 0)
    }
  } as DateConstructor
}

export function letTimePass(ms: number): void {
  passedMs += ms
}

/** Whatever the task starts, timers and servers too, lives by a clock that is `skewMs` ahead. */
export function underClock<Result>(skewMs: number, task: () => Result): Result {
  return skew.run(skewMs, task)
}
