/*
 * Keeps the latest output as numbered records, within a limit of bytes and one of records. Text
 * comes in through `append`, which redacts it, or `adopt`, which takes it as it is; both end in
 * `#keep`, which numbers the record and has `#trim` drop or shorten the oldest. `list` gives out
 * copies, and a reader can go on from the last sequence number it saw.
 */
import { redactText } from '../../core/redaction.ts'
import { type ExecutionLogEntry, makeExecutionLogEntry } from '../contract/execution-contract.ts'

const DEFAULT_LOG_BYTES = 524_288
const DEFAULT_LOG_ENTRIES = 2000

export interface LogBounds {
  maxBytes?: number
  maxEntries?: number
}

function positive(value: number, label: string): number {
  if (!Number.isInteger(value) || value < 1) throw new Error(`${label} must be a positive integer`)
  return value
}

/** The last bytes of a text, beginning at a whole character. */
function tail(text: string, maxBytes: number): string {
  const bytes = Buffer.from(text)
  if (bytes.length <= maxBytes) return text
  let start = bytes.length - maxBytes
  // Bytes of the form 10xxxxxx continue a character, so the start moves past them: the last 7
  // bytes of 'äääää' begin inside one, and 6 are returned.
  while (start < bytes.length && (bytes[start]! & 0xc0) === 0x80) start++
  return bytes.toString('utf8', start)
}

/** Output as it may be shown: redacted, bounded, the newest kept. */
export class ExecutionLogBuffer {
  readonly maxBytes: number
  readonly maxEntries: number
  byteLength = 0
  nextSequence = 1
  #records: ExecutionLogEntry[] = []
  // Dropped records are skipped by this index and cut off in batches: shifting each would cost its length.
  #first = 0

  constructor({ maxBytes = DEFAULT_LOG_BYTES, maxEntries = DEFAULT_LOG_ENTRIES }: LogBounds = {}) {
    this.maxBytes = positive(maxBytes, 'maxBytes')
    this.maxEntries = positive(maxEntries, 'maxEntries')
  }

  get records(): ExecutionLogEntry[] {
    return this.#records.slice(this.#first)
  }

  append(
    stream: string,
    text: unknown,
    { at = new Date().toISOString(), source = 'app' }: { at?: string; source?: string } = {},
  ): ExecutionLogEntry | null {
    const given = String(text ?? '')
    if (given === '') return null
    // Redacted before `#keep` cuts the text to `maxBytes`, since a cut through a secret could
    // leave a rest that is no longer recognized.
    const shown = redactText(given, { maxLength: Math.max(2 * this.maxBytes, 8000), redactHostPaths: false })
    return this.#keep({ stream, text: shown, at, source })
  }

  /** Takes over what another buffer has kept, and so redacted: doing that again would cost as much again. */
  adopt({ stream, text, at }: ExecutionLogEntry, source: string): ExecutionLogEntry {
    return this.#keep({ stream, text, at, source })
  }

  #keep(given: { stream: string; text: string; at: string; source: string }): ExecutionLogEntry {
    const text = tail(given.text, this.maxBytes)
    const record = makeExecutionLogEntry({ ...given, text, sequence: this.nextSequence++ })
    this.#records.push(record)
    this.byteLength += Buffer.byteLength(record.text)
    this.#trim()
    return { ...record }
  }

  list({ after = 0, limit = this.maxEntries }: { after?: number; limit?: number } = {}): ExecutionLogEntry[] {
    const newer = this.records.filter((record) => record.sequence > after)
    // A limit of 0, or one that isn't a number, asks for all newer records; a negative one gives
    // just the newest.
    const wanted = Math.trunc(Number(limit)) || newer.length
    return newer.slice(-Math.max(1, wanted)).map((record) => ({ ...record }))
  }

  text(stream?: 'stdout' | 'stderr'): string {
    return this.records
      .filter((record) => stream === undefined || record.stream === stream)
      .map((record) => record.text)
      .join('')
  }

  /**
   * `nextSequence` goes on counting: a reader that asks for records after 3000 would otherwise
   * miss the new ones until the numbers caught up.
   */
  clear(): void {
    this.#records = []
    this.#first = 0
    this.byteLength = 0
  }

  #trim(): void {
    while (this.#records.length - this.#first > this.maxEntries || this.byteLength > this.maxBytes) {
      const oldest = this.#records[this.#first]!
      const size = Buffer.byteLength(oldest.text)
      const excess = this.byteLength - this.maxBytes
      // Enough records have gone and the oldest is larger than the excess, so it loses only its
      // beginning: with 13 bytes held and 10 allowed, a record of 10 keeps at most 7. Both limits
      // then hold, and the loop can end.
      if (this.#records.length - this.#first <= this.maxEntries && excess < size) {
        const text = tail(oldest.text, size - excess)
        this.#records[this.#first] = { ...oldest, text }
        this.byteLength += Buffer.byteLength(text) - size
        break
      }
      this.byteLength -= size
      this.#first++
    }
    // Copies only after more than `maxEntries` drops, which spreads the cost over them; until then
    // the array holds at most twice `maxEntries` after a trim.
    if (this.#first > this.maxEntries) {
      this.#records = this.#records.slice(this.#first)
      this.#first = 0
    }
  }
}
