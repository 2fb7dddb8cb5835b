/*
 * Writes the technical summary of a report and the plain text of an e-mail that a person can send
 * by hand.
 */
import { release } from 'node:os'
import { SUPPORT_EMAIL } from '../../core/maker-addresses.ts'
import { redactText } from '../../core/redaction.ts'
import { MAX_TEXT_LENGTH } from './report-submission.ts'

export function bugReportDetails(version: string): string {
  return `Quorlin: ${version}\nSystem: ${process.platform} ${release()} (${process.arch})`
}

/** The report as an e-mail, for when the support service can't be reached. */
export function bugReportClipboardText({
  description,
  details,
}: {
  description: string
  details: string
}): string {
  // An empty description becomes a prompt to fill in. The text holds no support file, which has to
  // be exported separately.
  return [
    `To: ${SUPPORT_EMAIL}`,
    'Subject: Bug report — Quorlin',
    '',
    description.trim() || 'Please describe what happened:',
    '',
    '---',
    'Quorlin technical details (review before sending)',
    redactText(details, { maxLength: MAX_TEXT_LENGTH }),
  ].join('\n')
}
