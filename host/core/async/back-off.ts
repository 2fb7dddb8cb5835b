/** The longest wait before a retry: `baseMs`, doubled so many times, up to `maxMs`. Jitter is the caller's. */
export function backOffMs(doublings: number, { baseMs, maxMs }: { baseMs: number; maxMs: number }): number {
  return Math.min(maxMs, baseMs * 2 ** doublings)
}

/** Whether a back-off still holds. A wait of more than `maxMs` comes from a clock that has been set back since. */
export function isBackedOff(until: number, now: number, { maxMs }: { maxMs: number }): boolean {
  return until > now && until - now <= maxMs
}
