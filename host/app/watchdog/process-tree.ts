import { setTimeout as sleep } from 'node:timers/promises'
import { hasErrorCode } from '../../core/coded-error.ts'
import { listWindowsProcesses, stopWindowsProcess, waitForWindowsProcessExit } from './windows-processes.ts'

const EXIT_LIMIT_MS = 5000
const EXIT_POLL_MS = 50

export function isProcessAlive(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return hasErrorCode(error, 'EPERM')
  }
}

/** Ends a main process that no longer answers, and waits until it is gone. Answers whom it killed. */
export async function terminateMainProcessTree(
  pid: number,
  { platform = process.platform, environment = process.env } = {},
): Promise<{ terminated: number[] }> {
  const terminated: number[] = []
  if (platform === 'win32') {
    // There, children live on without their parent and would hold files of the next start.
    const victims = isProcessAlive(pid) ? [...(await listWindowsProcesses(pid, environment)), pid] : []
    for (const victim of victims) {
      if (victim === process.pid || !isProcessAlive(victim)) continue
      await stopWindowsProcess(victim, environment)
      terminated.push(victim)
    }
    await waitForWindowsProcessExit(pid, environment)
  } else if (isProcessAlive(pid)) {
    process.kill(pid, 'SIGKILL')
    terminated.push(pid)
  }
  const deadline = Date.now() + EXIT_LIMIT_MS
  while (isProcessAlive(pid) && Date.now() < deadline) await sleep(EXIT_POLL_MS)
  return { terminated }
}
