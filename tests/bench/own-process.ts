import { execFileSync } from 'node:child_process'

/** What a measurement prints when it runs as a program: entering the closed world starts the main module over. */
export function inOwnProcess(file: string): string {
  return execFileSync(process.execPath, [...process.execArgv, file], { encoding: 'utf8' }).trim()
}
