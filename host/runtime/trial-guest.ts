import type { HelperRun, RunHelper } from './helper-run.ts'
import type { VirtualizationProbe } from './virtualization-probe.ts'

const passed = new Map<string, HelperRun>()

function isSound({ error, status }: HelperRun): boolean {
  return !error && status === 0
}

/**
 * The helper's doctor starts a trial guest, which takes half a second. All who ask through the same runner share
 * one trial, and a guest that ran once needs no repeating while this process lives.
 */
export function shareTrialGuest(run: RunHelper): RunHelper {
  let trial: Promise<HelperRun> | null = null
  return async (file, args, options) => {
    if (args[0] !== 'doctor') return run(file, args, options)
    const key = `${file}\0${options.env?.MSB_HOME}`
    trial ??= Promise.resolve(passed.get(key) ?? run(file, args, options))
    const result = await trial
    if (isSound(result)) passed.set(key, result)
    return result
  }
}

/** Guests share the kernel of a Linux computer, so a guest that starts is the answer and no device is. */
export async function probeByTrialGuest(examine: () => Promise<HelperRun>): Promise<VirtualizationProbe> {
  const trial = await examine()
  const { error, stdout, stderr, status } = trial
  const detail = error?.message || stderr.trim() || stdout.trim() || `exit ${status}`
  return { available: isSound(trial), detail }
}
