import assert from 'node:assert/strict'
import { readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { parentOf } from './installation/processes.ts'

/**
 * The processes that work or have their home in this folder or below it, oldest first. Codex works in its
 * conversation's folder, Claude Code nowhere.
 */
export function engineProcesses(folder: string): number[] {
  const worksThere = (pid: number) => {
    try {
      const environment = readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0')
      return (
        `${readlinkSync(`/proc/${pid}/cwd`)}/`.startsWith(`${folder}/`) ||
        environment.some((variable) => variable.startsWith(`HOME=${folder}/`))
      )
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
