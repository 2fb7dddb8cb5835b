import { readdirSync, readlinkSync } from 'node:fs'

/** The processes that work in this folder or below it, oldest first. An engine works in its conversation's. */
export function engineProcesses(folder: string): number[] {
  const worksThere = (pid: number) => {
    try {
      return `${readlinkSync(`/proc/${pid}/cwd`)}/`.startsWith(`${folder}/`)
    } catch {
      // It has ended meanwhile.
      return false
    }
  }
  return readdirSync('/proc')
    .map(Number)
    .filter((pid) => pid > 0 && worksThere(pid))
    .sort((a, b) => a - b)
}
