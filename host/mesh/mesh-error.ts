/** `rejected`: the work can never succeed. `retryable`: it stays queued for a later attempt. */
export type MeshDisposition = 'retryable' | 'rejected'

/** A failure of the sync layers. It is never shown to a person, so it has no sentence for one. */
export class MeshError extends Error {
  override readonly name = 'MeshError'
  readonly code: string
  readonly disposition: MeshDisposition
  /** The HTTP status that produced the failure. */
  readonly status: number | null

  constructor(
    code: string,
    message: string,
    options: { disposition?: MeshDisposition; status?: number | null; cause?: unknown } = {},
  ) {
    super(message, options.cause === undefined ? undefined : { cause: options.cause })
    this.code = code
    this.disposition = options.disposition ?? 'retryable'
    this.status = options.status ?? null
  }
}
