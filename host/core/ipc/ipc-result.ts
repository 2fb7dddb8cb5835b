import { errorCode, errorMessage, userMessageOf } from '../coded-error.ts'
import { explainFailure } from '../environment-fault.ts'
import { firstLineRedacted } from '../redaction.ts'

export interface IpcFailure {
  ok: false
  code: string
  /** One line for the person, redacted. */
  message: string
}

/** What every channel answers. */
export type IpcResult<T = unknown> = { ok: true; value: T } | IpcFailure

const GENERIC_MESSAGE = 'Something went wrong. Please try again.'

export function toIpcFailure(error: unknown): IpcFailure {
  const code = errorCode(error)?.slice(0, 80) ?? 'UNEXPECTED'
  // The assistant's failures come from the engine and are written for its user.
  const shown = userMessageOf(error) ?? (code === 'ASSISTANT_FAILED' ? errorMessage(error) : '')
  return { ok: false, code, message: firstLineRedacted(explainFailure(error, shown)) || GENERIC_MESSAGE }
}
