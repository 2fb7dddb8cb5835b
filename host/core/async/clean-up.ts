/** Runs every step in order, also after one has failed, and returns what was thrown. */
export async function collectFailures(steps: Iterable<() => unknown>): Promise<unknown[]> {
  const failures: unknown[] = []
  for (const step of steps) {
    try {
      await step()
    } catch (error) {
      failures.push(error)
    }
  }
  return failures
}

/** Runs every step in order. Then it throws the only failure as it is, or several as one `AggregateError`. */
export async function runCleanUps(steps: Iterable<() => unknown>, severalFailed: string): Promise<void> {
  const failures = await collectFailures(steps)
  if (failures.length === 1) throw failures[0]
  if (failures.length > 1) throw new AggregateError(failures, severalFailed)
}
