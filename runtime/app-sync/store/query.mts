import { isDeepStrictEqual } from 'node:util'
import { stableStringify } from '../protocol/canonical.mts'
import { isPlainObject, type PlainObject } from '../protocol/values.mts'
import { lostInJson } from './record-input.mts'
import { SyncStoreError } from './store-error.mts'

export type SyncRecord<Fields = Record<string, unknown>> = Fields & { id: string }

export type RecordQuery<Fields = Record<string, unknown>> = {
  /** Fields that must have these values, or a test. */
  where?: Partial<SyncRecord<Fields>> | ((record: SyncRecord<Fields>) => unknown)
  /** A field's name; with "-" before it, the highest comes first. */
  orderBy?: string
  limit?: number
}

const texts = new Intl.Collator(undefined, { numeric: true })

function rank(value: unknown): number {
  return ['boolean', 'number', 'string'].indexOf(typeof value)
}

/** Texts as people sort them, numbers by size; records without a value come last in either direction. */
function compareValues(left: unknown, right: unknown, direction: 1 | -1): number {
  const leftRank = rank(left)
  const rightRank = rank(right)
  if (leftRank < 0 || rightRank < 0) return Number(leftRank < 0) - Number(rightRank < 0)
  if (leftRank !== rightRank) return direction * (leftRank - rightRank)
  if (typeof left === 'string') return direction * texts.compare(left, right as string)
  return direction * (Number(left) - Number(right))
}

const invalid = (message: string) => new SyncStoreError('INVALID_QUERY', message)

const OPTIONS = ['where', 'orderBy', 'limit']

// What other databases take for a comparison.
const OPERATOR =
  /^(\$.*|[<>]=?|[!=]=*|[gl]te?|eq|neq?|equals|not|in|nin|notIn|between|i?like|contains|includes|startsWith|endsWith)$/

const ONLY_EQUAL =
  '"where" only finds equal values, like { done: false }. For any other test, filter the list, or on the server write where: (record) => record.n > 1'

function isComparison(name: string, value: unknown): boolean {
  if (name.startsWith('$') || name === 'AND' || name === 'OR') return true
  const names = isPlainObject(value) ? Object.keys(value) : []
  return names.length > 0 && names.every((member) => OPERATOR.test(member))
}

/** Refuses what would be ignored, or would find nothing, while it looks like a query. */
export function checkQuery(query: unknown): void {
  const example = '{ where: { done: false }, orderBy: "-due", limit: 20 }'
  if (!isPlainObject(query)) throw invalid(`A query is an object like ${example}`)
  const unknown = Object.keys(query).find((name) => !OPTIONS.includes(name))
  if (unknown) throw invalid(`A query has no "${unknown}": write ${example}`)
  const { where, orderBy, limit } = query
  if (limit !== undefined && !(Number.isSafeInteger(limit) && Number(limit) >= 0)) {
    throw invalid('"limit" must be a whole number')
  }
  if (orderBy && (typeof orderBy !== 'string' || /,|[ :](asc|desc)$/i.test(orderBy))) {
    throw invalid('"orderBy" names one field, like "due", or "-due" for the highest first')
  }
  if (!where || typeof where === 'function') return
  if (!isPlainObject(where)) throw invalid(ONLY_EQUAL)
  for (const [name, value] of Object.entries(where)) {
    if (isComparison(name, value) || value instanceof RegExp || typeof value === 'function')
      throw invalid(ONLY_EQUAL)
    const problem = lostInJson(value)
    if (problem) throw invalid(`"${name}" of "where" holds ${problem}`)
  }
}

/** Through JSON, as the records went: a Date finds its text. */
function valuesOf(where: object): PlainObject {
  return JSON.parse(JSON.stringify(where))
}

/**
 * What the JSON text of every record with these values contains. Many records are searched for it in far less time
 * than they are parsed.
 */
export function textsWith(where: object | undefined): string[] {
  if (!where || typeof where === 'function') return []
  const wanted = Object.entries(valuesOf(where))
  // Whether a list was meant as one value, all records tell.
  if (wanted.some(([, value]) => Array.isArray(value))) return []
  return wanted
    .filter(([name, value]) => name !== 'id' && value !== null)
    .map(([name, value]) => `${JSON.stringify(name)}:${stableStringify(value)}`)
}

function withValues<Fields>(records: SyncRecord<Fields>[], where: object): SyncRecord<Fields>[] {
  const wanted = Object.entries(valuesOf(where))
  const fieldOf = (record: unknown, name: string) => (record as PlainObject)[name] ?? null
  for (const [name, value] of wanted) {
    if (!Array.isArray(value)) continue
    // A list for a field that never holds one was meant as "one of these".
    const held = records.map((record) => fieldOf(record, name)).filter((found) => found !== null)
    if (held.length > 0 && !held.some(Array.isArray)) throw invalid(ONLY_EQUAL)
  }
  return records.filter((record) =>
    wanted.every(([name, value]) => isDeepStrictEqual(fieldOf(record, name), value)),
  )
}

function passing<Item>(records: Item[], test: (record: Item) => unknown): Item[] {
  return records.filter((record) => {
    const verdict = test(record)
    if (verdict instanceof Promise)
      throw invalid('The test of "where" must not be async: fetch what it needs before')
    return verdict
  })
}

export function selectRecords<Fields>(
  records: SyncRecord<Fields>[],
  { where, orderBy, limit }: RecordQuery<Fields>,
): SyncRecord<Fields>[] {
  let selected = records
  if (typeof where === 'function') selected = passing(records, where)
  else if (where) selected = withValues(records, where)
  if (orderBy) {
    const direction = orderBy.startsWith('-') ? -1 : 1
    const name = orderBy.replace(/^-/, '')
    selected = selected.toSorted((left, right) =>
      compareValues(
        (left as Record<string, unknown>)[name],
        (right as Record<string, unknown>)[name],
        direction,
      ),
    )
  }
  return limit === undefined ? selected : selected.slice(0, limit)
}
