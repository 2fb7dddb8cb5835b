const REPORTS_A_SECOND = 10

/**
 * Tells of each report whether it may go on. A page caught in a loop fails thousands of times a second, and its
 * first failures say it all.
 */
export function reportLimit(): () => boolean {
  let second = 0
  let count = 0
  return () => {
    const now = Math.floor(performance.now() / 1000)
    if (now !== second) [second, count] = [now, 0]
    return ++count <= REPORTS_A_SECOND
  }
}
