import type { VirtualizationProbe } from '../setup/virtualization-probe.ts'
import { type HelperRun, type RunHelper, runReport } from './helper-run.ts'

/** What the helper is asked about itself and this computer. Its doctor starts a trial guest. */
export const EXAMINATIONS = ['doctor', '--version']

const passed = new Map<string, HelperRun>()

function isSound({ error, status }: HelperRun): boolean {
  return !error && status === 0
}

/**
 * Every opening of a workspace asks these questions, and a trial guest takes half a second. What was answered well
 * is not asked again while this process lives; a failure is shared only by those who ask through the same runner.
 */
export function rememberExaminations(run: RunHelper): RunHelper {
  const asked = new Map<string, Promise<HelperRun>>()
  return async (file, args, options) => {
    const question = args[0] ?? ''
    if (!EXAMINATIONS.includes(question)) return run(file, args, options)
    const key = [question, file, options.env?.MSB_HOME].join('\0')
    const before = passed.get(key)
    if (before) return before
    const asking = asked.get(key) ?? run(file, args, options)
    asked.set(key, asking)
    const answer = await asking
    if (isSound(answer)) passed.set(key, answer)
    return answer
  }
}

/** Guests share the kernel of a Linux computer, so a guest that starts is the answer and no device is. */
export async function probeByTrialGuest(examine: () => Promise<HelperRun>): Promise<VirtualizationProbe> {
  const trial = await examine()
  return { available: isSound(trial), detail: runReport(trial) }
}
