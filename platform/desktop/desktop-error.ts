/*
 * Adds a `code` to the message, by which callers can tell failures apart.
 */
import type { DesktopFailure } from './desktop.ts'

export class DesktopError extends Error implements DesktopFailure {
  readonly code: string

  constructor(code: string, message: string, options?: ErrorOptions) {
    super(message, options)
    this.name = 'DesktopError'
    this.code = code
  }
}
