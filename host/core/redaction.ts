import { asText } from './loose-values.ts'
import { SecretFinder } from './secret-finder.ts'

const SECRET_KEY =
  /secret|token|password|passphrase|api[_-]?key|private[_-]?key|credential|authorization|cookie|security[_-]?scoped|bookmark|access[_-]?ref/i
const ENVIRONMENT_KEY = /^(?:envs?|environment)$/i

const secretValues = new Set<string>()
/** Built at the next redaction after the set has grown. */
let finder: SecretFinder | null = null

/** Hides a literal text from now on, in everything that is logged, kept, exported or shown. */
export function registerSecretValue(value: unknown): void {
  // Shorter texts would blot out ordinary words.
  if (typeof value !== 'string' || value.length < 4 || value.length > 16_384 || secretValues.has(value))
    return
  secretValues.add(value)
  finder = null
}

/** Registers every text that stands under a secret-like or environment-like name. */
export function collectSecretValues(value: unknown, key = '', depth = 0, inherited = false): void {
  if (depth > 6 || value === undefined || value === null) return
  const secret = inherited || SECRET_KEY.test(key) || ENVIRONMENT_KEY.test(key)
  if (Array.isArray(value)) {
    for (const element of value) collectSecretValues(element, key, depth + 1, secret)
  } else if (typeof value === 'object') {
    for (const [name, member] of Object.entries(value)) collectSecretValues(member, name, depth + 1, secret)
  } else if (secret) {
    registerSecretValue(value)
  }
}

export function redactSecretValues(text: string): string {
  finder ??= new SecretFinder(secretValues)
  let result = ''
  let end = 0
  for (const [from, to] of finder.stretches(text)) {
    result += `${text.slice(end, from)}[redacted-value]`
    end = to
  }
  return result + text.slice(end)
}

/** A terminal's colours and the like, whole: without their first character the rest would stand there as text. */
const ESCAPE_SEQUENCE = /\u001b\[[0-?]*[ -/]*[@-~]/g

type Rule = [pattern: RegExp, replacement: string | ((match: string, ...groups: string[]) => string)]

/**
 * What looks like a credential. Guest output passes here, so every pattern has to stay linear on hostile
 * text: no part of one may read far ahead from many starting points.
 */
const CREDENTIAL_RULES: Rule[] = [
  [
    /-----BEGIN (?:RSA |EC |OPENSSH )?PRIVATE KEY-----.*?(?:-----END (?:RSA |EC |OPENSSH )?PRIVATE KEY-----|$)/gs,
    '[redacted-private-key]',
  ],
  [/\b(Bearer|Basic)\s+[\w.~+/=-]+/gi, '$1 [redacted]'],
  [/\b(?:(?:sk|pk|ghp|github_pat|xox[baprs])(?=[_-])|AIza)[\w-]{12,}\b/g, '[redacted-token]'],
  [/(?<![\w-])[\w-]+(?:\.[\w-]+)+/g, redactWebTokens],
  [/([?&](?:token|key|api[_-]?key|secret|password|signature|code)=)[^&#\s]+/gi, '$1[redacted]'],
  // The look-ahead judges the name once; the name itself is then read without a choice.
  [/\b(?=\w+?(?:TOKEN|SECRET|PASSWORD|API_KEY|PRIVATE_KEY))([a-z_]\w*)=\S+/gi, '$1=[redacted-env]'],
  [
    /((?:["']?\b(?:password|passwd|pwd|passphrase|secret|token|access[_-]?token|refresh[_-]?token|api[_-]?key|client[_-]?secret|session)\b["']?\s*[:=]\s*)|--(?:password|passwd|passphrase|secret|token|api[_-]?key)\s+)(\[redacted[^[\]]*\]|"[^"\\]*(?:\\.[^"\\]*)*"|'[^'\\]*(?:\\.[^'\\]*)*'|[^\s,;&}\]]+)/gi,
    (match, name, value) => (/^\[redacted[^[\]]*\]$/i.test(value ?? '') ? match : `${name}[redacted]`),
  ],
  [/(https?:\/\/)[^/@\s]+@/gi, '$1[redacted]@'],
  // Node names an app's own modules in its stack traces as file:///workspace/…, a guest path that the agent needs.
  [/file:\/\/(?!\/workspace\/)\/?[^\s)\]"']+/gi, '[redacted-file]'],
  [/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g, ''],
]

const HOST_PATH =
  /(?:\/(?:Users|home)\/[^/\s]+|\/(?:private|var\/folders|tmp|Volumes)\/[^\s)\]"']+|[A-Za-z]:\\Users\\[^\\\s]+)(?:[/\\][^\s)\]"']*)?/g

/**
 * Replaces JSON web tokens in a run of dotted parts. Written out because one pattern for all three parts
 * would read to the end of a part again from every "eyJ" in it.
 */
function redactWebTokens(run: string): string {
  if (!run.includes('eyJ')) return run
  const parts = run.split('.')
  const result: string[] = []
  for (let at = 0; at < parts.length; at += 1) {
    const [header = '', payload = '', signature = ''] = parts.slice(at, at + 3)
    const start = payload.length >= 8 ? header.search(/\beyJ[\w-]{8}/) : -1
    const signed = start === -1 ? null : /^[\w-]{8,}\b/.exec(signature)
    if (signed) {
      result.push(`${header.slice(0, start)}[redacted-token]${signature.slice(signed[0].length)}`)
      at += 2
    } else {
      result.push(header)
    }
  }
  return result.join('.')
}

export interface RedactTextOptions {
  maxLength?: number
  /** False for text that a person reads in its context, with guest or project paths in it. */
  redactHostPaths?: boolean
}

export function redactText(
  value: unknown,
  { maxLength = 8000, redactHostPaths = true }: RedactTextOptions = {},
): string {
  const plain = value === undefined || value === null ? '' : asText(value).replace(ESCAPE_SEQUENCE, '')
  let text = redactSecretValues(plain)
  for (const [pattern, replacement] of CREDENTIAL_RULES) {
    text = text.replace(pattern, replacement as string)
  }
  if (redactHostPaths) text = text.replace(HOST_PATH, '[redacted-host-path]')
  return text.length > maxLength ? `${text.slice(0, maxLength - 1)}…` : text
}

/** A redacted copy of a structure, bounded in depth and width, for logs and files. */
export function redactValue(value: unknown, { maxDepth = 5, maxArray = 50 } = {}): unknown {
  function copy(node: unknown, depth: number): unknown {
    if (node === undefined || node === null) return node
    if (depth > maxDepth) return '[truncated]'
    if (Array.isArray(node)) return node.slice(0, maxArray).map((element) => copy(element, depth + 1))
    if (typeof node === 'object') {
      const members = Object.entries(node).slice(0, 100)
      return Object.fromEntries(
        members.map(([key, member]) => [redactText(key, { maxLength: 200 }), copyMember(key, member, depth)]),
      )
    }
    if (typeof node === 'number' || typeof node === 'boolean') return node
    return redactText(node, { maxLength: 2000 })
  }

  function copyMember(key: string, member: unknown, depth: number): unknown {
    if (SECRET_KEY.test(key)) return '[redacted]'
    if (ENVIRONMENT_KEY.test(key) && typeof member === 'object' && member !== null) {
      // The names of variables help in a report; their values never may.
      const names = Object.keys(member).slice(0, 100)
      return Object.fromEntries(names.map((name) => [redactText(name, { maxLength: 120 }), '[redacted-env]']))
    }
    return copy(member, depth + 1)
  }

  return copy(value, 0)
}

export function firstLineRedacted(text: string): string {
  const [line = ''] = text.split('\n', 1)
  return redactText(line.trim(), { maxLength: 1000 })
}
