/*
 * Defines the types shared by execution backends and their callers, and checks the values that
 * pass between them. The validate functions take loosely typed input and either return a
 * normalized copy with defaults filled in or throw an ExecutionContractError, so callers must go
 * on with the returned value, not the original. A backend prepares a project and then hands out
 * handles; a handle emits events and settles two promises, started and result. Both abstract
 * classes throw from operations that a subclass leaves out. Endpoints, log entries and results are
 * built frozen by the functions at the end.
 */
import { EventEmitter } from 'node:events'
import { isAbsolute, posix, resolve } from 'node:path'
import { CodedError } from '../../core/coded-error.ts'
import { isLoopbackAddress } from '../../core/net/addresses.ts'
import type { ExecutionLogBuffer } from '../backend/execution-log-buffer.ts'

const KIB = 1024
const DEFAULT_STOP_TIMEOUT_MS = 5000

export class ExecutionContractError extends CodedError {
  constructor(message: string, options: { cause?: unknown } = {}) {
    super('EXECUTION_CONTRACT', message, options)
    // Defined this way, the name is an own property that is neither writable nor enumerable, so it
    // does not turn up when the error's keys are listed.
    Object.defineProperty(this, 'name', { value: 'ExecutionContractError' })
  }
}

export type BackendState =
  'idle' | 'preparing' | 'ready' | 'stopping' | 'stopped' | 'failed' | 'disposing' | 'disposed'

/**
 * The type below and the check at run time both derive from this list, so a new final state is
 * added here once.
 */
const FINAL_HANDLE_STATES = ['succeeded', 'failed', 'canceled', 'timed_out', 'stopped'] as const
export type FinalHandleState = (typeof FINAL_HANDLE_STATES)[number]
export type HandleState = 'starting' | 'running' | 'canceling' | FinalHandleState
export type HandleKind = 'app' | 'command'

/**
 * Comparing with some() accepts an unknown value; includes() on this tuple would demand one of its
 * own literals.
 */
export function isFinalHandleState(state: unknown): state is FinalHandleState {
  return FINAL_HANDLE_STATES.some((final) => final === state)
}

/**
 * A guest path that is null or absent stands for the default, /workspace or /state.
 */
export interface ProjectSpec {
  projectId: string
  workspaceHostPath: string
  guestWorkspacePath?: string | null
  guestStatePath?: string | null
}

export type ValidProjectSpec = Readonly<Record<keyof ProjectSpec, string>>
/**
 * The form that prepareProject and the backend status hand out; the path on the host is the one
 * field it omits.
 */
export type PublicProject = Omit<ValidProjectSpec, 'workspaceHostPath'>

export interface CommandOptions {
  cwd?: string
  env?: Record<string, string>
  /** 0: the backend's own limit for a command, none for an app. */
  timeoutMs?: number
  source?: string
}

export interface AppOptions extends CommandOptions {
  guestPort: number
  stopTimeoutMs?: number
}

export interface ValidCommandOptions {
  readonly cwd: string
  readonly env: Readonly<Record<string, string>>
  readonly timeoutMs: number
  readonly source: string
}

export interface ValidAppOptions extends ValidCommandOptions {
  readonly guestPort: number
  readonly stopTimeoutMs: number
}

/** Where the app answers on this computer. */
export interface PublishedEndpoint {
  /**
   * An IPv6 address stands here without brackets; only the origin carries them.
   */
  readonly host: string
  readonly port: number
  readonly guestPort: number
  readonly protocol: 'http:' | 'https:'
  readonly origin: string
}

export interface ExecutionLogEntry {
  /**
   * Starts at 1 or higher; makeExecutionLogEntry refuses zero, negative numbers and fractions.
   */
  readonly sequence: number
  readonly at: string
  readonly source: string
  readonly stream: 'stdout' | 'stderr'
  readonly text: string
}

export interface ExecutionResult {
  readonly id: string
  readonly kind: HandleKind
  readonly status: FinalHandleState
  readonly exitCode: number | null
  readonly signal: string | null
  readonly error: string | null
  readonly startedAt: string
  readonly finishedAt: string
  readonly durationMs: number
}

export interface ExecutionStatus {
  id: string
  kind: HandleKind
  state: HandleState
  argv: string[]
  cwd: string
  processId: number | null
  publishedEndpoint: PublishedEndpoint | null
  startedAt: string
  finishedAt: string | null
  exitCode: number | null
  signal: string | null
  error: string | null
}

export interface BackendStatus {
  state: BackendState
  kind: 'microsandbox' | 'unavailable'
  project: PublicProject | null
  sandbox: { name: string; labels: Record<string, string>; endpoint: PublishedEndpoint | null } | null
  active: ExecutionStatus[]
  resources?: { limits: ExecutionLimits; usage: ExecutionUsage }
  error: string | null
}

export interface ExecutionLimits {
  cpus: number
  memoryMiB: number
  processes: number
  commandTimeoutMs: number
  commandOutputBytes: number
  logBytes: number
  logEntries: number
  workspaceBytes: number
  volumesMib: Record<string, number>
  tmpMib: number
}

/** Only `workspaceBytes` is known while no microVM runs. */
export interface ExecutionUsage {
  workspaceBytes: number
  cpuPercent?: number
  memoryBytes?: number
  memoryLimitBytes?: number
  diskReadBytes?: number
  diskWriteBytes?: number
  networkRxBytes?: number
  networkTxBytes?: number
  uptimeMs?: number
}

function notImplemented(operation: string): ExecutionContractError {
  return new ExecutionContractError(`${operation}() is not implemented`)
}

/** Owns one prepared project and starts work in it. */
export abstract class ExecutionBackend {
  /** Absent where there is no secure guest. */
  readonly files?: GuestFilesystem

  /** Commands hand their own time limit only to a backend of this kind. */
  declare readonly kind?: 'microsandbox'

  constructor() {
    // new.target is the class named in the new expression, so subclasses pass and only direct
    // construction is refused. The abstract keyword alone has no effect once the types are gone.
    if (new.target === ExecutionBackend) {
      throw new ExecutionContractError('ExecutionBackend is an abstract contract')
    }
  }

  /**
   * Being async, this default rejects its promise. The defaults that return a handle throw at the
   * call instead, so a caller has to be ready for both.
   */
  async prepareProject(_spec: ProjectSpec): Promise<PublicProject> {
    throw notImplemented('ExecutionBackend.prepareProject')
  }

  /**
   * The handle is returned at once, before the process need be running; progress comes through its
   * started and result promises and its events.
   */
  startCommand(_argv: readonly string[], _options?: CommandOptions): ExecutionHandle {
    throw notImplemented('ExecutionBackend.startCommand')
  }

  startShell(_script: string, _options?: CommandOptions): ExecutionHandle {
    throw notImplemented('ExecutionBackend.startShell')
  }

  spawnApp(_argv: readonly string[], _options: AppOptions): ExecutionHandle {
    throw notImplemented('ExecutionBackend.spawnApp')
  }

  async stopApp(_handle: ExecutionHandle): Promise<ExecutionResult | null> {
    throw notImplemented('ExecutionBackend.stopApp')
  }

  async status(): Promise<BackendStatus> {
    throw notImplemented('ExecutionBackend.status')
  }

  async stopProject(): Promise<BackendStatus> {
    throw notImplemented('ExecutionBackend.stopProject')
  }

  async dispose(): Promise<BackendStatus> {
    throw notImplemented('ExecutionBackend.dispose')
  }
}

/**
 * Maps each event name to the arguments its listeners receive, which is what types on() and emit()
 * of the handle.
 */
export interface ExecutionEvents {
  status: [ExecutionStatus]
  spawn: [ExecutionStatus]
  log: [ExecutionLogEntry]
  exit: [ExecutionResult]
}

/** One piece of started work, from its start to its one result. */
export abstract class ExecutionHandle extends EventEmitter<ExecutionEvents> {
  abstract readonly id: string
  abstract readonly kind: HandleKind
  abstract readonly state: HandleState
  abstract readonly logs: ExecutionLogBuffer
  abstract readonly publishedEndpoint: PublishedEndpoint | null
  /** Fails when the work ends before its process runs. */
  abstract readonly started: Promise<ExecutionStatus>
  /** Never fails. */
  abstract readonly result: Promise<ExecutionResult>

  constructor() {
    super()
    if (new.target === ExecutionHandle) {
      throw new ExecutionContractError('ExecutionHandle is an abstract contract')
    }
  }

  getStatus(): ExecutionStatus {
    throw notImplemented('ExecutionHandle.getStatus')
  }

  getLogs(_options?: { after?: number; limit?: number }): ExecutionLogEntry[] {
    throw notImplemented('ExecutionHandle.getLogs')
  }

  /** The reason becomes the final state; one that is no such state counts as `canceled`. */
  async cancel(_options?: { reason?: string }): Promise<ExecutionResult> {
    throw notImplemented('ExecutionHandle.cancel')
  }

  /**
   * Goes through cancel, so a subclass that implements cancel gets stop with it. The reason is
   * itself a final state and so becomes the state of the work.
   */
  stop(): Promise<ExecutionResult> {
    return this.cancel({ reason: 'stopped' })
  }
}

/** Files of the running app as its guest sees them. */
export interface GuestFilesystem {
  readGuestFile(path: string, options?: { maxBytes?: number }): Promise<Uint8Array>
  writeGuestFile(
    path: string,
    data: Uint8Array | string,
    options?: { maxBytes?: number },
  ): Promise<{ path: string; bytes: number }>
  makeGuestDirectory(path: string): Promise<{ path: string }>
  listGuestDirectory(path: string, options?: { maxEntries?: number }): Promise<GuestDirectoryEntry[]>
  statGuestPath(path: string): Promise<GuestPathStat>
  guestPathExists(path: string): Promise<boolean>
  assertGuestPathAccess(
    path: string,
    options?: { write?: boolean },
  ): Promise<{ path: string; mode: 'read' | 'write' }>
}

export interface GuestDirectoryEntry {
  name: string
  kind: string
  size: number
  mode: number
  modified: Date | null
}

export interface GuestPathStat {
  kind: string | null
  size: number | null
  mode: number | null
  readonly: boolean | null
  modified: Date | null
  created: Date | null
}

/**
 * The names that requireExecutionBackend looks for, in the order its message lists them. satisfies
 * catches a misspelt name but not a forgotten one, so a new operation must be added here by hand.
 */
const BACKEND_OPERATIONS = [
  'prepareProject',
  'startCommand',
  'startShell',
  'spawnApp',
  'stopApp',
  'status',
  'stopProject',
  'dispose',
] satisfies (keyof ExecutionBackend)[]

function missingOperations(value: object, operations: string[]): string[] {
  // Reflect.get follows the prototype chain, so methods of a class and inherited ones count. A
  // property of that name which is not a function counts as missing.
  return operations.filter((name) => typeof Reflect.get(value, name) !== 'function')
}

/**
 * Judges by shape and not by class, so a plain object with all the operations is accepted. A
 * subclass of ExecutionBackend passes even with operations left out, since it inherits the
 * throwing defaults; those show up only when called.
 */
export function requireExecutionBackend(value: unknown): ExecutionBackend {
  if (typeof value !== 'object' || value === null) {
    throw new ExecutionContractError('Execution backend is required')
  }
  const missing = missingOperations(value, BACKEND_OPERATIONS)
  if (missing.length === 0) return value as ExecutionBackend
  throw new ExecutionContractError(`Execution backend is missing: ${missing.join(', ')}`)
}

export function requireGuestFilesystem({ files }: Pick<ExecutionBackend, 'files'>): GuestFilesystem {
  if (files) return files
  throw new ExecutionContractError('Secure guest filesystem is unavailable')
}

/**
 * Throws on any falsy condition. The asserts signature also narrows types after the call, which
 * the validators below rely on to use an unknown value as a string or array without a cast.
 */
export function requireThat(condition: unknown, message: string): asserts condition {
  if (!condition) throw new ExecutionContractError(message)
}

/**
 * Accepts object literals and objects without a prototype. For null and primitives the prototype
 * is left undefined, which matches neither allowed value; arrays, Maps and class instances have
 * other prototypes and are refused too.
 */
function plainRecord(value: unknown, message: string): Record<string, unknown> {
  const prototype = typeof value === 'object' && value !== null ? Object.getPrototypeOf(value) : undefined
  requireThat(prototype === null || prototype === Object.prototype, message)
  return value as Record<string, unknown>
}

function isPort(value: unknown): value is number {
  // isInteger already refuses strings such as "3000", so nothing is converted here; Number() only
  // satisfies the compiler.
  return Number.isInteger(value) && Number(value) >= 1 && Number(value) <= 65535
}

/**
 * Returns the text trimmed, so " p " becomes "p" and text of blanks alone is refused. A NUL is
 * looked for in the whole text, before trimming.
 */
export function requireContractText(value: unknown, label: string): string {
  requireThat(
    typeof value === 'string' && value.trim() !== '' && !value.includes('\0'),
    `${label} must be a non-empty string without NUL bytes`,
  )
  return value.trim()
}

export function requireGuestAbsolutePath(value: unknown, label: string): string {
  const path = requireContractText(value, label)
  // Resolving must change nothing: "/state/" resolves to "/state" and "/a/../b" to "/b", so both
  // are refused, not repaired. The posix functions give the same answer whatever system the host
  // runs.
  requireThat(
    posix.isAbsolute(path) && posix.resolve(path) === path && path !== '/',
    `${label} must be a normalized absolute guest path below /`,
  )
  return path
}

/**
 * Checks the list, then its length, then each argument, then the sum, and reports the first rule
 * broken. Sizes are in UTF-8 bytes, not characters. Error messages begin with the label, so
 * callers can name the command they mean.
 */
export function validateArgv(argv: unknown, label = 'Execution command'): string[] {
  requireThat(
    Array.isArray(argv) && argv.length > 0,
    `${label} must be a non-empty argv array; shell command strings are not supported`,
  )
  // Judged before the loop, so an oversized list is refused without measuring its arguments.
  requireThat(argv.length <= 1024, `${label} exceeds the 1024-argument limit`)
  let total = 0
  for (const [index, argument] of argv.entries()) {
    // The first argument names the program and cannot be empty; later ones can, as in ["ls", ""].
    const what = index === 0 ? 'a non-empty string' : 'a string'
    requireThat(
      typeof argument === 'string' && !argument.includes('\0') && (index > 0 || argument !== ''),
      `${label}[${index}] must be ${what} without NUL bytes`,
    )
    const bytes = Buffer.byteLength(argument)
    requireThat(bytes <= 128 * KIB, `${label}[${index}] exceeds the 128 KiB limit`)
    total += bytes
  }
  requireThat(total <= KIB * KIB, `${label} exceeds the 1 MiB argv limit`)
  // A new array, so later changes to the caller's list do not reach the command that was checked.
  return [...argv]
}

/**
 * Only undefined takes the default; null is refused as not being a string. The result has no
 * trailing slash, and the project folder itself is ".".
 */
export function validateCwd(cwd: unknown = '.'): string {
  // Backslashes are refused outright because POSIX normalization treats them as ordinary
  // characters, so a path like "..\x" would not be seen as a step upwards. The length is counted
  // in characters here, not bytes.
  requireThat(
    typeof cwd === 'string' && cwd !== '' && cwd.length <= 4096 && !/[\0\\]/.test(cwd),
    'Execution cwd must be a project-relative POSIX path',
  )
  requireThat(!posix.isAbsolute(cwd), 'Execution cwd must be relative to the prepared project')
  // normalize resolves inner steps and leaves those that climb out at the front, so checking the
  // start is enough: "a/../b/" becomes "b", while "src/../.." becomes ".." and is refused. This
  // compares text only and does not look at links on the disk.
  const path = posix.normalize(cwd).replace(/\/$/, '')
  requireThat(path !== '..' && !path.startsWith('../'), 'Execution cwd cannot escape the prepared project')
  return path
}

/**
 * Returns a new object with the same names and values. The number of variables, each name, each
 * value and the total are limited separately, and an absent environment becomes an empty one.
 */
export function validateEnv(env: unknown = {}): Record<string, string> {
  const entries = Object.entries(plainRecord(env, 'Execution env must be an object of string values'))
  requireThat(entries.length <= 256, 'Execution env exceeds the 256-variable limit')
  let total = 0
  for (const [name, value] of entries) {
    // Names are plain ASCII after this check, which is why name.length below equals their size in
    // bytes.
    requireThat(/^[A-Za-z_][A-Za-z0-9_]*$/.test(name), `Execution env has an invalid variable name: ${name}`)
    requireThat(
      typeof value === 'string' && !value.includes('\0'),
      `Execution env.${name} must be a string without NUL bytes`,
    )
    const bytes = Buffer.byteLength(value)
    requireThat(bytes <= 64 * KIB, `Execution env.${name} exceeds the 64 KiB limit`)
    total += name.length + bytes
    // Checked inside the loop, so the walk ends at the first variable that crosses the total.
    requireThat(total <= 256 * KIB, 'Execution env exceeds the 256 KiB limit')
  }
  return Object.fromEntries(entries) as Record<string, string>
}

/**
 * The host path follows the rules of the system this runs on and is resolved, so
 * "/data/app/../app" becomes "/data/app". Guest paths follow POSIX rules and must already be
 * normalized.
 */
export function validateProjectSpec(spec: unknown): ValidProjectSpec {
  const given = plainRecord(spec, 'Project spec must be an object')
  const projectId = requireContractText(given.projectId, 'Project spec projectId')
  const hostPath = requireContractText(given.workspaceHostPath, 'Project spec workspaceHostPath')
  requireThat(isAbsolute(hostPath), 'Project spec workspaceHostPath must be absolute')
  return Object.freeze({
    projectId,
    workspaceHostPath: resolve(hostPath),
    guestWorkspacePath: requireGuestAbsolutePath(
      given.guestWorkspacePath ?? '/workspace',
      'Project spec guestWorkspacePath',
    ),
    guestStatePath: requireGuestAbsolutePath(given.guestStatePath ?? '/state', 'Project spec guestStatePath'),
  })
}

export function validateCommandOptions(options: unknown = {}): ValidCommandOptions {
  const given = plainRecord(options, 'Command options must be an object')
  // null and an empty string count as 0, and a numeric string such as "250" becomes 250. Text such
  // as "soon" turns into NaN, which the next check refuses along with Infinity and negative
  // numbers.
  const timeoutMs = Number(given.timeoutMs || 0)
  requireThat(
    Number.isFinite(timeoutMs) && timeoutMs >= 0,
    'Command timeoutMs must be zero or a positive number',
  )
  return {
    cwd: validateCwd(given.cwd),
    env: validateEnv(given.env),
    timeoutMs,
    source: given.source === undefined ? 'command' : requireContractText(given.source, 'Command source'),
  }
}

/**
 * Applies the rules for commands first, so a bad folder or variable is reported before a bad port.
 * The guest port has no default, and calling this without options therefore fails.
 */
export function validateAppOptions(options: unknown = {}): ValidAppOptions {
  const given = plainRecord(options, 'App options must be an object')
  // The source has to be filled in before the shared check, which would otherwise label the app
  // "command". A null source is replaced here too, though the shared check alone would refuse it.
  const common = validateCommandOptions({ ...given, source: given.source ?? 'app' })
  // The default of five seconds replaces only undefined; null and 0 reach the check below and are
  // refused.
  const { guestPort, stopTimeoutMs = DEFAULT_STOP_TIMEOUT_MS } = given
  requireThat(isPort(guestPort), 'App guestPort must be an integer from 1 to 65535')
  requireThat(
    Number.isInteger(stopTimeoutMs) && Number(stopTimeoutMs) > 0,
    'App stopTimeoutMs must be a positive integer',
  )
  return { ...common, guestPort, stopTimeoutMs: Number(stopTimeoutMs) }
}

/**
 * Only loopback hosts are accepted, and the origin is derived from the checked parts, so the two
 * cannot disagree.
 */
export function validatePublishedEndpoint({
  host = '127.0.0.1',
  port,
  guestPort,
  protocol = 'http:',
}: {
  host?: string
  port: number
  guestPort: number
  protocol?: string
}): PublishedEndpoint {
  // Removes the brackets of an IPv6 literal before the loopback check: "[::1]" is judged as "::1".
  const address = host.toLowerCase().replace(/^\[(.*)\]$/, '$1')
  requireThat(isLoopbackAddress(address), 'Published endpoint host must be loopback')
  requireThat(isPort(port), 'Published endpoint port must be an integer from 1 to 65535')
  requireThat(isPort(guestPort), 'Published endpoint guestPort must be an integer from 1 to 65535')
  requireThat(
    protocol === 'http:' || protocol === 'https:',
    'Published endpoint protocol must be http: or https:',
  )
  const origin = `${protocol}//${address.includes(':') ? `[${address}]` : address}:${port}`
  return Object.freeze({ host: address, port, guestPort, protocol, origin })
}

/**
 * Any stream other than "stderr" is recorded as "stdout". The text is kept exactly as given,
 * blanks and line breaks included, whereas timestamp and source are trimmed and must not be empty.
 */
export function makeExecutionLogEntry({
  sequence,
  at = new Date().toISOString(),
  source,
  stream,
  text = '',
}: {
  sequence: number
  at?: string
  source: string
  stream: string
  text?: string
}): ExecutionLogEntry {
  requireThat(
    Number.isInteger(sequence) && sequence >= 1,
    'Execution log sequence must be a positive integer',
  )
  return Object.freeze({
    sequence,
    at: requireContractText(at, 'Execution log timestamp'),
    source: requireContractText(source, 'Execution log source'),
    stream: stream === 'stderr' ? 'stderr' : 'stdout',
    text,
  })
}

/**
 * Builds the one frozen record of how work ended. A state that is not final throws; lesser doubts
 * are settled quietly: any kind but "app" becomes "command", and an exit code that is not an
 * integer becomes null.
 */
export function makeExecutionResult({
  status,
  exitCode = null,
  signal = null,
  error = null,
  finishedAt = new Date().toISOString(),
  ...given
}: {
  id: string
  kind: string
  status: string
  exitCode?: number | null
  signal?: string | null
  error?: string | null
  startedAt: string
  finishedAt?: string
}): ExecutionResult {
  requireThat(
    isFinalHandleState(status),
    `Execution result status must be final, received ${status || '(empty)'}`,
  )
  const startedAt = requireContractText(given.startedAt, 'Execution result startedAt')
  const ended = requireContractText(finishedAt, 'Execution result finishedAt')
  // The duration comes from the two timestamps, so a clock set back during the work could make it
  // negative; it is then reported as 0.
  return Object.freeze({
    id: requireContractText(given.id, 'Execution result id'),
    kind: given.kind === 'app' ? 'app' : 'command',
    status,
    exitCode: Number.isInteger(exitCode) ? exitCode : null,
    signal,
    error,
    startedAt,
    finishedAt: ended,
    durationMs: Math.max(0, Date.parse(ended) - Date.parse(startedAt)),
  })
}
