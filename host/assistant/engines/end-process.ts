import type { ChildProcess } from 'node:child_process'
import { existsSync } from 'node:fs'

const SETPRIV = '/usr/bin/setpriv'

/** For an engine that goes on when its input closes: on Linux the kernel ends it if the application crashes. */
export function endingWithParent(program: string, args: readonly string[]): [string, string[]] {
  return existsSync(SETPRIV)
    ? [SETPRIV, ['--pdeathsig', 'TERM', '--', program, ...args]]
    : [program, [...args]]
}

/** Sends SIGTERM, and SIGKILL after the grace period. Resolves when the child has exited. */
export async function endProcess(child: ChildProcess, graceMs: number): Promise<void> {
  if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return
  const exited = new Promise((resolve) => child.once('exit', resolve))
  const forcedKill = setTimeout(() => child.kill('SIGKILL'), graceMs)
  child.kill()
  await exited
  clearTimeout(forcedKill)
}
