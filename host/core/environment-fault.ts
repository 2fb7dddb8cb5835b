// The page imports this file too, so it imports only types.
import type { RuntimeSetupStatus } from './records/runtime-records.ts'

/** A condition of the computer that makes any operation fail, and that the person can end. */
export interface EnvironmentFault {
  kind:
    | 'full-disk'
    | 'read-only-disk'
    | 'no-permission'
    | 'too-many-files'
    | 'no-network'
    | 'locked-keyring'
    | 'wrong-clock'
  cause: string
  advice: string
  /** An error's `code`, or SQLite's own in `errcode`. */
  codes: (string | number)[]
  /** How it reads where no code has survived, as in a program's output. */
  text: RegExp
  /** Matches a message for the person that says as much already. */
  said: RegExp
}

const FAULTS: EnvironmentFault[] = [
  {
    kind: 'full-disk',
    cause: 'The disk is full.',
    advice: 'Free up some space and try again.',
    // SQLITE_IOERR_SHMSIZE: a database can't be opened without room for the file that its users share.
    codes: ['ENOSPC', 'EDQUOT', 4874],
    // Not the bare code: a file watcher that has reached its limit prints ENOSPC as well.
    text: /no space left on device|disk quota (?:exceeded|reached)|database or disk is full/i,
    said: /disk is full|enough (?:free disk )?space/,
  },
  {
    kind: 'read-only-disk',
    cause: 'The disk is read-only.',
    advice: 'Make it writable and try again.',
    codes: ['EROFS'],
    // Only as a whole message: an app prints the same of its read-only folders.
    text: /^EROFS: /,
    said: /read-only/,
  },
  {
    kind: 'no-permission',
    cause: 'Quorlin has no permission to use a file or folder.',
    advice: 'Allow your account to write to it and try again.',
    // The codes alone may be about a port or a program.
    codes: [],
    text: /^E(?:ACCES|PERM): [^,]+, \w+ '/,
    said: /permission|allow/,
  },
  {
    kind: 'too-many-files',
    cause: 'Too many files are open on this computer.',
    advice: 'Close some programs and try again.',
    codes: ['EMFILE', 'ENFILE'],
    text: /^E[MN]FILE: /,
    said: /too many files/i,
  },
  {
    kind: 'locked-keyring',
    cause: 'Secure storage on this computer is locked or unavailable.',
    advice: 'Unlock it and restart Quorlin.',
    codes: ['KEYRING_UNAVAILABLE', 'NO_KEYRING'],
    text: /keyring is (?:unavailable|missing or locked)|credential storage is unavailable/,
    said: /secure storage|keyring/i,
  },
  {
    kind: 'no-network',
    // A failed name lookup doesn't tell the two apart.
    cause: 'There is no network, or the server can’t be found.',
    advice: 'Check your connection and try again.',
    codes: ['ENOTFOUND', 'EAI_AGAIN', 'ENETUNREACH', 'ENETDOWN'],
    text: /\b(?:ENOTFOUND|EAI_AGAIN|ENETUNREACH|ENETDOWN)\b|Temporary failure resolving/,
    said: /no network|can’t be reached/,
  },
  {
    kind: 'wrong-clock',
    cause: 'This computer’s clock is wrong.',
    advice: 'Set it and try again.',
    codes: ['CLOCK_WRONG'],
    text: /this computer’s clock is wrong/i,
    said: /clock is wrong/,
  },
]

interface Failure {
  code?: unknown
  errcode?: unknown
  message?: unknown
  path?: unknown
  cause?: unknown
  errors?: unknown
}

/** The failure and all that it wraps, outermost first. */
function withCauses(failure: unknown): Failure[] {
  const found = new Set([typeof failure === 'string' ? { message: failure } : failure])
  for (const each of found) {
    const { cause, errors } = Object(each) as Failure
    for (const inner of [cause, errors].flat()) if (inner) found.add(inner)
  }
  return Array.from(found, (each) => Object(each))
}

function shows({ code, errcode, message }: Failure, { codes, text, cause }: EnvironmentFault): boolean {
  if ([code, errcode].some((one) => codes.includes(one as string))) return true
  return typeof message === 'string' && (text.test(message) || message.startsWith(cause))
}

/** Whether apps can't run here only because the disk has no room for them. */
export function isShortOfSpace({ remediation, error }: RuntimeSetupStatus): boolean {
  return remediation?.code === 'free-disk-space' || environmentFaultOf(error)?.kind === 'full-disk'
}

/** Takes an error, an error's text, or what `explainFailure` has made of either. */
export function environmentFaultOf(failure: unknown): EnvironmentFault | null {
  const failures = withCauses(failure)
  return FAULTS.find((fault) => failures.some((each) => shows(each, fault))) ?? null
}

/** The file or folder that can't be used because of its disk or its owner, where the failure names it. */
export function unusablePlaceOf(failure: unknown): string | null {
  const kind = environmentFaultOf(failure)?.kind
  if (kind !== 'read-only-disk' && kind !== 'no-permission') return null
  const [place] = withCauses(failure).flatMap(({ path }) => (typeof path === 'string' ? path : []))
  return place ?? null
}

/** Puts the failure's environment fault before its message for the person; without a message, adds advice. */
export function explainFailure<Message extends string | null>(
  failure: unknown,
  message: Message,
): Message | string {
  const fault = environmentFaultOf(failure)
  if (!fault || (message && fault.said.test(message))) return message
  return `${fault.cause} ${message || fault.advice}`
}
