import { readdir, readFile } from 'node:fs/promises'

const MS_PER_TICK = 10

/** How long a process has kept a processor busy; NaN once it has ended. */
export async function processorTime(pid: number): Promise<number> {
  const { ticks } = await readStatus(pid)
  return ticks * MS_PER_TICK
}

/** The processes that run the pages and frames of a browser. */
export async function pageProcesses(browserPid: number): Promise<number[]> {
  const pids = (await readdir('/proc')).map(Number).filter(Boolean)
  const found = await Promise.all(
    pids.map(async (pid) => {
      // The browser was started with a process group of its own.
      const { group } = await readStatus(pid)
      return group === browserPid && (await read(pid, 'cmdline')).includes('--type=renderer')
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

async function readStatus(pid: number): Promise<{ group: number; ticks: number }> {
  // The program's name comes first, and may hold anything.
  const fields = (await read(pid, 'stat')).split(') ').pop()!.split(' ').map(Number)
  return { group: fields[2]!, ticks: fields[11]! + fields[12]! }
}

/** Empty for a process that has ended. */
function read(pid: number, name: 'stat' | 'cmdline'): Promise<string> {
  return readFile(`/proc/${pid}/${name}`, 'utf8').catch(() => '')
}
