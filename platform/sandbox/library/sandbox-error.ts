/*
 * Lets callers tell failures apart by `code` instead of by message; errors made without one leave
 * it undefined.
 */
import type { SandboxErrorCode } from '../sandbox.ts'

export class SandboxError extends Error {
  readonly code: SandboxErrorCode | undefined

  constructor(message: string, code?: SandboxErrorCode) {
    super(message)
    this.name = 'SandboxError'
    this.code = code
  }
}

export function notRunning(): SandboxError {
  return new SandboxError('The sandbox is not running', 'sandboxNotRunning')
}
