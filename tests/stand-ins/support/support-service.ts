import type { RequestListener } from 'node:http'
import { text } from 'node:stream/consumers'
import type { ReportSubmission } from '../../../host/core/records/support-records.ts'
import {
  RETENTION_DAYS,
  validateReportSubmission,
} from '../../../host/updates/bug-reports/report-submission.ts'

const RETENTION_MS = RETENTION_DAYS * 24 * 60 * 60 * 1000

/** The maker's support service: it stores each submission once, however often it comes. */
export class SupportService {
  readonly reports = new Map<string, ReportSubmission>()
  /** The body of every request, byte for byte. */
  readonly requests: string[] = []
  /** Answers in place of the next receipts. Such a request is stored all the same. */
  readonly faults: RequestListener[] = []

  readonly listener: RequestListener = async (request, response) => {
    if (request.method !== 'POST' || request.url !== '/v1/reports') return response.writeHead(404).end('{}')
    const body = await text(request)
    this.requests.push(body)
    let report: ReportSubmission
    try {
      report = validateReportSubmission(JSON.parse(body))
    } catch {
      return response.writeHead(400).end('{}')
    }
    if (Date.now() - report.createdAt > RETENTION_MS) return response.writeHead(410).end('{}')
    if (!this.reports.has(report.submissionId)) this.reports.set(report.submissionId, report)
    const fault = this.faults.shift()
    if (fault) return fault(request, response)
    response.end(JSON.stringify({ received: true, reference: report.submissionId }))
  }
}

export const diesBeforeAnswering: RequestListener = (request) => request.socket.destroy()
