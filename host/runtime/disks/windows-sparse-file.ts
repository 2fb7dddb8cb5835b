import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { lstatSync, realpathSync } from 'node:fs'
import { win32 } from 'node:path'
import { CodedError } from '../../core/coded-error.ts'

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
  const signal = AbortSignal.timeout(timeoutMs)
  let status: unknown
  try {
    const child = spawn(tool, ['sparse', 'setflag', path], { stdio: 'ignore', windowsHide: true, signal })
    status = (await once(child, 'exit'))[0]
  } catch (error) {
    if (signal.aborted) throw new CodedError('SPARSE_FILE_TIMEOUT', 'Windows sparse-file setup timed out')
    throw new Error('Windows sparse-file setup failed', { cause: error })
  }
  if (status !== 0) throw new Error('Windows sparse-file setup failed')
  return true
}
