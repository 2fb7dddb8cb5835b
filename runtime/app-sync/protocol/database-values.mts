/** Typed readers for the columns of rows that SQLite gives back. A failure means a damaged row. */

type Row = Record<string, unknown>

export function rowText(row: Row, column: string): string {
  const value = row[column]
  if (typeof value !== 'string') throw new Error(`Persistence column ${column} must be text`)
  return value
}

export function rowInteger(row: Row, column: string): number {
  const value = row[column]
  if (!Number.isSafeInteger(value)) throw new Error(`Persistence column ${column} must be an integer`)
  return value as number
}

export function nullableRowText(row: Row, column: string): string | null {
  return row[column] === null ? null : rowText(row, column)
}

export function nullableRowInteger(row: Row, column: string): number | null {
  return row[column] === null ? null : rowInteger(row, column)
}
