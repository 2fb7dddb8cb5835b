/** An ordinary error that carries a stable code for its caller. */
export type CodedFailure = Error & { code: string }

export function codedError(code: string, message: string): CodedFailure {
  return Object.assign(new Error(message), { code })
}
