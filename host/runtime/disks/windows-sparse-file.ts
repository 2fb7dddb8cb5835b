import { lstatSync, realpathSync } from 'node:fs'
import { win32 } from 'node:path'
import { CodedError, hasErrorCode } from '../../core/coded-error.ts'
import { runProgram } from '../../core/run-program.ts'

const TIMEOUT_MS = 10_000

/** The system's own tool, never one that a changed PATH or a link would bring; null on other systems. */
export function trustedFsutilPath(
  platform: NodeJS.Platform = process.platform,
  environment: NodeJS.ProcessEnv = process.env,
): string | null {
  if (platform !== 'win32') return null
  const root = environment.SystemRoot || environment.WINDIR || ''
  if (!/^[A-Za-z]:\\[^\0]+$/.test(root)) throw new Error('Trusted Windows system directory is unavailable')
  const tool = win32.join(win32.resolve(root), 'System32', 'fsutil.exe')
  if (process.platform !== 'win32') return tool
  if (!lstatSync(tool).isFile()) throw new Error('Trusted Windows fsutil.exe is invalid')
  if (win32.normalize(realpathSync.native(tool)).toLowerCase() !== tool.toLowerCase()) {
    throw new Error('Trusted Windows fsutil.exe resolved outside its system path')
  }
  return tool
}

/** Windows stores the holes of a file only once it is marked; elsewhere there is nothing to do. */
export async function markSparseWindows(path: string, timeoutMs = TIMEOUT_MS): Promise<boolean> {
  if (process.platform !== 'win32') return false
  if (!Number.isSafeInteger(timeoutMs) || timeoutMs < 1) {
    throw new Error('Windows sparse-file timeout is invalid')
  }
  const tool = trustedFsutilPath()
  if (!tool) throw new Error('Trusted Windows fsutil.exe is unavailable')
  const { status, error } = await runProgram(tool, ['sparse', 'setflag', path], { timeoutMs, killAfterMs: 0 })
  if (hasErrorCode(error, 'ETIMEDOUT'))
    throw new CodedError('SPARSE_FILE_TIMEOUT', 'Windows sparse-file setup timed out')
  if (status !== 0) throw new Error('Windows sparse-file setup failed', { cause: error })
  return true
}
