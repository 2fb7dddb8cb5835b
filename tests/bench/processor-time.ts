import { readdirSync, readFileSync } from 'node:fs'

const TICKS_PER_SECOND = 100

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

/** Seconds of processor time that a process and all its descendants have used. */
export function processorSeconds(root: number): number {
  const all = readdirSync('/proc').filter(Number).flatMap(readProcess)
  const tree = all.filter(({ pid }) => pid === root)
  for (const { pid } of tree) tree.push(...all.filter(({ parent }) => parent === pid))
  return tree.reduce((sum, { ticks }) => sum + ticks, 0) / TICKS_PER_SECOND
}
