import { z } from 'zod'

/** Rules for what generated code declares about itself. It is untrusted, and no credential belongs there. */

// Each begins a word: "task-…" holds no key.
const SECRETS = [
  '-----BEGIN (?:[A-Z0-9]+ )*PRIVATE KEY-----',
  String.raw`(?<!\w)(?i:bearer)\s+[\w.~+/-]{12,}`,
  String.raw`(?<!\w)sk-[\w-]{16,}`,
  String.raw`(?<!\w)gh[pousr]_[A-Za-z0-9]{20,}`,
]

/** The look-ahead judges the dotted parts once; without it a run of "-eyJ" would be read to its end from each of them. */
const webToken = (signature: string) =>
  String.raw`(?<![\w-])(?=[\w-]+\.[\w-]{8,}\.${signature})[\w-]*?(?<!\w)eyJ[\w-]{8,}\.`

export const SECRET_VALUE_PATTERN = new RegExp([...SECRETS, webToken(String.raw`[\w-]{8,}`)].join('|'))

/** Stricter, for what is sent to an outside service. */
export const CONNECTION_CREDENTIAL_PATTERN = new RegExp(
  [
    ...SECRETS,
    webToken(''),
    String.raw`(?<!\w)lin_api_[A-Za-z0-9]{8,}`,
    String.raw`(?<!\w)xox[abprs]-[A-Za-z0-9-]{8,}`,
  ].join('|'),
)

export class Refusal {
  readonly message: string
  /** Where below the judged value the fault lies. */
  readonly path: string[]

  constructor(message: string, ...path: string[]) {
    this.message = message
    this.path = path
  }
}

/** A value that one function judges: it gives the normal form, or says what is wrong. */
export function judged<T>(judge: (value: unknown) => T | Refusal) {
  return z.unknown().transform((value, context): T => {
    const result = judge(value)
    if (!(result instanceof Refusal)) return result
    context.addIssue({ code: 'custom', message: result.message, path: result.path })
    return z.NEVER
  })
}

export function reasonText(refusal: string) {
  return judged((value) => {
    const text = typeof value === 'string' ? value.trim() : ''
    const explains = text !== '' && text.length <= 500 && !SECRET_VALUE_PATTERN.test(text)
    return explains ? text : new Refusal(refusal)
  })
}
