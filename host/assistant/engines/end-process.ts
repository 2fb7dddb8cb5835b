import type { ChildProcess } from 'node:child_process'

/** Sends SIGTERM, and SIGKILL after the grace period. Resolves when the child has exited. */
export async function endProcess(child: ChildProcess, graceMs: number): Promise<void> {
  if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return
  const exited = new Promise((resolve) => child.once('exit', resolve))
  const forcedKill = setTimeout(() => child.kill('SIGKILL'), graceMs)
  child.kill()
  await exited
  clearTimeout(forcedKill)
}
