/** Work that ends at once is timed at once, without a turn of the loop. */
export function milliseconds(work: () => Promise<unknown>): Promise<number>
export function milliseconds(work: () => unknown): number
export function milliseconds(work: () => unknown): number | Promise<number> {
  const start = performance.now()
  const result = work()
  const taken = () => performance.now() - start
  return result instanceof Promise ? result.then(taken) : taken()
}

export async function seconds(work: () => Promise<unknown>): Promise<number> {
  return (await milliseconds(work)) / 1000
}

export function median(values: readonly number[]): number {
  return values.toSorted((left, right) => left - right)[values.length >> 1]!
}

/** Returns a function that ends the watch and tells the longest block of this thread's loop, in milliseconds. */
export function watchLoop(): () => number {
  let last = performance.now()
  let longest = 0
  const look = () => {
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
  }
  const timer = setInterval(look, 1)
  return () => {
    clearInterval(timer)
    look()
    return Math.round(longest)
  }
}
