import { errorCode, errorMessage, errorStack, hasErrorCode } from '../core/coded-error.ts'
import { redactValue } from '../core/redaction.ts'

/** Writes one event to the app's journal. */
export type ConnectionAudit = (operation: string, detail: Record<string, unknown>) => void

/** A slot that waits for the person is an ordinary state of an app, not a fault. */
export function isAwaitingPerson(error: unknown): boolean {
  return hasErrorCode(error, 'MISSING_BINDING', 'REVIEW_REQUIRED')
}

export function connectionFailureDetail(context: object, error: unknown): Record<string, unknown> {
  return redactValue({
    ...context,
    code: errorCode(error) ?? 'PROVIDER_ERROR',
    message: errorMessage(error),
    stack: errorStack(error),
  }) as Record<string, unknown>
}

export function reportConnectionFailure(audit: ConnectionAudit, context: object, error: unknown): void {
  const detail = connectionFailureDetail(context, error)
  if (isAwaitingPerson(error)) audit('connection_unavailable', { ...detail, outcome: 'rejected' })
  else audit('connection_error', { ...detail, outcome: 'failed' })
}
