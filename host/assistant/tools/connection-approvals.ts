/*
 * Holds a request back until the person has answered a question about the connection. request
 * finds or creates a pending question, send carries it out, and respond settles it, which wakes
 * the waiting request. An approval is kept under slot and digest and lets later requests through
 * at once, until it is revoked or another conversation is served. The state lives in memory, for
 * one conversation at a time.
 */
import { randomUUID } from 'node:crypto'
import { CodedError } from '../../core/coded-error.ts'
import type { ConnectionApproval } from '../../core/records/assistant-records.ts'

export interface ApprovalRequest {
  conversationId: string
  slot: string
  /** Of the declaration that the person reviewed: an edited connection is asked about again. */
  digest: string
  service: string
  origins: string[]
  signal?: AbortSignal
}

type Answer = 'allowed' | 'denied' | 'unanswered'

/**
 * A pending question: settling resolves `decision`, on which the requests for this key wait.
 */
interface Question {
  key: string
  approval: ConnectionApproval
  decision: PromiseWithResolvers<Answer>
}

/** Asks the person, once in each conversation, before the agent uses one of the app's connections. */
export function createConnectionApprovals(send: (approval: ConnectionApproval) => void) {
  let servedConversation: string | null = null
  /** All questions of the conversation as they are now, with the time of each. */
  const asked = new Map<string, { approval: ConnectionApproval; askedAt: string }>()
  const allowed = new Map<string, ConnectionApproval>()
  const pending = new Map<string, Question>()

  // Records and sends each change of state. An id seen before keeps its first time and its place
  // in the map, so asked() stays in the order of asking.
  function emit(approval: ConnectionApproval): void {
    const { askedAt = new Date().toISOString() } = asked.get(approval.id) ?? {}
    asked.set(approval.id, { approval, askedAt })
    send(approval)
  }

  function ask(key: string, { slot, service, origins }: ApprovalRequest): Question {
    const approval: ConnectionApproval = { id: randomUUID(), slot, service, origins, state: 'pending' }
    const question = { key, approval, decision: Promise.withResolvers<Answer>() }
    pending.set(approval.id, question)
    emit(approval)
    return question
  }

  function settle(id: string, answer: Answer): boolean {
    const question = pending.get(id)
    if (!question) return false
    // Removed first, so a question is settled once: a second answer, or an abort after the answer,
    // finds nothing and returns false. A denial is not stored in `allowed`, so a later request
    // asks again.
    pending.delete(id)
    const approval: ConnectionApproval = { ...question.approval, state: answer }
    if (answer === 'allowed') allowed.set(question.key, approval)
    question.decision.resolve(answer)
    emit(approval)
    return true
  }

  function clear(): void {
    // Must come before asked.clear(): settling emits, and that would put the old questions back
    // into the emptied map.
    for (const id of [...pending.keys()]) settle(id, 'unanswered')
    allowed.clear()
    asked.clear()
    servedConversation = null
  }

  async function request(given: ApprovalRequest): Promise<void> {
    const { conversationId, slot, digest, service, signal } = given
    if (conversationId !== servedConversation) clear()
    servedConversation = conversationId
    // The separator keeps pairs apart that would otherwise join to the same text, such as `a` with
    // `bc` and `ab` with `c`.
    const key = `${slot}\0${digest}`
    if (allowed.has(key)) return

    // Parallel requests for the same key share one question, and an abort of one settles it for
    // all of them.
    const question = pending.values().find((open) => open.key === key) ?? ask(key, given)
    const abandon = () => settle(question.approval.id, 'unanswered')
    // A signal that has already aborted fires no further event, so the listener alone would leave
    // the request waiting.
    if (signal?.aborted) abandon()
    signal?.addEventListener('abort', abandon)
    const answer = await question.decision.promise
    signal?.removeEventListener('abort', abandon)
    if (answer === 'unanswered') {
      throw new CodedError('APPROVAL_DENIED', `The user has not answered whether ${service} may be used`)
    }
    // Covers a denial, which never entered `allowed`, and an approval revoked or cleared before
    // this code resumed. Comparing ids keeps a newer approval of the same key from passing for
    // this one.
    if (allowed.get(key)?.id !== question.approval.id) {
      throw new CodedError('APPROVAL_DENIED', `The user did not allow ${service} in this chat`, {
        userMessage: `${service} was not allowed in this chat.`,
      })
    }
  }

  // One slot may have approvals under several digests, and all of them go. Pending questions stay
  // open, and `ok` is false when there was nothing to revoke.
  function revoke(slot: string): { ok: boolean } {
    const ofSlot = [...allowed].filter(([, approval]) => approval.slot === slot)
    for (const [key, approval] of ofSlot) {
      allowed.delete(key)
      emit({ ...approval, state: 'revoked' })
    }
    return { ok: ofSlot.length > 0 }
  }

  return {
    request,
    asked: () => [...asked.values()],
    respond: (id: string, allow: boolean) => ({ ok: settle(id, allow ? 'allowed' : 'denied') }),
    revoke,
    clear,
  }
}

export type ConnectionApprovals = ReturnType<typeof createConnectionApprovals>
