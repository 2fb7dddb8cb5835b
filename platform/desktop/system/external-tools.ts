import { type ChildProcess, spawn } from 'node:child_process'
import { accessSync, constants } from 'node:fs'
import path from 'node:path'
import { DesktopError } from '../desktop-error.ts'

export interface ToolAnswer {
  status: number
  output: string
}

export interface ToolRun {
  input?: string
  /** The tool is killed then, and the run fails. Without it the tool may wait for a person. */
  timeoutMs?: number
}

const OUTPUT_LIMIT = 1024 * 1024

/** The programs of the system that do what this process cannot do itself, found on the PATH it was given. */
export class ExternalTools {
  readonly environment: NodeJS.ProcessEnv

  constructor(environment: NodeJS.ProcessEnv) {
    this.environment = environment
  }

  find(name: string): string | undefined {
    for (const folder of (this.environment.PATH ?? '').split(path.delimiter)) {
      if (!path.isAbsolute(folder)) continue
      const candidate = path.join(folder, name)
      try {
        accessSync(candidate, constants.X_OK)
        return candidate
      } catch {
        // Not in this folder.
      }
    }
    return undefined
  }

  /** The command line that also ends the program when this process is killed. */
  tethered(program: string, parameters: readonly string[]): [string, string[]] {
    const setpriv = this.find('setpriv')
    return setpriv
      ? [setpriv, ['--pdeathsig', 'TERM', '--', program, ...parameters]]
      : [program, [...parameters]]
  }

  start(name: string, parameters: readonly string[]): ChildProcess {
    const [program, all] = this.tethered(this.#require(name), parameters)
    return spawn(program, all, { env: this.environment, stdio: ['pipe', 'pipe', 'ignore'] })
  }

  /** For a program that outlives this process. */
  startAndLeave(name: string, parameters: readonly string[]): ChildProcess {
    const child = spawn(this.#require(name), parameters, {
      env: this.environment,
      detached: true,
      stdio: 'ignore',
    })
    child.unref()
    return child
  }

  async run(
    name: string,
    parameters: readonly string[],
    { input, timeoutMs }: ToolRun = {},
  ): Promise<ToolAnswer> {
    const child = this.start(name, parameters)
    const { promise, resolve, reject } = Promise.withResolvers<ToolAnswer>()
    const pieces: Buffer[] = []
    let size = 0
    const fail = (message: string) => {
      child.kill('SIGKILL')
      reject(new DesktopError('TOOL_FAILED', message))
    }
    const timer =
      timeoutMs && setTimeout(() => fail(`${name} did not answer within ${timeoutMs} ms`), timeoutMs)
    child.stdout!.on('data', (chunk: Buffer) => {
      pieces.push(chunk)
      size += chunk.length
      if (size > OUTPUT_LIMIT) fail(`${name} said too much`)
    })
    child.on('error', reject)
    child.on('close', (status) => resolve({ status: status ?? -1, output: Buffer.concat(pieces).toString() }))
    // A tool may end without reading what it was given.
    child.stdin!.on('error', () => {})
    child.stdin!.end(input)
    return promise.finally(() => clearTimeout(timer))
  }

  #require(name: string): string {
    const program = this.find(name)
    if (!program) throw new DesktopError('TOOL_MISSING', `The program ${name} is not installed.`)
    return program
  }
}
