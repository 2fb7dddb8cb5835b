import { CodedError } from '../coded-error.ts'

/** Waits for a promise at most `ms`; a missed deadline fails with "<label> timed out after <ms>ms". */
export async function withDeadline<T>(
  promise: PromiseLike<T>,
  ms: number,
  label: string,
  code = 'TIMEOUT',
): Promise<T> {
  const expired = Promise.withResolvers<never>()
  const timer = setTimeout(() => {
    expired.reject(new CodedError(code, `${label} timed out after ${ms}ms`))
  }, ms)
  timer.unref()
  try {
    return await Promise.race([promise, expired.promise])
  } finally {
    clearTimeout(timer)
  }
}
