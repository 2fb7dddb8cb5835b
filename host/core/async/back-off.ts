/** The longest wait before a retry: `baseMs`, doubled so many times, up to `maxMs`. Jitter is the caller's. */
export function backOffMs(doublings: number, { baseMs, maxMs }: { baseMs: number; maxMs: number }): number {
  return Math.min(maxMs, baseMs * 2 ** doublings)
}
