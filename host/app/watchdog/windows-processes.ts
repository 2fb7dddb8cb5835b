/*
 * Finds, stops and waits for Windows processes by running PowerShell and taskkill from full paths
 * under the system folder. The inventory comes back as JSON, is reduced to the descendants of one
 * root and ordered so that children come before their parents. A caller lists first, then stops
 * each number, then waits for the root. Listing rejects when it fails, whereas a failed stop or
 * wait command is swallowed, so the caller has to check afterwards which processes are still
 * alive.
 */
import { win32 } from 'node:path'
import { CodedError, hasErrorCode } from '../../core/coded-error.ts'
import { plainObject } from '../../core/loose-values.ts'
import { runProgram } from '../../core/run-program.ts'

/**
 * Caps the output of every helper, not just of the inventory; going over it is reported as an
 * error instead of parsing half a list.
 */
const MAX_INVENTORY = 1024 * 1024
const POWERSHELL_ARGUMENTS = ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command']

/**
 * The start time is turned into milliseconds since the Unix epoch so that ages compare as plain
 * numbers. A process without a creation date gets no number and is read as null later.
 */
const INVENTORY_COMMAND = [
  'Get-CimInstance Win32_Process | Select-Object ProcessId, ParentProcessId,',
  '@{Name="Started"; Expression={ if ($_.CreationDate) {',
  '([DateTimeOffset]$_.CreationDate).ToUnixTimeMilliseconds() } }} | ConvertTo-Json -Compress',
].join(' ')

function systemFolder(environment: NodeJS.ProcessEnv): string {
  return environment.SystemRoot || environment.WINDIR || ''
}

/** A tool by its full path: a search could find a program that someone else put first. */
export function trustedSystemToolPath(tool: string, environment: NodeJS.ProcessEnv = process.env): string {
  const folder = systemFolder(environment)
  // The folder must begin with a drive letter, and the tool name may hold no slash or backslash,
  // so '..\x.exe' is refused before the paths are joined.
  if (!/^[A-Za-z]:\\[^\0]+$/.test(folder) || !/^[A-Za-z0-9.-]+$/.test(tool)) {
    throw new CodedError('PLATFORM_UNSUPPORTED', 'Trusted Windows system tools are unavailable')
  }
  return win32.join(folder, 'System32', tool)
}

function powershellPath(environment: NodeJS.ProcessEnv): string {
  const path = win32.join(
    systemFolder(environment),
    'System32',
    'WindowsPowerShell',
    'v1.0',
    'powershell.exe',
  )
  if (/^[A-Za-z]:\\/.test(path)) return path
  throw new CodedError('PLATFORM_UNSUPPORTED', 'Trusted Windows PowerShell is unavailable')
}

/** Runs a helper program hidden; answers its output when that is captured, else its exit status. */
export async function runWatchdogHelper(
  program: string,
  args: string[],
  { timeoutMs = 5000, capture = false } = {},
): Promise<string | number | null> {
  const { status, stdout, error } = await runProgram(program, args, {
    timeoutMs,
    killAfterMs: 0,
    maxOutputBytes: MAX_INVENTORY,
  })
  // Time and size limits are told apart before the general rethrow, because only the timeout
  // carries a code of its own that callers can test for.
  if (hasErrorCode(error, 'ETIMEDOUT'))
    throw new CodedError('WATCHDOG_HELPER_TIMEOUT', 'Watchdog process helper timed out')
  if (hasErrorCode(error, 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER'))
    throw new Error('Watchdog process inventory is oversized')
  if (error) throw error
  // Without capture a nonzero status is returned, not thrown. With capture it throws, since output
  // of a failed command can't be taken for a complete list.
  if (!capture) return status
  if (status !== 0) throw new Error('Watchdog process inventory failed')
  return stdout
}

/** Everything that a process has started, directly or not, deepest first. */
export async function listWindowsProcesses(root: number, environment = process.env): Promise<number[]> {
  const args = [...POWERSHELL_ARGUMENTS, INVENTORY_COMMAND]
  const text = String(await runWatchdogHelper(powershellPath(environment), args, { capture: true }))
  if (text.trim() === '') return []
  try {
    // ConvertTo-Json writes a bare object when there is just one process and an array otherwise;
    // wrapping and flattening by one level turns both into a list.
    return windowsDescendants(root, [JSON.parse(text)].flat(), process.pid)
  } catch (error) {
    throw new CodedError('INVALID_RESPONSE', 'Watchdog process inventory is malformed', { cause: error })
  }
}

interface ListedProcess {
  pid: number
  parent: number
  started: number | null
}

/**
 * Entries that don't fit are dropped one by one, so a single odd row doesn't spoil the list.
 * Parent 0 is accepted, process 0 is not.
 */
function readProcess(entry: unknown): ListedProcess | null {
  const { ProcessId: pid, ParentProcessId: parent, Started: started } = plainObject(entry)
  if (!Number.isInteger(pid) || (pid as number) < 1) return null
  if (!Number.isInteger(parent) || (parent as number) < 0) return null
  return {
    pid: pid as number,
    parent: parent as number,
    started: Number.isFinite(started) ? (started as number) : null,
  }
}

export function windowsDescendants(root: number, inventory: unknown[], ownPid: number): number[] {
  const processes = inventory.map(readProcess).filter((entry) => entry !== null)
  const children = Map.groupBy(processes, (entry) => entry.parent)
  const depths = new Map<number, number>()

  function walk(parent: number, parentStarted: number, depth: number): void {
    for (const { pid, started } of children.get(parent) ?? []) {
      // The depth map doubles as the record of visited processes, which keeps reused numbers from
      // sending the walk round in a circle. Skipping the own process also skips what is reachable
      // only through it, so the watchdog doesn't list itself among its victims.
      if (pid === ownPid || pid === root || depths.has(pid)) continue
      // A child older than its parent belongs to an earlier process with the parent's number.
      if (started === null || started < parentStarted) continue
      depths.set(pid, depth)
      walk(pid, started, depth + 1)
    }
  }

  // Without a known start time for the root, no child can be proved to be its own, so the answer
  // is empty rather than a guess.
  const started = processes.find((entry) => entry.pid === root)?.started ?? null
  if (started !== null) walk(root, started, 1)
  // Sorts by depth, then by number, both descending: depths 11→1, 12→1, 13→2 give 13, 12, 11.
  return [...depths].sort((a, b) => b[1] - a[1] || b[0] - a[0]).map(([pid]) => pid)
}

export async function stopWindowsProcess(pid: number, environment = process.env): Promise<void> {
  // The path is worked out outside the catch, so an unusable system folder still rejects. Without
  // /t, taskkill ends this one process and not its children, which is why they have to be listed
  // beforehand.
  const taskkill = trustedSystemToolPath('taskkill.exe', environment)
  await runWatchdogHelper(taskkill, ['/pid', String(pid), '/f']).catch(() => {
    // It may have ended by itself; the wait that follows tells.
  })
}

export async function waitForWindowsProcessExit(pid: number, environment = process.env): Promise<void> {
  const command = `$p = Get-Process -Id ${pid} -ErrorAction SilentlyContinue; if ($p) { $null = $p.WaitForExit(60000) }`
  try {
    // The outer limit leaves PowerShell five seconds beyond its own 60-second wait to start and
    // finish. A process that is already gone ends the command without waiting.
    await runWatchdogHelper(powershellPath(environment), [...POWERSHELL_ARGUMENTS, command], {
      timeoutMs: 65_000,
    })
  } catch {
    // The caller looks for itself whether the process is gone.
  }
}
