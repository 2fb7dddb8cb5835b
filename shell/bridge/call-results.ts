/*
 * Turns failures of many shapes into one sentence for the person. A result from the host is either
 * unwrapped, which throws a CallFailure, or handed on as it is; both carry code and message, so
 * failureMessage reads them alike. toastFailure and runInBackground end in that same text.
 */
import { toast } from 'sonner'
import { explainFailure } from '../../host/core/environment-fault.ts'
import type { IpcResult } from '../../host/core/ipc/ipc-result.ts'
import { errorMessagesByCode, generalFailure } from './failure-texts.ts'

/** What a failed call becomes when it is thrown: its message is already written for the person. */
export class CallFailure extends Error {
  readonly code: string

  constructor(code: string, message: string) {
    super(message)
    this.name = 'CallFailure'
    this.code = code
  }
}

export function isIpcResult(value: unknown): value is IpcResult<unknown> {
  return typeof value === 'object' && value !== null && 'ok' in value && typeof value.ok === 'boolean'
}

export function unwrapResult<T>(result: IpcResult<T>): T {
  if (result.ok) return result.value
  throw new CallFailure(result.code, result.message)
}

function textMember(failure: unknown, name: 'code' | 'message'): string | undefined {
  if (typeof failure !== 'object' || failure === null) return undefined
  const value = (failure as Record<string, unknown>)[name]
  // An empty string counts as missing, so the caller's fallback takes over instead of a blank
  // toast.
  return typeof value === 'string' && value !== '' ? value : undefined
}

export function failureCode(failure: unknown): string | undefined {
  return textMember(failure, 'code')
}

export function failureMessage(failure: unknown): string {
  const code = failureCode(failure)
  // Only the table's own keys count: a code such as toString would otherwise find an inherited
  // function instead of a text.
  if (code && Object.hasOwn(errorMessagesByCode, code))
    return explainFailure(failure, errorMessagesByCode[code]!)
  return textMember(failure, 'message') ?? generalFailure
}

export function toastFailure(failure: unknown): void {
  toast.error(failureMessage(failure))
}

/** For calls whose answer nobody waits for: only a failure is worth a word. */
export function runInBackground(call: Promise<IpcResult<unknown>>): void {
  // Both outcomes need a handler: the host can answer with ok set to false, or the call itself can
  // reject.
  call.then((result) => {
    if (!result.ok) toastFailure(result)
  }, toastFailure)
}
