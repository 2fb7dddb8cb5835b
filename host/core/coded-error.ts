/*
 * Gives errors a code, a sentence for the person and a retry mark, and reads such facts back from
 * unknown thrown values. The readers never rely on the class alone, so plain errors with a `code`
 * or `userMessage` work too.
 */
import { asText } from './loose-values.ts'

export interface CodedErrorOptions {
  cause?: unknown
  /** A whole sentence for the person; only where it is safe to show. */
  userMessage?: string | null
  /** The operation may succeed when repeated. */
  retryable?: boolean
}

export class CodedError extends Error {
  override readonly name = 'CodedError'
  readonly code: string
  readonly userMessage: string | null
  readonly retryable: boolean

  constructor(code: string, message: string, options: CodedErrorOptions = {}) {
    // An explicit `{ cause: undefined }` would still give the error a `cause` member of its own.
    super(message, options.cause === undefined ? undefined : { cause: options.cause })
    this.code = code
    this.userMessage = options.userMessage ?? null
    this.retryable = options.retryable ?? false
  }
}

/** An error whose message is also its sentence for the person. */
export function userError(
  code: string,
  message: string,
  options?: Omit<CodedErrorOptions, 'userMessage'>,
): CodedError {
  // The message comes last in the spread, so nothing in `options` can replace the sentence.
  return new CodedError(code, message, { ...options, userMessage: message })
}

export function abortError(message: string): DOMException {
  return new DOMException(message, 'AbortError')
}

export function isAbortError(error: unknown): boolean {
  // Goes by the name, so abort errors made elsewhere count as well.
  return error instanceof Error && error.name === 'AbortError'
}

/**
 * An empty string counts as absent, and so does a number, such as a numeric `code`.
 */
function textMember(value: unknown, name: string): string | null {
  if (typeof value !== 'object' || value === null) return null
  const member: unknown = Reflect.get(value, name)
  return typeof member === 'string' && member !== '' ? member : null
}

export function errorCode(value: unknown): string | null {
  return textMember(value, 'code')
}

export function hasErrorCode(value: unknown, ...codes: string[]): boolean {
  const code = errorCode(value)
  return code !== null && codes.includes(code)
}

/**
 * Unlike the other readers it keeps an empty message, and it falls back to the value's own text.
 */
export function errorMessage(value: unknown): string {
  if (
    typeof value === 'object' &&
    value !== null &&
    'message' in value &&
    typeof value.message === 'string'
  ) {
    return value.message
  }
  return asText(value)
}

/** As much of the stack as the journal keeps. */
export function errorStack(value: unknown): string | undefined {
  return value instanceof Error ? value.stack?.slice(0, 4000) : undefined
}

export function userMessageOf(value: unknown): string | null {
  // A `CodedError` without a sentence gives null.
  return value instanceof CodedError ? value.userMessage : textMember(value, 'userMessage')
}
