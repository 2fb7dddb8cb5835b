import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { abortError, userError } from '../../core/coded-error.ts'
import { runProgram } from '../../core/run-program.ts'
import type { SetupTask } from './cli-installation.ts'
import { endingWithParent, endProcess } from './end-process.ts'
import type { Engine, EngineCommand } from './engine.ts'
import { createSignInUrlReader } from './sign-in-urls.ts'

const SIGN_IN_TIMEOUT_MS = 10 * 60_000
const KILL_AFTER_MS = 2000

export interface SignInTask extends SetupTask {
  /** The engine has opened this page itself. */
  onUrl(url: string): void
  /** The engine would take a code that the page shows. */
  onCodePrompt?(respond: (code: string) => void): void
}

/** Runs the engine's own browser sign-in. The credentials stay with the engine. */
export async function signInWithCli(
  engine: Engine,
  command: EngineCommand,
  task: SignInTask,
  timeoutMs = SIGN_IN_TIMEOUT_MS,
): Promise<void> {
  const { name } = engine
  throwIfCancelled(task.signal)
  await requireFreeCallbackPort(engine)
  throwIfCancelled(task.signal)
  task.onProgress(`Opening ${name}'s official sign-in in your browser…`)

  const signal = AbortSignal.any([task.signal, AbortSignal.timeout(timeoutMs)])
  const succeeded = await runLogin(engine, command, { ...task, signal })
  throwIfCancelled(task.signal)
  if (signal.aborted) throw userError('CLI_LOGIN_TIMEOUT', 'Sign-in timed out. Please try again.')
  if (!succeeded) {
    throw userError(
      'CLI_LOGIN_FAILED',
      `${name} sign-in did not finish. Please try again. No API billing was selected.`,
    )
  }
  task.onProgress('Sign-in finished. Checking your account and available models…')
}

export async function logoutCli(
  { name, signIn }: Engine,
  { executable, cwd, env }: EngineCommand,
): Promise<void> {
  const limits = { timeoutMs: 30_000, maxOutputBytes: 64 * 1024 }
  const { status, error } = await runProgram(executable, signIn.logout, {
    cwd,
    env,
    ...limits,
  })
  if (error || status !== 0) {
    const message = `${name} could not disconnect. Please try again.`
    throw userError('CLI_LOGOUT_FAILED', message, { cause: error })
  }
}

async function runLogin({ signIn }: Engine, command: EngineCommand, task: SignInTask): Promise<boolean> {
  const { executable, cwd, env } = command
  const { incompleteCode } = signIn
  const onCodePrompt = incompleteCode ? task.onCodePrompt : undefined
  // Left behind, it would hold its callback port, and refuse every later sign-in.
  const [program, args] = endingWithParent(executable, signIn.login)
  const child = spawn(program, args, { cwd, env, windowsHide: true })
  // A code that comes after the engine has gone fails here; the exit status tells the outcome.
  child.stdin.on('error', () => {})
  if (!onCodePrompt) child.stdin.end()

  const askForCode = () => onCodePrompt?.((code) => child.stdin.write(`${code.trim()}\n`))
  const forwarded = new Set<string>()
  function forward(url: string): void {
    if (forwarded.has(url)) return
    forwarded.add(url)
    task.onUrl(url)
    if (forwarded.size === 1) askForCode()
  }
  for (const output of [child.stdout, child.stderr]) {
    const readUrls = createSignInUrlReader(signIn.hosts)
    output.setEncoding('utf8').on('data', (text: string) => {
      readUrls(text).forEach(forward)
      if (!incompleteCode || !text.includes(incompleteCode)) return
      task.onProgress('That was not the whole code. Copy all of it, then paste it again.')
      askForCode()
    })
  }

  try {
    // Not 'close': the browser that the engine has started may hold its pipes open.
    const [status] = await once(child, 'exit', { signal: task.signal })
    return status === 0
  } catch {
    // It could not start, or the signal fired, which the caller looks at.
    return false
  } finally {
    await endProcess(child, KILL_AFTER_MS)
    for (const stream of [child.stdin, child.stdout, child.stderr]) stream.destroy()
  }
}

async function requireFreeCallbackPort({ name, signIn }: Engine): Promise<void> {
  if (!signIn.callbackPort) return
  const probe = createServer().listen({ host: '127.0.0.1', port: signIn.callbackPort, exclusive: true })
  try {
    await once(probe, 'listening')
  } catch (cause) {
    const message = `Another sign-in is using the ${name} login port. Finish or cancel it, then try again.`
    throw userError('CLI_LOGIN_BUSY', message, { cause })
  }
  await probe[Symbol.asyncDispose]()
}

function throwIfCancelled({ aborted, reason }: AbortSignal): void {
  if (aborted) throw reason instanceof Error ? reason : abortError('Sign-in cancelled')
}
