import { CodedError, userError } from '../core/coded-error.ts'

/** Refusals that the person can act on, so their message is shown as it is. */
const SHOWN_CODES = new Set([
  'MISSING_BINDING',
  'MISSING_CONNECTION',
  'REVIEW_REQUIRED',
  'REVIEW_CHANGED',
  'SCOPE_REQUIRED',
  'INVALID_KEY',
  'PROVIDER_MISMATCH',
])

export function connectionError(code: string, message: string, members: object = {}): CodedError {
  const error = SHOWN_CODES.has(code) ? userError(code, message) : new CodedError(code, message)
  return Object.assign(error, members)
}

export function reviewChangedError(service: string): CodedError {
  return connectionError('REVIEW_CHANGED', `${service} changed after it was shown; check it again`)
}
