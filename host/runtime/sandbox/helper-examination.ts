import { type ProgramRun, type RunProgram, runReport } from '../../core/run-program.ts'
import type { VirtualizationProbe } from '../setup/virtualization-probe.ts'

/** What the helper is asked about itself and this computer. Its doctor starts a trial guest. */
export const EXAMINATIONS = ['doctor', '--version']

function isSound({ error, status }: ProgramRun): boolean {
  return !error && status === 0
}

/** Several checks of one preparation ask these questions, and a trial guest takes half a second: runs each once. */
export function askingOnce(run: RunProgram): RunProgram {
  const asked = new Map<string, Promise<ProgramRun>>()
  return (file, args, options) => {
    const question = args[0] ?? ''
    if (!EXAMINATIONS.includes(question)) return run(file, args, options)
    const asking = asked.get(question) ?? run(file, args, options)
    asked.set(question, asking)
    return asking
  }
}

/** Guests share the kernel of a Linux computer, so a guest that starts is the answer and no device is. */
export async function probeByTrialGuest(examine: () => Promise<ProgramRun>): Promise<VirtualizationProbe> {
  const trial = await examine()
  return { available: isSound(trial), detail: runReport(trial) }
}
