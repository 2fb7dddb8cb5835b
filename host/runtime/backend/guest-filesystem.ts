/*
 * Gives the host access to files in a running guest, within the workspace and the granted folders.
 * Each file operation passes through one lease, which checks the path, gets the guest booted,
 * refuses links and makes sure that the guest is still the same before the work begins. Looking
 * and reading use the sandbox's file interface, while changes run as programs under the guest's
 * own user. Writes also take turns, so that the source meter's sums stay right. The set of open
 * leases is what a drain waits for.
 */
import { posix } from 'node:path'
import type { AgentProgram, GuestStat, RunningSandbox } from '../../../platform/sandbox/sandbox.ts'
import { withDeadline } from '../../core/async/deadline.ts'
import { SerialQueue } from '../../core/async/serial-queue.ts'
import { CodedError, errorMessage, hasErrorCode } from '../../core/coded-error.ts'
import {
  type BackendState,
  ExecutionContractError,
  type GuestDirectoryEntry,
  type GuestFilesystem,
  type GuestPathStat,
  type PublicProject,
} from '../contract/execution-contract.ts'
import type { FolderGrant } from '../folders/folder-grants.ts'
import { type AuthorizedPath, accessDenied, authorizeGuestPath } from '../policy/guest-paths.ts'
import type { SourceMeter } from '../source/source-meter.ts'
import type { BackendLimits } from './backend-options.ts'

const MIB = 1024 ** 2
const READ_BYTES = 16 * MIB
const WRITE_BYTES = 8 * MIB
const LIST_ENTRIES = 10_000
const INPUT_CHUNK = 256 * 1024
/**
 * Tells absence from other failures by the message, so it counts only together with the error code
 * that `isMissing` asks for.
 */
const MISSING = /not found|enoent|no such file|does not exist/i

/**
 * A live view: the values may change between two reads, and the lease relies on that to notice a
 * new guest or changed grants.
 */
export interface GuestFilesystemBackend {
  readonly publicProject: PublicProject | null
  readonly backendState: BackendState
  readonly reconfiguring: boolean
  readonly generation: number
  readonly sandbox: RunningSandbox | null
  readonly folderGrants: readonly FolderGrant[]
  readonly sourceMeter: SourceMeter
  readonly limits: BackendLimits
  ensureSandbox(): Promise<RunningSandbox>
}

/**
 * Refuses zero, fractions and NaN. It is called ahead of the lease, so a bad limit never boots a
 * guest.
 */
function requirePositive(limit: number, label: string): void {
  if (!Number.isInteger(limit) || limit < 1) {
    throw new ExecutionContractError(`${label} must be a positive integer`)
  }
}

/**
 * A size equal to the limit passes, and so does zero; one that isn't an integer is refused as if
 * it were too large.
 */
function requireSize(size: number, limit: number, label: string): void {
  if (Number.isInteger(size) && size >= 0 && size <= limit) return
  throw new ExecutionContractError(`${label} exceeds the secure guest filesystem limit`)
}

function missingPath(message: string, cause?: unknown): CodedError {
  return new CodedError('GUEST_PATH_MISSING', message, { cause })
}

function isMissing(error: unknown): boolean {
  return hasErrorCode(error, 'sandboxFsOps') && MISSING.test(errorMessage(error))
}

/**
 * Files of the running app, as its guest sees them. Each operation holds a lease, so that the guest isn't
 * stopped under it, and ends when another guest has taken the place of the one that it began in.
 */
export class SecureGuestFilesystem implements GuestFilesystem {
  readonly #backend: GuestFilesystemBackend
  /**
   * One promise for each operation under way. They are only ever resolved, so a failed operation
   * doesn't make a drain fail.
   */
  readonly #leases = new Set<Promise<void>>()
  readonly #writes = new SerialQueue()

  constructor(backend: GuestFilesystemBackend) {
    this.#backend = backend
  }

  async readGuestFile(path: string, { maxBytes = READ_BYTES } = {}): Promise<Uint8Array> {
    requirePositive(maxBytes, 'Guest read maxBytes')
    return this.#lease(path, false, async ({ fs }, target) => {
      // Refuses a large file before any of it is read. The size may be out of date by the time the
      // stream runs, so the bytes are counted again below.
      requireSize((await fs.stat(target.path)).size, maxBytes, 'Guest file read')
      const pieces: Uint8Array[] = []
      let length = 0
      // A stream that is left early closes itself.
      for await (const piece of await fs.readStream(target.path)) {
        length += piece.length
        // Checked before the piece is kept: with a limit of 100, pieces of 60 and 50 bytes fail at
        // 110, with only the first held in memory.
        requireSize(length, maxBytes, 'Guest file read')
        pieces.push(piece)
      }
      return Buffer.concat(pieces, length)
    })
  }

  async writeGuestFile(path: string, data: Uint8Array | string, { maxBytes = WRITE_BYTES } = {}) {
    requirePositive(maxBytes, 'Guest write maxBytes')
    // Copies the data, so the caller may change its array while the write waits. Text is measured
    // in UTF-8 bytes, and null gives an empty file.
    const bytes = Buffer.from(data ?? '')
    requireSize(bytes.length, maxBytes, 'Guest file write')
    // The turn comes first and the lease second: a write that is still waiting holds no lease, and
    // its path is checked when its turn has come.
    return this.#writes.run(() =>
      this.#lease(path, true, (sandbox, target) => this.#replace(sandbox, target, bytes)),
    )
  }

  async #replace(sandbox: RunningSandbox, target: AuthorizedPath, bytes: Buffer) {
    const { sourceMeter } = this.#backend
    const replaced = target.workspace ? await this.#sizeOf(sandbox, target.path) : 0
    // Room is checked before the guest is touched, and the meter moves only after success.
    // Replacing 500 bytes with 800 adds 300; replacing them with 200 adds -300.
    if (target.workspace) await sourceMeter.requireRoomFor(bytes.length, replaced)
    await this.#runAsGuest(sandbox, { agent: 'replace-file' }, [target.path, String(bytes.length)], bytes)
    if (target.workspace) {
      sourceMeter.add(bytes.length - replaced)
    }
    return { path: target.path, bytes: bytes.length }
  }

  async #sizeOf({ fs }: RunningSandbox, path: string): Promise<number> {
    try {
      const { kind, size } = await fs.stat(path)
      // Only a regular file gives back its size when replaced; anything else, or nothing at all,
      // counts as zero.
      return kind === 'file' ? size : 0
    } catch (error) {
      if (isMissing(error)) return 0
      throw error
    }
  }

  async makeGuestDirectory(path: string) {
    return this.#lease(path, true, async (sandbox, target) => {
      // `-p` also makes missing parents and accepts a folder that exists; `--` keeps a path from
      // being read as an option.
      await this.#runAsGuest(sandbox, '/bin/mkdir', ['-p', '--', target.path])
      return { path: target.path }
    })
  }

  async listGuestDirectory(path: string, { maxEntries = LIST_ENTRIES } = {}): Promise<GuestDirectoryEntry[]> {
    requirePositive(maxEntries, 'Guest list maxEntries')
    return this.#lease(path, false, async ({ fs }, target) => {
      const entries = await fs.list(target.path)
      // Fails instead of cutting the list short, so a caller never takes a part for the whole.
      if (entries.length > maxEntries) {
        throw new ExecutionContractError('Guest directory exceeds the secure listing limit')
      }
      return entries.map(({ path: entry, kind, size, mode, modified }) => ({
        name: posix.basename(entry),
        kind,
        size: Number(size) || 0,
        mode: Number(mode) || 0,
        modified: modified ?? null,
      }))
    })
  }

  async statGuestPath(path: string): Promise<GuestPathStat> {
    return this.#lease(path, false, async ({ fs }, target) => {
      const found: Partial<GuestStat> = await fs.stat(target.path)
      const {
        kind = null,
        size = null,
        mode = null,
        readonly = null,
        modified = null,
        created = null,
      } = found
      return { kind, size, mode, readonly, modified, created }
    })
  }

  /**
   * False means an allowed path with nothing there. A path that isn't allowed, or one that leads
   * through a link, throws instead.
   */
  async guestPathExists(path: string): Promise<boolean> {
    return this.#lease(path, false, ({ fs }, target) => fs.exists(target.path))
  }

  async assertGuestPathAccess(path: string, { write = false }: { write?: boolean } = {}) {
    return this.#lease(path, write === true, async ({ fs }, target) => {
      if (!(await fs.exists(target.path))) throw missingPath(`${target.path} does not exist`)
      // This mode comes from the authorisation, not from the file's permission bits.
      return { path: target.path, mode: target.mode }
    })
  }

  /** Waits for the operations that are under way now. */
  async drain(label = 'filesystem operations'): Promise<void> {
    // An operation may hold its lease through a whole boot before its own work starts, so both
    // times are added.
    const { operationTimeoutMs, bootTimeoutMs } = this.#backend.limits
    await withDeadline(Promise.all(this.#leases), operationTimeoutMs + bootTimeoutMs, `Microsandbox ${label}`)
  }

  async #lease<T>(
    path: string,
    write: boolean,
    operate: (sandbox: RunningSandbox, target: AuthorizedPath) => Promise<T>,
  ): Promise<T> {
    const backend = this.#backend
    // Refuses before a lease is taken, so a path that isn't allowed can't cause a boot.
    this.#admit(path, write)
    const lease = Promise.withResolvers<void>()
    this.#leases.add(lease.promise)
    try {
      const sandbox = await backend.ensureSandbox()
      // Read only now, because a boot raises the generation; an earlier value would make the first
      // operation look superseded.
      const { generation } = backend
      // Grants may have changed while the guest booted.
      const target = this.#admit(path, write)
      await this.#refuseLinks(sandbox, target)
      // The link check had to wait for the guest, which may have been replaced meanwhile. Nothing
      // is awaited between this test and the start of the operation.
      if (
        backend.sandbox !== sandbox ||
        backend.generation !== generation ||
        backend.backendState !== 'ready'
      ) {
        throw new ExecutionContractError('Secure guest filesystem operation was superseded')
      }
      return await operate(sandbox, target)
    } catch (error) {
      throw isMissing(error) ? missingPath(errorMessage(error), error) : error
    } finally {
      this.#leases.delete(lease.promise)
      lease.resolve()
    }
  }

  #admit(path: string, write: boolean): AuthorizedPath {
    const { publicProject, reconfiguring, backendState, folderGrants } = this.#backend
    if (!publicProject || reconfiguring || ['stopping', 'disposing', 'disposed'].includes(backendState)) {
      throw new ExecutionContractError('Secure guest filesystem is temporarily unavailable')
    }
    return authorizeGuestPath(path, folderGrants, { write })
  }

  /** No step from the root to the target may be a link: it could lead out of what was authorised. */
  async #refuseLinks({ fs }: RunningSandbox, { root, path }: AuthorizedPath): Promise<void> {
    let step = root
    // With root `/work` and path `/work/a/b`, this looks at `/work/a` and then `/work/a/b`, the
    // target included. The root itself isn't checked.
    for (const name of path.slice(root.length).split('/').filter(Boolean)) {
      step = `${step}/${name}`
      try {
        if ((await fs.stat(step)).kind === 'symlink') throw accessDenied()
      } catch (error) {
        // Below a missing step there is nothing that could be a link.
        if (isMissing(error)) return
        throw error
      }
    }
  }

  async #runAsGuest(
    sandbox: RunningSandbox,
    program: string | AgentProgram,
    args: string[],
    input?: Uint8Array,
  ): Promise<void> {
    const { operationTimeoutMs: timeoutMs } = this.#backend.limits
    const exec = await sandbox.execStreamWith(program, {
      args,
      cwd: '/',
      user: 'quorlin',
      env: { LC_ALL: 'C' },
      timeoutMs,
      stdin: input ? 'pipe' : 'null',
    })
    try {
      // Output is collected while input is sent, so neither has to wait for the other to finish.
      const [{ success, exitCode, stderr }, interrupted] = await Promise.all([
        exec.collect(),
        input ? sendInput(exec.takeStdin(), input) : false,
      ])
      // Comes before the check for interruption, because the program's own message says more than
      // a broken pipe.
      if (!success) {
        const reason =
          stderr.trim() ||
          `${typeof program === 'string' ? program : program.agent} exited with code ${exitCode}`
        // Matching on English text works because the program runs with `LC_ALL=C`.
        throw reason.includes('No such file or directory')
          ? missingPath(reason)
          : new ExecutionContractError(reason)
      }
      if (interrupted) throw new ExecutionContractError('Guest file write was interrupted')
    } catch (error) {
      await exec.kill().catch(() => {
        // It has ended, or its guest has.
      })
      throw error
    }
  }
}

/** Whether the program stopped reading before it had everything; its own end tells why. */
async function sendInput(
  stdin: { write(data: Uint8Array): Promise<void>; close(): Promise<void> } | null,
  input: Uint8Array,
): Promise<boolean> {
  let interrupted = stdin === null
  try {
    // 600 KiB go out as pieces of 256, 256 and 88 KiB, each awaited before the next. Empty input
    // skips the loop, and closing alone tells the program that nothing comes.
    for (let start = 0; start < input.length; start += INPUT_CHUNK) {
      await stdin?.write(input.subarray(start, start + INPUT_CHUNK))
    }
  } catch {
    interrupted = true
  }
  // Done even after a failed write: the program reads until the end of its input and would
  // otherwise keep waiting.
  await stdin?.close().catch(() => {
    // A program that has ended closed it already.
  })
  return interrupted
}
