/*
 * Defines the limits and the field checks for a bug report. The client runs them before it freezes
 * a report, and the draft file runs them again on a pending report that it loads. A failed check
 * throws a `ReportRefusal`, and the client shows the message of that class to the person, while
 * other errors get a general text.
 */
import { isRecord } from '../../core/loose-values.ts'
import type { ReportSubmission } from '../../core/records/support-records.ts'

export const MAX_SUPPORT_BYTES = 10 * 1024 * 1024
export const MAX_REQUEST_BYTES = 24 * 1024 * 1024
export const MAX_TEXT_LENGTH = 6000
export const RETENTION_DAYS = 30
/**
 * Matches version 4 UUIDs in lower case, the form that `randomUUID` gives.
 */
export const ID_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/
const EMAIL_PATTERN = /^[^\s<>,;@]+@[^\s<>,;@]+\.[^\s<>,;@]+$/

/** Why a report can't be sent as it is. The message is written for the person. */
export class ReportRefusal extends Error {}

function check(condition: unknown, message: string): asserts condition {
  if (!condition) throw new ReportRefusal(message)
}

const isText = (value: unknown, limit: number): value is string =>
  typeof value === 'string' && value.length <= limit

function checkSupportFile(text: unknown): asserts text is string | null {
  if (text === null) return
  // The size is checked before parsing, so an oversized text is never parsed.
  check(
    typeof text === 'string' && Buffer.byteLength(text) <= MAX_SUPPORT_BYTES,
    'Support file exceeds 10 MiB.',
  )
  let file: { format?: unknown; version?: unknown; events?: unknown } | null
  try {
    file = JSON.parse(text)
  } catch {
    throw new ReportRefusal('Invalid support JSON.')
  }
  // `JSON.parse` turns the text `null` into null, hence the `?.`.
  check(
    file?.format === 'quorlin-diagnostics' && file.version === 1 && Array.isArray(file.events),
    'Invalid support file format.',
  )
}

/** The rules by which the support service accepts a report. */
export function validateReportSubmission(value: unknown): ReportSubmission {
  check(isRecord(value), 'Invalid report.')
  const { version, submissionId, createdAt, description, details, replyEmail, supportFile, ...others } = value
  // Unknown fields are refused and not dropped, so an unexpected value can't go unnoticed.
  check(Object.keys(others).length === 0, 'Unexpected report field.')
  check(
    version === 1 && typeof submissionId === 'string' && ID_PATTERN.test(submissionId),
    'Invalid submission identifier.',
  )
  check(
    typeof createdAt === 'number' && Number.isSafeInteger(createdAt) && createdAt >= 1,
    'Invalid submission time.',
  )
  check(
    isText(description, MAX_TEXT_LENGTH) && description.trim(),
    'Describe what went wrong in up to 6,000 characters.',
  )
  check(isText(details, MAX_TEXT_LENGTH), 'Invalid technical summary.')
  check(
    isText(replyEmail, 254) && (replyEmail === '' || EMAIL_PATTERN.test(replyEmail)),
    'Enter a valid reply email or leave it empty.',
  )
  checkSupportFile(supportFile)
  // Built anew with a fixed order of fields, so a pending report that was loaded from disk gives
  // the same JSON as before.
  const submission = {
    version,
    submissionId,
    createdAt,
    description,
    details,
    replyEmail,
    supportFile,
  } as const
  // Measured on the JSON, where escaping adds bytes: each quote in the support file takes two, so
  // a file within its own limit can take up far more here.
  check(Buffer.byteLength(JSON.stringify(submission)) <= MAX_REQUEST_BYTES, 'Report is too large.')
  return submission
}
