export interface StageError {
  stage: string
  error: unknown
}

/** Runs one step of a shut-down, timed and logged; its failure is collected and never stops the next. */
export async function runStage(
  prefix: string,
  stage: string,
  step: () => unknown,
  errors: StageError[],
): Promise<void> {
  console.log(`${prefix} ${stage} started`)
  const start = performance.now()
  let outcome = 'finished'
  try {
    await step()
  } catch (error) {
    outcome = 'failed'
    errors.push({ stage, error })
  }
  console.log(`${prefix} ${stage} ${outcome} in ${Math.round(performance.now() - start)} ms`)
}
