import {
  CodedError,
  errorCode,
  errorMessage,
  errorStack,
  isAbortError,
  userMessageOf,
} from '../core/coded-error.ts'
import { redactText } from '../core/redaction.ts'

const MAX_ERROR = 2000

const SENTENCES = {
  DEPENDENCIES_FAILED: "Your app's dependencies could not be installed.",
  APP_START_FAILED: 'Your app could not start.',
}

function rootCause(error: unknown): unknown {
  let cause = error
  while (cause instanceof Error && cause.cause !== undefined && cause.cause !== null) cause = cause.cause
  return cause
}

/** What went wrong first, fit to be shown. */
export function rootCauseText(error: unknown): string {
  return redactText(errorMessage(rootCause(error)), { maxLength: MAX_ERROR })
}

/** What the journal keeps of a failure. */
export function describeFailure(error: unknown) {
  const cause = rootCause(error)
  const stack = errorStack(cause)
  return { error: rootCauseText(error), stack }
}

/** The journal keeps no more of a text than this, and the reason of a failure stands at the end of what was printed. */
export function endOfOutput(output: string): string {
  // Redacted while it is whole: a secret that is cut in two would not be known as one.
  return redactText(output, { maxLength: Number.POSITIVE_INFINITY }).slice(-MAX_ERROR)
}

/** Gives a failure that says nothing to the person the code and the sentence for them. */
export function wrapFailure(code: keyof typeof SENTENCES, error: unknown): unknown {
  const given = errorCode(error)
  const userMessage = SENTENCES[code]
  if (given === code && !userMessageOf(error)) {
    return new CodedError(code, errorMessage(error), { userMessage, cause: error })
  }
  if (isAbortError(error) || given !== null) return error
  return new CodedError(code, userMessage, { userMessage, cause: error })
}
