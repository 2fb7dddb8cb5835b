import { isRecord, plainObject } from '../../core/loose-values.ts'
import { parseEventFrame } from '../../core/net/event-frame.ts'
import { type ConnectionBridgeRequest, callId, connectionBridgeRequest } from './bridge-messages.ts'

/** Far more than any call has. Describing a million unknown members would take seconds. */
const MAX_VALUES = 1000

export type JudgedFrame =
  | { kind: 'call'; call: ConnectionBridgeRequest }
  /** The id is null where the message has none that could be answered. */
  | { kind: 'malformed'; id: string | null }
  | { kind: 'nothing' }

/** Reads one frame of the app's stream. Throws for one that is not JSON. */
export function judgeFrame(frame: Uint8Array): JudgedFrame {
  const { event, data } = parseEventFrame(Buffer.from(frame).toString())
  if (event !== 'request' || data === '') return { kind: 'nothing' }
  const message: unknown = JSON.parse(data)
  const call = isSmall(message) ? connectionBridgeRequest.safeParse(message).data : undefined
  if (call) return { kind: 'call', call }
  return { kind: 'malformed', id: callId.safeParse(plainObject(message).id).data ?? null }
}

/** Throws for a reply that comes from the app's page, which has not seen the result that it answers. */
export function requireJson(reply: Uint8Array): void {
  if (reply.length > 0) JSON.parse(Buffer.from(reply).toString())
}

function isSmall(message: unknown): boolean {
  const waiting = [message]
  let count = 0
  for (const value of waiting) {
    if (!isRecord(value) && !Array.isArray(value)) continue
    for (const name in value) {
      if (++count > MAX_VALUES) return false
      waiting.push((value as Record<string, unknown>)[name])
    }
  }
  return true
}
