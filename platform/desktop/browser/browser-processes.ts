import { readFileSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'

const MS_PER_TICK = 10

/** How long a process has kept a processor busy; NaN once it has ended. */
export function processorTime(pid: number): number {
  return readStatus(pid).ticks * MS_PER_TICK
}

/** The processes that run the pages and frames of a browser. */
export async function pageProcesses(browserPid: number): Promise<number[]> {
  const pids = (await readdir('/proc')).map(Number).filter(Boolean)
  const found = await Promise.all(
    pids.map(async (pid) => {
      // The browser was started with a process group of its own.
      if (readStatus(pid).group !== browserPid) return false
      const command = await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '')
      return command.includes('--type=renderer')
    }),
  )
  return pids.filter((_, index) => found[index])
}

export function signalIfThere(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal)
  } catch {
    // It has just ended.
  }
}

/** NaN for a process that has ended. Synchronous, as an idle window asks often, and waiting costs more. */
function readStatus(pid: number): { group: number; ticks: number } {
  try {
    // The program's name comes first, and may hold anything.
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').pop()!.split(' ').map(Number)
    return { group: fields[2]!, ticks: fields[11]! + fields[12]! }
  } catch {
    return { group: NaN, ticks: NaN }
  }
}
