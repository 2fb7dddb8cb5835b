import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'

const TICKS_PER_SECOND = 100
/** Node and Chromium collect garbage and run delayed start-up tasks for about this long. */
const BEFORE_IDLE_MS = 30_000

function readProcess(pid: string): { pid: number; parent: number; ticks: number }[] {
  try {
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').pop()!.split(' ').map(Number)
    // User and system time, its own and that of the children that it has waited for.
    const ticks = fields.slice(11, 15).reduce((sum, one) => sum + one)
    return [{ pid: Number(pid), parent: fields[1]!, ticks }]
  } catch {
    // It has ended meanwhile.
    return []
  }
}

function readTree(root: number) {
  const all = readdirSync('/proc').filter(Number).flatMap(readProcess)
  const tree = all.filter(({ pid }) => pid === root)
  for (const { pid } of tree) tree.push(...all.filter(({ parent }) => parent === pid))
  return tree
}

/** A process and all its descendants. */
export function processTree(root: number): number[] {
  return readTree(root).map(({ pid }) => pid)
}

/** What a process and all its descendants use while nobody touches them. */
export async function idlePercentOfACore(root: number, forMs: number): Promise<string> {
  const seconds = () => readTree(root).reduce((sum, { ticks }) => sum + ticks, 0) / TICKS_PER_SECOND
  await sleep(BEFORE_IDLE_MS)
  const before = seconds()
  await sleep(forMs)
  return (((seconds() - before) / (forMs / 1000)) * 100).toFixed(1)
}

/** Its share of the memory that no file backs; a file's share would change with the other programs that map it. */
export function proportionalMemoryMib(pid: number): number {
  try {
    const sizes = readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8').matchAll(/^Pss_(?:Anon|Shmem):\s+(\d+)/gm)
    return sizes.reduce((sum, [, kib]) => sum + Number(kib), 0) / 1024
  } catch {
    // It has ended meanwhile.
    return 0
  }
}
