import assert from 'node:assert/strict'
import { readdirSync, readlinkSync } from 'node:fs'
import { parentOf } from './installation/processes.ts'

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

/** The engine of the running turn: the newest child of `host` there. Helpers of an earlier one may still be ending. */
export function runningEngine(folder: string, host: number): number {
  return engineProcesses(folder).findLast((pid) => parentOf(pid) === host) ?? assert.fail('No engine runs')
}
