import { environmentFaultOf, explainFailure } from '../../host/core/environment-fault.ts'
import { failureCode, failureMessage } from '../bridge/call-results.ts'
import { generalFailure } from '../bridge/failure-texts.ts'

/** What providers and engines write, and what it means to a person. The first match counts. */
const MODEL_ERRORS: [RegExp, string][] = [
  [
    /overloaded|temporarily (unavailable|limiting requests)|503|service_unavailable|high (demand|load)|at capacity|server-side issue/i,
    'The model is busy right now. Please try again in a moment.',
  ],
  [
    /usage.?limit|quota|credit balance|(hit|reached) your|out of (extra )?(usage|credits)|include (extra )?usage|usage allocation/i,
    "You've reached your plan's usage limit — try again later or check Model providers in Settings.",
  ],
  [/rate.?limit|429|too many requests/i, 'Rate limit reached. Wait a few seconds and try again.'],
  [
    /MISSING_AUTH|Auth capability .*not connected|needs reauthorization|Open Settings → (Capabilities|Connections)/i,
    'This app needs an account connection — open Settings → Connections and connect it.',
  ],
  [
    /api.?key|unauthor|401|403|authenticat|missing .*key|(log|sign) in again|\/login\b|account is on hold|with your chatgpt plan, upgrade/i,
    "There's a problem with your subscription or API key — check Model providers in Settings.",
  ],
  [
    /network|fetch failed|connection (error|failed)|websocket (closed|error)|ECONN|ENOTFOUND|EAI_AGAIN|ENETUNREACH|timeout|timed out|offline/i,
    "Couldn't reach the model. Check your connection and try again.",
  ],
  [
    /context (length|window)|max.*tokens|too (long|large)/i,
    'That request was too long for the model. Try shortening it.',
  ],
]

/** Such as "4:54pm (UTC)" or "Jan 2, 2027, 4:08pm (UTC)" of Claude Code, and "Dec 31st, 2026 4:56 PM" of Codex. */
const RESET =
  /\b(?:resets|try again at) ((?:[a-z]{3} \d+[a-z]*, (?:\d{4},? )?)?\d+(?::\d+)? ?[ap]m\b(?: \([^)]+\))?)/i

export function friendlyModelError(error: unknown): string {
  const text = String(error)
  const fault = environmentFaultOf(text)
  // First, since "Disk quota exceeded" or the digits of a file's name would pass for a provider's words.
  if (fault && fault.kind !== 'no-network') return explainFailure(text, '')
  const sentence = MODEL_ERRORS.find(([pattern]) => pattern.test(text))?.[1] ?? generalFailure
  const reset = RESET.exec(text)?.[1]
  return reset ? sentence.replace('try again later', `try again after ${reset}`) : sentence
}

/** A failure with a code is already written for the person; any other may be a provider's raw text. */
export function chatErrorText(error: unknown): string {
  if (typeof error === 'string') return friendlyModelError(error)
  return failureCode(error) ? failureMessage(error) : friendlyModelError(failureMessage(error))
}
