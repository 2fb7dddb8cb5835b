/*
 * Runs programs in the guest over the socket of an agent. `startCommand` chooses the socket, opens
 * a channel on it and waits until the guest reports the start. From then on, frames become events
 * in a queue, which a reader empties by iterating or through `collect`; what was read is
 * acknowledged, so that the guest may send more. Exit, error, timeout and a lost guest all finish
 * in `#end`, which acts once.
 */
import type {
  AgentProgram,
  ExecEvent,
  ExecInput,
  ExecOptions,
  ExecOutput,
  ExecStream,
  ExecStreamOptions,
} from '../sandbox.ts'
import type { AgentSocket, GuestLink } from './guest-link.ts'
import { notRunning, SandboxError } from './sandbox-error.ts'
import type { StoredSandbox } from './stored-sandbox.ts'

/** The sandbox's default user, with the environment and working folder that its commands get. */
export interface GuestAccount {
  user: string
  env: Record<string, string>
  workdir: string
}

const SIGKILL = 9
// Well above the output that the agent sends before it waits for an acknowledgement.
const MAX_UNREAD_BYTES = 16 * 1024 * 1024

// With the app's variables, what the app planted in its home would run as the guest's root.
const ROOT_ENVIRONMENT = {
  PATH: '/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin',
  HOME: '/root',
  USER: 'root',
  LOGNAME: 'root',
}

/** Starts a program in the guest; resolves when it runs. */
export async function startCommand(
  link: GuestLink,
  { account, image }: StoredSandbox,
  program: string | AgentProgram,
  options: ExecStreamOptions,
): Promise<ExecStream> {
  const user = options.user ?? account.user
  // Decides on folder and environment. With the account `quorlin`, a command for `root` starts in
  // `/` with ROOT_ENVIRONMENT, unless the options say otherwise. Later sources win: the image's
  // variables, then the user's, then those of the options.
  const own = user === account.user
  const args = options.args ?? []
  const command = new RunningCommand(user === 'root' ? link.forRoot : link.forUsers, options)
  await command.start({
    do: 'exec',
    ...(typeof program === 'string' ? { argv: [program, ...args] } : { own: program.agent, argv: args }),
    user,
    cwd: options.cwd ?? (own ? account.workdir : '/'),
    env: { ...image.env, ...(own ? account.env : ROOT_ENVIRONMENT), ...options.env },
    stdin: options.stdin === 'pipe',
    maxProcesses: options.maxProcesses,
  })
  return command
}

/**
 * A program that exits with an error still resolves, with `success` false; a timeout or a lost
 * guest rejects.
 */
export async function runCommand(
  link: GuestLink,
  stored: StoredSandbox,
  program: string | AgentProgram,
  options: ExecOptions,
): Promise<ExecOutput> {
  const command = await startCommand(link, stored, program, options)
  return command.collect()
}

class RunningCommand implements ExecStream {
  readonly #agent: AgentSocket
  readonly #channel: number
  readonly #events: ExecEvent[] = []
  readonly #started = Promise.withResolvers<void>()
  /**
   * Does nothing until a reader waits, so events may arrive before anyone iterates.
   */
  #wake: () => void = () => {}
  #isStarted = false
  #over = false
  #failure: SandboxError | null = null
  #timer: NodeJS.Timeout | undefined
  #timeoutMs: number
  #hasInput: boolean
  #unreadBytes = 0

  constructor(agent: AgentSocket, options: ExecStreamOptions) {
    this.#agent = agent
    this.#timeoutMs = options.timeoutMs ?? 0
    this.#hasInput = options.stdin === 'pipe'
    this.#channel = agent.open({
      frame: (kind, payload) => this.#onFrame(kind, payload),
      lost: () => this.#end(notRunning()),
    })
  }

  async start(request: object): Promise<void> {
    // The timeout runs from now: the guest may never report the start.
    if (this.#timeoutMs > 0) this.#timer = setTimeout(() => this.#onTimeout(), this.#timeoutMs).unref()
    this.#agent.send(this.#channel, 'R', Buffer.from(JSON.stringify(request)))
    await this.#started.promise
  }

  /**
   * Whatever is thrown here is caught by AgentSocket, which then ends the whole socket and with it
   * the other commands on it.
   */
  #onFrame(kind: string, payload: Buffer): void {
    if (kind === 'O' || kind === 'E') {
      this.#unreadBytes += payload.length
      // Two unread frames of 7,000,000 bytes pass; a third makes 21,000,000, above the limit of
      // 16,777,216.
      if (this.#unreadBytes > MAX_UNREAD_BYTES) throw new Error('The agent sends more than was asked for')
      this.#add({ type: kind === 'O' ? 'stdout' : 'stderr', data: payload })
    } else {
      const message = JSON.parse(payload.toString())
      if (kind === 'S') {
        if (this.#isStarted) throw new Error('A command started twice')
        this.#isStarted = true
        this.#add({ type: 'started', pid: Number(message.pid) })
        this.#started.resolve()
      } else if (kind === 'X') {
        if (!this.#isStarted) throw new Error('A command ended that never started')
        this.#add({ type: 'exited', code: Number(message.code) })
        this.#end(null)
      } else {
        // Before the start this rejects `start`; afterwards the reader gets it.
        this.#end(new SandboxError(String(message.error)))
      }
    }
  }

  #add(event: ExecEvent): void {
    this.#events.push(event)
    this.#wake()
  }

  #end(failure: SandboxError | null): void {
    // The first ending counts: a guest lost after a timeout doesn't replace the timeout's error.
    if (this.#over) return
    this.#over = true
    this.#failure = failure
    clearTimeout(this.#timer)
    this.#agent.close(this.#channel)
    // Has no effect once the start was reported; the iterator throws the failure then.
    if (failure) this.#started.reject(failure)
    this.#wake()
  }

  #onTimeout(): void {
    this.#agent.send(this.#channel, 'B', new Uint8Array())
    this.#end(new SandboxError(`The command timed out after ${this.#timeoutMs}ms`, 'execTimeout'))
  }

  /**
   * Meant for one reader: events are removed as they are read, and `#wake` holds a single waiter.
   */
  async *[Symbol.asyncIterator](): AsyncGenerator<ExecEvent> {
    while (true) {
      const event = this.#events.shift()
      if (event) {
        yield event
        // Runs only when the reader asks for the next event, so a slow reader slows the guest
        // down.
        if (event.type === 'stdout' || event.type === 'stderr') this.#taken(event.data.length)
      } else if (this.#over) {
        // Comes after the queue is empty, so output that arrived before the failure is still
        // delivered.
        if (this.#failure) throw this.#failure
        return
      } else {
        await new Promise<void>((resolve) => {
          this.#wake = resolve
        })
      }
    }
  }

  /** The guest holds back a command's output until what it sent before was read. */
  #taken(bytes: number): void {
    this.#unreadBytes -= bytes
    if (this.#over) return
    // The count travels as four bytes, highest first: 5 bytes read give 0, 0, 0, 5.
    const count = Buffer.alloc(4)
    count.writeUInt32BE(bytes)
    this.#agent.send(this.#channel, 'T', count)
  }

  async signal(signal: number): Promise<void> {
    if (this.#over) return
    await this.#agent.send(this.#channel, 'K', Buffer.from([signal]))
  }

  kill(): Promise<void> {
    return this.signal(SIGKILL)
  }

  /**
   * Hands the input out once; later calls, and commands started without a pipe, get null.
   */
  takeStdin(): ExecInput | null {
    if (!this.#hasInput) return null
    this.#hasInput = false
    const write = async (data: Uint8Array) => {
      if (this.#over) throw this.#failure ?? new SandboxError('The command has ended')
      await this.#agent.send(this.#channel, 'I', data)
    }
    return {
      write: async (data) => {
        // An empty frame would close the command's standard input.
        if (data.length > 0) await write(data)
      },
      close: () => write(new Uint8Array()),
    }
  }

  async collect(): Promise<ExecOutput> {
    // Bytes are joined before decoding, since a character may be split between two frames.
    const output = { stdout: [] as Uint8Array[], stderr: [] as Uint8Array[] }
    let exitCode = -1
    for await (const event of this) {
      if (event.type === 'exited') exitCode = event.code
      else if (event.type !== 'started') output[event.type].push(event.data)
    }
    return {
      success: exitCode === 0,
      exitCode,
      stdout: Buffer.concat(output.stdout).toString(),
      stderr: Buffer.concat(output.stderr).toString(),
    }
  }
}
