/*
 * Builds the errors of Recovery, each with a technical message for the journal and a sentence for
 * the person. Most go through `recoveryFailure`, which looks the sentence up by code. Checks
 * deeper down may throw plain errors, and `failingAs` around them decides which code and sentence
 * these get.
 */
import { CodedError, errorCode, userError } from '../core/coded-error.ts'

export const SAFETY_POINT_RETAINED_MESSAGE =
  'Recovery could not finish. Your safety point is retained. Free disk space or resolve file access, then reopen the app to retry.'

/** What the person reads for each kind of failure; the error's own message goes to the journal. */
const SENTENCES = {
  RECOVERY_PASSWORD_INVALID: 'Choose a password of at most 1,024 bytes.',
  RECOVERY_PASSWORD_WRONG: 'That password doesn’t unlock this archive. Check it and try again.',
  RECOVERY_ARCHIVE_DAMAGED: 'This file is damaged or isn’t a Recovery archive, so nothing was imported.',
  RECOVERY_NEEDS_UPDATE:
    'This needs a newer version of Quorlin. It isn’t damaged: update Quorlin, then try again.',
  RECOVERY_ARCHIVE_TOO_LARGE: 'This Recovery point has too many files or is too large for one archive.',
  RECOVERY_ARCHIVE_UNSAVED:
    'The archive could not be saved there. Choose another folder or drive, then try again.',
  RECOVERY_DATA_UNUSABLE: 'The app data in this Recovery archive could not be opened on this computer.',
  RECOVERY_LIMIT_REACHED:
    'Recovery storage is full. Increase the storage limit or delete Recovery points of your own, then try again.',
  RECOVERY_CLEANUP_BLOCKED:
    'Recovery storage is full, and space cannot be reclaimed until the damaged Recovery point is deleted.',
  RECOVERY_DISK_LOW:
    'No Recovery point was saved: 2 GB of the disk must stay free. Delete files or Recovery points of your own that you can do without, then try again.',
  RECOVERY_RESTORE_TOO_LARGE:
    'The disk has no room to restore this Recovery point, so your app has not been changed. Free up some space, then try again.',
  RECOVERY_POINT_DAMAGED: 'This Recovery point is damaged, so it can’t be used. Try another Recovery point.',
  RECOVERY_POINT_INCOMPATIBLE:
    'This Recovery point was made for another version or installation of Quorlin and can’t be used here. Your app has not been changed.',
  RECOVERY_POINT_PREDATES_SHARING:
    'This Recovery point was made before the app was shared, so it can only be opened as a private copy.',
  RECOVERY_POINT_NEEDED:
    'This Recovery point belongs to a restore for everyone. It can be deleted 30 days after that restore.',
  RECOVERY_ROLLED_BACK: 'This Recovery point could not be restored. Your app is back as it was before.',
  RECOVERY_INCOMPLETE: SAFETY_POINT_RETAINED_MESSAGE,
} as const

/**
 * Taken from the table, so a code without a sentence doesn't compile.
 */
export type RecoveryFailureCode = keyof typeof SENTENCES

/**
 * `cause` keeps the first error attached, as the person sees nothing of it.
 */
export function recoveryFailure(code: RecoveryFailureCode, message: string, cause?: unknown): CodedError {
  return new CodedError(code, message, { userMessage: SENTENCES[code], cause })
}

/** For one of a format's own terms. A newer Quorlin writes other names and higher numbers, which are no damage. */
export function ensureKnown(given: unknown, known: string | number, message: string): void {
  if (given === known) return
  // With a known 3, a given 4 is newer, while 2 or a missing value is not, since a comparison with
  // NaN is false. With a known name, any other string counts as newer and a value of another type
  // doesn't.
  const isNewer = typeof known === 'number' ? Number(given) > known : typeof given === 'string'
  // The plain error has no code, so `failingAs` can still give it one; the update error has its
  // own and passes through there unchanged.
  throw isNewer ? recoveryFailure('RECOVERY_NEEDS_UPDATE', message) : new Error(message)
}

/**
 * Gives the failures of checks inside `run` the sentence of `code`. Errors that have a code already, such as
 * those of the file system, say something else and pass unchanged.
 */
export async function failingAs<T>(code: RecoveryFailureCode, run: () => Promise<T>): Promise<T> {
  try {
    return await run()
  } catch (error) {
    // An abort is no failed check, so ending the work early never reads as damage.
    const isCheck = error instanceof Error && error.name !== 'AbortError'
    // A missing file counts as a failed check, though it has a code. A full disk, with ENOSPC, is
    // thrown on as it is.
    if (!isCheck || ![null, 'ENOENT'].includes(errorCode(error))) throw error
    throw recoveryFailure(code, error.message, error)
  }
}

export function safetyPointRetained(cause: unknown): CodedError {
  return recoveryFailure('RECOVERY_INCOMPLETE', SAFETY_POINT_RETAINED_MESSAGE, cause)
}

/**
 * `before` completes the sentence, so its values have to read well after that word.
 */
export function restoreUnfinished(before: 'making changes' | 'starting it'): CodedError {
  return userError(
    'RECOVERY_UNFINISHED',
    `Recovery is unfinished. Reopen the app to finish recovery before ${before}.`,
  )
}
