import { type ProgramRun, type RunProgram, runReport } from '../../core/run-program.ts'
import type { VirtualizationProbe } from '../setup/virtualization-probe.ts'

/** What the helper is asked about itself and this computer. Its doctor starts a trial guest. */
export const EXAMINATIONS = ['doctor', '--version']

const passed = new Map<string, ProgramRun>()

function isSound({ error, status }: ProgramRun): boolean {
  return !error && status === 0
}

/**
 * Every opening of a workspace asks these questions, and a trial guest takes half a second. What was answered well
 * is not asked again while this process lives; a failure is shared only by those who ask through the same runner.
 */
export function rememberExaminations(run: RunProgram): RunProgram {
  const asked = new Map<string, Promise<ProgramRun>>()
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
export async function probeByTrialGuest(examine: () => Promise<ProgramRun>): Promise<VirtualizationProbe> {
  const trial = await examine()
  return { available: isSound(trial), detail: runReport(trial) }
}
