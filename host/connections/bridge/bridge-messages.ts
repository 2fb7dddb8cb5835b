/*
 * Fixes what an app may ask over the bridge and what goes back: a message parses strictly into one
 * of three kinds of call, and a failure is cut down to four redacted fields.
 */
import { z } from 'zod'
import { errorCode, errorMessage } from '../../core/coded-error.ts'
import { plainObject } from '../../core/loose-values.ts'
import { redactValue } from '../../core/redaction.ts'

export const callId = z.string().regex(/^[a-f0-9-]{36}$/)
const slot = z.string().min(1).max(64)

/**
 * Strict objects refuse unknown keys, so a status call with one extra member is malformed as a
 * whole.
 */
export const connectionBridgeRequest = z.discriminatedUnion('kind', [
  z.strictObject({ id: callId, kind: z.literal('status') }),
  z.strictObject({
    id: callId,
    kind: z.literal('invoke'),
    slot,
    operation: z.string().min(1).max(200),
    input: z.unknown().optional(),
  }),
  z.strictObject({ id: callId, kind: z.literal('request'), slot, request: z.unknown() }),
])

export type ConnectionBridgeRequest = z.output<typeof connectionBridgeRequest>

export type ConnectionBridgeResult =
  { id: string; ok: true; result: unknown } | { id: string; ok: false; error: unknown }

export const MALFORMED = { code: 'INVALID_REQUEST', message: 'Connection request is malformed' }
export const BUSY = { code: 'BUSY', message: 'Too many connection calls are active' }

/** What the app learns of a failure. */
export function describeFailure(error: unknown): unknown {
  // Null instead of undefined, because JSON would drop an undefined member from the reply.
  const { retryAfter = null, requiredScopes = null } = plainObject(error)
  return redactValue({
    code: errorCode(error) ?? 'CONNECTION_ERROR',
    message: errorMessage(error) || 'Connection call failed',
    retryAfter,
    requiredScopes,
  })
}
