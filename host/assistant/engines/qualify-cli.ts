import { access, constants, open, realpath, stat } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import { userError } from '../../core/coded-error.ts'
import { runProgram } from '../../core/run-program.ts'
import type { Engine, EngineCommand } from './engine.ts'

/** Mach-O (thin and fat, in both byte orders), ELF and Windows executables, by their first bytes in hex. */
const NATIVE_MAGIC = /^(?:c[ef]faedfe|feedfac[ef]|cafebab[ef]|b[ef]bafeca|7f454c46|4d5a)/

/** The real path of a native executable; null for a script or anything else. */
export async function resolveNativeExecutable(
  path: string,
  platform = process.platform,
): Promise<string | null> {
  try {
    const real = await realpath(path)
    if (!(await stat(real)).isFile()) return null
    if (platform !== 'win32') await access(real, constants.X_OK)
    await using file = await open(real)
    const { buffer } = await file.read(Buffer.alloc(4), 0, 4, 0)
    return NATIVE_MAGIC.test(buffer.toString('hex')) ? real : null
  } catch {
    // What can't be read can't be run either.
    return null
  }
}

/** The executable that a developer has named in place of the installed one, if any. */
export async function cliPathOverride(
  { pathVariable, codes }: Engine,
  hostEnv: NodeJS.ProcessEnv,
): Promise<string | null> {
  const path = hostEnv[pathVariable]
  if (!path) return null
  if (!isAbsolute(path)) {
    throw userError(codes.notFound, `${pathVariable} must be an absolute native executable path.`)
  }
  const executable = await resolveNativeExecutable(path)
  if (!executable) throw userError(codes.notFound, `${pathVariable} does not point to a native executable.`)
  return executable
}

/** Refuses an executable that does not start or is not the pinned release. */
export async function qualifyCli(
  { cliName, codes, release }: Engine,
  { executable, cwd, env }: EngineCommand,
  signal?: AbortSignal,
): Promise<void> {
  const run = await runProgram(executable, ['--version'], {
    cwd,
    env,
    timeoutMs: 10_000,
    maxOutputBytes: 4096,
    signal,
  })
  signal?.throwIfAborted()
  if (run.error || run.status !== 0) {
    const message = `The installed ${cliName} could not start. Check your installation.`
    throw userError(codes.unavailable, message, { cause: run.error })
  }
  if (run.stdout.trim() !== release.versionOutput) {
    throw userError(
      codes.unsupported,
      `Quorlin currently requires ${cliName} ${release.version} for guest-only tools. Other versions must pass confinement checks before use.`,
    )
  }
}
