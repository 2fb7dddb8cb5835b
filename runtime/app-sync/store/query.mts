import { isDeepStrictEqual } from 'node:util'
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

export function selectRecords<Fields>(
  records: SyncRecord<Fields>[],
  { where, orderBy, limit }: RecordQuery<Fields>,
): SyncRecord<Fields>[] {
  if (limit !== undefined && !(Number.isInteger(limit) && limit >= 0)) {
    throw new SyncStoreError('INVALID_QUERY', '"limit" must be a whole number')
  }
  let selected = records
  if (typeof where === 'function') selected = records.filter(where)
  else if (where) {
    const wanted = Object.entries(where).filter(([, value]) => value !== undefined)
    selected = records.filter((record) =>
      wanted.every(([name, value]) =>
        isDeepStrictEqual((record as Record<string, unknown>)[name] ?? null, value),
      ),
    )
  }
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
