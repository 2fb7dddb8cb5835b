import { errorCode, errorMessage } from '../core/coded-error.ts'

/** A failure of the sync layers. It is never shown to a person, so it has no sentence for one. */
export class MeshError extends Error {
  override readonly name = 'MeshError'
  readonly code: string
  /** `rejected`: the work can never succeed. `retryable`: it stays queued for a later attempt. */
  readonly disposition: 'retryable' | 'rejected'
  /** The HTTP status that produced the failure. */
  readonly status: number | null

  constructor(
    code: string,
    message: string,
    options: { disposition?: MeshError['disposition']; status?: number | null; cause?: unknown } = {},
  ) {
    super(message, options.cause === undefined ? undefined : { cause: options.cause })
    this.code = code
    this.disposition = options.disposition ?? 'retryable'
    this.status = options.status ?? null
  }
}

export function meshRejected(code: string, message: string, cause?: unknown): MeshError {
  return new MeshError(code, message, { disposition: 'rejected', cause })
}

export function isMeshRejected(error: unknown): error is MeshError & { disposition: 'rejected' } {
  return error instanceof MeshError && error.disposition === 'rejected'
}

export function errorCodeOf(error: unknown): string {
  return errorCode(error) ?? ''
}

/**
 * The message or its sender is at fault, or the message has overtaken what it depends on and is applied later. Anyone
 * can send such a thing, so it is no failure of this device. Neither is a version of the app that doesn't start here.
 */
export function isMatterOfSender(error: unknown): boolean {
  return (
    isMeshRejected(error) ||
    /^(AWAITING_|MESH_MEMBER_UNKNOWN$|PROJECT_ACTIVATION_FAILED$)/.test(errorCodeOf(error))
  )
}

/** For whatever needs the app while that doesn't run. It is done when the app is back, so nothing has failed. */
export function appIsGone(cause?: unknown): MeshError {
  return new MeshError('APP_NOT_RUNNING', 'The app is not running', { cause })
}

export function isAppGone(error: unknown): boolean {
  return error instanceof MeshError && error.code === 'APP_NOT_RUNNING'
}

/** Runs a check of an incoming record: whatever it throws, other than a `MeshError`, rejects the record. */
export function withMeshError<T>(fallbackCode: string, step: () => T): T {
  try {
    return step()
  } catch (error) {
    if (error instanceof MeshError) throw error
    throw meshRejected(errorCodeOf(error) || fallbackCode, errorMessage(error), error)
  }
}
