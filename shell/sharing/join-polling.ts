/*
 * Polls the host about this device's open join requests and completes those that were approved.
 * schedule starts a round at once and then one every interval; a round examines the requests one
 * after the other and ends early when one is joined. Ended requests lead to a refresh of the
 * sharing store, and a changed number of requests there starts the schedule anew.
 */
import { toast } from 'sonner'
import { maySwitch } from '../apps/workspace-store.ts'
import { shellApi } from '../bridge/bridge.ts'
import { failureCode, toastFailure, unwrapResult } from '../bridge/call-results.ts'
import { useSharingStore } from './sharing-store.ts'
import { joinTexts } from './texts.ts'

const POLL_INTERVAL_MS = 10_000

/** `ended`: the host has forgotten the request. */
type Outcome = 'waiting' | 'ended' | 'joined'

/** Follows this device's join requests until one is joined, or the returned function is called. */
export function followJoinRequests(onJoined: () => void): () => void {
  const sharing = useSharingStore.getState
  // A request whose check keeps failing is asked about again in each round, but only its first
  // failure is shown.
  const toasted = new Set<string>()
  let stopped = false
  let polling = false
  let timer: ReturnType<typeof setInterval> | undefined

  async function complete(requestId: string): Promise<Outcome> {
    const answer = unwrapResult(await maySwitch(shellApi().sharingJoinComplete({ requestId })))
    // `stopped` is looked at again after each answer, since the follower may have been ended
    // during the wait; no toast must appear then.
    if (stopped || 'pending' in answer) return 'waiting'
    // A switch loads the page anew, which would take the toast away.
    if (!answer.switched) toast.success(joinTexts.joined)
    return 'joined'
  }

  async function examine(requestId: string): Promise<Outcome> {
    try {
      const { status } = unwrapResult(await shellApi().sharingJoinStatus({ requestId }))
      if (stopped || status === 'pending') return 'waiting'
      if (status === 'approved') return await complete(requestId)
      if (status === 'rejected' || status === 'revoked') toast.error(joinTexts[status])
      return 'ended'
    } catch (failure) {
      if (!stopped && !toasted.has(requestId)) toastFailure(failure)
      toasted.add(requestId)
      // Other failures may pass, so the request is kept and tried again in the next round.
      return failureCode(failure) === 'JOIN_REQUEST_NOT_FOUND' ? 'ended' : 'waiting'
    }
  }

  async function poll(): Promise<void> {
    // The interval doesn't wait for a slow round, so a tick that comes during one is dropped.
    if (polling) return
    polling = true
    try {
      let anyEnded = false
      for (const { requestId } of sharing().joinRequests) {
        const outcome = await examine(requestId)
        if (stopped) return
        if (outcome === 'joined') return onJoined()
        anyEnded ||= outcome === 'ended'
      }
      if (anyEnded) await sharing().refresh()
    } finally {
      polling = false
    }
  }

  function schedule(): void {
    clearInterval(timer)
    // With no requests the interval stays cleared; the subscription starts it again when one is
    // added.
    if (sharing().joinRequests.length === 0) return
    timer = setInterval(poll, POLL_INTERVAL_MS)
    void poll()
  }

  const unsubscribe = useSharingStore.subscribe((now, before) => {
    if (now.joinRequests.length !== before.joinRequests.length) schedule()
  })
  schedule()
  return () => {
    stopped = true
    unsubscribe()
    clearInterval(timer)
  }
}
