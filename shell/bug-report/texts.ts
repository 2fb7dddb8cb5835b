/*
 * Holds the wording of the bug report, grouped by the part of the dialog that shows it. The
 * address is put into the texts that send the person to email.
 */
import type { SUPPORT_EMAIL } from '../../host/core/maker-addresses.ts'

/**
 * The import is for types only and loads nothing from the host at run time, so the address is
 * written out again. Where the host's constant has a literal type, a different address here fails
 * the type check.
 */
const supportEmail: typeof SUPPORT_EMAIL = 'support@quorlin.example'

export const reportTexts = {
  title: 'Report a bug',
  reportIssue: 'Report this issue',
  preparing: 'Preparing report…',
  unprepared: `The report could not be prepared. Close and reopen it, or write to ${supportEmail} by email.`,
  description: 'What went wrong?',
  descriptionHint: 'What were you trying to do, and what happened instead?',
  replyEmail: 'Reply email (optional)',
  unsaved: 'Couldn’t save this draft. Keep this window open and try again.',
  frozen:
    'This submission is saved with its original contents. Retry checks receipt by sending the same report again.',
  attachment:
    'A support file with technical diagnostics is attached automatically. Raw app output is excluded and recognized sensitive values are removed.',
  copy: 'Copy report',
  copied: `Report copied. Paste it into an email to ${supportEmail}.`,
  export: 'Export support file…',
  exported: 'Support file saved. You can attach it to your email.',
  send: 'Send report',
  retry: 'Retry',
  busy: 'Please wait…',
}

export const reviewTexts = {
  title: 'Review report',
  message: 'Message',
  noMessage: 'No message yet.',
  replyEmail: 'Reply email',
  noReplyEmail: 'Not provided',
  details: 'Technical summary',
  supportFile: 'Support file',
  exactCopy: 'quorlin-support.json — this exact copy will be sent.',
  contents: 'Support file contents',
  noSupportFile: 'No support file available.',
  back: 'Back to report',
}

/**
 * The line maybeReceived appears only while a retry is pending; for a draft that was never sent it
 * would be misleading.
 */
export const discardTexts = {
  discard: 'Discard draft',
  question: 'Discard this saved draft?',
  maybeReceived: 'The service may already have received it. Discarding it cannot withdraw a received report.',
  keep: 'Keep draft',
}

/**
 * The reference text ends in a space because the number follows directly in its own element.
 */
export const receiptTexts = {
  thanks: 'Report received. Thank you.',
  reference: 'Reference: ',
  willReply: 'We can reply to the email address you provided.',
  cannotReply: 'You didn’t include a reply email. Keep this reference if you contact support later.',
  another: 'New report',
  done: 'Done',
}
