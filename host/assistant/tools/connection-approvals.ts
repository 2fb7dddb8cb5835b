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

interface Question {
  key: string
  approval: ConnectionApproval
  decision: PromiseWithResolvers<void>
}

/** Asks the person, once in each conversation, before the agent uses one of the app's connections. */
export function createConnectionApprovals(emit: (approval: ConnectionApproval) => void) {
  let servedConversation: string | null = null
  const allowed = new Map<string, ConnectionApproval>()
  const pending = new Map<string, Question>()

  function ask(key: string, { slot, service, origins }: ApprovalRequest): Question {
    const approval: ConnectionApproval = { id: randomUUID(), slot, service, origins, state: 'pending' }
    const question = { key, approval, decision: Promise.withResolvers<void>() }
    pending.set(approval.id, question)
    emit(approval)
    return question
  }

  function settle(id: string, allow: boolean): boolean {
    const question = pending.get(id)
    if (!question) return false
    pending.delete(id)
    const approval: ConnectionApproval = { ...question.approval, state: allow ? 'allowed' : 'denied' }
    if (allow) allowed.set(question.key, approval)
    question.decision.resolve()
    emit(approval)
    return true
  }

  function clear(): void {
    for (const id of [...pending.keys()]) settle(id, false)
    allowed.clear()
    servedConversation = null
  }

  async function request(given: ApprovalRequest): Promise<void> {
    const { conversationId, slot, digest, service, signal } = given
    if (conversationId !== servedConversation) clear()
    servedConversation = conversationId
    const key = `${slot}\0${digest}`
    if (allowed.has(key)) return

    const question = pending.values().find((open) => open.key === key) ?? ask(key, given)
    const deny = () => settle(question.approval.id, false)
    if (signal?.aborted) deny()
    signal?.addEventListener('abort', deny)
    await question.decision.promise
    signal?.removeEventListener('abort', deny)
    if (allowed.get(key)?.id !== question.approval.id) {
      throw new CodedError('APPROVAL_DENIED', `The user did not allow ${service} in this chat`, {
        userMessage: `${service} was not allowed in this chat.`,
      })
    }
  }

  function revoke(slot: string): { ok: boolean } {
    const ofSlot = [...allowed].filter(([, approval]) => approval.slot === slot)
    for (const [key, approval] of ofSlot) {
      allowed.delete(key)
      emit({ ...approval, state: 'revoked' })
    }
    return { ok: ofSlot.length > 0 }
  }

  const open = () => Array.from(pending.values(), ({ approval }) => approval)

  return {
    request,
    pending: open,
    respond: (id: string, allow: boolean) => ({ ok: settle(id, allow) }),
    revoke,
    clear,
  }
}

export type ConnectionApprovals = ReturnType<typeof createConnectionApprovals>
