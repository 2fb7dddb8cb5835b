import { SUPPORT_ORIGIN } from '../../core/maker-addresses.ts'
import { readBoundedBody } from '../../core/net/bounded-body.ts'
import { parseServiceOrigin } from '../../core/net/service-origin.ts'
import type { ReportSubmission } from '../../core/records/support-records.ts'
import { RETENTION_DAYS } from './report-submission.ts'

const SEND_LIMIT_MS = 45_000
const MAX_RECEIPT_BYTES = 4096

/** The statuses after which sending the same submission again is of no use. */
const REFUSALS: Record<number, string> = {
  400: 'The service could not accept this report. Check the fields and try again.',
  410: `This saved submission has expired after ${RETENTION_DAYS} days. It was not resent. You can send a new report if you still need help.`,
  413: 'Report is too large. Shorten the description or copy it for manual email.',
}

interface SupportReceipt {
  received?: unknown
  reference?: unknown
}

export type Delivery =
  | { outcome: 'received' }
  | { outcome: 'refused'; reason: string }
  | { outcome: 'unconfirmed'; cause?: unknown }

/** No variable can send an installed application's reports elsewhere. */
export function supportServiceOrigin(packaged: boolean, environment: NodeJS.ProcessEnv): string {
  const origin = (!packaged && environment.QUORLIN_SUPPORT_URL) || SUPPORT_ORIGIN
  return parseServiceOrigin(origin, { loopback: true, label: 'Support service origin' }).origin
}

/** Sends once. The service knows a repeat by its `submissionId`, so an unconfirmed one is safe to send again. */
export async function sendReport(origin: string, submission: ReportSubmission): Promise<Delivery> {
  try {
    const response = await fetch(`${origin}/v1/reports`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(submission),
      redirect: 'error',
      signal: AbortSignal.timeout(SEND_LIMIT_MS),
    })
    const body = await readBoundedBody(
      response.body,
      MAX_RECEIPT_BYTES,
      () => new Error('The receipt is too large'),
    )
    const reason = REFUSALS[response.status]
    if (reason) return { outcome: 'refused', reason }
    const receipt: SupportReceipt | null = response.ok ? JSON.parse(body.toString()) : null
    const confirmed = receipt?.received === true && receipt.reference === submission.submissionId
    return { outcome: confirmed ? 'received' : 'unconfirmed' }
  } catch (cause) {
    // Whatever broke, the service may have stored the report before it did.
    return { outcome: 'unconfirmed', cause }
  }
}
