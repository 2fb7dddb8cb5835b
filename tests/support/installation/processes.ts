import { readdirSync, readFileSync } from 'node:fs'

export interface FoundProcess {
  pid: number
  words: string[]
}

function read(pid: number, file: string): string[] {
  try {
    return readFileSync(`/proc/${pid}/${file}`, 'utf8').split('\0')
  } catch {
    // It has ended meanwhile.
    return []
  }
}

/** The processes that have this `HOME`, oldest first: also those that no longer descend from the test. */
export function processesWithHome(home: string): FoundProcess[] {
  return findProcesses((environment) => environment.includes(`HOME=${home}`))
}

/** All that run, but for the desktop's own services, which a message bus starts when somebody asks for them. */
export function runningProcesses(): FoundProcess[] {
  const found = findProcesses(
    (environment) => !environment.some((entry) => entry.startsWith('DBUS_STARTER_')),
  )
  return found.filter(({ pid }) => isAlive(pid))
}

function findProcesses(accepts: (environment: string[]) => boolean): FoundProcess[] {
  return readdirSync('/proc')
    .map(Number)
    .filter((pid) => pid > 0 && accepts(read(pid, 'environ')))
    .sort((a, b) => a - b)
    .map((pid) => ({ pid, words: read(pid, 'cmdline') }))
}

/** The arguments of every process that this one can see. */
export function commandLines(): string[] {
  return readdirSync('/proc')
    .map(Number)
    .filter((pid) => pid > 0)
    .map((pid) => read(pid, 'cmdline').join(' '))
}

export function isAlive(pid: number): boolean {
  const [status = ''] = read(pid, 'status')
  return /^State:\s+[^ZX\s]/m.test(status)
}

export function parentOf(pid: number): number {
  const [status = ''] = read(pid, 'status')
  return Number(/^PPid:\s+(\d+)/m.exec(status)?.[1])
}

export function signalIfAlive(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal)
  } catch {
    // It has ended meanwhile.
  }
}
