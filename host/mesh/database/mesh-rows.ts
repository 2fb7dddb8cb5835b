/**
 * Gives SQLite rows a static type after checking them at run time. A reader declares its columns
 * by type name; the same declaration picks the checks and derives the row's type, with a question
 * mark admitting null. The readers differ in how they treat a missing row.
 */
interface ColumnValues {
  text: string
  'text?': string | null
  integer: number
  'integer?': number | null
  bytes: Uint8Array
  'bytes?': Uint8Array | null
}

export type MeshColumns = Readonly<Record<string, keyof ColumnValues>>
export type MeshRow<Columns extends MeshColumns> = {
  -readonly [Name in keyof Columns]: ColumnValues[Columns[Name]]
}

type StoredRow = Readonly<Record<string, unknown>> | null | undefined

/**
 * Keyed by `keyof ColumnValues`, so a new column type doesn't compile without its check.
 */
const COLUMN_CHECKS: Record<keyof ColumnValues, (value: unknown) => boolean> = {
  text: (value) => typeof value === 'string',
  'text?': (value) => value === null || typeof value === 'string',
  integer: Number.isSafeInteger,
  'integer?': (value) => value === null || Number.isSafeInteger(value),
  bytes: (value) => value instanceof Uint8Array,
  'bytes?': (value) => value === null || value instanceof Uint8Array,
}

/** The row, typed by the columns that its reader declares. SQLite itself stores any value in any column. */
export function checkMeshRow<const Columns extends MeshColumns>(
  row: StoredRow,
  columns: Columns,
): MeshRow<Columns> | undefined {
  // No row is an ordinary result here; `meshRow` makes it an error.
  if (!row) return undefined
  for (const [name, type] of Object.entries(columns)) {
    // A declared column that the query didn't select is undefined and fails, even as 'integer?'.
    if (!COLUMN_CHECKS[type](row[name])) throw new Error(`Mesh query column ${name} is not ${type}`)
  }
  // The same object, with any undeclared columns still on it.
  return row as MeshRow<Columns>
}

export function meshRow<const Columns extends MeshColumns>(
  row: StoredRow,
  columns: Columns,
): MeshRow<Columns> {
  const checked = checkMeshRow(row, columns)
  if (!checked) throw new Error('Mesh query row is missing')
  return checked
}

export function meshRows<const Columns extends MeshColumns>(
  rows: readonly StoredRow[],
  columns: Columns,
): MeshRow<Columns>[] {
  // One bad row fails the whole read; no rows give an empty list.
  return rows.map((row) => {
    const checked = checkMeshRow(row, columns)
    if (!checked) throw new Error('Mesh query row is unavailable')
    return checked
  })
}

/**
 * A null column and the JSON text `null` both give null; malformed JSON throws.
 */
export function meshJson(column: string | null): unknown {
  return column === null ? null : JSON.parse(column)
}
